#pragma once

// Replaces the allocator of a test program, for its libraries too. One source of the program includes this
// and says which allocations fail.

#include <cstdlib>
#include <new>

static bool MustAllocationFail();

// Not inlined, or compilers take `new` and `free` for a mismatch.
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
   return MustAllocationFail() ? nullptr : std::malloc(size ? size : 1);
}
[[gnu::noinline]] void* operator new(std::size_t size) {
   if (void* const memory = operator new(size, std::nothrow))
      return memory;
   throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
   std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
   std::free(memory);
}
