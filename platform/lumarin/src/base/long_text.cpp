#include "long_text.h"

#include <sys/mman.h>

#include <cstdint>

namespace Lumarin {
namespace {

const std::uintptr_t PAGE = 4 << 10;
const std::size_t LONG = 4 << 20;  // has a huge page in it, wherever it begins

}  // namespace

void ReserveText(std::string& text, std::size_t size) {
   if (size <= text.capacity())
      return;
   text.reserve(size);
   if (size < LONG)
      return;
   const auto begin = reinterpret_cast<std::uintptr_t>(text.data());
   const std::uintptr_t page = begin / PAGE * PAGE;
   madvise(reinterpret_cast<void*>(page), begin + size - page, MADV_HUGEPAGE);
}

}  // namespace Lumarin
