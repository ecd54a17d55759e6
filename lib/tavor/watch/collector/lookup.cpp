/*
 * Finds the current call, the adapter server and the objects' property providers, and decides how
 * a failed lookup is reported. `GetServer` prefers the server it is given over the installed one
 * and throws when there is neither. A root is checked strictly, so a missing one ends the call
 * with a fault, while `GetPropertyProvider` turns the same failure into false.
 */
#include "lookup.h"

#include "diagnostics.h"
#include "tavor/server/installedServer.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

// Lets through only two kinds of fault for a failed lookup: a plain `NotFoundException` becomes
// `ManagedObjectNotFound` with the object in it, and other library exceptions become a system
// error with their message.
void CheckPropertyProvider(AdapterServer* server, MoRef* object) {
   try {
      Lumarin::Ref<PropertyProvider> provider;
      server->GetPropertyProvider(object, provider);
   } catch (const Fault::ManagedObjectNotFound::Exception&) {
      throw;
   } catch (const Lumarin::NotFoundException&) {
      throw Fault::ManagedObjectNotFound::Exception(new Fault::ManagedObjectNotFound(object));
   } catch (const Lumarin::Exception& e) {
      ThrowSystemError(e.GetMessage());
   }
}

}  // namespace

Activation* GetCaller() {
   Activation* activation = GetCurrentActivation();
   if (activation == nullptr || activation->_session == nullptr)
      throw Lumarin::WrongThreadException();
   return activation;
}

Lumarin::Ref<AdapterServer> GetServer(AdapterServer* given) {
   const Lumarin::Ref<AdapterServer> server =
      given != nullptr ? Lumarin::Ref<AdapterServer>(given) : HoldAdapterServer();
   if (server == nullptr) {
      const Lumarin::Ref<Fault::SystemError> fault(new Fault::SystemError("No adapter server is installed"));
      fault->SetMsg("No adapter server is installed: the host has to call SetAdapterServer");
      fault->Throw();
   }
   return server;
}

// Does nothing when no server is installed. The reference holds the server until the call is over.
void Unregister(ManagedObject* object) {
   if (const Lumarin::Ref<AdapterServer> server = HoldAdapterServer())
      server->UnregisterManagedObject(object);
}

// Stops at the first root that can't be found. A spec that wants missing objects reported in its
// results skips the check, since a missing root is no error for it.
void ValidateRootsIfNeeded(AdapterServer* server, FilterSpec* spec) {
   if (spec->GetReportMissingObjectsInResults() == true)
      return;
   const DataArray<Core::PropertyCollector::ObjectSpec>* roots = spec->GetObjectSet();
   for (int i = 0; i < roots->GetLength(); i++)
      if (roots->GetAt(i) != nullptr && roots->GetAt(i)->GetObj() != nullptr)  // else the rules refuse it
         CheckPropertyProvider(server, roots->GetAt(i)->GetObj());
}

void ThrowRequestCanceled() {
   throw Fault::RequestCanceled::Exception(new Fault::RequestCanceled());
}

// An object that is not found is an ordinary outcome and leaves no trace in the log; other library
// exceptions are logged as errors. Both end in false, as does a null provider.
bool GetPropertyProvider(AdapterServer* server, MoRef* object, Lumarin::Ref<PropertyProvider>& provider) {
   try {
      GetServer(server)->GetPropertyProvider(object, provider);
      return provider != nullptr;
   } catch (const Fault::ManagedObjectNotFound::Exception&) {
   } catch (const Lumarin::NotFoundException&) {
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error,
                  "%1 got unexpected error for ref=%2: %3", "GetPropertyProvider", object->GetId(), e);
   }
   return false;
}

}  // namespace PropertyCollectorInt
}  // namespace Tavor
