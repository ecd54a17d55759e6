// The cost of watching follows the change, not the total: updates, pages, contents, graphs and rules, and the
// memory of a watched object. providers.cpp measures objects that nobody watches.
//
// Arguments choose some of: change, page, contents, graphs, rules, memory.

#include <cstdio>
#include <functional>
#include <random>
#include <set>
#include <thread>
#include <unordered_map>

#include <tavor/managedObjectImpl.h>
#include <watching.h>
#include "compare.h"
#include "heapCount.h"
#include "support/plainFilter.h"

namespace {

using Lumarin::System::ScopedReadLock;
using Lumarin::System::ScopedWriteLock;
using namespace Tavor;
using namespace Test;
typedef Core::PropertyCollector Collector;

const char* const DEVICE = "plant.Device";
// The first must stay "firmware": it is the property that Install changes and that MeasureChange
// has ByHand report.
const std::vector<std::string> FIVE_PROPERTIES = {"firmware", "location", "name", "online", "ports"};

// Ends the program on a wrong result, so that no time is printed for work that wasn't done.
void Check(bool condition, const char* complaint) {
   if (!condition)
      Lumarin::PanicExit(complaint);
}

// A managed object with plain fields behind its own lock: getters copy under the read lock, while
// Install and SetMembers write under the write lock and record the changed path before they let go
// of it.
class Device : public virtual Plant::Device, public ManagedObjectImpl {
public:
   using ManagedObjectImpl::ManagedObjectImpl;

   std::string GetName() override { return Read(_name); }
   std::string GetFirmware() override { return Read(_firmware); }
   std::string GetLocation() override { return Read(_location); }
   int GetPorts() override { return Read(_ports); }
   bool IsOnline() override { return Read(_isOnline); }
   void GetMembers(Ref<DataArray<MoRef>>& result) override {
      membersRead++;
      result = Read(_members);
   }

   // Without `records` the value changes but nothing is recorded, which leaves the cost of
   // recording out of the side done by hand.
   void Install(const char* firmware, bool records) {
      const ScopedWriteLock lock(this);
      _firmware = firmware;
      if (records)
         _RecordAssign(CheckedPropertyPath("firmware"));
   }
   // Null is allowed and leaves the device without references; TimeGraph cuts its graph off that
   // way.
   void SetMembers(DataArray<MoRef>* members) {
      const ScopedWriteLock lock(this);
      _members = members;
      _RecordAssign(CheckedPropertyPath("members"));
   }

   // Calls of GetMembers on all devices together. CountReadsOfFirstPage resets it before each of
   // its two runs.
   static inline int membersRead = 0;

private:
   // The returned copy is made before `lock` is released, so the caller never holds a reference
   // into a field that a writer may change.
   template<class T>
   T Read(const T& member) {
      const ScopedReadLock lock(this);
      return member;
   }

