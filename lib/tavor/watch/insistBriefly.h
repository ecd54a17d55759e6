#pragma once

#include <chrono>
#include <new>
#include <thread>

namespace Tavor {

// `Lumarin::Insist` for a thread that holds an object's lock or a half-made answer: those that could give
// memory back may be waiting for it. After a quarter of a second it gives up, and `bad_alloc` comes through.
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
