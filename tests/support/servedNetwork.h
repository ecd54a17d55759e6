#pragma once

// A small world to watch: the objects of network.qadel on a server of their own. picture.h says what a client
// should see of it, and randomNetwork.h stirs it.
//
//    TestNetwork network;
//    network.Add("rack")->Set("members", network.ToList({"d1", "d2"}));
//
// A program that includes this needs the types of network.qadel; tests/CMakeLists.txt lists these programs.

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include <lumarin/session.h>

#include <network.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/server.h>

namespace Test {

using Lumarin::Ref;
using Tavor::Any;
using Tavor::MoRef;

inline Ref<Any> Text(const std::string& text) {
   return new Tavor::Primitive<std::string>(text);
}
inline Ref<Any> Number(int number) {
   return new Tavor::Primitive<int>(number);
}

// An object of any managed type. Its properties begin unset; a getter whose value is a fault throws it.
class NetworkObject : public Tavor::ManagedObjectImpl {
public:
   typedef std::function<void(NetworkObject*)> Hook;

   NetworkObject(Tavor::ManagedObjectType* type, const std::string& id, bool deferred, const Hook& onRead)
      : ManagedObjectImpl(id, deferred), _type(type), _onRead(onRead) {}

   Tavor::Type* _GetType() override { return _type; }

   void _Invoke(Tavor::ManagedMethod* method, Lumarin::RefVector<Any>&, Ref<Any>& result) override {
      const Ref<Any> value = Get(method->GetManagedProperty()->GetName());
      if (_onRead && !IsWriteLocked())
         _onRead(this);
      if (Tavor::MethodFault* fault = AsFault(value))
         fault->Throw();
      result = value;
   }

   Ref<Any> Get(const std::string& property) {
      const Lumarin::System::ScopedReadLock lock(this);
      const auto found = _values.find(property);
      return found == _values.end() ? nullptr : found->second;
   }

   // Records the parts in which it differs from the old value.
   void Set(const std::string& property, Any* value) {
      const Lumarin::System::ScopedWriteLock lock(this);
      const Ref<Any> old = std::exchange(_values[property], value);
      if (AsFault(old) || AsFault(value))
         _RecordAssign(Tavor::CheckedPropertyPath(property));
      else
         _RecordPropertyChange(property, old, value);
   }

   // Records that the whole property was assigned.
   void Assign(const std::string& property, Any* value) {
      const Lumarin::System::ScopedWriteLock lock(this);
      _values[property] = value;
      _RecordAssign(Tavor::CheckedPropertyPath(property));
   }

   // Records that all properties were assigned.
   void AssignAll() {
      const Lumarin::System::ScopedWriteLock lock(this);
      Lumarin::RefVector<Tavor::ManagedProperty> properties;
      _type->GetProperties(properties);
      for (Tavor::ManagedProperty* property : properties)
         _RecordAssign(Tavor::CheckedPropertyPath(property->GetName()));
   }

   static Tavor::MethodFault* AsFault(Any* value) { return dynamic_cast<Tavor::MethodFault*>(value); }

private:
   Tavor::ManagedObjectType* const _type;
   const Hook& _onRead;
   std::map<std::string, Ref<Any>> _values;  // guarded by the object's lock
};

// Its server is the process's while it lives. Any thread may call it.
class TestNetwork {
public:
   TestNetwork() {
      Tavor::CreateDefaultAdapterServer(_server);
      Tavor::SetAdapterServer(_server);
   }
   TestNetwork(const TestNetwork&) = delete;
   ~TestNetwork() {
      while (!_objects.empty())
         Remove(std::string(_objects.begin()->first));
      Tavor::SetAdapterServer(nullptr);
   }

   Tavor::AdapterServer* GetServer() const { return _server; }

   // Not yet served, so that it can get its values first.
   Ref<NetworkObject> Make(const std::string& id, Tavor::ManagedObjectType* type, bool deferred = false) {
      return new NetworkObject(type, id, deferred, onRead);
   }
   // It takes the place of an object of the same id.
   NetworkObject* Serve(NetworkObject* object) {
      const std::lock_guard<std::recursive_mutex> lock(registration);
      Remove(object->_GetRef()->GetId());
      _server->RegisterManagedObject(object);
      return _objects[object->_GetRef()->GetId()] = object;
   }
   template<class T = Network::Device>
   NetworkObject* Add(const std::string& id, bool deferred = false) {
      return Serve(Make(id, Tavor::GetMoType<T>(), deferred));
   }
   void Remove(const std::string& id) {
      const std::lock_guard<std::recursive_mutex> lock(registration);
      if (const auto removed = _objects.extract(id))
         _server->UnregisterManagedObject(removed.mapped());
   }

   // Null for an object that is not served.
   Ref<NetworkObject> Find(const std::string& id) {
      const std::lock_guard<std::recursive_mutex> lock(registration);
      const auto found = _objects.find(id);
      return found == _objects.end() ? nullptr : found->second;
   }
   // An object that is not served counts as a device.
   Ref<MoRef> To(const std::string& id) {
      const Ref<NetworkObject> object = Find(id);
      return object ? object->_GetRef() : new MoRef(Tavor::GetMoType<Network::Device>(), id);
   }
   Ref<Tavor::DataArray<MoRef>> ToList(const std::vector<std::string>& ids) {
      const Ref<Tavor::DataArray<MoRef>> list = new Tavor::DataArray<MoRef>;
      for (const std::string& id : ids)
         list->Append(To(id));
      return list;
   }

   // Runs in each getter that a watcher calls, with that object's read lock held.
   NetworkObject::Hook onRead;
   // Held while objects come and go. Whoever else holds it never finds an id between two objects.
   std::recursive_mutex registration;

private:
   Ref<Tavor::AdapterServer> _server;
   std::map<std::string, Ref<NetworkObject>> _objects;  // guarded by `registration`
};

}  // namespace Test
