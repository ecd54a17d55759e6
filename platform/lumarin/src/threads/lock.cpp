/*
 * Implements two kinds of lock that a thread may take again while it holds them. The mutex kind
 * keeps its holder and depth in the object and can also be waited on. The reader/writer kind lists
 * each hold in the thread's own record, and touches the shared lock only at the first hold, at the
 * last, and when reading and writing change places. The same list tells when a thread holds no
 * reader/writer lock any more, which is when its postponed work runs.
 */
#include <lumarin/lock.h>

#include "base/foreign_call.h"
#include "thread_record.h"

namespace Lumarin {
namespace System {

namespace {
const char SOURCE[] = "platform/lumarin/src/threads/lock";
}

LockableObjectImpl::LockableObjectImpl() {}
LockableObjectImpl::LockableObjectImpl(const LockableObjectImpl& other)
   : Object(other), LockableObject(other), ObjectImpl(other) {}

void LockableObjectImpl::Lock() {
   if (!LockableObjectImpl::IsLocked()) {
      _mutex.lock();
      _owner.store(pthread_self(), std::memory_order_relaxed);
   }
   ++_depth;
}

void LockableObjectImpl::Unlock() {
   LUMARIN_ASSERT(LockableObjectImpl::IsLocked(), "IsLocked()", SOURCE);
   if (--_depth == 0) {
      // Cleared while the mutex is still held: later, this could wipe out the number of the next
      // holder.
      _owner.store(0, std::memory_order_relaxed);
      _mutex.unlock();
   }
}

// No order is needed: a thread finds its own number only if it stored it itself.
bool LockableObjectImpl::IsLocked() const {
   return _owner.load(std::memory_order_relaxed) == pthread_self();
}

// Gives the lock up while it sleeps, so the caller must hold it exactly once. It can also return
// without a signal, so callers have to check their condition again.
void WaitableObjectImpl::Wait() {
   LUMARIN_ASSERT(IsLocked() && _depth == 1, "IsLocked() && _depth == 1", SOURCE);
   // Others lock while this thread sleeps, and must find depth 0 and no owner. Both are set again
   // once the mutex is back.
   _depth = 0;
   _owner.store(0, std::memory_order_relaxed);
   std::unique_lock<std::mutex> lock(_mutex, std::adopt_lock);
   _signal.wait(lock);
   lock.release();  // it stays locked
   _owner.store(pthread_self(), std::memory_order_relaxed);
   _depth = 1;
}

void WaitableObjectImpl::SignalAll() {
   _signal.notify_all();
}

namespace {

// What the calling thread holds of one lock.
struct OwnHolds {
   // The counts and places are those from before the caller's change, while "all" is the live
   // list.
   explicit OwnHolds(const void* lock) : thread(GetThreadRecord()), all(thread.lockHolds) {
      for (std::size_t i = 0; i < all.size(); ++i) {
         if (all[i].lock != lock)
            continue;
         latest = i;
         if (all[i].isWrite) {
            latestWrite = i;
            ++writes;
         } else {
            ++reads;
         }
      }
   }

