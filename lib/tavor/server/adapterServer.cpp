/*
 * Runs calls on registered objects, and keeps the adapter server that is installed for the
 * process. Invoke_Task queues a call for the thread pool, where InvokeHere runs it: first the
 * validators, then the lookup of the target, then the method, as the session's user and as the
 * thread's current activation. The outcome leaves through an ActivationResponder, which comes back
 * to FilterResponse when there are filters. Installing swaps a counted raw pointer under an
 * exclusive lock, and HoldAdapterServer reads it under a shared one.
 */
#include <atomic>
#include <mutex>
#include <shared_mutex>

#include <lumarin/app.h>
#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/striped_lock.h>

#include <qadel/core/faults.h>
#include <tavor/impersonate.h>
#include <tavor/knownCast.h>
#include <tavor/propertyProvider.h>
#include <tavor/server.h>
#include "activationResponder.h"
#include "activationScope.h"
#include "arrivals.h"
#include "directServer.h"
#include "installedServer.h"
#include "operationId.h"
#include "tavor/types/fitsType.h"
#include "tavor/types/kinds.h"

namespace Tavor {
namespace {

using Lumarin::Service::Logger;

const char* const SOURCE = "lib/tavor/server";

const int CURRENT_ACTIVATION = Lumarin::System::ReserveTlsKey();

std::atomic<AdapterServer*> installedServer{nullptr};  // with a reference; not released at exit
Lumarin::System::StripedLock installedLock;            // held by whoever reads it to take a reference
// True while the installed server is an AdapterServerImpl without validators and filters. It is a
// copy of that state, so asking for it takes no lock and doesn't touch the server.
std::atomic<bool> isInstalledOpen{false};

Logger* GetLogger() {
   return Lumarin::Service::GetApp()->GetLogger();
}

// A registered object. Many calls may want the same one, so each takes just one reference.
struct Target {
   Lumarin::Ref<Lumarin::Object> holder;
   ManagedObject* object = nullptr;
};

// `object` is the held object under its narrower type, and is good only as long as `holder` is. A
// missing id and an object of another type both come out as exceptions, which FindTarget tells
// apart.
Target LookupManagedObject(MoRef* reference) {
   Target target;
   Lumarin::Service::GetApp()->LookupObject(reference->GetId(), target.holder);
   target.object = KnownNarrow<ManagedObject>(target.holder.Get());
   return target;
}

// Whether the host can have seen the arguments of a call that failed. The dispatch function refuses what
// doesn't fit the method, and what a client of an older version can't give.
bool MayHaveBegun(ManagedObject* object, Activation* activation) {
   if (!object->_GetRef()->GetMoType()->IsA(activation->_method->GetMoType()))
      return false;
   Lumarin::RefVector<DataField> parameters;
   activation->_method->GetParameters(parameters);
   if (activation->_arguments.size() != parameters.size())
      return true;  // an `_Invoke` of the object's own has taken them
   for (std::size_t i = 0; i < parameters.size(); i++) {
      Any* argument = activation->_arguments[i];
      Type* type = parameters[i]->GetType();
      // A null fits an optional parameter, and also a required one whose kind isn't primitive. So
      // null for a required data object doesn't settle the matter, while null for a required
      // primitive means that the method was not reached.
      const bool fits = argument != nullptr
                           ? FitsType(argument->_GetType(), type)
                           : parameters[i]->IsOptional() || !IsPrimitiveKind(type->GetKind());
      if (!fits)
         return false;
   }
   return true;
}

class AdapterServerImpl : public virtual DirectAdapterServer, public Lumarin::ObjectImpl {
public:
   void Invoke(Activation* activation) override;
   void Invoke_Task(Activation* activation) override;
   bool InvokeHere(Activation* activation) override;
   // Nothing would refuse a call or change its answer.
   bool IsOpen() const { return _validators.empty() && _filters.empty(); }
   bool ValidateActivation(Activation* activation) override;
   void FilterResponse(Activation* activation, Any* result, Lumarin::Ref<Any>& out) override;
   void AddActivationValidator(ActivationValidator* validator) override {
      _validators.push_back(validator);
      Close();
   }
   void AddActivationResponseFilter(ActivationResponseFilter* filter) override {
      _filters.push_back(filter);
      Close();
   }
   void GetPropertyProvider(MoRef* reference, Lumarin::Ref<PropertyProvider>& out) override;
   Lumarin::Ref<PropertyProvider> FindPropertyProvider(MoRef* reference) override;
   void RegisterManagedObject(ManagedObject* object) override;
   void UnregisterManagedObject(ManagedObject* object) override;

private:
   // Only the installed server has a flag to clear; for another one, SetAdapterServer asks IsOpen
   // when it is installed. The lists only grow, so there is no way back to open from here.
   void Close() {
      if (GetAdapterServer() == this)
         isInstalledOpen = false;
   }
   bool FindTarget(Activation* activation, Target& out);
   void Call(Activation* activation, Target& target, bool& isAdmitted);

