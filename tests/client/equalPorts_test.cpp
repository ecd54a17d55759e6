// What a watcher through the database holds of a device whose ports say the same at first.

#include <gtest/gtest.h>

#include <tavor/dornAdapter.h>
#include <tavor/propertyCollector.h>

#include "clients.h"
#include "support/dornTrees.h"
#include "updates.h"

namespace Test {
namespace {

using Lumarin::Ref;
using namespace Tavor;

typedef Core::PropertyCollector Collector;

// Ports in three places, and links to them.
Ref<Rack::Config> MakeConfig(const std::vector<int>& speeds) {
   const Ref<Rack::Config> config(new Rack::Config()), standby(new Rack::Config());
   const Ref<Rack::Cabling> cabling(new Rack::Cabling());
   config->SetPorts(NewDataArray(NewPort("a", speeds[0]), NewPort("uplink", speeds[1])));
   config->SetStandby(standby);
   config->SetExtra(cabling);
   standby->SetPorts(NewDataArray(NewPort("a", speeds[2])));
   cabling->SetPorts(NewDataArray(NewPort("a", speeds[3])));
   cabling->SetUplink(config->GetPorts()->GetAt(1));
   cabling->SetTrunk(NewDataArray(cabling->GetPorts()->GetAt(0)));
   return config;
}

std::vector<int> GetSpeeds(Any* value) {
   const auto* config = Unbox<Rack::Config*>(value);
   const auto* cabling = Unbox<Rack::Cabling*>(config->GetExtra());
   std::vector<int> speeds;
   for (const Rack::Port* port : {config->GetPorts()->GetAt(0), config->GetPorts()->GetAt(1),
                                  config->GetStandby()->GetPorts()->GetAt(0), cabling->GetPorts()->GetAt(0),
                                  cabling->GetUplink(), cabling->GetTrunk()->GetAt(0)})
      speeds.push_back(port->GetSpeed().Get());
   return speeds;
}

TEST(EqualPorts, ChangeOneByOneForAWatcherThroughTheDatabase) {
   Host host;
   SetAdapterServer(host.server);
   Ref<Collector> served;
   CreatePropertyCollector("collector", host.server, served);
   host.server->RegisterManagedObject(served);
   const Ref<Lumarin::Dorn::DornSvc> svc = ConnectHere(MakeTreeName(), "host");
   Ref<DornServerAdapter> hostAdapter;
   CreateDornServerAdapter(Lumarin::Service::GetDefaultLogger(), host.server, svc, "/rack/", hostAdapter);
   hostAdapter->Start();
   Ref<StubAdapter> adapter;
   CreateDornStubAdapter(Lumarin::Service::GetDefaultLogger(), svc, "/rack/", adapter);

   std::vector<int> speeds(4, 1);
   host.device->Configure(MakeConfig(speeds));
   const Ref<Collector> collector = new Core::PropertyCollectorStub("collector", adapter, nullptr);
   const Ref<MoRef> filter = CreateFilter(collector, host.device->_GetRef());
   Ref<PropertyCache> cache;
   CreatePropertyCache(false, cache);
   std::string version;
   const auto look = [&] {
      Ref<Collector::UpdateSet> updates;
      collector->WaitForUpdates(version, updates);
      version = updates->GetVersion();
      Batch batch = updates->GetFilterSet()->GetAt(0)->GetObjectSet();
      cache->ApplyUpdates(batch);
      Ref<Any> config;
      cache->GetAnyProperty("device-7", "config", config);
      return GetSpeeds(config);
   };
   look();
   for (int& speed : speeds) {
      speed = 2;
      const Ref<Rack::Config> config = MakeConfig(speeds);
      host.device->Configure(config);
      EXPECT_EQ(look(), GetSpeeds(config));
   }

   Ref<Collector::Filter>(new Collector::FilterStub(filter->GetId(), adapter, nullptr))->Destroy();
   adapter->Close();
   hostAdapter->Stop();
   host.server->UnregisterManagedObject(served);
   SetAdapterServer(nullptr);
}

}  // namespace
}  // namespace Test
