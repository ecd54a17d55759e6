#pragma once

// A served rack whose properties tests set by name, a listener, and answers as short texts.

#include <atomic>
#include <functional>
#include <map>
#include <string>

#include <gmock/gmock.h>

#include <rack.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/server.h>
#include "support/capturedLog.h"
#include "tavor/server/activationScope.h"
#include "tavor/watch/settings.h"

namespace Test {

using Lumarin::Ref;
using Lumarin::System::ScopedReadLock;
using Lumarin::System::ScopedWriteLock;
using namespace Tavor;
typedef Core::PropertyCollector::Change Change;
typedef Core::PropertyCollector::MissingProperty MissingProperty;

inline Ref<Any> Text(const std::string& text) {
   return new Primitive<std::string>(text);
}

inline Ref<Any> Ints(std::initializer_list<int> items) {
   return new Array<int>(items);
}

inline MoRef* NewDevice(const std::string& id) {
   return new MoRef(GetMoType<Rack>(), id);
}

inline Port* NewPort(const std::string& key, int speed = 0) {
   Port* port = new Port();
   port->SetKey(key);
   if (speed)
      port->SetSpeed(speed);
   return port;
}

// A value in a word: a text or an int as it is, "[n]" for an array of n items, the id of a reference, else
// the name of its type; "-" for none.
inline std::string Brief(Any* value) {
   if (auto text = dynamic_cast<Primitive<std::string>*>(value))
      return text->GetValue();
   if (auto number = dynamic_cast<Primitive<int>*>(value))
      return std::to_string(number->GetValue());
   if (auto array = dynamic_cast<Collection*>(value))
      return "[" + std::to_string(array->GetLength()) + "]";
   if (auto reference = dynamic_cast<MoRef*>(value))
      return reference->GetId();
   return value ? value->_GetType()->GetWsdlName() : "-";
}

class ServedRack : public virtual Rack, public ManagedObjectImpl {
public:
   using ManagedObjectImpl::ManagedObjectImpl;

   // Replaces a value and records the differences.
   bool Set(const std::string& name, Any* value) {
      ScopedWriteLock lock(this);
      const Ref<Any> old = std::exchange(values[name], value);
      return _RecordPropertyChange(name, old, value);
   }

   std::string GetFirmware() override { return Unbox<std::string>(Read("firmware")); }
   void GetSetup(Ref<Layout>& result) override { result = Unbox<Layout*>(Read("setup")); }
   void GetDisk(Ref<Array<int>>& result) override { result = Unbox<Array<int>*>(Read("disk")); }
   Lumarin::Optional<int> GetDisk2() override { return Unbox<Lumarin::Optional<int>>(Read("disk2")); }
   void GetDevices(Ref<DataArray<MoRef>>& result) override {
      result = Unbox<DataArray<MoRef>*>(Read("devices"));
   }
   void GetPorts(Ref<DataArray<Port>>& result) override { result = Unbox<DataArray<Port>*>(Read("ports")); }
   void GetAnything(Ref<Any>& result) override { result = Read("anything"); }

   std::map<std::string, Ref<Any>> values{{"firmware", Text("1.0")}};  // guarded by the object's lock
   std::function<void(const std::string& name)> onRead;
   std::atomic<int> reads{0};

private:
   Ref<Any> Read(const std::string& name) {
      ScopedReadLock lock(this);
      reads++;
      if (onRead)
         onRead(name);
      const auto found = values.find(name);
      return found == values.end() ? nullptr : found->second;
   }
};

class Listener : public virtual ChangeListener, public Lumarin::ObjectImpl {
public:
   void NotifyChange(MoRef*, bool destroyed) override {
      (destroyed ? destructions : changes)++;
      if (onChange)
         onChange();
   }
   void NotifyMultiChange(const boost::unordered_set<Ref<MoRef>>&) override { ADD_FAILURE(); }

   std::atomic<int> changes{0};
   std::atomic<int> destructions{0};
   std::function<void()> onChange;
};

// Lets this thread read properties while it lives.
struct Caller {
   explicit Caller(Version* version = nullptr)
      : activation(new Activation(nullptr, nullptr, {}, nullptr, nullptr, nullptr, version)) {}

   const Ref<Activation> activation;
   const ActivationScope scope{activation};
};

// An installed server, a caller, and the settings back as they were afterwards.
class WatchTest : public testing::Test {
protected:
   WatchTest() {
      CreateDefaultAdapterServer(_server);
      SetAdapterServer(_server);
   }
   ~WatchTest() override {
      SetAdapterServer(nullptr);
      GetPropertyJournalSetting() = {};
      GetPropertyProviderSetting() = {};
   }

   Ref<AdapterServer> _server;
   Caller _caller;
   CapturedLog _log;
};

}  // namespace Test
