#pragma once

#include <functional>
#include <map>
#include <string>

#include <lumarin/exception.h>
#include <lumarin/functor.h>
#include <lumarin/visibility.h>

// Work for later, on the process's thread pool, and what belongs to a single thread.
//
// Everything here works on any thread, also on one that the host started, and at any time, also before main
// and in exit handlers. A callback given to the pool never runs inside the call that hands it over, so the
// caller may hold locks that the callback takes. What a callback throws is logged, and the pool goes on.
//
// Threads stay behind in a fork, so a forked child has no pool and can't serve. A daemon forks before it
// first uses the pool, a timer or a service; any other child goes on to exec. One that exits instead leaves
// its parent's clients, connections and programs alone. Its exit handlers are cut off after a second, since
// they may wait for a thread that stayed behind.
//
// Durations are microseconds.

namespace LUMARIN_PUBLIC Lumarin {

struct ThreadRecord;

namespace System {

// Keys of thread-local values. A key is never 0 and never given out twice, so a released one is simply no
// longer used; its values go with their threads.
int ReserveTlsKey();
void ReleaseTlsKey(int key);

// A thread, as seen by itself: only the thread that it stands for may call it.
class Thread {
public:
   // The thread's own value under the key, borrowed; null when there is none.
   Object* GetTls(int key);
   // Holds the value until the thread ends or sets another; null clears.
   void SetTls(int key, Object* value);
   void Sleep(long long duration);

private:
   friend struct Lumarin::ThreadRecord;
   Thread() {}
   Thread(const Thread&) = delete;

   std::map<int, Ref<Object>> _values;
};
Thread* GetThisThread();

// Says what the calling thread is doing while the scope lives. A fatal stop prints it.
class ThreadState {
public:
   explicit ThreadState(const std::string& text);
   // For what is done often: the text is made only when it is printed.
   explicit ThreadState(std::function<std::string()> describe);
   ThreadState(const ThreadState&) = delete;
   ~ThreadState();

private:
   const std::function<std::string()> _describe;
};

// Calls `work` on this thread as soon as the thread holds no reader/writer lock any more; at once if it holds
// none. This is for news that makes other threads look at what the lock guards: if they heard it earlier,
// they would all wait for the lock.
//
// The work runs within the Unlock that gives up the thread's last such lock, after the lock is free, in the
// order of the calls. The object that was locked may be gone by then. The work may lock and unlock again;
// what it passes to this function runs after the work that waits already. What it throws is logged.
void CallWhenUnlocked(const Functor<void>& work);

// Something that will happen later and can be called off. It can carry an object for its user. Only one
// thread at a time may set or read that object.
class ScheduledItem : public virtual Object {
public:
   // Calls it off without waiting. False when it has begun or is over:
   // then the callback may still be running.
   virtual bool Cancel() = 0;
   virtual Object* GetData() = 0;
   virtual void SetData(Object* data) = 0;
};

class ScheduledItemMixin : public virtual ScheduledItem {
public:
   Object* GetData() override;
   void SetData(Object* data) override;

private:
   Ref<Object> _data;
};

// An item that a functor calls off.
class CancellableItem : public ScheduledItemMixin, public ObjectImpl {
public:
   explicit CancellableItem(const Functor<bool>& cancel);
   bool Cancel() override;

protected:
   Functor<bool> cancelFn;
};

// The process's threads for work items. Items begin in the order in which they were queued, several at once.
// An item may wait for another one: while work waits and no thread is idle, the pool grows, up to 1000
// threads. All of these may be waiting for a timer, so timers go first and have a few threads more. A timer's
// callback should therefore wait for nothing. When the process exits, no further item begins, and those that
// run get a second to end.
class ThreadPool {
public:
   void QueueWork(const Functor<void>& work);

   // Calls done(error, count). The pool owns the error, which may be null, and deletes it afterwards.
   void PostCompletion(Exception* error, int count, const Functor<void, Exception*, int>& done);

   // Calls done(out) when the delay is over, with 0 or less at once. `out` is set before that can happen.
   // The functor is released after the call or when the item is cancelled.
   void ScheduleTimer(const Functor<void, ScheduledItem*>& done, long long delay, Ref<ScheduledItem>& out);
};
ThreadPool* GetThreadPool();  // never null

}  // namespace System
}  // namespace Lumarin
