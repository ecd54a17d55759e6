#pragma once

#include <pthread.h>

namespace Lumarin {

// For what is held shorter than it takes to fall asleep: who finds it taken tries again for a moment.
class BriefMutex {
public:
   BriefMutex() = default;
   BriefMutex(const BriefMutex&) = delete;

   void lock() { pthread_mutex_lock(&_mutex); }
   void unlock() { pthread_mutex_unlock(&_mutex); }

private:
   pthread_mutex_t _mutex = PTHREAD_ADAPTIVE_MUTEX_INITIALIZER_NP;
};

}  // namespace Lumarin
