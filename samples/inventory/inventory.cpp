// Serves a small inventory of devices to SOAP clients on this machine.
//
//    inventory [PORT]
//
// requests/ holds requests that it answers; tools/demo sends them.

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <iostream>

#include <lumarin/lock.h>
#include <lumarin/thread.h>
#include <tavor/server.h>
#include <tavor/soapAdapter.h>

#include <inventory.h>

using Lumarin::Ref;
using Lumarin::System::ScopedLock;

namespace {

// What all objects of this host have in common: an id, under which the server finds them.
template<class Interface>
class Served : public virtual Interface, public Lumarin::System::LockableObjectImpl {
public:
   explicit Served(const std::string& id) : _ref(new Tavor::MoRef(Tavor::GetMoType<Interface>(), id)) {}

   Tavor::MoRef* _GetRef() override { return _ref; }
   void _Unregistered() override {}

private:
   const Ref<Tavor::MoRef> _ref;
};

std::string MakeId(const std::string& kind) {
   static std::atomic<int> count{0};
   return kind + "-" + std::to_string(++count);
}

// Work that goes on after the call that began it has returned. This one only pretends to do something.
class UpdateTask : public Served<Inventory::Task> {
public:
   explicit UpdateTask(const Lumarin::Functor<void>& whenDone)
      : Served(MakeId("task")), _whenDone(whenDone) {}

   void Continue(Lumarin::System::ScheduledItem* = nullptr) {
      if (_percent == 100)
         return _whenDone();
      _percent += 10;
      Ref<Lumarin::System::ScheduledItem> timer;
      Lumarin::System::GetThreadPool()->ScheduleTimer(Lumarin::MakeFunctor(this, &UpdateTask::Continue),
                                                      STEP_DURATION, timer);
   }

   State GetState() override { return _percent < 100 ? State::Running : State::Done; }
   int GetPercent() override { return _percent; }

private:
   static const long long STEP_DURATION = 200000;  // microseconds

   const Lumarin::Functor<void> _whenDone;
   std::atomic<int> _percent{0};
};

// Calls come on many threads at once, so each object locks what changes.
class Device : public Served<Inventory::Device> {
public:
   explicit Device(Inventory::DeviceSpec* spec) : Served(MakeId("device")), _spec(spec) {}

   const std::string& GetName() const { return _spec->GetName(); }

   void GetSpec(Ref<Inventory::DeviceSpec>& result) override { result = _spec; }

   std::string GetFirmware() override {
      ScopedLock lock(this);
      return _firmware;
   }

   void Update(const std::string& firmware, Ref<Tavor::MoRef>& result) override {
      ScopedLock lock(this);
      if (_update != nullptr) {
         Ref<Inventory::UpdateRunning> fault(new Inventory::UpdateRunning(_update->_GetRef()));
         fault->SetMsg(GetName() + " is being updated already.");
         fault->Throw();
      }
      _update = new UpdateTask(Lumarin::MakeFunctor(this, &Device::EndUpdate, firmware));
      Tavor::GetAdapterServer()->RegisterManagedObject(_update);
      _update->Continue();
      result = _update->_GetRef();
   }

private:
   void EndUpdate(const std::string& firmware) {
      ScopedLock lock(this);
      _firmware = firmware;
      _update = nullptr;
   }

   const Ref<Inventory::DeviceSpec> _spec;
   std::string _firmware = "1.0";
   Ref<UpdateTask> _update;  // while one is running
};

class DeviceList : public Served<Inventory::DeviceList> {
public:
   DeviceList() : Served("devices") {}

   void GetAll(Ref<Tavor::DataArray<Tavor::MoRef>>& result) override {
      ScopedLock lock(this);
      result = new Tavor::DataArray<Tavor::MoRef>();
      for (const Ref<Device>& device : _devices)
         result->Append(device->_GetRef());
   }

   void Add(Inventory::DeviceSpec* spec, Ref<Tavor::MoRef>& result) override {
      ScopedLock lock(this);
      for (const Ref<Device>& device : _devices) {
         if (device->GetName() == spec->GetName()) {
            Ref<Inventory::NameTaken> fault(new Inventory::NameTaken(spec->GetName(), device->_GetRef()));
            fault->SetMsg("There is a device " + spec->GetName() + " already.");
            fault->Throw();
         }
      }
      Ref<Device> device(new Device(spec));
      Tavor::GetAdapterServer()->RegisterManagedObject(device);
      _devices.push_back(device);
      result = device->_GetRef();
   }

   void Find(const std::string& location, Ref<Tavor::DataArray<Inventory::DeviceSpec>>& result) override {
      ScopedLock lock(this);
      result = new Tavor::DataArray<Inventory::DeviceSpec>();
      for (const Ref<Device>& device : _devices) {
         Ref<Inventory::DeviceSpec> spec;
         device->GetSpec(spec);
         if (spec->GetLocation() == location)
            result->Append(spec);
      }
   }

private:
   Lumarin::RefVector<Device> _devices;
};

}  // namespace

int main(int argc, char** argv) {
   sigset_t endSignals;  // blocked in all threads, so that this one can wait for them
   sigemptyset(&endSignals);
   sigaddset(&endSignals, SIGINT);
   sigaddset(&endSignals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);

   const int port = argc > 1 ? std::atoi(argv[1]) : 8080;
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();

   Ref<Tavor::AdapterServer> server;
   Tavor::CreateDefaultAdapterServer(server);
   Tavor::SetAdapterServer(server);
   server->RegisterManagedObject(new DeviceList());

   Ref<Lumarin::System::ServerSocket> socket;
   Lumarin::System::CreateServerSocket("127.0.0.1", port, socket);
   Ref<Tavor::SoapAdapter> adapter;
   Tavor::CreateSoapAdapter(logger, server, socket, "/soap", adapter);
   adapter->AddVersion(Tavor::FindVersionByQadelName("inventory.version.version1"),
                       Tavor::SoapAdapter::ENABLED, logger);
   adapter->Start();
   std::cout << "Serving http://127.0.0.1:" << socket->GetPort() << "/soap; Ctrl+C ends it." << std::endl;

   int received;
   sigwait(&endSignals, &received);
   adapter->Stop();
   Tavor::SetAdapterServer(nullptr);
}
