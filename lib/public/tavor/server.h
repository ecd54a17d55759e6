#pragma once

// The server side of calls.
//
// Each transport turns a call into one activation and hands it to the adapter server, which checks it, finds
// the object, runs the method on the platform's thread pool and answers through the activation's response.
//
//    Lumarin::Ref<AdapterServer> server;
//    CreateDefaultAdapterServer(server);
//    SetAdapterServer(server);
//    server->AddActivationValidator(new PrivilegeChecker(resolver, true));
//    server->RegisterManagedObject(inventory);
//
// Validators and filters are added before the first call arrives. Any thread may call everything else.
// `Lumarin::Service::LookupObject` (lumarin/app.h) finds a registered object by its id.

#include <mutex>
#include <string>

#include <lumarin/functor.h>
#include <lumarin/object.h>
#include <lumarin/session.h>
#include <boost/shared_ptr.hpp>
#include <boost/unordered_set.hpp>

#include <tavor/fault.h>
#include <tavor/managedObject.h>
#include <tavor/managedType.h>
#include <tavor/requestContext.h>

namespace Lumarin {
namespace Crypto {
class Certificate;
}
}  // namespace Lumarin

namespace TAVOR_PUBLIC Tavor {

class Activation;
class PropertyProvider;

// Where the outcome of a call goes. It gets one of the two calls, once.
class ActivationResponse : public virtual Lumarin::Object {
public:
   virtual void SetDone(Any* result) = 0;  // null for a method without a result
   virtual void SetError(MethodFault* fault) = 0;
   // For a method that will answer later, and calls this before: does the work on a pool thread when the
   // caller has gone. Where that can't be told, it is never done.
   virtual void WhenGone(const Lumarin::Functor<void>&) {}
   // For whoever makes a long answer, and calls this meanwhile: it takes this many bytes more already. They
   // count against the ceiling for all clients (lumarin/http_server.h). False when the caller has gone,
   // perhaps for that reason, or has an answer: the work is in vain.
   virtual bool AddHeldBytes(long long) { return true; }
};

// May refuse a call: it then answers the activation itself and returns false.
class ActivationValidator : public virtual Lumarin::Object {
public:
   virtual bool Validate(Activation* activation) = 0;
};

// May replace a result or a fault on its way out. `out` already holds `in`.
class ActivationResponseFilter : public virtual Lumarin::Object {
public:
   virtual void Filter(Activation* activation, Any* in, Lumarin::Ref<Any>& out) = 0;
};

// One served call.
class Activation : public Lumarin::ObjectImpl {
public:
   // The key of the operation id in the log context of a thread, where the standard log finds it and a host's
   // sink may. The default server sets it while it runs a call: to the text "operationID" of the caller's
   // request context, or else to a number. Code that carries a call's work to another thread sets it there
   // again.
   static const char* const OP_ID;

   // One argument for each parameter of the method; null for an optional one that was left out.
   Activation(MoRef* target, ManagedMethod* method, const Lumarin::RefVector<Any>& arguments,
              Lumarin::Session* session, RequestContext* requestContext, ActivationResponse* response,
              Version* version = nullptr, const boost::shared_ptr<std::string>& requestText = {},
              long long clockTolerance = 0);

   // Finds the token with which the caller proved who it is, and verifies it. If the token is for the holder
   // of a key, the request must be signed with that key; any other token is good in everybody's hands. False,
   // with a line in the log, when there is none or anything about it is wrong; `token` is empty then.
   bool FindSamlToken(const Lumarin::RefList<const Lumarin::Crypto::Certificate>& trusted,
                      boost::shared_ptr<const Quillet::SamlToken>& token);

   Lumarin::Ref<MoRef> _target;
   Lumarin::Ref<ManagedMethod> _method;
   Lumarin::RefVector<Any> _arguments;
   Lumarin::Ref<Lumarin::Session> _session;
   Lumarin::Ref<RequestContext> _requestContext;
   Lumarin::Ref<ActivationResponse> _response;
   // Set by an operation that will complete the response itself, later and perhaps from another thread. It
   // holds the activation or its response until then; if it lets go of both, the caller gets a `SystemError`.
   // The first answer counts, and later ones are dropped, from whichever thread.
   bool _completedLater;
   // What must live as long as the activation.
   boost::unordered_set<Lumarin::Ref<Lumarin::Object>> _keptAlive;
   // The thread went back to the process's own identity for this call.
   bool _rootForced;
   Lumarin::Ref<Version> _version;               // null when the transport has none
   boost::shared_ptr<std::string> _requestText;  // as received; only of requests with a security header
   long long _clockTolerance;                    // of token checks, in seconds

   void DecRef() const override;

private:
   friend class ActivationResponder;

   mutable std::mutex _releaseLock;
   bool _isHeldByResponder = false;  // guarded by _releaseLock
};

class AdapterServer : public virtual Lumarin::Object {
public:
   virtual void Invoke(Activation* activation) = 0;
   // Returns at once; the call runs on a pool thread.
   virtual void Invoke_Task(Activation* activation) = 0;
   virtual bool ValidateActivation(Activation* activation) = 0;
   virtual void FilterResponse(Activation* activation, Any* result, Lumarin::Ref<Any>& out) = 0;
   virtual void AddActivationValidator(ActivationValidator* validator) = 0;
   virtual void AddActivationResponseFilter(ActivationResponseFilter* filter) = 0;
   // Throws `NotFoundException` for an unknown object or one of another type, `TypeMismatchException` for one
   // that provides no properties.
   virtual void GetPropertyProvider(MoRef* reference, Lumarin::Ref<PropertyProvider>& out) = 0;
   virtual void RegisterManagedObject(ManagedObject* object) = 0;
   // Takes away whatever is registered under the object's id.
   virtual void UnregisterManagedObject(ManagedObject* object) = 0;
};

void CreateDefaultAdapterServer(Lumarin::Ref<AdapterServer>& out);

// The process-wide server. Null takes it away; a second one is installed only after that. A host that ends
// leaves it installed: the last answers to watchers need it.
void SetAdapterServer(AdapterServer* server);
AdapterServer* GetAdapterServer();

// The call that this thread works for; null outside.
void SetCurrentActivation(Activation* activation);
Activation* GetCurrentActivation();

// An object id that only one session may address, and the test for it.
std::string MakeSessionPrivateMoId(Lumarin::Session* session);
bool IsMoIdAllowedForSession(const std::string& id, Lumarin::Session* session, bool& isPrivate);

}  // namespace Tavor
