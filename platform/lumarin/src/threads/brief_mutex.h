#pragma once

#include <mutex>

#include "spin.h"

namespace Lumarin {

// A mutex for data that is held for less time than a thread takes to fall asleep. A thread that finds it
// locked tries for some 20 µs before it sleeps.
class BriefMutex {
public:
   void lock() {
#ifndef __SANITIZE_THREAD__  // it learns the order of locks only from calls that may wait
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
