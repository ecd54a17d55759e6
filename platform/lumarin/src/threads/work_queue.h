#pragma once

namespace Lumarin {

// One entry of the thread pool's queue. Once it runs it may be queued again.
class WorkItem {
public:
   // Runs on a pool thread without any lock, lets nothing out and gives the item up.
   virtual void Run() = 0;

protected:
   // A short item waits for nothing. It goes first, and a few threads are kept for such items: all the others
   // may be waiting for what it does.
   explicit WorkItem(bool isShort = false) : _isShort(isShort) {}
   ~WorkItem() {}

private:
   friend class WorkQueue;
   const bool _isShort;
   WorkItem* _next;
};

// Hands the item to the pool. Never fails: when no thread can be started, the item waits for one.
void QueueWorkItem(WorkItem* item);

// Whether an item should end soon, even if it could go on with more work: other items wait for a thread that
// the pool can't start, or the process exits. Takes no lock.
bool IsPoolWanted();

}  // namespace Lumarin
