#pragma once

// The client side of managed objects.
//
// A stub stands for one remote object. Each call goes to its stub adapter, the transport, together with the
// request context of the call: the stub's own, with the calling thread's laid over it.
//
// Some calls that fail are logged as well: faults that come through the database as warnings, answers that
// can't be read as errors. A command-line tool that tells its user itself keeps all that off the terminal
// with `Lumarin::Service::GetDefaultLogger()->SetLevelMask(0)`.

#include <string>
#include <typeinfo>

#include <lumarin/functor.h>
#include <lumarin/object.h>
#include <lumarin/thread.h>

#include <tavor/managedObject.h>
#include <tavor/requestContext.h>

namespace Lumarin {
class Exception;
namespace System {
class BindingInfo;
}  // namespace System
}  // namespace Lumarin

namespace TAVOR_PUBLIC Tavor {

// Called once, when an asynchronous call ends: with the exception, or null and the result.
typedef Lumarin::Functor<void, Lumarin::System::ScheduledItem*, Lumarin::Exception*, Any*> InvokeCompletion;

// A transport of calls. The `_Task` forms are the ordinary ones; the others ask for the plain form of a task
// method. `item` receives the outstanding call, which can be cancelled. One that can't be started throws:
// then no completion comes, and `item` is what it was.
class StubAdapter : public virtual Lumarin::Object {
public:
   virtual void Invoke(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                       RequestContext* context, Lumarin::Ref<Any>& result) = 0;
   virtual void Invoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                            RequestContext* context, Lumarin::Ref<Any>& result) = 0;
   virtual void StartInvoke(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                            RequestContext* context, const InvokeCompletion& completion,
                            Lumarin::Ref<Lumarin::System::ScheduledItem>& item) = 0;
   virtual void StartInvoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                                 RequestContext* context, const InvokeCompletion& completion,
                                 Lumarin::Ref<Lumarin::System::ScheduledItem>& item) = 0;
   // Ends all outstanding calls with `reason`. A transport that can't throws `NotSupportedException`.
   virtual void Terminate(const Lumarin::Exception* reason);
   virtual void Close() = 0;
   virtual void GetBindingInfo(const std::type_info& kind, Lumarin::Ref<Lumarin::System::BindingInfo>& first,
                               Lumarin::Ref<Lumarin::System::BindingInfo>& second) = 0;
};

class Stub : public virtual ManagedObject {
public:
   virtual void _Invoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) = 0;
   virtual void _Invoke_Task(ManagedMethod* method, Lumarin::RefVector<Any>& args,
                             Lumarin::Ref<Any>& result) = 0;
   virtual void _StartInvoke(ManagedMethod* method, Lumarin::RefVector<Any>& args,
                             const InvokeCompletion& completion,
                             Lumarin::Ref<Lumarin::System::ScheduledItem>& item) = 0;
   virtual void _StartInvoke_Task(ManagedMethod* method, Lumarin::RefVector<Any>& args,
                                  const InvokeCompletion& completion,
                                  Lumarin::Ref<Lumarin::System::ScheduledItem>& item) = 0;
   virtual StubAdapter* _GetStubAdapter() = 0;
   virtual RequestContext* _GetRequestContext() = 0;
   // To be called before the stub is shared between threads.
   virtual void _SetRequestContext(RequestContext* context) = 0;
};

// The base of every stub class. Derived classes add `_GetType` and one operation for each method.
class StubImpl : public virtual Stub, public Lumarin::ObjectImpl {
public:
   StubImpl(const std::string& moId, StubAdapter* adapter, RequestContext* context);

   MoRef* _GetRef() override;
   void _Unregistered() override;

   void _Invoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) override;
   void _Invoke_Task(ManagedMethod* method, Lumarin::RefVector<Any>& args,
                     Lumarin::Ref<Any>& result) override;
   void _StartInvoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, const InvokeCompletion& completion,
                     Lumarin::Ref<Lumarin::System::ScheduledItem>& item) override;
   void _StartInvoke_Task(ManagedMethod* method, Lumarin::RefVector<Any>& args,
                          const InvokeCompletion& completion,
                          Lumarin::Ref<Lumarin::System::ScheduledItem>& item) override;
   StubAdapter* _GetStubAdapter() override;
   RequestContext* _GetRequestContext() override;
   void _SetRequestContext(RequestContext* context) override;

   // The context for one call of a method of `version`; null when neither thread nor stub has one.
   void GetEffectiveRequestContext(Version* version, Lumarin::Ref<RequestContext>& out);

private:
   const std::string _moId;
   Lumarin::AtomicRef<MoRef> _moRef;  // made on first use
   const Lumarin::Ref<StubAdapter> _adapter;
   Lumarin::Ref<RequestContext> _requestContext;
};

// While it lives, every call of this thread carries a named text.
//
//    InvokeContextOnStack scope(version, "operationID", id);
//    stub->Reboot();
//
// Scopes may be nested; each restores what it found. One thread makes, changes and destroys it.
class InvokeContextOnStack {
public:
   InvokeContextOnStack(Version* version, const std::string& key, const std::string& value);
   InvokeContextOnStack(const InvokeContextOnStack&) = delete;
   ~InvokeContextOnStack();

   void Reset(const std::string& key, const std::string& value);
   void Unset();
   void Swap(InvokeContextOnStack& other);

private:
   InvokeContextOnStack();

   bool _active;
   std::string _key;
   Lumarin::Ref<Any> _previous;
   Lumarin::Ref<Version> _version;
};

// Drops this thread's context. Not while one of its scopes is alive.
void ClearTlsRequestContext();

}  // namespace Tavor
