// Adds a device to the inventory, gives it new firmware, and follows the update.
//
//    PASSWORD=... inventory_client PORT NAME      by SOAP, to the host on this machine
//    inventory_client SOCKET NAME                 through the database

#include <cstdlib>
#include <iostream>

#include <lumarin/string_util.h>
#include <tavor/dornAdapter.h>
#include <tavor/propertyCache.h>
#include <tavor/soapStubAdapter.h>

#include <inventory.h>

using Lumarin::Ref;
using Tavor::MoRef;
using Tavor::NewDataArray;
using Tavor::StubAdapter;
using Collector = Tavor::Core::PropertyCollector;

namespace {

// Only this differs between the two ways.
Ref<StubAdapter> Connect(const std::string& where) {
   Ref<StubAdapter> adapter;
   // Digits alone mean a port, and anything else in the argument makes it a socket.
   if (where.find_first_not_of("0123456789") != std::string::npos) {
      Ref<Lumarin::Dorn::DornSvc> database;
      Lumarin::Dorn::ConnectDornSvc(where, database);
      Tavor::CreateDornStubAdapter(Lumarin::Service::GetDefaultLogger(), database, "/inventory/", adapter);
      return adapter;
   }
   Tavor::Version* version = Tavor::FindVersionByQadelName("inventory.version.version1");
   Tavor::CreateSoapStubAdapter("127.0.0.1", Lumarin::StringUtil::ParseInt(where), "/soap", version, adapter);
   // Only this way needs a login: the host grants rights by the user of the session, and through
   // the database the kernel says who calls. The stub uses the adapter that is returned, so later
   // calls go out over the one that logged in. A missing PASSWORD becomes an empty text, because a
   // std::string can't be made from a null pointer, and the host then refuses the login.
   const char* password = std::getenv("PASSWORD");
   Ref<Inventory::DeviceList> devices(new Inventory::DeviceListStub("devices", adapter, nullptr));
   devices->Login("demo", password ? password : "", {});
   return adapter;
}

// The second Add is meant to fail, to show that the fault carries the device that has the name.
// When the name was taken before, the first Add throws already and "Added" isn't printed. Either
// way the reference in the fault is the one to go on with. Other faults pass through to main.
Ref<MoRef> AddTwice(StubAdapter* adapter, const std::string& name) {
   Ref<Inventory::DeviceList> devices(new Inventory::DeviceListStub("devices", adapter, nullptr));
   Ref<Inventory::DeviceSpec> spec(new Inventory::DeviceSpec());
   spec->SetName(name);
   Ref<MoRef> device;
   try {
      devices->Add(spec, device);
      std::cout << "Added " << name << " as " << device->GetId() << ".\n";
      devices->Add(spec, device);
   } catch (const Inventory::NameTaken::Exception& refusal) {
      std::cout << "Once more: " << refusal.GetFault()->GetMsg() << "\n";
      device = Lumarin::NarrowToType<Inventory::NameTaken>(refusal.GetFault())->GetDevice();
   }
   return device;
}

// T has to be the property's own type, as int for "percent" or the State enum for "state". Call it
// after the updates that bring the property have been applied.
template<class T>
T GetCached(Tavor::PropertyCache* cache, MoRef* object, const std::string& property) {
   Ref<Tavor::Any> value;
   cache->GetAnyProperty(object->GetId(), property, value);
   return Lumarin::NarrowToType<Tavor::Primitive<T>>(value)->GetValue();
}

// Each wait returns when something has changed, with the changes and nothing else. The cache adds them up.
void Follow(StubAdapter* adapter, MoRef* task) {
   Ref<Collector> collector(new Tavor::Core::PropertyCollectorStub("propertyCollector", adapter, nullptr));
   // One filter with one object in it, the task. That is why the loop below looks only at the
   // filter set's first entry.
   Ref<Collector::FilterSpec> spec(
      new Collector::FilterSpec(NewDataArray(new Collector::PropertySpec("inventory.Task", true, nullptr)),
                                NewDataArray(new Collector::ObjectSpec(task, false, nullptr)), {}));
   Ref<MoRef> filter;
   collector->CreateFilter(spec, false, filter);

   Ref<Tavor::PropertyCache> cache;
   Tavor::CreatePropertyCache(false, cache);
   std::string version;
   // The wait comes before the first look, since the cache is empty until then. Each answer's
   // version goes into the next call, which so asks for what came after it.
   do {
      Ref<Collector::UpdateSet> news;
      collector->WaitForUpdates(version, news);
      version = news->GetVersion();
      Ref<Tavor::DataArray<Collector::ObjectUpdate>> updates(news->GetFilterSet()->GetAt(0)->GetObjectSet());
      cache->ApplyUpdates(updates);
      // Flushed because no line break follows until the task is done.
      std::cout << " " << GetCached<int>(cache, task, "percent") << "%" << std::flush;
   } while (GetCached<Inventory::Task::State>(cache, task, "state") != Inventory::Task::State::Done);
}

}  // namespace

// The try block spans the whole function, so a refused login or update ends below with status 1.
// Wrong usage gives 2.
int main(int argc, char** argv) try {
   if (argc != 3) {
      std::cerr << "usage: inventory_client PORT|SOCKET NAME\n";
      return 2;
   }
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(Lumarin::Service::Logger::Error);
   const Ref<StubAdapter> adapter = Connect(argv[1]);
   Ref<Inventory::Device> device(
      new Inventory::DeviceStub(AddTwice(adapter, argv[2])->GetId(), adapter, nullptr));
   Ref<MoRef> task;
   // Returns once the task has been started, not when the firmware is in place.
   device->Update("2.0", task);
   std::cout << "Updating:";
   Follow(adapter, task);
   // Asks the host anew. The task installs before it reports 100 percent, so the new firmware is
   // there by now.
   std::cout << "\nIt runs firmware " << device->GetFirmware() << ".\n";
   adapter->Close();
} catch (const Tavor::MethodFault::Exception& refusal) {
   std::cerr << refusal.what() << ": " << refusal.GetFault()->GetMsg() << "\n";
   return 1;
} catch (const std::exception& error) {
   std::cerr << error.what() << "\n";
   return 1;
}
