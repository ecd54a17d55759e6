#pragma once

#include <mutex>

#include "spin.h"

namespace Lumarin {

// For what is held shorter than it takes to fall asleep: who finds it taken tries for some 20 µs first.
class BriefMutex {
public:
   void lock() {
#ifndef __SANITIZE_THREAD__  // which learns the order of the locks only from who may have to wait
      if (SpinUntil([this] { return _mutex.try_lock(); }, 200, 5))
         return;
#endif
      _mutex.lock();
   }
   void unlock() {
      _mutex.unlock();
   }

private:
   std::mutex _mutex;
};

}  // namespace Lumarin
