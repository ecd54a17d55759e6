#pragma once

#include <functional>

#include <rack.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/server.h>
#include <tavor/soapAdapter.h>

inline Tavor::Version* GetRackVersion(int number = 1) {
   return Tavor::FindVersionByQadelName("rack.version.version" + std::to_string(number));
}

class Device : public virtual Rack::Device, public Tavor::ManagedObjectImpl {
public:
   using ManagedObjectImpl::ManagedObjectImpl;

   std::string GetFirmware() override { return "4.2"; }
   void GetConfig(Lumarin::Ref<Rack::Config>& result) override {
      const Lumarin::System::ScopedReadLock lock(this);
      result = _config;
   }
   void GetPorts(Lumarin::Ref<Tavor::DataArray<Rack::Port>>& result) override { result = nullptr; }
   void GetCounters(Lumarin::Ref<Rack::Counters>& result) override { result = counters; }
   Lumarin::Optional<int> GetPin() override { return {}; }

   std::string Echo(const std::string& text) override { return text; }
   void Run() override { run(); }
   void Configure(Rack::Config* config) override {
      const Lumarin::System::ScopedWriteLock lock(this);
      const Lumarin::Ref<Rack::Config> old = std::exchange(_config, config);
      _RecordPropertyChange("config", old, config);
   }
   void Update(Lumarin::Ref<Tavor::MoRef>& result) override {
      result = new Tavor::MoRef(Tavor::GetMoType<Rack::Job>(), "job-1");
   }

   std::function<void()> run = [] {};
   Lumarin::Ref<Rack::Counters> counters;

private:
   Lumarin::Ref<Rack::Config> _config;
};

// An adapter server with the object "device-7".
class Host {
public:
   Host() {
      Tavor::CreateDefaultAdapterServer(server);
      server->RegisterManagedObject(device);
   }
   ~Host() {
      if (_soap)
         _soap->Stop();
      server->UnregisterManagedObject(device);
   }

   // Serves it at "/soap" of the loopback address, and gives the port.
   int Listen(int port = 0) {
      Lumarin::Ref<Lumarin::System::ServerSocket> socket;
      Lumarin::System::CreateServerSocket("127.0.0.1", port, socket);
      Tavor::CreateSoapAdapter(Lumarin::Service::GetDefaultLogger(), server, socket, "/soap", _soap);
      Start();
      return socket->GetPort();
   }

   void ServeAsCgiProgram() {
      Tavor::CreateCgiSoapAdapter(Lumarin::Service::GetDefaultLogger(), server, _soap);
      Start();
   }

   Lumarin::Ref<Tavor::AdapterServer> server;
   const Lumarin::Ref<Device> device{new Device("device-7")};

private:
   void Start() {
      for (int number : {1, 2})
         _soap->AddVersion(GetRackVersion(number), Tavor::SoapAdapter::ENABLED,
                           Lumarin::Service::GetDefaultLogger());
      _soap->Start();
   }

   Lumarin::Ref<Tavor::SoapAdapter> _soap;
};