   std::string _name = "switch";
   std::string _firmware = "1.0";
   std::string _location = "hall 2";
   int _ports = 48;
   bool _isOnline = true;
   Ref<DataArray<MoRef>> _members;
};

// The devices that one of `count` refers to, by their numbers. All can be reached from the first.
struct Shape {
   const char* name;
   std::function<std::vector<int>(int device, int count)> getMembers;
};

// The numbers from `first` up to but without `end`, cut off at `count`: Numbers(16, 19, 17) gives
// just 16. If nothing lies between, the list is empty.
std::vector<int> Numbers(int first, int end, int count) {
   std::vector<int> numbers;
   for (int i = first; i < std::min(end, count); i++)
      numbers.push_back(i);
   return numbers;
}

// Device 0 refers to all others. For the rest `end` is 0, so they refer to none.
const Shape STAR = {"star", [](int device, int count) { return Numbers(1, device == 0 ? count : 0, count); }};
// Each refers to the next; the cut at `count` leaves the last one without any.
const Shape CHAIN = {"chain", [](int device, int count) { return Numbers(device + 1, device + 2, count); }};
// Three children each: 0 refers to 1, 2 and 3, and 1 to 4, 5 and 6.
const Shape TREE = {"tree",
                    [](int device, int count) { return Numbers(3 * device + 1, 3 * device + 4, count); }};
// Device 0 refers to all others, and each of those to device 1, which thereby refers to itself
// too.
const Shape HUB = {"all refer to one", [](int device, int count) {
                      return device == 0 ? Numbers(1, count, count) : Numbers(1, 2, count);
                   }};
const Shape MESH = {"mesh", [](int device, int count) {
                       // Seeded with the device's number, so each run gets the same graph.
                       std::minstd_rand random(device + 1);
                       // The link to the next device, from the last back to the first, makes sure
                       // that all can be reached. The nine random ones may repeat a device or name
                       // the device itself.
                       std::vector<int> members = {(device + 1) % count};
                       while (members.size() < 10)
                          members.push_back(random() % count);
                       return members;
                    }};

// Served devices in some shape, and one more on top that refers to the first.
class Site {
public:
   // All devices have to exist before the first list is made, because a list may refer to higher
   // numbers, as in CHAIN.
   Site(const Shape& shape, int count) {
      for (int i = 0; i < count; i++)
         devices.push_back(Serve("device-" + std::to_string(i)));
      for (int i = 0; i < count; i++)
         devices[i]->SetMembers(ToList(shape.getMembers(i, count)));
      top->SetMembers(ToList({0}));
   }
   // Each Site uses the same ids again, so they are unregistered before the next one is built.
   ~Site() {
      for (Device* device : devices)
         GetAdapterServer()->UnregisterManagedObject(device);
      GetAdapterServer()->UnregisterManagedObject(top);
   }

   // All that can be reached from the top.
   Ref<Rules> MakeRules(const std::vector<std::string>& paths) const {
      // The selection "down" follows `members` and then names itself, so it goes on to any depth.
      return Compile(Spec({Report(DEVICE, paths)},
                          {From(top->_GetRef(), {Follow("down", DEVICE, "members", {Named("down")})})}));
   }

   // The numbers are indices into `devices` and must lie within it.
   Ref<DataArray<MoRef>> ToList(const std::vector<int>& numbers) const {
      const Ref<DataArray<MoRef>> list = new DataArray<MoRef>;
      for (int number : numbers)
         list->Append(devices[number]->_GetRef());
      return list;
   }

   // The single way into the graph for MakeRules: once its list is emptied, none of `devices` can
   // be reached.
   const Ref<Device> top = Serve("top");
   Lumarin::RefVector<Device> devices;

private:
   static Ref<Device> Serve(const std::string& id) {
      const Ref<Device> device = new Device(id);
      GetAdapterServer()->RegisterManagedObject(device);
      return device;
   }
};

// What a host without any of this would do: find the object by its id, and call its getters through its type.
class ByHand {
public:
   // Keeps bare pointers, so the site has to outlive this object. `top` isn't among them.
   explicit ByHand(const Site& site) {
      for (Device* device : site.devices)
         _devices[device->_GetRef()->GetId()] = device;
   }

   Ref<Collector::ObjectUpdate> MakeUpdate(MoRef* object, const std::string& property) {
      Collector::Change* change =
         new Collector::Change(property, Collector::Change::Op::Assign, Get(Find(object), property));
      return new Collector::ObjectUpdate(Collector::ObjectUpdate::Kind::Modify, object, NewDataArray(change),
                                         new DataArray<Collector::MissingProperty>);
   }

   Ref<Collector::ObjectContent> MakeContent(MoRef* object) {
      Device* device = Find(object);
      const Ref<DataArray<DynamicProperty>> values = new DataArray<DynamicProperty>;
      values->Reserve(FIVE_PROPERTIES.size());
      for (const std::string& property : FIVE_PROPERTIES)
         values->Append(new DynamicProperty(property, Get(device, property)));
      return new Collector::ObjectContent(object, values, new DataArray<Collector::MissingProperty>);
   }

private:
   // Throws std::out_of_range for an id that isn't in the map, such as that of `top`.
   Device* Find(MoRef* object) { return _devices.at(object->GetId()); }

