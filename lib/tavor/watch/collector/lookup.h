#pragma once

// What a call to a collector needs around it: its caller, a server, and the objects that it starts from.

#include <qadel/core/faults.h>
#include <tavor/propertyCollector.h>

namespace Tavor {
namespace PropertyCollectorInt {

typedef Core::PropertyCollector::FilterSpec FilterSpec;

// The current activation. Throws `WrongThreadException` when there is none, or one without a session.
Activation* GetCaller();

// `given`, or else the process-wide server. Throws the fault `SystemError` when that is null too.
Lumarin::Ref<AdapterServer> GetServer(AdapterServer* given = nullptr);

// Takes the object off the process-wide server. A host that ends has taken that server away: then there is
// nothing to do.
void Unregister(ManagedObject* object);

// Throws the fault of the first root that the server can't provide, unless the client wants missing objects
// reported in the results.
void ValidateRootsIfNeeded(AdapterServer* server, FilterSpec* spec);

[[noreturn]] void ThrowRequestCanceled();

}  // namespace PropertyCollectorInt
}  // namespace Tavor
