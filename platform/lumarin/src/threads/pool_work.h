#pragma once

#include <memory>
#include <utility>

#include "base/foreign_call.h"
#include "work_queue.h"

namespace Lumarin {

template<class F>
class PoolWork final : public WorkItem {
public:
   explicit PoolWork(F&& work) : _work(std::move(work)) {}
   void Run() override {
      const std::unique_ptr<PoolWork> self(this);
      CallWorkItem(_work);
   }

private:
   const F _work;
};

// Queues the work on the thread pool. It is moved there, never copied, so whatever it holds is released there
// too: the thread that queues it may hold locks, or be one that must not run foreign destructors.
template<class F>
void QueuePoolWork(F work) {
   QueueWorkItem(new PoolWork<F>(std::move(work)));
}

}  // namespace Lumarin
