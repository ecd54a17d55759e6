#pragma once

#include <condition_variable>
#include <mutex>

#include <lumarin/object.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace System {
class LockableObject : public virtual Object {
public:
   virtual void Lock() = 0;
   virtual void Unlock() = 0;
   virtual bool IsLocked() const = 0;
};

class LockableObjectImpl : public virtual LockableObject, public ObjectImpl {
public:
   LockableObjectImpl();
   LockableObjectImpl(const LockableObjectImpl&);  // a mutex of its own
   void Lock() override;
   void Unlock() override;
   bool IsLocked() const override;
};

class WaitableObjectImpl : public LockableObjectImpl {
public:
   void Wait();
   void SignalAll();
};

class RWLockableObject : public virtual Object {
public:
   enum LockMode { LOCK_MODE_DEFAULT = 2 };  // the only value in use; without meaning
   virtual void ReadLock() = 0;
   virtual void WriteLock() = 0;
   virtual void Unlock() = 0;
   virtual bool UpgradeReadLock() = 0;
   virtual void DowngradeWriteLock() = 0;
   virtual bool IsReadLocked() const = 0;
   virtual bool IsWriteLocked() const = 0;
   virtual bool IsUnlocked() const = 0;
};

class RWLockableNotifiedObject : public virtual RWLockableObject {
public:
   virtual void BeforeWriteLockRelease() {}
};

class RWLockableObjectImpl : public virtual RWLockableNotifiedObject, public ObjectImpl {
public:
   explicit RWLockableObjectImpl(LockMode mode = LOCK_MODE_DEFAULT);
   void ReadLock() override;
   void WriteLock() override;
   void Unlock() override;
   bool UpgradeReadLock() override;
   void DowngradeWriteLock() override;
   bool IsReadLocked() const override;
   bool IsWriteLocked() const override;
   bool IsUnlocked() const override;
};

class ScopedLock {
public:
   explicit ScopedLock(LockableObject* lock);  // the two below: ReadLock, WriteLock
   ~ScopedLock();
};

class ScopedReadLock {
public:
   explicit ScopedReadLock(RWLockableObject* lock);
   ~ScopedReadLock();
};

class ScopedWriteLock {
public:
   explicit ScopedWriteLock(RWLockableObject* lock);
   ~ScopedWriteLock();
};
}  // namespace System

}  // namespace Lumarin
