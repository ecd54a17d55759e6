#include "timer_queue.h"

#include <lumarin/lasting.h>

#include "base/foreign_call.h"
#include "thread_record.h"

namespace Lumarin {

// The armed timers and the thread that hands those due to the pool.
class TimerQueue {
public:
   // Takes over one reference, unless the timer was cancelled before.
   bool Add(Timer* timer);
   // Gives that reference back, when the timer is still here.
   bool Remove(Timer* timer);

private:
   static void* RunClock(void* queue);
   void ServeClock();

   std::mutex _lock;  // guards all that follows
   boost::intrusive::multiset<Timer> _timers;
   bool _hasClock = false;
   Deadline _nextLook = Deadline::ForTimeout(-1);  // until then the clock thread sleeps, if it is not woken
   std::condition_variable _wake;
};

bool TimerQueue::Add(Timer* timer) {
   const std::lock_guard<std::mutex> lock(_lock);
   if (!timer->_isPending)
      return false;
   _timers.insert(*timer);
   if (!_hasClock)
      _hasClock = StartServingThread(RunClock, this);  // if there is no room, the next timer tries again
   if (timer->_due < _nextLook) {
      _nextLook = timer->_due;
      _wake.notify_one();
   }
   return true;
}

bool TimerQueue::Remove(Timer* timer) {
   const std::lock_guard<std::mutex> lock(_lock);
   if (!timer->is_linked())
      return false;
   _timers.erase(_timers.iterator_to(*timer));
   return true;
}

void* TimerQueue::RunClock(void* queue) {
   static_cast<TimerQueue*>(queue)->ServeClock();
   return nullptr;
}

void TimerQueue::ServeClock() {
   std::unique_lock<std::mutex> lock(_lock);
   for (;;) {
      _nextLook = _timers.empty() ? Deadline::ForTimeout(-1) : _timers.begin()->_due;
      if (_nextLook.GetRest() > 0) {
         _nextLook.Wait(_wake, lock);
         continue;
      }
      Timer* const due = &*_timers.begin();
      _timers.erase(_timers.begin());
      lock.unlock();
      QueueWorkItem(due);
      lock.lock();
   }
}

void Timer::Arm(long long delay) {
   IncRef();  // for the queue
   if (delay <= 0) {
      QueueWorkItem(this);
      return;
   }
   _due = Deadline::After(delay);
   if (!GetLasting<TimerQueue>().Add(this))
      DecRef();
}

bool Timer::Cancel() {
   if (!_isPending.exchange(false))
      return false;
   // Released last, after the last use of this object: it may hold what holds the timer.
   const Functor<void, System::ScheduledItem*> done(std::move(_done));
   if (GetLasting<TimerQueue>().Remove(this))
      DecRef();
   return true;
}

void Timer::Run() {
   const Ref<Timer> self(this);
   DecRef();  // the queue's
   if (_isPending.exchange(false)) {
      const Functor<void, System::ScheduledItem*> done(std::move(_done));
      CallWorkItem([&] { done(this); });
   }
}

}  // namespace Lumarin
