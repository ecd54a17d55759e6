#pragma once

#include <atomic>

#include <boost/intrusive/set.hpp>

#include <lumarin/thread.h>

#include "base/deadline.h"
#include "work_queue.h"

namespace Lumarin {

// One timer of the thread pool.
//
// The pool thread that begins the callback clears _isPending, and so does Cancel. The first to do so has the
// functor for itself. The queue of armed timers, and after it the pool's queue, holds one reference.
class Timer final : public System::ScheduledItemMixin,
                    public ObjectImpl,
                    public boost::intrusive::set_base_hook<>,
                    public WorkItem {
public:
   explicit Timer(const Functor<void, System::ScheduledItem*>& done) : WorkItem(true), _done(done) {}

   // From now on the callback can run. Once only.
   void Arm(long long delay);
   bool Cancel() override;

   bool operator<(const Timer& other) const { return _due < other._due; }

private:
   friend class TimerQueue;
   void Run() override;

   Functor<void, System::ScheduledItem*> _done;
   Deadline _due = Deadline::ForTimeout(-1);
   std::atomic<bool> _isPending{true};
};

}  // namespace Lumarin
