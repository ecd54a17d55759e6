#include <tavor/localMoAdapter.h>

#include <mutex>

#include <tavor/impersonate.h>
#include "pendingCall.h"
#include "tavor/server/activationScope.h"
#include "tavor/server/argumentCheck.h"
#include "tavor/server/directServer.h"
#include "tavor/types/stub.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::System::ScheduledItem;
using Lumarin::System::ScopedLock;

class BlockingActivationResponse : public virtual ActivationResponse,
                                   public Lumarin::System::WaitableObjectImpl {
public:
   void SetDone(Any* result) override { Set(result, nullptr); }
   void SetError(MethodFault* fault) override { Set(nullptr, fault); }

   void GetOutcome(Ref<Any>& result) {
      const ScopedLock lock(this);
      while (!_done)
         Wait();
      if (_fault != nullptr)
         _fault->Throw();
      result = _result;
   }

private:
   void Set(Any* result, MethodFault* fault) {
      const Ref<BlockingActivationResponse> self(this);  // the caller may be gone before the lock is
      const ScopedLock lock(this);
      _result = result;
      _fault = fault;
      _done = true;
      SignalAll();
   }

   // Guarded by the lock.
   bool _done = false;
   Ref<Any> _result;
   Ref<MethodFault> _fault;
};

class DeferredActivationResponse : public virtual ActivationResponse, public PendingCall {
public:
   using PendingCall::PendingCall;

   void SetDone(Any* result) override {
      if (Claim())
         Complete(nullptr, result);
   }
   void SetError(MethodFault* fault) override {
      if (Claim())
         Complete(fault, nullptr);
   }
};

// To the method, this thread looks like one of the pool's.
void RunOnThisThread(DirectAdapterServer* server, Activation* activation) {
   ForceRootOnStack processIdentity;  // needs the caller's activation to begin and to end
   {
      const ActivationScope noActivation(nullptr);
      const NoThreadContextScope noContext;
      server->InvokeHere(activation);
   }
   processIdentity.UnforceRoot();  // a user who is refused by now gets a fault; the destructor would stop
}

// What a call notes in its context is for that call, as it is over SOAP. And the caller's scopes may end
// before the pool has begun it.
Ref<RequestContext> CopyContext(RequestContext* context) {
   Ref<RequestContext> copy;
   if (context != nullptr)
      context->Merge(context, copy);
   return copy;
}

class LocalMoAdapter : public virtual StubAdapter, public Lumarin::ObjectImpl {
public:
   LocalMoAdapter(AdapterServer* server, Lumarin::Session* session, bool closeSession)
      : _closeSession(closeSession),
        _direct(dynamic_cast<DirectAdapterServer*>(server)),
        _adapterServer(server),
        _session(session != nullptr ? session : new SessionImpl()) {}

   void Invoke(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args, RequestContext* context,
               Ref<Any>& result) override {
      const Ref<BlockingActivationResponse> response(new BlockingActivationResponse());
      HandOver(Prepare(object, method, args, context, response), &AdapterServer::Invoke);
      response->GetOutcome(result);
   }

   // Waiting for a pool thread instead would hang the process once all of them make such calls.
   void Invoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                    RequestContext* context, Ref<Any>& result) override {
      const Ref<BlockingActivationResponse> response(new BlockingActivationResponse());
      if (_direct != nullptr)
         RunOnThisThread(_direct, Prepare(object, method, args, context, response).activation);
      else
         HandOver(Prepare(object, method, args, context, response), &AdapterServer::Invoke_Task);
      response->GetOutcome(result);
   }

   void StartInvoke(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                    RequestContext* context, const InvokeCompletion& completion,
                    Ref<ScheduledItem>& item) override {
      Start(object, method, args, context, completion, item, &AdapterServer::Invoke);
   }

   void StartInvoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                         RequestContext* context, const InvokeCompletion& completion,
                         Ref<ScheduledItem>& item) override {
      Start(object, method, args, context, completion, item, &AdapterServer::Invoke_Task);
   }

   void Terminate(const Lumarin::Exception*) override {
      std::unique_lock<std::mutex> lock(_lock);
      const Ref<AdapterServer> server = std::move(_adapterServer);
      const Ref<Lumarin::Session> session = std::move(_session);
      lock.unlock();
      if (_closeSession && session != nullptr)
         session->CloseSession();
   }

   void Close() override { Terminate(nullptr); }

   void GetBindingInfo(const std::type_info&, Ref<Lumarin::System::BindingInfo>& first,
                       Ref<Lumarin::System::BindingInfo>& second) override {
      first = second = nullptr;
   }

private:
   class SessionImpl : public Lumarin::SessionMixin, public Lumarin::ObjectImpl {};

   // Holds what the call needs, also when the adapter is closed meanwhile.
   struct Call {
      Ref<AdapterServer> server;
      Ref<Activation> activation;
   };

   Call Prepare(MoRef* object, ManagedMethod* method, const Lumarin::RefVector<Any>& args,
                RequestContext* context, ActivationResponse* response) {
      std::unique_lock<std::mutex> lock(_lock);
      Call call = {_adapterServer, nullptr};
      const Ref<Lumarin::Session> session = _session;
      lock.unlock();
      if (call.server == nullptr)
         throw Lumarin::InvalidStateException();
      call.activation = new Activation(object, method, args, session, CopyContext(context), response);
      CheckArguments(method, args, nullptr);
      if (Activation* caller = GetCurrentActivation())
         call.activation->_rootForced = caller->_rootForced;
      return call;
   }

   typedef void (AdapterServer::*InvokeForm)(Activation*);

   void Start(MoRef* object, ManagedMethod* method, const Lumarin::RefVector<Any>& args,
              RequestContext* context, const InvokeCompletion& completion, Ref<ScheduledItem>& item,
              InvokeForm invoke) {
      const Ref<DeferredActivationResponse> response(new DeferredActivationResponse(completion));
      const Call call = Prepare(object, method, args, context, response);
      StartCall(response, item, [&] { HandOver(call, invoke); });
   }

   static void HandOver(const Call& call, InvokeForm invoke) {
      const ActivationScope noActivation(nullptr);
      (call.server.Get()->*invoke)(call.activation);
   }

   const bool _closeSession;
   DirectAdapterServer* const _direct;  // the server, if it is of this class; used only while a Call holds it
   std::mutex _lock;
   Ref<AdapterServer> _adapterServer;  // guarded by _lock; null once closed
   Ref<Lumarin::Session> _session;     // the same
};

}  // namespace

void CreateLocalMoAdapter(Lumarin::Service::Logger*, AdapterServer* server, Lumarin::Session* session,
                          bool closeSession, Ref<StubAdapter>& out) {
   if (server == nullptr)
      throw Lumarin::InvalidArgumentException("server");
   out = new LocalMoAdapter(server, session, closeSession);
}

}  // namespace Tavor
