#pragma once

// The property collector: how clients read the properties of many objects at once, and watch them.
//
// A client says once, in a filter, what it wants to know of which objects. From then on it asks "what is new
// since version 17?", waits if nothing is, and gets the changes and nothing else. A host serves one collector
// under an id that all its clients know; behind it, each session has a collector of its own:
//
//    Lumarin::Ref<Core::PropertyCollector> collector;
//    CreatePropertyCollector("propertyCollector", server, collector);
//    server->RegisterManagedObject(collector);
//
// The host's description imports "qadel/core/propertyCollector.qadel", and its version includes the
// `qadel.query` versions. What can be read and watched are the objects that provide their properties
// (`ManagedObjectImpl`). A part of a property can't be read by itself over SOAP when links lead out of that
// part: ask for the whole property.
//
// Each property is read as its client would read it by a call of its own: as the session's user, past the
// server's validators and response filters. Watching also takes the privilege "System.View". Filters and
// further collectors are served objects, whose ids an enabled `PrivilegeChecker` keeps private to their
// session. They register with the process-wide server (`SetAdapterServer`), and a host's `AuthEntityResolver`
// is asked about them like about any other.
//
// Nobody has to log in to retrieve, so what a client makes its host do and hold has limits. Real filters
// never meet them:
//
// - For each type of objects some 250 paths and 60 traversals are free. What goes beyond counts once for each
//   object. Too much of it ends the retrieval, or each check of the filter, with a fault that says so.
// - A path has one spelling: beside `vlans[7]`, `vlans[07]` is refused.
// - Retrievals that wait for their next page share one ceiling. Beyond it the longest unused are dropped.
//
// Any thread may call everything here.

#include <string>

#include <lumarin/object.h>

#include <qadel/core/propertyCollector.h>
#include <tavor/propertyProvider.h>
#include <tavor/server.h>

namespace TAVOR_PUBLIC Tavor {

// The well-known collector, for the host to register. It finds objects through `server`; null stands for the
// process-wide one.
void CreatePropertyCollector(const std::string& moId, AdapterServer* server,
                             Lumarin::Ref<Core::PropertyCollector>& out);

// A collector for the session of the current call, which is neither registered nor kept in the session. Its
// filters hold it until it gets `Destroy`. Throws `WrongThreadException` outside a session's call.
void CreatePropertyCollector(AdapterServer* server, Lumarin::Ref<Core::PropertyCollector>& out);

// What one call may ask for at most. A client that asks for more, or says nothing, gets this. -1 is no bound.
struct PropertyCollectorConfig {
   int maxWaitSecondsLimit = 900;  // of `WaitForUpdatesEx`
   int maxObjectsLimit = 100;      // of a page, and of each filter in an answer of `WaitForUpdatesEx`
};

// Both throw `InvalidArgumentException` for a limit out of range: the given one, or, if nobody has read them
// before, one of the settings.
void GetPropertyCollectorConfig(PropertyCollectorConfig* out);
void SetPropertyCollectorConfig(const PropertyCollectorConfig& config);

// How many microseconds a second of `maxWaitSeconds` lasts, for tests. Returns the previous number.
long long SetPropertyCollectorMaxWaitUnits(long long units);

// The collector's settings in the application's configuration, all of them integers.
namespace PropertyCollectorSettings {
// The two limits above. They are read once, when they are first needed.
constexpr const char* MAX_WAIT_SECONDS_LIMIT = "propertyCollector/maxWaitSecondsLimit";
constexpr const char* MAX_OBJECTS_LIMIT = "propertyCollector/maxObjectsLimit";
// How many versions of each object a new filter remembers, for clients that ask from an older one: 10, at
// least 2.
constexpr const char* FILTER_HISTORY_SIZE = "propertyCollector/filterHistorySize";
// A collector that has more filters than this gets no further one: -1, no bound.
constexpr const char* MAX_FILTER_COUNT = "propertyCollector/maxFilterCount";
}  // namespace PropertyCollectorSettings

namespace PropertyCollectorInt {
// The server's `GetPropertyProvider` for callers that want no exceptions: false when the object is unknown,
// and, with a line in the log, when anything else is wrong with it.
bool GetPropertyProvider(AdapterServer* server, MoRef* object, Lumarin::Ref<PropertyProvider>& provider);
}  // namespace PropertyCollectorInt

}  // namespace Tavor
