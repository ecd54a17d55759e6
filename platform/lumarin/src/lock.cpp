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

// The state of a reader/writer lock: the number of reading threads, or F_WRITER, and F_WAITERS while the
// queue is not empty. A free lock is taken and given back with one step of the state. With F_WAITERS set only
// the queue's first one gets in, and whoever gives the lock back lets in those whose turn it is.
namespace {

const unsigned F_READER = 1;
const unsigned F_WRITER = 1u << 31;
const unsigned F_WAITERS = 1u << 30;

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

struct RWLockableObjectImpl::Waiter {
   explicit Waiter(Access wanted) : access(wanted) {}

   const Access access;
   bool isAdmitted = false;
   std::condition_variable wake;
   Waiter* next = nullptr;
};

RWLockableObjectImpl::RWLockableObjectImpl(LockMode) {}
RWLockableObjectImpl::RWLockableObjectImpl(const RWLockableObjectImpl& other)
   : Object(other), RWLockableObject(other), RWLockableNotifiedObject(other), ObjectImpl(other) {}

void RWLockableObjectImpl::ReadLock() {
   const bool isHeld = !IsUnlocked();
   AddHold(this, false);
   if (!isHeld) {
      Acquire(READ);
   }
}

void RWLockableObjectImpl::WriteLock() {
   const OwnHolds own = FindHolds(this);
   // A reader would wait for itself.
   LUMARIN_ASSERT(own.writes > 0 || own.reads == 0, "!IsReadLocked()", F_SOURCE);
   AddHold(this, true);
   if (own.writes == 0) {
      Acquire(WRITE);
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
      Release(own.reads > 0 ? F_WRITER - F_READER : F_WRITER);
   } else if (own.writes == 0 && own.reads == 1) {
      Release(F_READER);
   }
}

bool RWLockableObjectImpl::UpgradeReadLock() {
   const OwnHolds own = FindHolds(this);
   LUMARIN_ASSERT(own.reads + own.writes > 0, "!IsUnlocked()", F_SOURCE);
   if (own.writes == 0 && !Acquire(UPGRADE)) {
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
      Release(F_WRITER - F_READER);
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

// False only for an upgrade while another thread upgrades.
bool RWLockableObjectImpl::Acquire(Access access) {
   if (TryAcquire(access, false)) {
      return true;
   }
   std::unique_lock<std::mutex> lock(_queueLock);
   Waiter waiter(access);
   if (!Enqueue(waiter)) {
      return false;
   }
   AdmitWaiters();  // the lock may have become free meanwhile
   waiter.wake.wait(lock, [&waiter] { return waiter.isAdmitted; });
   return true;
}

// One step of the state, if the other holders allow it. Who is not the queue's first one also gives way to
// the queue, except an upgrading reader, for whom the whole queue waits.
bool RWLockableObjectImpl::TryAcquire(Access access, bool isFirst) {
   static const struct {
      unsigned looksAt;
      unsigned expected;
      unsigned added;
   } steps[] = {
      {F_WRITER, 0, F_READER},                     // READ
      {~F_WAITERS, 0, F_WRITER},                   // WRITE
      {~F_WAITERS, F_READER, F_WRITER - F_READER}  // UPGRADE
   };
   const auto& step = steps[access];
   const unsigned looksAt = step.looksAt | (isFirst || access == UPGRADE ? 0 : F_WAITERS);
   unsigned state = _state.load(std::memory_order_relaxed);
   while ((state & looksAt) == step.expected) {
      if (_state.compare_exchange_weak(state, state + step.added, std::memory_order_acq_rel)) {
         return true;
      }
   }
   return false;
}

void RWLockableObjectImpl::Release(unsigned share) {
   const unsigned before = _state.fetch_sub(share, std::memory_order_acq_rel);
   const unsigned holders = (before & ~F_WAITERS) - share;
   if ((before & F_WAITERS) && holders <= F_READER) {
      const std::lock_guard<std::mutex> lock(_queueLock);
      AdmitWaiters();
   }
}

// Queues the waiter; an upgrading one goes first. Needs _queueLock.
bool RWLockableObjectImpl::Enqueue(Waiter& waiter) {
   if (waiter.access == UPGRADE) {
      if (_firstWaiter && _firstWaiter->access == UPGRADE) {
         return false;
      }
      waiter.next = _firstWaiter;
      _firstWaiter = &waiter;
   } else {
      (_firstWaiter ? _lastWaiter->next : _firstWaiter) = &waiter;
   }
   if (!waiter.next) {
      _lastWaiter = &waiter;
   }
   _state.fetch_or(F_WAITERS, std::memory_order_acq_rel);
   return true;
}

// Lets in everybody whose turn it is. Needs _queueLock.
void RWLockableObjectImpl::AdmitWaiters() {
   while (_firstWaiter && TryAcquire(_firstWaiter->access, true)) {
      Waiter* const admitted = _firstWaiter;
      _firstWaiter = admitted->next;
      admitted->isAdmitted = true;
      admitted->wake.notify_one();
   }
   if (!_firstWaiter) {
      _state.fetch_and(~F_WAITERS, std::memory_order_acq_rel);
   }
}

}  // namespace System
}  // namespace Lumarin