   Lumarin::RefVector<ActivationValidator> _validators;
   Lumarin::RefVector<ActivationResponseFilter> _filters;
};

// Refuses every call: the ways in are Invoke_Task and InvokeHere.
void AdapterServerImpl::Invoke(Activation*) {
   LUMARIN_LOG(GetLogger(), Logger::Error, "AdapterServerImpl::Invoke is not supported");
   throw Fault::NotSupported::Exception(new Fault::NotSupported());
}

void AdapterServerImpl::Invoke_Task(Activation* activation) {
   // The functor has its own reference to the activation, as the caller may let go of it before a
   // pool thread gets there.
   Lumarin::System::GetThreadPool()->QueueWork(
      Lumarin::MakeFunctor(this, &AdapterServerImpl::InvokeHere, Lumarin::Ref<Activation>(activation)));
}

// Whatever happens in here, the caller gets an answer.
bool AdapterServerImpl::InvokeHere(Activation* activation) {
   const OperationIdScope operation(MakeOperationId(activation->_requestContext));
   // The responder copies the activation's response in its constructor, so it must be made before
   // the next statement puts it in that response's place. The other way round it would answer to
   // itself.
   const Lumarin::Ref<ActivationResponder> responder(
      new ActivationResponder(_filters.empty() ? nullptr : this, activation));
   activation->_response = responder;
   bool isAdmitted = false;
   try {
      Target target;
      // When FindTarget returns false, it has sent its fault already.
      if (ValidateActivation(activation) && FindTarget(activation, target))
         Call(activation, target, isAdmitted);
   } catch (...) {
      // If the method had answered before it threw, the responder drops this fault and the first
      // answer stands.
      responder->SetError(GetFaultOfException(activation));
   }
   return isAdmitted;
}

// Only a missing object is answered here. A mismatch is thrown again as a plain
// Lumarin::Exception, which GetFaultOfException turns into a SystemError.
bool AdapterServerImpl::FindTarget(Activation* activation, Target& out) {
   try {
      out = LookupManagedObject(activation->_target);
      return true;
   } catch (const Lumarin::NotFoundException&) {
      activation->_response->SetError(new Fault::ManagedObjectNotFound(activation->_target));
      return false;
   } catch (const Lumarin::TypeMismatchException& e) {
      // Another kind of object has this name. `InvalidType` would blame the arguments.
      throw Lumarin::Exception(e.GetMessage());
   }
}

// `isAdmitted` tells whether the object got the call.
void AdapterServerImpl::Call(Activation* activation, Target& target, bool& isAdmitted) {
   const ActivationScope scope(activation);
   Lumarin::Ref<Any> result;
   {
      // This block ends the impersonation before the result is sent, so filters and transport
      // don't run as the session's user. An exception ends it too, before InvokeHere makes a fault
      // of it.
      ImpersonateOnStack impersonation(activation->_session, activation->_rootForced);
      // Set only once the impersonation has succeeded: if that throws, the call counts as refused.
      // If the method throws, the handler below works out whether its object can have seen the
      // call.
      isAdmitted = true;
      try {
         activation->_method->Invoke(target.object, activation->_arguments, result);
      } catch (...) {
         isAdmitted = MayHaveBegun(target.object, activation);
         throw;
      }
      // Lets go of the object before the answer goes out, so that sending doesn't keep it alive.
      // If this was the last reference, the object ends while still impersonating.
      target = {};
   }
   // A method that completes later answers through the activation's response by itself. Sending
   // here would take the call with whatever `result` holds now, and the real answer would be
   // dropped.
   if (!activation->_completedLater)
      activation->_response->SetDone(result);
}

bool AdapterServerImpl::ValidateActivation(Activation* activation) {
   // They are asked in the order in which they were added, and the first refusal spares the rest.
   for (const Lumarin::Ref<ActivationValidator>& validator : _validators)
      if (!validator->Validate(activation))
         return false;
   return true;
}

void AdapterServerImpl::FilterResponse(Activation* activation, Any* result, Lumarin::Ref<Any>& out) {
   out = result;
   for (const Lumarin::Ref<ActivationResponseFilter>& filter : _filters) {
      // Keeps the filter's input alive while it writes to `out`, which may have been the only
      // reference. With two filters, the second gets what the first put out; one that leaves `out`
      // alone passes its input on.
      Lumarin::Ref<Any> in = out;
      filter->Filter(activation, in, out);
   }
}

void AdapterServerImpl::GetPropertyProvider(MoRef* reference, Lumarin::Ref<PropertyProvider>& out) {
   const auto [holder, object] = LookupManagedObject(reference);
   // The id alone isn't enough: an object of a type that doesn't match the reference counts as not
   // found.
   if (!object->_GetRef()->GetMoType()->IsA(reference->GetMoType()))
      throw Lumarin::NotFoundException();
   out = KnownNarrow<PropertyProvider>(object);
}

Lumarin::Ref<PropertyProvider> AdapterServerImpl::FindPropertyProvider(MoRef* reference) {
   // Holds the object until the reference to return has been made.
   const Lumarin::Ref<Lumarin::Object> holder = Lumarin::Service::GetApp()->FindObject(reference->GetId());
   auto* object = KnownCast<ManagedObject>(holder.Get());
   if (!object || !object->_GetRef()->GetMoType()->IsA(reference->GetMoType()))
      return nullptr;
   return KnownCast<PropertyProvider>(object);
}

void AdapterServerImpl::RegisterManagedObject(ManagedObject* object) {
   Lumarin::Service::GetApp()->RegisterObject(object->_GetRef()->GetId(), object);
   // Comes after the registration, because a listener may look the object up as soon as it is
   // told.
   AnnounceObject(object->_GetRef());
}

void AdapterServerImpl::UnregisterManagedObject(ManagedObject* object) {
   Lumarin::Service::GetApp()->UnregisterObject(object->_GetRef()->GetId());
   // By the time the object hears of it, its id has been taken out of the registry.
   object->_Unregistered();
}

}  // namespace

Lumarin::Ref<PropertyProvider> FindPropertyProvider(AdapterServer* server, MoRef* reference) {
   try {
      // A direct server can say null without throwing. For others the exception is caught below,
      // at its full cost.
      if (auto* directServer = dynamic_cast<DirectAdapterServer*>(server))
         return directServer->FindPropertyProvider(reference);
      Lumarin::Ref<PropertyProvider> provider;
      server->GetPropertyProvider(reference, provider);
      return provider;
   } catch (const Lumarin::Exception&) {
      return nullptr;
   }
}

void CreateDefaultAdapterServer(Lumarin::Ref<AdapterServer>& out) {
   out = new AdapterServerImpl();
}

// The reference to the new server is taken before anybody can see it. The old one is released
// after the lock, as its destructor may run then and should not hold up readers.
void SetAdapterServer(AdapterServer* server) {
   if (server != nullptr)
      server->IncRef();
   std::unique_lock<Lumarin::System::StripedLock> lock(installedLock);
   AdapterServer* previous = installedServer.exchange(server);
   const AdapterServerImpl* known = dynamic_cast<AdapterServerImpl*>(server);
   isInstalledOpen = known != nullptr && known->IsOpen();
   lock.unlock();
   if (previous != nullptr)
      previous->DecRef();
   // A server may be replaced only by way of null: installing one, then null, then another passes,
   // while installing two in a row fails here, even if they are the same.
   LUMARIN_ASSERT(previous == nullptr || server == nullptr, "prev == __null || adapterServer == __null",
                  SOURCE);
}

// Takes no reference, so it suits comparisons and callers who know that the server stays. Others
// use HoldAdapterServer.
AdapterServer* GetAdapterServer() {
   return installedServer;
}

Lumarin::Ref<AdapterServer> HoldAdapterServer() {
   // Without the lock, SetAdapterServer could swap and release the server between the reading of
   // the pointer and the counting of the reference. The returned reference is made before the lock
   // is let go.
   const std::shared_lock<Lumarin::System::StripedLock> lock(installedLock);
   return GetAdapterServer();
}

bool IsAdapterServerOpen() {
   return isInstalledOpen;
}

void SetCurrentActivation(Activation* activation) {
   Lumarin::System::GetThisThread()->SetTls(CURRENT_ACTIVATION, activation);
}

Activation* GetCurrentActivation() {
   return KnownNarrow<Activation>(Lumarin::System::GetThisThread()->GetTls(CURRENT_ACTIVATION));
}

}  // namespace Tavor
