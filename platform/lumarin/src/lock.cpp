#include <lumarin/lock.h>

#include "foreign_call.h"
#include "thread_record.h"

namespace Lumarin {
namespace System {

namespace {
const char F_SOURCE[] = "platform/lumarin/lock";
}

LockableObjectImpl::LockableObjectImpl() {}
LockableObjectImpl::LockableObjectImpl(const LockableObjectImpl& other)
   : Object(other), LockableObject(other), ObjectImpl(other) {}

void LockableObjectImpl::Lock() {
   if (!IsLocked()) {
      _mutex.lock();
      _owner.store(pthread_self(), std::memory_order_relaxed);
   }
   ++_depth;
}

void LockableObjectImpl::Unlock() {
   LUMARIN_ASSERT(IsLocked(), "IsLocked()", F_SOURCE);
   if (--_depth == 0) {
      _owner.store(0, std::memory_order_relaxed);
      _mutex.unlock();
   }
}

// No order is needed: a thread finds its own number only if it stored it itself.
bool LockableObjectImpl::IsLocked() const {
   return _owner.load(std::memory_order_relaxed) == pthread_self();
}

void WaitableObjectImpl::Wait() {
   LUMARIN_ASSERT(IsLocked() && _depth == 1, "IsLocked() && _depth == 1", F_SOURCE);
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
   int reads = 0;
   int writes = 0;
   std::size_t latest = 0;  // places in the thread's list
   std::size_t latestWrite = 0;
};

OwnHolds FindHolds(const void* lock) {
   const std::vector<ThreadRecord::LockHold>& all = GetThreadRecord().lockHolds;
   OwnHolds own;
   for (std::size_t i = 0; i < all.size(); ++i) {
      if (all[i].lock == lock) {
         own.latest = i;
         if (all[i].isWrite) {
            own.latestWrite = i;
         }
         ++(all[i].isWrite ? own.writes : own.reads);
      }
   }
   return own;
}

void AddHold(const void* lock, bool isWrite) {
   GetThreadRecord().lockHolds.push_back({lock, isWrite});
}

ThreadRecord::LockHold& GetHold(std::size_t place) {
   return GetThreadRecord().lockHolds[place];
}

void RemoveHold(std::size_t place) {
   std::vector<ThreadRecord::LockHold>& all = GetThreadRecord().lockHolds;
   all.erase(all.begin() + place);
}

}  // namespace

RWLockableObjectImpl::RWLockableObjectImpl(LockMode) {}
RWLockableObjectImpl::RWLockableObjectImpl(const RWLockableObjectImpl& other)
   : Object(other), RWLockableObject(other), RWLockableNotifiedObject(other), ObjectImpl(other) {}

void RWLockableObjectImpl::ReadLock() {
   const bool isHeld = !IsUnlocked();
   AddHold(this, false);
   if (!isHeld) {
      _lock.LockShared();
   }
}

void RWLockableObjectImpl::WriteLock() {
   const OwnHolds own = FindHolds(this);
   // A reader would wait for itself.
   LUMARIN_ASSERT(own.writes > 0 || own.reads == 0, "!IsReadLocked()", F_SOURCE);
   AddHold(this, true);
   if (own.writes == 0) {
      _lock.LockExclusive();
   }
}

void RWLockableObjectImpl::Unlock() {
   const OwnHolds own = FindHolds(this);
   LUMARIN_ASSERT(own.reads + own.writes > 0, "!IsUnlocked()", F_SOURCE);
   const bool endsWriting = own.writes == 1 && GetHold(own.latest).isWrite;
   if (endsWriting) {
      NotifyBeforeRelease();
   }
   RemoveHold(own.latest);
   if (endsWriting) {
      own.reads > 0 ? _lock.Downgrade() : _lock.UnlockExclusive();
   } else if (own.writes == 0 && own.reads == 1) {
      _lock.UnlockShared();
   }
}

bool RWLockableObjectImpl::UpgradeReadLock() {
   const OwnHolds own = FindHolds(this);
   LUMARIN_ASSERT(own.reads + own.writes > 0, "!IsUnlocked()", F_SOURCE);
   if (own.writes == 0 && !_lock.Upgrade()) {
      return false;
   }
   GetHold(own.latest).isWrite = true;
   return true;
}

void RWLockableObjectImpl::DowngradeWriteLock() {
   const OwnHolds own = FindHolds(this);
   LUMARIN_ASSERT(own.writes > 0, "IsWriteLocked()", F_SOURCE);
   if (own.writes == 1) {
      NotifyBeforeRelease();
   }
   GetHold(own.latestWrite).isWrite = false;
   if (own.writes == 1) {
      _lock.Downgrade();
   }
}

bool RWLockableObjectImpl::IsReadLocked() const {
   return FindHolds(this).reads > 0;
}

bool RWLockableObjectImpl::IsWriteLocked() const {
   return FindHolds(this).writes > 0;
}

bool RWLockableObjectImpl::IsUnlocked() const {
   const OwnHolds own = FindHolds(this);
   return own.reads + own.writes == 0;
}

void RWLockableObjectImpl::NotifyBeforeRelease() {
   CallForeign("Error before write lock release: %1", [this] { BeforeWriteLockRelease(); });
}

}  // namespace System
}  // namespace Lumarin
