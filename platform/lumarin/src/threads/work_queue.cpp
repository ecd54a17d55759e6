#include "work_queue.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

#include <lumarin/lasting.h>

#include "base/deadline.h"
#include "base/file_descriptor.h"
#include "thread_record.h"

namespace Lumarin {
namespace {

const unsigned MOST_AT_WORK = 128;  // or two for each processor, if that is less
const int MOST_RUNNING = 1000;      // beyond that, only short items begin
const int MOST_THREADS = MOST_RUNNING + 4;
const int MOST_ARRIVING = 4;
const long long IDLE_TIME = 30 * 1000000;
const long long EXIT_TIME = 1000000;
const int LOOK_PERIOD = 1000;
const long long EXTRA_PERIOD = 5000;
const long long LITTLE_GROWTH = 64;  // pages in that time
const unsigned EXTRA_IN_GROWTH = 8;  // when there is more growth, only every eighth extra begins

}  // namespace

// The queue and the threads that serve it.
//
// An item may wait for what another item does, so no item may have to wait until another one ends. While
// items are in the queue, a thread is therefore on its way to them: an idle one that was called, or a new
// one. It takes an item and, if more are left, sends for the next thread. Up to MOST_ARRIVING are on their
// way at once, so that requests from several connections don't wait for one wake-up after the other. With
// more, a flood of short items would start far too many threads.
//
// Only a few items are at work at the same time. If hundreds shared the processors, each would hold half of
// what it makes, and nothing of that is counted yet. An item whose thread sleeps is not at work, because it
// may be waiting for another item. So a thread that arrives when all places are taken looks for one that
// sleeps, and takes its place. Every few milliseconds it takes a place even if nobody sleeps: otherwise short
// calls would wait for all the calls that compute. While the process grows, that happens more seldom.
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

   // What an idle thread waits on. It outlives the thread and is used again, so it can be signalled without
   // the lock.
   struct Bell {
      std::condition_variable wake;
      bool isCalled = false;
      Bell* next = nullptr;
   };

   static void* RunServer(void* queue);
   void Serve();
   int CountReady() const;
   bool IsServerMissing() const;
   bool MayBegin() const;
   void AwaitPlace(std::unique_lock<std::mutex>& lock);
   WorkItem* TakeFirst(pid_t thread);
   void LeavePlace(pid_t thread);
   void SendForServer(std::unique_lock<std::mutex> lock);
   void StartServer();
   bool WaitForCall(Bell* bell, std::unique_lock<std::mutex>& lock);

   std::mutex _lock;  // guards all that follows
   Line _short, _others;
   int _threads = 0;
   int _arriving = 0;  // threads that were called or started, and haven't looked for an item yet
   int _running = 0;
   const unsigned _places = std::clamp(2 * std::thread::hardware_concurrency(), 16u, MOST_AT_WORK);
   pid_t _atWork[MOST_AT_WORK];  // threads whose items aren't short and that weren't seen asleep
   unsigned _atWorkCount = 0;
   unsigned _nextLook = 0;
   Deadline _nextExtra = Deadline::After(0);  // when an item may begin although all places are taken
   Bell* _idle = nullptr;  // the latest first, so that threads which aren't needed stay idle and end
   Bell* _spare = nullptr;
   bool _isStopped = false;
   std::condition_variable _itemEnded;  // signalled once stopped
};

namespace {

thread_local bool isRunningItem = false;

// All threads read it without a lock. It changes seldom, and only with the queue's lock held.
alignas(64) std::atomic<bool> isPoolWanted(false);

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

// The beginning of a file in which the system tells something; "" when it can't be read.
struct SystemText {
   explicit SystemText(const char* path) {
      const FileDescriptor file(open(path, O_RDONLY | O_CLOEXEC));
      if (file.IsOpen())
         ReadSome(file.Get(), text, sizeof text - 1);
   }
   char text[100] = {};
};

// Whether the thread sleeps until another one wakes it. False while it waits for a processor, for memory or
// for a disk; true when the system doesn't tell.
bool IsAsleep(pid_t thread) {
   char path[50];
   std::snprintf(path, sizeof path, "/proc/self/task/%d/stat", thread);
   const SystemText stat(path);
   const char* const nameEnd = std::strrchr(stat.text, ')');
   return !nameEnd || std::strncmp(nameEnd, ") S", 3) == 0;
}

// Whether an item may begin although all places are taken. While the process takes much more memory from call
// to call, only every eighth call allows it.
bool AllowsExtra() {
   static std::atomic<long long> lastSize(0);
   static std::atomic<unsigned> growths(0);
   long long size = 0;
   std::sscanf(SystemText("/proc/self/statm").text, "%*s %lld", &size);
   return size <= lastSize.exchange(size) + LITTLE_GROWTH || ++growths % EXTRA_IN_GROWTH == 0;
}

}  // namespace

