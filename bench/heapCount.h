#pragma once

// Counts what the program takes from the heap, by replacing `operator new`. Include it in one source file.
//
//    const HeapCount count;
//    MakeThings();
//    std::printf("%lld bytes\n", count.GetBytes());
//
// A block counts with what it really takes: its rounding and the allocator's word in front of it. Counting
// makes allocations slower, so it is on only while a `HeapCount` lives.

#include <atomic>
#include <cstdlib>
#include <new>

#include <malloc.h>

class HeapCount {
public:
   HeapCount() { ++_counters; }
   HeapCount(const HeapCount&) = delete;
   ~HeapCount() { --_counters; }

   // Taken and not given back since this count began, by any thread.
   long long GetBytes() const { return _bytes - _bytesAtStart; }
   // Calls of `operator new` since then.
   long long GetAllocations() const { return _allocations - _allocationsAtStart; }

   static void Note(void* block, int sign) {
      if (!block || _counters.load(std::memory_order_relaxed) == 0)
         return;
      _bytes += sign * static_cast<long long>(malloc_usable_size(block) + sizeof(std::size_t));
      _allocations += sign > 0;
   }

private:
   static inline std::atomic<int> _counters{0};
   static inline std::atomic<long long> _bytes{0};
   static inline std::atomic<long long> _allocations{0};

   const long long _bytesAtStart = _bytes;
   const long long _allocationsAtStart = _allocations;
};

// The forms for arrays and those that don't throw come here by themselves. Not inlined, or the compiler takes
// `free` for the wrong partner of `new`.
[[gnu::noinline]] void* operator new(std::size_t size) {
   void* block = std::malloc(size);
   if (!block)
      throw std::bad_alloc();
   HeapCount::Note(block, 1);
   return block;
}

[[gnu::noinline]] void operator delete(void* block) noexcept {
   HeapCount::Note(block, -1);
   std::free(block);
}

void operator delete(void* block, std::size_t) noexcept {
   operator delete(block);
}
