#pragma once

// Counts the memory that a test program takes from the heap, its libraries too, by replacing the allocator.
// Include it in one source file.
//
// Beyond 1.5 GB there is none to be had, so that a costly input can't take the whole machine.

#include <malloc.h>

#include <atomic>
#include <cerrno>
#include <cstddef>

#include <lumarin/visibility.h>

class MemoryMeter {
public:
   // The most that was held at any moment since `Restart`, beyond what was held then.
   static long long GetPeak() { return _peak - _start; }
   static long long GetHeld() { return _held - _start; }  // now
   static void Restart() { _peak = _start = _held.load(); }

   static void Add(long long size) {
      const long long held = _held += size;
      for (long long peak = _peak; held > peak && !_peak.compare_exchange_weak(peak, held);) {
      }
   }
   static bool HasRoom(std::size_t size) { return _held + static_cast<long long>(size) < 1500000000; }

private:
   static inline std::atomic<long long> _held{0}, _peak{0}, _start{0};
};

#if defined(__has_feature)
#define MEMORY_METER_HAS(feature) __has_feature(feature)
#else
#define MEMORY_METER_HAS(feature) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || MEMORY_METER_HAS(address_sanitizer)

// A sanitizer has an allocator of its own, and tells of what it does. GCC brings no header for that.
extern "C" {
int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, std::size_t),
                                              void (*)(const volatile void*));
std::size_t __sanitizer_get_allocated_size(const volatile void*);
}
static const int METER_IS_INSTALLED = __sanitizer_install_malloc_and_free_hooks(
   [](const volatile void*, std::size_t size) { MemoryMeter::Add(size); },
   [](const volatile void* block) {
      MemoryMeter::Add(-static_cast<long long>(__sanitizer_get_allocated_size(block)));
   });

#else

extern "C" {
void* __libc_malloc(std::size_t);
void* __libc_calloc(std::size_t, std::size_t);
void* __libc_realloc(void*, std::size_t);
void* __libc_memalign(std::size_t, std::size_t);
void __libc_free(void*);
}

namespace {

// A block counts with its rounding and the allocator's word in front of it.
long long GetSize(void* block) {
   return block ? malloc_usable_size(block) + sizeof(std::size_t) : 0;
}

template<class Allocate>
void* Take(std::size_t size, const Allocate& allocate) {
   void* block = MemoryMeter::HasRoom(size) ? allocate() : nullptr;
   MemoryMeter::Add(GetSize(block));
   if (!block)
      errno = ENOMEM;
   return block;
}

}  // namespace

extern "C" {
LUMARIN_PUBLIC void* malloc(std::size_t size) {
   return Take(size, [=] { return __libc_malloc(size); });
}
LUMARIN_PUBLIC void* calloc(std::size_t count, std::size_t size) {
   return Take(count * size, [=] { return __libc_calloc(count, size); });
}
LUMARIN_PUBLIC void* realloc(void* block, std::size_t size) {
   const long long before = GetSize(block);
   void* const moved = Take(size, [=] { return __libc_realloc(block, size); });
   if (moved || size == 0)
      MemoryMeter::Add(-before);
   return moved;
}
LUMARIN_PUBLIC void* memalign(std::size_t alignment, std::size_t size) {
   return Take(size, [=] { return __libc_memalign(alignment, size); });
}
LUMARIN_PUBLIC void* aligned_alloc(std::size_t alignment, std::size_t size) {
   return memalign(alignment, size);
}
LUMARIN_PUBLIC int posix_memalign(void** out, std::size_t alignment, std::size_t size) {
   void* const block = memalign(alignment, size);
   if (block)
      *out = block;
   return block ? 0 : ENOMEM;
}
LUMARIN_PUBLIC void free(void* block) {
   MemoryMeter::Add(-GetSize(block));
   __libc_free(block);
}
}

#endif
