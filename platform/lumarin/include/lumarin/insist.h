#pragma once

#include <chrono>
#include <new>
#include <thread>

namespace Lumarin {

// Does what must not be left undone, such as the answer for which a caller waits. When memory runs out, it
// tries again until others have given some back.
template<class F>
auto Insist(const F& step) {
   for (;;) {
      try {
         return step();
      } catch (const std::bad_alloc&) {
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
   }
}

}  // namespace Lumarin
