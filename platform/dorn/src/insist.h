#pragma once

#include <chrono>
#include <new>
#include <thread>

namespace Lumarin {
namespace Dorn {

// Does what must not be left undone, such as noting the end of a connection. When memory runs out, it tries
// again until others have given some back.
template<class F>
void Insist(const F& step) {
   for (;;) {
      try {
         return step();
      } catch (const std::bad_alloc&) {
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
   }
}

}  // namespace Dorn
}  // namespace Lumarin
