#pragma once

#include <lumarin/exception.h>
#include <lumarin/functor.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace System {
int ReserveTlsKey();
void ReleaseTlsKey(int key);
class Thread {
public:
   Object* GetTls(int key);
   void SetTls(int key, Object* value);
   void Sleep(long long duration);
};
Thread* GetThisThread();

class ThreadState {  // the Parts' AddThreadState, as a scope object
public:
   explicit ThreadState(const std::string& text);
   ThreadState(const ThreadState&) = delete;
   ~ThreadState();
};

class ScheduledItem : public virtual Object {
public:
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

class CancellableItem : public ScheduledItemMixin, public ObjectImpl {
public:
   explicit CancellableItem(const Functor<bool>& cancel);
   bool Cancel() override;  // returns cancelFn()
protected:
   Functor<bool> cancelFn;
};

class ThreadPool {
public:
   void QueueWork(const Functor<void>& work);
   void PostCompletion(Exception* error, int count, const Functor<void, Exception*, int>& done);
   void ScheduleTimer(const Functor<void, ScheduledItem*>& done, long long delay, Ref<ScheduledItem>& out);
};
ThreadPool* GetThreadPool();  // never null
}  // namespace System

}  // namespace Lumarin