   static Ref<Any> Get(Device* device, const std::string& property) {
      Lumarin::RefVector<Any> noArguments;
      Ref<Any> value;
      // Finds the getter by the property's name through the type, as a host must that learns the
      // names only from a request.
      device->_GetRef()->GetMoType()->GetProperty(property)->GetAccessor()->Invoke(device, noArguments,
                                                                                   value);
      return value;
   }

   std::unordered_map<std::string, Device*> _devices;
};

void MeasureChange(int count) {
   const Site site(STAR, count);
   PlainFilter filter(GetAdapterServer(), site.MakeRules(FIVE_PROPERTIES));
   long long version = 1;
   // Brings in all objects before the clock starts, so that the measured calls see only what
   // changes afterwards.
   filter.Compute(0, version);
   ByHand byHand(site);
   // The default seed gives the same sequence of devices in each run of the program.
   std::minstd_rand random;
   const auto change = [&](bool records) {
      Device* device = site.devices[random() % count];
      device->Install("2.0", records);
      return device->_GetRef();
   };
   CompareTimes(("one change among " + std::to_string(count) + " watched objects").c_str(), 20000,
                [&](int) {
                   change(true);
                   // Each call asks for the step from the last version to a new one, 1 to 2, then
                   // 2 to 3, and must find exactly the one device just changed.
                   version++;
                   Check(filter.Compute(version - 1, version)->GetObjectSet()->GetLength() == 1, "no update");
                },
                "by hand", [&](int) { byHand.MakeUpdate(change(false), FIVE_PROPERTIES[0]); });
}

void CountReadsOfFirstPage(const Shape& shape) {
   const Site site(shape, 100000);
   Device::membersRead = 0;
   Ref<Page> page;
   // The temporary Ref owns the retriever until GetContents has returned.
   Ref<ContentsRetriever>(new ContentsRetriever(GetAdapterServer(), site.MakeRules({"name"}), 100))
      ->GetContents(page);
   // Takes the count of the first run and sets it back to zero for the second, in one step.
   const int forContents = std::exchange(Device::membersRead, 0);
   PlainFilter(GetAdapterServer(), site.MakeRules({"name"})).Compute(0, 1, 100);
   std::printf("first 100 of 100000, %s: contents read %d objects, updates %d\n", shape.name, forContents,
               Device::membersRead);
}

void MeasureContents() {
   const Site site(STAR, 10000);
   ByHand byHand(site);
   // Starts at device 0 rather than at `top`. In a star one unnamed step reaches the other 9999,
   // which makes 10000 with the first.
   const Ref<FilterSpec> spec = Spec({Report(DEVICE, FIVE_PROPERTIES)},
                                     {From(site.devices[0]->_GetRef(), {Follow("", DEVICE, "members")})});
   CompareTimes(
      "contents of 10000 objects with 5 properties", 1,
      [&](int) {
         Ref<Page> page;
         // The page size of -1 brings everything in one page, as the check expects. Compiling the
         // rules is part of the measured time.
         Ref<ContentsRetriever>(new ContentsRetriever(GetAdapterServer(), Compile(spec), -1))
            ->GetContents(page);
         Check(page->GetLength() == 10000, "contents are missing");
      },
      "by hand",
      [&](int) {
         const Ref<Page> page = new Page;
         for (Device* device : site.devices)
            page->Append(byHand.MakeContent(device->_GetRef()));
      });
}

double TimeGraph(const Shape& shape, int count) {
   const Site site(shape, count);
   double best = 1e18;
   for (int round = 0; round < 3; round++) {
      // The round before ended by cutting `top` off, so its reference is restored. The new filter
      // then starts with no objects at all.
      site.top->SetMembers(site.ToList({0}));
      PlainFilter filter(GetAdapterServer(), site.MakeRules({"name"}));
      best = std::min(
         best, MeasureTime(1, [&](int) {
            // `top` is reported as well, hence one more than `count`.
            Check(filter.Compute(0, 1)->GetObjectSet()->GetLength() == count + 1, "some don't enter");
            // Cuts the only way in. All `count` devices must leave, even where they refer to each
            // other in a circle as in MESH, while `top` stays and its name hasn't changed.
            site.top->SetMembers(nullptr);
            Check(filter.Compute(1, 2)->GetObjectSet()->GetLength() == count, "some don't leave");
         }));
   }
   return best;
}

// Ten times the objects: 10 times the time means a cost in line with the size, and about 100 a
// quadratic one.
void MeasureGraph(const Shape& shape) {
   const double few = TimeGraph(shape, 10000);
   const double many = TimeGraph(shape, 100000);
   std::printf("a graph of 100000 built and dropped, %s: %.0f ms, of 10000 %.1f: %.1f times\n", shape.name,
               many / 1e6, few / 1e6, many / few);
}

// Traversal i names i + 1, and the last names itself: with 3 of them, 0 leads to 1, 1 to 2, and 2
// to 2. The spec is only compiled, so no object "top" needs to be served.
Ref<FilterSpec> MakeChainOfTraversals(int count) {
   Selections traversals;
   for (int i = 0; i < count; i++)
      traversals.push_back(
         Follow(std::to_string(i), DEVICE, "members", {Named(std::to_string(std::min(i + 1, count - 1)))}));
   return Spec({Report(DEVICE, {"name"})}, {From(new MoRef(GetMoType<Plant::Device>(), "top"), traversals)});
}

void MeasureRules() {
   const Ref<FilterSpec> many = MakeChainOfTraversals(80000);
   const Ref<FilterSpec> few = MakeChainOfTraversals(8000);
   CompareTimes(
      "compiling a chain of 80000 traversals", 1, [&](int) { Compile(many); }, "of 8000",
      [&](int) { Compile(few); });
}

void MeasureMemory() {
   const int count = 100000;
   const Site site(STAR, count);
   // Created after the site, so that the devices themselves stay out of the figures.
   const HeapCount heap;
   PlainFilter filter(GetAdapterServer(), site.MakeRules(FIVE_PROPERTIES));
   filter.Compute(0, 1);
   const long long watched = heap.GetBytes() / count;
   // Changes each device once and records it, so that the filter has to report all of them at
   // version 2.
   for (Device* device : site.devices)
      device->Install("2.0", true);
   for (long long version : {2, 3, 4})  // the later ones only take the filter's notes away
      filter.Compute(version - 1, version);
   // Still counted from before the filter was made, so the second figure includes what the first
   // one covers.
   std::printf("an object that a filter watches: %lld bytes; once it has changed, %lld\n", watched,
               heap.GetBytes() / count);
}

}  // namespace

int main(int argc, char** argv) {
   std::thread([] {}).join();  // locks are cheaper in a process that never had a second thread
   // The server has to be set before any Site is built, since devices register with it.
   Ref<AdapterServer> server;
   CreateDefaultAdapterServer(server);
   SetAdapterServer(server);
   const CallerScope caller;
   // Without arguments everything runs. Otherwise only the parts named do, and a name that matches
   // none has no effect.
   const auto isWanted = [chosen = std::set<std::string>(argv + 1, argv + argc)](const char* name) {
      return chosen.empty() || chosen.count(name);
   };

   if (isWanted("change"))
      for (int count : {100, 100000})
         MeasureChange(count);
   if (isWanted("page"))
      for (const Shape& shape : {CHAIN, STAR, TREE})
         CountReadsOfFirstPage(shape);
   if (isWanted("contents"))
      MeasureContents();
   if (isWanted("graphs"))
      for (const Shape& shape : {STAR, CHAIN, TREE, HUB, MESH})
         MeasureGraph(shape);
   if (isWanted("rules"))
      MeasureRules();
   if (isWanted("memory"))
      MeasureMemory();
}
