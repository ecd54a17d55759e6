#pragma once

// Batches for the property cache.

#include <rack.h>
#include <tavor/box.h>
#include <tavor/propertyCache.h>

typedef Tavor::Core::PropertyCollector::Change Change;
typedef Tavor::Core::PropertyCollector::ObjectUpdate ObjectUpdate;
typedef Lumarin::Ref<Tavor::DataArray<ObjectUpdate>> Batch;

inline Tavor::MoRef* NewDeviceRef(const std::string& id) {
   return new Tavor::MoRef(Tavor::GetMoType<Rack::Device>(), id);
}

template<class T>
Change* Assign(const std::string& path, const T& value) {
   return new Change(path, Change::Op::Assign, Tavor::Box(value));
}

template<class T>
Change* Add(const std::string& path, const T& value) {
   return new Change(path, Change::Op::Add, Tavor::Box(value));
}

inline Change* Remove(const std::string& path) {
   return new Change(path, Change::Op::Remove, nullptr);
}

inline ObjectUpdate* NewUpdate(const std::string& id, const Lumarin::RefVector<Change>& changes,
                               ObjectUpdate::Kind kind = ObjectUpdate::Kind::Modify) {
   auto* changeSet = new Tavor::DataArray<Change>();
   for (Change* change : changes)
      changeSet->Append(change);
   return new ObjectUpdate(kind, NewDeviceRef(id), changeSet, nullptr);
}
