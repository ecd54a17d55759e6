#pragma once

// The served object of the tests, the benchmark and the fuzz target, and a host for it.

#include <mutex>

#include <tavor/dornAdapter.h>
#include <tavor/managedObjectImpl.h>

#include <rack.h>
#include "support/dornTrees.h"
#include "support/event.h"
#include "support/forwardingServer.h"

namespace Test {

using Lumarin::Ref;

inline const std::string RACK = "/rack/";  // the adapters' path
inline const std::string COMMANDS = RACK + "cmd/";

class Switch : public virtual Rack::Switch, public Tavor::ManagedObjectImpl {
public:
   Switch() : ManagedObjectImpl("switch:1") {}

   std::string GetFirmware() override { return "2.1"; }
   std::string Echo(const std::string& text) override { return text; }
   void Mirror(Tavor::Any* value, Ref<Tavor::Any>& result) override { result = value; }
   void Run() override {
      if (onRun)
         onRun(Tavor::GetCurrentActivation());
   }

   std::string Hold() override {
      Tavor::GetCurrentActivation()->_completedLater = true;
      const std::lock_guard<std::mutex> lock(_heldLock);
      _held.push_back(Tavor::GetCurrentActivation());
      return "";
   }

   // Uses what is required without a look, as hosts do.
   void Connect(Tavor::MoRef* peer, Tavor::DataArray<Rack::Port>* ports, Tavor::Array<Rack::Speed>* speeds,
                Ref<Tavor::Array<Rack::Speed>>& result) override {
      const std::string label = peer->GetId() + std::to_string(speeds->GetLength());
      if (Rack::Port* port = ports->GetAt(0))  // an item is never required
         port->SetLabel(label);
      result = speeds;
   }

   void Login(const std::string&, const std::string&, const std::string&, Rack::Port*) override {
      const Ref<Rack::Overheated> fault(new Rack::Overheated(90));
      fault->SetMsg("Too hot.");
      fault->Throw();
   }

   void ListPorts(int count, Ref<Tavor::Array<int>>& result) override {
      result = new Tavor::Array<int>(std::clamp(count, 0, 48));
   }
   void Update(Ref<Tavor::MoRef>& result) override {
      result = new Tavor::MoRef(Tavor::GetMoType<Rack::Update>(), "update-1");
   }

   // Waits until Hold was called this many times, and gives the calls.
   Lumarin::RefVector<Tavor::Activation> TakeHeld(std::size_t count) {
      Eventually([&] {
         const std::lock_guard<std::mutex> lock(_heldLock);
         return _held.size() >= count;
      });
      const std::lock_guard<std::mutex> lock(_heldLock);
      return std::exchange(_held, {});
   }

   std::function<void(Tavor::Activation*)> onRun;

private:
   std::mutex _heldLock;
   Lumarin::RefVector<Tavor::Activation> _held;
};

// Serves a switch in a tree, and shares that.
struct SwitchHost {
   explicit SwitchHost(const std::string& tree = MakeTreeName()) : tree(tree) {
      Tavor::CreateDefaultAdapterServer(server);
      server->RegisterManagedObject(served);
      StartAdapter();
      sharing = Share(tree);
   }
   ~SwitchHost() {
      adapter->Stop();
      server->UnregisterManagedObject(served);
   }

   void StartAdapter() {
      Tavor::CreateDornServerAdapter(Lumarin::Service::GetDefaultLogger(), server, svc, RACK, adapter);
      adapter->Start();
   }

   std::vector<std::string> ListCommands() const {
      std::vector<std::string> entries = ListChildren(DornContext(svc->GetDb()), COMMANDS);
      entries.pop_back();  // "keepalive"
      return entries;
   }

   const std::string tree;
   const Ref<Lumarin::Dorn::DornSvc> svc = ConnectHere(tree, "host");
   const Ref<Switch> served = new Switch();
   Ref<Tavor::AdapterServer> server;
   Ref<Tavor::DornServerAdapter> adapter;
   Ref<Lumarin::Object> sharing;
};

// A stub for the switch, on an adapter of its own.
struct SwitchClient {
   explicit SwitchClient(const Ref<Lumarin::Dorn::DornSvc>& svc) : svc(svc) {
      Tavor::CreateDornStubAdapter(Lumarin::Service::GetDefaultLogger(), svc, RACK, adapter);
      stub = new Rack::SwitchStub("switch:1", adapter, nullptr);
   }
   SwitchClient(const SwitchClient&) = delete;
   ~SwitchClient() { adapter->Close(); }
   Rack::SwitchStub* operator->() const { return stub; }

   const Ref<Lumarin::Dorn::DornSvc> svc;
   Ref<Tavor::StubAdapter> adapter;
   Ref<Rack::SwitchStub> stub;
};

}  // namespace Test
