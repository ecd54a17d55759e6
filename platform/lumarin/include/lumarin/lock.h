#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include <pthread.h>

#include <lumarin/object.h>
#include <lumarin/shared_lock.h>
#include <lumarin/visibility.h>

// Objects that can be locked.
//
// A class that has its own data to guard derives from one of the Impl classes; a lock that stands alone comes
// from the system factory. Every lock is recursive, and its queries speak of the calling thread only, so that
// code can assert that it holds what it needs. Take locks through the Scoped classes.
//
// Unlocking may be the last that a thread does with an object, so hold a reference to it until then.

namespace LUMARIN_PUBLIC Lumarin {
namespace System {

class LockableObject : public virtual Object {
public:
   virtual void Lock() = 0;
   virtual void Unlock() = 0;
   virtual bool IsLocked() const = 0;
};

// A copy has a mutex of its own, which nobody holds.
class LockableObjectImpl : public virtual LockableObject, public ObjectImpl {
public:
   LockableObjectImpl();
   LockableObjectImpl(const LockableObjectImpl&);
   LockableObjectImpl& operator=(const LockableObjectImpl&) { return *this; }
   void Lock() override;
   void Unlock() override;
   bool IsLocked() const override;

private:
   friend class WaitableObjectImpl;

   std::mutex _mutex;
   std::atomic<pthread_t> _owner{0};
   int _depth = 0;  // the owner's
};

// A lock whose holders can wait for each other's news.
class WaitableObjectImpl : public LockableObjectImpl {
public:
   // Gives the lock up until another thread signals, or for no reason: wait in a loop that looks again. The
   // caller holds the lock exactly once.
   void Wait();
   void SignalAll();

private:
   std::condition_variable _signal;
};

// Many threads may read at once, or one may write.
//
// A thread that has the lock gets it again at once, also while others wait; only the step from reading to
// writing takes UpgradeReadLock. Unlock undoes the thread's latest lock of either kind. New readers wait for
// a waiting writer.
class RWLockableObject : public virtual Object {
public:
   enum LockMode { LOCK_MODE_DEFAULT = 2 };  // the only value in use; without meaning

   virtual void ReadLock() = 0;
   virtual void WriteLock() = 0;
   virtual void Unlock() = 0;

   // Makes the thread's latest lock a write lock, once the other readers are gone. False, with the read lock
   // kept, when another thread is upgrading already: both would wait for each other.
   virtual bool UpgradeReadLock() = 0;

   // Makes the thread's latest write lock a read lock; no writer gets in between.
   virtual void DowngradeWriteLock() = 0;

   virtual bool IsReadLocked() const = 0;
   virtual bool IsWriteLocked() const = 0;
   virtual bool IsUnlocked() const = 0;
};

class RWLockableNotifiedObject : public virtual RWLockableObject {
public:
   // Called on the writing thread before others see what it wrote, with the lock still held. It may lock the
   // object again. What it throws is logged, and the lock is released all the same.
   virtual void BeforeWriteLockRelease() {}
};

class RWLockableObjectImpl : public virtual RWLockableNotifiedObject, public ObjectImpl {
public:
   explicit RWLockableObjectImpl(LockMode mode = LOCK_MODE_DEFAULT);
   RWLockableObjectImpl(const RWLockableObjectImpl&);
   RWLockableObjectImpl& operator=(const RWLockableObjectImpl&) { return *this; }
   void ReadLock() override;
   void WriteLock() override;
   void Unlock() override;
   bool UpgradeReadLock() override;
   void DowngradeWriteLock() override;
   bool IsReadLocked() const override;
   bool IsWriteLocked() const override;
   bool IsUnlocked() const override;

private:
   void NotifyBeforeRelease();

   Detail::SharedLock _lock;
};

// Each holds the lock while it lives.
class ScopedLock {
public:
   explicit ScopedLock(LockableObject* lock) : _lock(lock) { _lock->Lock(); }
   ScopedLock(const ScopedLock&) = delete;
   ~ScopedLock() { _lock->Unlock(); }

private:
   LockableObject* const _lock;
};

class ScopedReadLock {
public:
   explicit ScopedReadLock(RWLockableObject* lock) : _lock(lock) { _lock->ReadLock(); }
   ScopedReadLock(const ScopedReadLock&) = delete;
   ~ScopedReadLock() { _lock->Unlock(); }

private:
   RWLockableObject* const _lock;
};

class ScopedWriteLock {
public:
   explicit ScopedWriteLock(RWLockableObject* lock) : _lock(lock) { _lock->WriteLock(); }
   ScopedWriteLock(const ScopedWriteLock&) = delete;
   ~ScopedWriteLock() { _lock->Unlock(); }

private:
   RWLockableObject* const _lock;
};

}  // namespace System
}  // namespace Lumarin
