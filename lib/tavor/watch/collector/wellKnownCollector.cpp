// The collector whose id all clients know. It keeps nothing: each call goes on to the collector of the
// calling session, which is made on the first call and kept in the session.

#include <tavor/knownCast.h>
#include <tavor/propertyCollector.h>

#include "sessionCollector.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

using Lumarin::Optional;
using Lumarin::Ref;

// The session's slot for its collector. A second object under this key is refused with
// `AlreadyExistsException`, and `GetPropertyCollector` relies on that to leave a session with one
// collector.
const char SESSION_KEY[] = "PropertyCollector";

Ref<Core::PropertyCollector> FindKeptCollector(Lumarin::Session* session) {
   Ref<Lumarin::Object> kept;
   session->LookupObject(SESSION_KEY, kept);
   return KnownNarrow<Core::PropertyCollector>(kept.Get());
}

// The calls that go on to the session's collector differ in what they do when a closing session
// has none. Asking for the filters and canceling do nothing then, creating a filter and asking for
// updates end as canceled, and a new retrieval goes to a temporary collector.
class PropertyCollectorSingleton : public virtual Core::PropertyCollector, public ManagedObjectImpl {
public:
   PropertyCollectorSingleton(const std::string& moId, AdapterServer* server)
      : ManagedObjectImpl(moId), _adapterServer(server) {}

   void GetFilter(Ref<DataArray<MoRef>>& out) override {
      if (const Ref<PropertyCollector> collector = GetPropertyCollector())
         collector->GetFilter(out);
   }
   void CreateFilter(FilterSpec* spec, bool partialUpdates, Ref<MoRef>& out) override {
      GetOrCancel()->CreateFilter(spec, partialUpdates, out);
   }
   void CheckForUpdates(const Optional<std::string>& version, Ref<UpdateSet>& out) override {
      GetOrCancel()->CheckForUpdates(version, out);
   }
   void WaitForUpdates(const Optional<std::string>& version, Ref<UpdateSet>& out) override {
      GetOrCancel()->WaitForUpdates(version, out);
   }
   void WaitForUpdatesEx(const Optional<std::string>& version, WaitOptions* options,
                         Ref<UpdateSet>& out) override {
      GetOrCancel()->WaitForUpdatesEx(version, options, out);
   }
   void CancelWaitForUpdates() override {
      if (const Ref<PropertyCollector> collector = GetPropertyCollector())
         collector->CancelWaitForUpdates();
   }

   void RetrieveContents(DataArray<FilterSpec>* specSet, Ref<DataArray<ObjectContent>>& out) override {
      GetOrTemporary()->RetrieveContents(specSet, out);
   }
   void RetrievePropertiesEx(DataArray<FilterSpec>* specSet, RetrieveOptions* options,
                             Ref<RetrieveResult>& out) override {
      GetOrTemporary()->RetrievePropertiesEx(specSet, options, out);
   }
   void ContinueRetrievePropertiesEx(const std::string& token, Ref<RetrieveResult>& out) override {
      const Ref<PropertyCollector> collector = GetPropertyCollector();
      // Without a collector there is nobody who could know this token, so the argument is at
      // fault. A collector that was made just now gets the token like any other.
      if (collector == nullptr)
         ThrowInvalidArgument("token");
      collector->ContinueRetrievePropertiesEx(token, out);
   }
   void CancelRetrievePropertiesEx(const std::string& token) override {
      if (const Ref<PropertyCollector> collector = GetPropertyCollector())
         collector->CancelRetrievePropertiesEx(token);
   }

   void CreatePropertyCollector(Ref<MoRef>& out) override {
      CreateExtraPropertyCollector(_adapterServer, out);
   }
   // One object serves the sessions of all clients, so none of them may end it.
   void Destroy() override { throw Fault::NotSupported::Exception(new Fault::NotSupported()); }

private:
   // Null when the session has none and is closing.
   Ref<PropertyCollector> GetPropertyCollector() {
      Lumarin::Session* session = GetCaller()->_session;
      try {
         if (Ref<PropertyCollector> kept = FindKeptCollector(session))
            return kept;
         // Two calls of one session may both get here. Each makes its own collector, but
         // `SetObject` lets only one in; the other goes with `made` when the exception leaves the
         // block.
         const Ref<PropertyCollectorImpl> made(new PropertyCollectorImpl(_adapterServer));
         session->SetObject(SESSION_KEY, made);
         // Comes after `SetObject`, so that a collector that lost the race publishes nothing.
         made->PublishCounters();
         return made;
      } catch (const Lumarin::AlreadyExistsException&) {
         return FindKeptCollector(session);  // another call of the session was faster
      } catch (const Lumarin::InvalidStateException&) {
         // Null leaves it to the caller whether to do nothing, to cancel or to go on without the
         // session.
         return nullptr;
      }
   }

   // A filter or a version is of no use in a collector that nobody keeps, so these calls don't
   // fall back on a temporary one.
   Ref<PropertyCollector> GetOrCancel() {
      Ref<PropertyCollector> collector = GetPropertyCollector();
      if (collector == nullptr)
         ThrowRequestCanceled();
      return collector;
   }

   Ref<PropertyCollector> GetOrTemporary() {
      Ref<PropertyCollector> collector = GetPropertyCollector();
      // Qualified, because the member function of the same name hides the free one. The returned
      // reference keeps the collector alive until the caller's statement ends, which is as long as
      // the retrieval takes.
      if (collector == nullptr)
         Tavor::CreatePropertyCollector(_adapterServer, collector);
      return collector;
   }

   const Ref<AdapterServer> _adapterServer;
};

}  // namespace
}  // namespace PropertyCollectorInt

void CreatePropertyCollector(const std::string& moId, AdapterServer* server,
                             Lumarin::Ref<Core::PropertyCollector>& out) {
   out = new PropertyCollectorInt::PropertyCollectorSingleton(moId, server);
}

}  // namespace Tavor
