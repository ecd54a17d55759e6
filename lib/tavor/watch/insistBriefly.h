#pragma once

#include <chrono>
#include <new>
#include <thread>

namespace Tavor {

// `Lumarin::Insist` for who holds an object's lock or a half-made answer: those who could give memory back
// may be waiting for him. After a quarter of a second he goes on without, and `bad_alloc` comes through.
template<class F>
auto InsistBriefly(const F& step) {
   for (int pause = 1; pause < 256; pause *= 2) {
      try {
         return step();
      } catch (const std::bad_alloc&) {
         std::this_thread::sleep_for(std::chrono::milliseconds(pause));
      }
   }
   return step();
}

}  // namespace Tavor
