// What it costs to be watchable: the time of recording and the memory of an object that nobody watches, and a
// provider's own share of reading and watching.

#include <cstdio>
#include <thread>

#include <lumarin/system.h>

#include <rack.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/server.h>
#include "compare.h"
#include "heapCount.h"

namespace {

using Lumarin::Ref;
using Lumarin::System::ScopedReadLock;
using Lumarin::System::ScopedWriteLock;
using namespace Tavor;
typedef Core::PropertyCollector Collector;

// The callbacks in MeasureContents index the racks by their argument, so the number of racks that
// main makes and the number of calls asked for there must stay the same.
const int OBJECTS = 10000;

// The getters hand out constants or objects made once, so a measured read holds the provider's
// work and hardly any of the getters' own. Those for devices and ports leave the result as they
// got it.
class ServedRack : public virtual Test::Rack, public ManagedObjectImpl {
public:
   using ManagedObjectImpl::ManagedObjectImpl;

   std::string GetFirmware() override { return "1.0"; }
   void GetSetup(Ref<Test::Layout>& result) override { result = LAYOUT; }
   void GetDisk(Ref<Array<int>>& result) override { result = DISK; }
   Lumarin::Optional<int> GetDisk2() override { return 2; }
   void GetDevices(Ref<DataArray<MoRef>>&) override {}
   void GetPorts(Ref<DataArray<Test::Port>>&) override {}
   void GetAnything(Ref<Any>& result) override { result = LAYOUT; }

private:
   // GetSetup and GetAnything share this one object, so neither allocates when it is called.
   static inline const Ref<Test::Layout> LAYOUT = new Test::Layout();
   static inline const Ref<Array<int>> DISK = new Array<int>{1, 2, 3};
};

// Both notifications are empty: with it registered the properties count as watched, yet no time of
// a receiver enters the measurement.
class Listener : public virtual ChangeListener, public Lumarin::ObjectImpl {
public:
   void NotifyChange(MoRef*, bool) override {}
   void NotifyMultiChange(const boost::unordered_set<Ref<MoRef>>&) override {}
};

// The average heap use of one object from `make`, without the fraction: 2,405,000 bytes for 10,000
// objects give 240. The vector keeps them all alive until the count is read.
template<class Make>
long long MeasureBytes(const Make& make) {
   Lumarin::RefVector<Lumarin::Object> objects;
   objects.reserve(OBJECTS);
   // Counting starts after the reservation and before the first object. Started earlier, it would
   // add the size of one vector element to each object's average.
   const HeapCount count;
   for (int i = 0; i < OBJECTS; i++)
      objects.push_back(make(i));
   return count.GetBytes() / OBJECTS;
}

// As it is after registering: with its reference made.
ServedRack* NewRack(int number) {
   ServedRack* rack = new ServedRack("rack-" + std::to_string(number));
   rack->_GetRef();
   return rack;
}

// The served object's share contains its name, its reference and whatever one recorded change
// leaves behind, since all three come about while MeasureBytes counts.
void MeasureMemory() {
   const long long bare = MeasureBytes([](int) { return new Lumarin::System::RWLockableObjectImpl(); });
   const long long served = MeasureBytes([](int number) {
      ServedRack* rack = NewRack(number);
      rack->_RecordAssign(CheckedPropertyPath("firmware"));
      return rack;
   });
   std::printf("an object that nobody watches: %lld bytes, a bare one with a lock %lld: %lld more\n", served,
               bare, served - bare);
}

// This rack never gets a listener, so the time is that of a recording that has nobody to tell. One
// uncontended lock and unlock is the yardstick.
void MeasureUnwatched() {
   const Ref<ServedRack> rack = NewRack(0);
   Ref<Lumarin::System::LockableObject> mutex;
   Lumarin::System::GetSystemFactory()->CreateMutex(mutex);
   CompareTimes(
      "recording a change that nobody watches", 1000000,
      [&](int) { rack->_RecordAssign(CheckedPropertyPath("firmware")); }, "locking and unlocking",
      [&](int) { const Lumarin::System::ScopedLock lock(mutex); });
}

// Reads one property through its type's accessor, as a generic caller must, with an empty argument
// list. It takes no lock itself: both callers hold a read lock on the rack.
Ref<Any> CallGetter(ServedRack* rack, ManagedProperty* property) {
   Lumarin::RefVector<Any> noArguments;
   Ref<Any> value;
   property->GetAccessor()->Invoke(rack, noArguments, value);
   return value;
}

// The version by hand finds its properties once, before the clock runs, while _RetrieveContents is
// given the paths anew in each call.
void MeasureContents(const Lumarin::RefVector<ServedRack>& racks) {
   const PropertySet paths = {"anything", "disk", "disk2", "firmware", "setup"};
   std::vector<ManagedProperty*> properties;
   for (const PropertyPath& path : paths)
      properties.push_back(GetMoType<Test::Rack>()->GetProperty(path));
   Ref<Collector::ObjectContent> content;
   CompareTimes(
      "contents with 5 properties", OBJECTS, [&](int i) { racks[i]->_RetrieveContents(paths, content); },
      "by hand",
      [&](int i) {
         const Ref<DataArray<DynamicProperty>> values = new DataArray<DynamicProperty>();
         // Matches the number of paths above and the one in the printed title; change the three
         // together.
         values->Reserve(5);
         // One lock spans all five getters, so the values belong to the same state of the rack.
         const ScopedReadLock lock(racks[i]);
         for (ManagedProperty* property : properties)
            values->Append(new DynamicProperty(property->GetName(), CallGetter(racks[i], property)));
         content = new Collector::ObjectContent(racks[i]->_GetRef(), values, nullptr);
      });
}

// The listener is registered before the first recording, so that firmware is a watched property
// throughout. The version by hand only reads the value and wraps it in a change, with no version
// to keep.
void MeasureChange(ServedRack* rack) {
   const PropertySet paths = {"disk", "firmware", "setup"};
   const Ref<Listener> listener = new Listener();
   rack->_RegisterChangeListener(listener, paths);
   ManagedProperty* const firmware = GetMoType<Test::Rack>()->GetProperty("firmware");
   long long version = 0;
   Ref<DataArray<Collector::Change>> changes;
   Ref<DataArray<Collector::MissingProperty>> missing;
   CompareTimes(
      "one change, recorded and asked for", OBJECTS,
      [&](int) {
         rack->_RecordAssign(CheckedPropertyPath("firmware"));
         // The version returned goes into the next call, so each call asks only for what came
         // after the one before. Without this, each would ask from version 0 again.
         version = rack->_GetChanges(version, paths, false, false, changes, missing);
      },
      "by hand",
      [&](int) {
         const ScopedReadLock lock(rack);
         changes = NewDataArray(
            new Collector::Change("firmware", Collector::Change::Op::Assign, CallGetter(rack, firmware)));
      });
   rack->_UnregisterChangeListener(listener);
}

}  // namespace

int main() {
   // A process that has never had a second thread locks without atomic instructions.
   std::thread([] {}).join();
   Ref<AdapterServer> server;
   CreateDefaultAdapterServer(server);
   SetAdapterServer(server);
   SetCurrentActivation(new Activation(nullptr, nullptr, {}, nullptr, nullptr, nullptr));

   MeasureMemory();
   MeasureUnwatched();
   Lumarin::RefVector<ServedRack> racks;
   for (int i = 0; i < OBJECTS; i++)
      racks.push_back(NewRack(i));
   MeasureContents(racks);
   // Comes last because it registers a listener; until here, no rack in the list has had one from
   // this program.
   MeasureChange(racks[0]);
}