void QueueWorkItem(WorkItem* item) {
   GetLasting<WorkQueue>().Add(item);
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

// Whether too few threads are on their way to the items in the queue.
bool WorkQueue::IsServerMissing() const {
   return _arriving < std::min(CountReady(), MOST_ARRIVING) && !_isStopped;
}

bool WorkQueue::MayBegin() const {
   return _short.first || (CountReady() > 0 && _atWorkCount < _places);
}

// Waits until an item may begin, or none is left.
void WorkQueue::AwaitPlace(std::unique_lock<std::mutex>& lock) {
   while (CountReady() > 0 && !MayBegin() && !_isStopped) {
      const pid_t thread = _atWork[_nextLook++ % _places];
      const bool isExtraDue = _nextExtra.GetRest() == 0;
      if (isExtraDue)
         _nextExtra = Deadline::After(EXTRA_PERIOD);
      lock.unlock();
      const bool mustLeave = (isExtraDue && AllowsExtra()) || IsAsleep(thread);
      if (!mustLeave)
         usleep(LOOK_PERIOD);
      lock.lock();
      if (mustLeave)
         LeavePlace(thread);
   }
}

void WorkQueue::LeavePlace(pid_t thread) {
   pid_t* const end = _atWork + _atWorkCount;
   pid_t* const place = std::find(_atWork, end, thread);
   if (place != end)
      *place = _atWork[--_atWorkCount];
}

WorkItem* WorkQueue::TakeFirst(pid_t thread) {
   if (!MayBegin() || _isStopped)
      return nullptr;
   Line& line = _short.first ? _short : _others;
   if (&line == &_others)
      _atWork[_atWorkCount++] = thread;
   --line.length;
   if (_others.length == 0 && IsPoolWanted())
      isPoolWanted = false;
   return std::exchange(line.first, line.first->_next);
}

// For a thread that leaves items in the queue. Releases the lock.
void WorkQueue::SendForServer(std::unique_lock<std::mutex> lock) {
   if (_running >= MOST_RUNNING && _others.length > 0)
      isPoolWanted = true;
   if (!IsServerMissing())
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
   // Items that still run when the process exits would use static objects that are destroyed already. A
   // forked child has no such items: the threads stayed behind.
   static const pid_t owner = getpid();
   static const int isRegistered = std::atexit([] {
      if (getpid() == owner)
         GetLasting<WorkQueue>().Stop(EXIT_TIME);
   });
   (void)isRegistered;

   // What is queued in a forked child is the parent's work, on the parent's connections.
   if (getpid() != owner || !StartServingThread(RunServer, this)) {
      // The next thread that becomes free takes the item, and each further item tries again to start a
      // thread. Another one may have become idle meanwhile, because this one seemed to be on its way.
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
   const pid_t self = gettid();
   std::unique_lock<std::mutex> lock(_lock);
   Bell* bell = Pop(_spare);
   if (!bell)
      bell = new (std::nothrow) Bell;  // without one the thread takes what is in the queue, and ends
   do {
      AwaitPlace(lock);
      --_arriving;
      while (WorkItem* item = TakeFirst(self)) {
         ++_running;
         SendForServer(std::move(lock));
         isRunningItem = true;
         item->Run();
         isRunningItem = false;
         lock = std::unique_lock<std::mutex>(_lock);
         --_running;
         LeavePlace(self);
         if (_isStopped)
            _itemEnded.notify_all();
      }
   } while (WaitForCall(bell, lock));
   if (bell)
      Push(_spare, bell);
   --_threads;
}

// False when nobody needed the thread for a while.
bool WorkQueue::WaitForCall(Bell* bell, std::unique_lock<std::mutex>& lock) {
   if (IsServerMissing()) {  // perhaps no other thread can start, and those at work wait for what is left
      ++_arriving;
      return true;
   }
   if (!bell)
      return false;
   Push(_idle, bell);
   const auto isCalled = [bell] { return bell->isCalled; };
   if (Deadline::After(IDLE_TIME).WaitUntil(bell->wake, lock, isCalled)) {
      bell->isCalled = false;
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
