#include "work_queue.h"

#include <atomic>
#include <cstdlib>

#include <unistd.h>

#include "base/deadline.h"
#include "thread_record.h"

namespace Lumarin {

// The queue and the threads that serve it.
//
// Work must never wait for work, since an item may wait for another one. So while items are in the queue, a
// thread is on its way: an idle one that was called, or a new one. When it arrives it takes an item and, if
// it leaves others behind, sends for the next thread. A few may be on their way at once, so that requests
// which come from several connections do not queue for a wake-up each; more would drown a flood of short
// items in threads.
class WorkQueue {
public:
   void Add(WorkItem* item);

   // Begins no further item and waits for those that run, the caller's own excepted.
   void Stop(long long timeout);

private:
   // Items in the order in which they came.
   struct Line {
      WorkItem* first = nullptr;
      WorkItem* last = nullptr;
      int length = 0;
   };

   // What an idle thread waits on. It is kept for the next thread, so that signalling it needs no lock.
   struct Bell {
      std::condition_variable wake;
      bool isCalled = false;
      Bell* next = nullptr;
   };

   static void* RunServer(void* queue);
   void Serve();
   int CountReady() const;
   WorkItem* TakeFirst();
   void SendForServer(std::unique_lock<std::mutex> lock);
   void StartServer();
   bool WaitForCall(Bell* bell, std::unique_lock<std::mutex>& lock);

   std::mutex _lock;  // guards all that follows
   Line _short, _others;
   int _threads = 0;
   int _arriving = 0;  // called or started, and have not looked at the queue yet
   int _running = 0;
   Bell* _idle = nullptr;  // the latest first, so that threads beyond the need stay idle and end
   Bell* _spare = nullptr;
   bool _isStopped = false;
   std::condition_variable _itemEnded;  // signalled once stopped
};

namespace {

const int MOST_RUNNING = 1000;  // then only short items begin
const int MOST_THREADS = MOST_RUNNING + 4;
const int MOST_ARRIVING = 4;
const long long IDLE_TIME = 30 * 1000000;
const long long EXIT_TIME = 1000000;

thread_local bool isRunningItem = false;

// Changes under the queue's lock, and seldom: all threads read it.
alignas(64) std::atomic<bool> isPoolWanted(false);

// Never destroyed, and not on the heap: who first queues an item may have no memory left.
WorkQueue& GetWorkQueue() {
   alignas(WorkQueue) static char place[sizeof(WorkQueue)];
   static WorkQueue* const queue = new (place) WorkQueue;
   return *queue;
}

template<class T>
T* Pop(T*& first) {
   T* const taken = first;
   if (taken)
      first = taken->next;
   return taken;
}

template<class T>
void Push(T*& first, T* added) {
   added->next = first;
   first = added;
}

}  // namespace

void QueueWorkItem(WorkItem* item) {
   GetWorkQueue().Add(item);
}

bool IsPoolWanted() {
   return isPoolWanted.load(std::memory_order_relaxed);
}

void WorkQueue::Add(WorkItem* item) {
   item->_next = nullptr;
   std::unique_lock<std::mutex> lock(_lock);
   Line& line = item->_isShort ? _short : _others;
   (line.first ? line.last->_next : line.first) = item;
   line.last = item;
   ++line.length;
   SendForServer(std::move(lock));
}

// The items that a thread could take now.
int WorkQueue::CountReady() const {
   return _short.length + (_running < MOST_RUNNING ? _others.length : 0);
}

WorkItem* WorkQueue::TakeFirst() {
   if (CountReady() == 0 || _isStopped)
      return nullptr;
   Line& line = _short.first ? _short : _others;
   --line.length;
   if (_others.length == 0 && IsPoolWanted())
      isPoolWanted = false;
   return std::exchange(line.first, line.first->_next);
}

// Whoever leaves items in the queue calls this. Releases the lock.
void WorkQueue::SendForServer(std::unique_lock<std::mutex> lock) {
   if (_running >= MOST_RUNNING && _others.length > 0)
      isPoolWanted = true;
   if (_arriving >= std::min(CountReady(), MOST_ARRIVING) || _isStopped)
      return;
   if (Bell* bell = Pop(_idle)) {
      ++_arriving;
      bell->isCalled = true;
      lock.unlock();
      bell->wake.notify_one();
   } else if (_threads < MOST_THREADS) {
      ++_arriving;
      ++_threads;
      lock.unlock();
      StartServer();
   } else {
      isPoolWanted = true;
   }
}

void WorkQueue::StartServer() {
   // Running items must not meet the destroyed statics of their libraries. A forked child that exits has
   // none: the threads stayed behind.
   static const pid_t owner = getpid();
   static const int isRegistered = std::atexit([] {
      if (getpid() == owner)
         GetWorkQueue().Stop(EXIT_TIME);
   });
   (void)isRegistered;

   if (!StartServingThread(RunServer, this)) {
      // The next thread that becomes free takes the item, and each further item tries to start one again. A
      // thread may have become idle meanwhile, while the item seemed to be provided for.
      std::unique_lock<std::mutex> lock(_lock);
      --_arriving;
      --_threads;
      if (_idle)
         SendForServer(std::move(lock));
      else if (CountReady() > 0)
         isPoolWanted = true;
   }
}

void* WorkQueue::RunServer(void* queue) {
   static_cast<WorkQueue*>(queue)->Serve();
   return nullptr;
}

void WorkQueue::Serve() {
   std::unique_lock<std::mutex> lock(_lock);
   --_arriving;
   Bell* bell = Pop(_spare);
   if (!bell)
      bell = new (std::nothrow) Bell;  // without one it takes what is in the queue, and ends
   do {
      while (WorkItem* item = TakeFirst()) {
         ++_running;
         SendForServer(std::move(lock));
         isRunningItem = true;
         item->Run();
         isRunningItem = false;
         lock = std::unique_lock<std::mutex>(_lock);
         --_running;
         if (_isStopped)
            _itemEnded.notify_all();
      }
   } while (bell && WaitForCall(bell, lock));
   if (bell)
      Push(_spare, bell);
   --_threads;
}

// False when nobody needed the thread for a while.
bool WorkQueue::WaitForCall(Bell* bell, std::unique_lock<std::mutex>& lock) {
   Push(_idle, bell);
   const auto isCalled = [bell] { return bell->isCalled; };
   if (Deadline::After(IDLE_TIME).WaitUntil(bell->wake, lock, isCalled)) {
      bell->isCalled = false;
      --_arriving;
      return true;
   }
   Bell** place = &_idle;
   while (*place != bell)
      place = &(*place)->next;
   *place = bell->next;
   return false;
}

void WorkQueue::Stop(long long timeout) {
   std::unique_lock<std::mutex> lock(_lock);
   _isStopped = true;
   isPoolWanted = true;
   const int own = isRunningItem ? 1 : 0;
   Deadline::After(timeout).WaitUntil(_itemEnded, lock, [this, own] { return _running == own; });
}

}  // namespace Lumarin