   ThreadRecord& thread;
   std::vector<ThreadRecord::LockHold>& all;
   std::size_t latest = 0;  // places in the list
   std::size_t latestWrite = 0;
   int reads = 0;
   int writes = 0;
};

void CallUnlockedWork(const Functor<void>& work) {
   CallForeign("Unhandled exception in work that waited for a lock's release: %1", work);
}

// Work that locks and unlocks must not run the next work within itself: a thousand in a row would take a
// thousand times the stack.
void RunWorkWhenUnlocked(ThreadRecord& thread) {
   if (thread.runsWorkWhenUnlocked)
      return;
   thread.runsWorkWhenUnlocked = true;
   while (!thread.workWhenUnlocked.empty() && thread.lockHolds.empty()) {
      // Taken off the list before the call, since the work may add more to it. If it leaves a lock
      // held, the rest waits for a later Unlock.
      const Functor<void> work(std::move(thread.workWhenUnlocked.front()));
      thread.workWhenUnlocked.pop_front();
      CallUnlockedWork(work);
   }
   thread.runsWorkWhenUnlocked = false;
}

}  // namespace

// Only reader/writer holds postpone the work; a held LockableObjectImpl does not.
void CallWhenUnlocked(const Functor<void>& work) {
   ThreadRecord& thread = GetThreadRecord();
   if (thread.lockHolds.empty())
      CallUnlockedWork(work);
   else
      thread.workWhenUnlocked.push_back(work);
}

RWLockableObjectImpl::RWLockableObjectImpl(LockMode) {}
RWLockableObjectImpl::RWLockableObjectImpl(const RWLockableObjectImpl& other)
   : Object(other), RWLockableObject(other), RWLockableNotifiedObject(other), ObjectImpl(other) {}

void RWLockableObjectImpl::ReadLock() {
   const OwnHolds own(this);
   // Listed first: if the list can't grow, the lock has not been taken yet.
   own.all.push_back({this, false});
   // A thread counts as one reader however often it reads. Upgrade relies on that when it waits
   // for the count to fall to 1.
   if (own.reads + own.writes == 0)
      _lock.LockShared();
}

void RWLockableObjectImpl::WriteLock() {
   const OwnHolds own(this);
   // A reader would wait for itself.
   LUMARIN_ASSERT(own.writes > 0 || own.reads == 0, "!IsReadLocked()", SOURCE);
   own.all.push_back({this, true});
   if (own.writes == 0)
      _lock.LockExclusive();
}

void RWLockableObjectImpl::Unlock() {
   const OwnHolds own(this);
   LUMARIN_ASSERT(own.reads + own.writes > 0, "!IsUnlocked()", SOURCE);
   // After WriteLock and ReadLock, the first Unlock only drops the read hold, and the lock stays
   // exclusive. The second finds the one write hold in last place and ends writing.
   const bool endsWriting = own.writes == 1 && own.all[own.latest].isWrite;
   if (endsWriting)
      NotifyBeforeRelease();
   own.all.erase(own.all.begin() + own.latest);
   if (endsWriting)
      own.reads > 0 ? _lock.Downgrade() : _lock.UnlockExclusive();
   else if (own.writes == 0 && own.reads == 1)
      _lock.UnlockShared();
   // This object may be gone from here on.
   if (!own.thread.workWhenUnlocked.empty())
      RunWorkWhenUnlocked(own.thread);
}

// On false, another reader is already upgrading and waits for this one to leave, so the caller has
// to release its read hold.
bool RWLockableObjectImpl::UpgradeReadLock() {
   const OwnHolds own(this);
   LUMARIN_ASSERT(own.reads + own.writes > 0, "!IsUnlocked()", SOURCE);
   if (own.writes == 0 && !_lock.Upgrade())
      return false;
   own.all[own.latest].isWrite = true;
   return true;
}

void RWLockableObjectImpl::DowngradeWriteLock() {
   const OwnHolds own(this);
   LUMARIN_ASSERT(own.writes > 0, "IsWriteLocked()", SOURCE);
   if (own.writes == 1)
      NotifyBeforeRelease();
   // Of two write holds, one becomes a read hold here and the lock stays exclusive.
   own.all[own.latestWrite].isWrite = false;
   if (own.writes == 1)
      _lock.Downgrade();
}

bool RWLockableObjectImpl::IsReadLocked() const {
   return OwnHolds(this).reads > 0;
}

bool RWLockableObjectImpl::IsWriteLocked() const {
   return OwnHolds(this).writes > 0;
}

bool RWLockableObjectImpl::IsUnlocked() const {
   const OwnHolds own(this);
   return own.reads + own.writes == 0;
}

void RWLockableObjectImpl::NotifyBeforeRelease() {
   CallForeign("Error before write lock release: %1", [this] { BeforeWriteLockRelease(); });
}

}  // namespace System
}  // namespace Lumarin
