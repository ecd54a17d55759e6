#pragma once

// Values and batches for the property cache.

#include <rack.h>
#include <tavor/box.h>
#include <tavor/propertyCache.h>

typedef Tavor::Core::PropertyCollector::Change Change;
typedef Tavor::Core::PropertyCollector::ObjectUpdate ObjectUpdate;
typedef Lumarin::Ref<Tavor::DataArray<ObjectUpdate>> Batch;

inline Tavor::MoRef* NewDeviceRef(const std::string& id) {
   return new Tavor::MoRef(Tavor::GetMoType<Rack::Device>(), id);
}

inline Rack::Port* NewPort(const std::string& key, int speed = 1) {
   auto* port = new Rack::Port();
   port->SetKey(key);
   port->SetSpeed(speed);
   return port;
}

inline Rack::Fan* NewFan(int key, int speed = 1) {
   return new Rack::Fan(key, speed);
}

inline Rack::Cable* NewCable(Tavor::MoRef* key) {
   return new Rack::Cable(key, {});
}

inline Rack::Config* NewConfig() {
   auto* config = new Rack::Config();
   config->SetName(std::string("north"));
   config->SetPorts(Tavor::NewDataArray(NewPort("a"), NewPort("b\"]."), NewPort("c")));
   config->SetFans(Tavor::NewDataArray(NewFan(1), NewFan(2), NewFan(1, 5)));
   config->SetCables(Tavor::NewDataArray(NewCable(nullptr), NewCable(NewDeviceRef("d"))));
   config->SetTags(new Tavor::Array<std::string>{"x", "y"});
   config->SetVlans(new Tavor::Array<int>{10, 20});
   config->SetPeers(Tavor::NewDataArray(NewDeviceRef("d"), NewDeviceRef("e")));
   config->SetUplink(std::string("c"));
   config->SetTrunk(new Tavor::Array<std::string>{"a", "gone"});
   config->SetExtra(new Tavor::Array<int>{1});
   return config;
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

// For all changes of the device, in parts where the collector can tell them so.
inline Lumarin::Ref<Tavor::MoRef> CreateFilter(Tavor::Core::PropertyCollector* collector,
                                               Tavor::MoRef* device) {
   typedef Tavor::Core::PropertyCollector Collector;
   const Lumarin::Ref<Collector::FilterSpec> spec(new Collector::FilterSpec(
      Tavor::NewDataArray(new Collector::PropertySpec("rack.Device", true, nullptr)),
      Tavor::NewDataArray(new Collector::ObjectSpec(device, {}, nullptr)), {}));
   Lumarin::Ref<Tavor::MoRef> filter;
   collector->CreateFilter(spec, true, filter);
   return filter;
}
