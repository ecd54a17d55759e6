/*
 * Turns the public calls for work, completions and timers into items on the pool's queue.
 */
#include <memory>

#include <lumarin/lasting.h>
#include <lumarin/thread.h>

#include "pool_work.h"
#include "timer_queue.h"

namespace Lumarin {

namespace System {

void ThreadPool::QueueWork(const Functor<void>& work) {
   QueuePoolWork(work);
}

void ThreadPool::PostCompletion(Exception* error, int count, const Functor<void, Exception*, int>& done) {
   // The error lives until the callback returns, then goes on the pool thread.
   QueuePoolWork([owned = std::unique_ptr<Exception>(error), count, done] { done(owned.get(), count); });
}

void ThreadPool::ScheduleTimer(const Functor<void, ScheduledItem*>& done, long long delay,
                               Ref<ScheduledItem>& out) {
   const Ref<Timer> timer(new Timer(done));
   // Set before arming, since the callback may run before Arm returns.
   out = timer;
   timer->Arm(delay);
}

ThreadPool* GetThreadPool() {
   return &GetLasting<ThreadPool>();
}

}  // namespace System
}  // namespace Lumarin
