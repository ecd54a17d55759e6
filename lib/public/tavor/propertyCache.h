#pragma once

// Copies of remote properties that follow the updates of a property collector.
//
//    collector->WaitForUpdates(version, updateSet);
//    Lumarin::Ref<DataArray<Core::PropertyCollector::ObjectUpdate>> updates =
//       updateSet->GetFilterSet()->GetAt(0)->GetObjectSet();
//    cache->ApplyUpdates(updates);
//    cache->GetAnyProperty("device-7", "firmware", value);
//
// The cache keeps whole properties, so the collector's filter must ask for those ("config", not
// "config.name"). It takes changes of a whole property and of any part of one. A property that the collector
// tells as missing keeps its old copy. Which objects there are, the client itself has to note, from the
// updates that say "enter" and "leave".
//
// After a wait that has thrown, begin anew with all of it: adapter (through the database, the connection
// too), login, filters and cache. The host may have restarted, and in the new session, which has no filters,
// a wait brings nothing until it times out after half an hour. What else watchers must know stands in
// docs/clients.md.
//
// Any thread may use it. Each operation holds the cache's lock, so readers see a batch whole or not at all.

#include <string>

#include <lumarin/functor.h>

#include <qadel/core/propertyCollector.h>

namespace TAVOR_PUBLIC Tavor {

class PropertyCache : public virtual Lumarin::Object {
public:
   // Applies the updates in their order, those that say "leave" last.
   //
   // The batch changes too. Changes without an effect are taken out of it, and with coarse conversion a
   // change of a whole property gives way to changes of the parts that differ. The cache keeps the very
   // values of the changes and edits them when later batches come: clone what must stay as it is. In the
   // host's own process those are the host's values: give the cache a clone of the batch.
   //
   // An update that doesn't fit what the cache holds throws the `InvalidProperty` fault, or
   // `TypeMismatchException`. What came before it stays applied and the rest is not, so the copies no longer
   // follow the server: make the cache and the collector's filter anew.
   virtual void ApplyUpdates(Lumarin::Ref<DataArray<Core::PropertyCollector::ObjectUpdate>>& updates) = 0;

   // A copy of the value that is the caller's own, as are the objects that its links lead to; null when the
   // property is unset or not in the cache. Where links lead round in a circle, unset one before letting go
   // of the copy, or it is never freed.
   virtual void GetAnyProperty(const std::string& moId, const std::string& propName,
                               Lumarin::Ref<Any>& result) = 0;

   // The filter sees, and may edit, each whole value before it is compared and stored (null for an unset
   // one), and a property's value after each change of a part. It runs inside `ApplyUpdates`, with the lock
   // held, and may read the cache. It stays as long as the cache.
   virtual void AddFilter(Lumarin::Functor<void, Any*>& filter) = 0;
};

// `coarse` turns coarse conversion on from the start; else the first change of a part does, for good.
void CreatePropertyCache(bool coarse, Lumarin::Ref<PropertyCache>& result);

}  // namespace Tavor
