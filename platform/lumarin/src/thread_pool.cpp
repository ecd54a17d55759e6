#include <memory>

#include <lumarin/thread.h>

#include "foreign_call.h"
#include "timer_queue.h"
#include "work_queue.h"

namespace Lumarin {

namespace {

class FunctorItem final : public WorkItem {
public:
   explicit FunctorItem(const Functor<void>& work) : _work(work) {}
   void Run() override {
      const std::unique_ptr<FunctorItem> self(this);
      CallWorkItem(_work);
   }

private:
   const Functor<void> _work;
};

}  // namespace

namespace System {

void ThreadPool::QueueWork(const Functor<void>& work) {
   QueueWorkItem(new FunctorItem(work));
}

void ThreadPool::PostCompletion(Exception* error, int count, const Functor<void, Exception*, int>& done) {
   const std::shared_ptr<Exception> owned(error);
   QueueWork([owned, count, done] { done(owned.get(), count); });
}

void ThreadPool::ScheduleTimer(const Functor<void, ScheduledItem*>& done, long long delay,
                               Ref<ScheduledItem>& out) {
   const Ref<Timer> timer(new Timer(done));
   out = timer;
   timer->Arm(delay);
}

ThreadPool* GetThreadPool() {
   static ThreadPool* const pool = new ThreadPool;
   return pool;
}

}  // namespace System
}  // namespace Lumarin
