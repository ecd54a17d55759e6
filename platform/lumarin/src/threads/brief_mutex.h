#pragma once

#include <mutex>

namespace Lumarin {

// For what is held shorter than it takes to fall asleep: who finds it taken tries for some 20 µs first.
class BriefMutex {
public:
   void lock() {
      for (int i = 0; i < 200; ++i) {
         if (_mutex.try_lock())
            return;
         for (int j = 0; j < 5; ++j)
            __builtin_ia32_pause();
      }
      _mutex.lock();
   }
   void unlock() { _mutex.unlock(); }

private:
   std::mutex _mutex;
};

}  // namespace Lumarin
