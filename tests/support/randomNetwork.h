/*
 * Draws objects, changes and filters from seeded generators. `Populate` serves the objects, then
 * `Change`, `Replace` and `Remove` stir them, while `MakeSpec` builds filters from the same ids,
 * types and paths, so that changes often hit what is watched. Everything shares the sequence of
 * draws: one draw more, or two in another order, gives different results for the same seed from
 * there on. That is why conditions draw only where the outcome matters.
 */
#pragma once

// Random changes of a few devices, and random filters to watch them with. The same seed gives the same ones.

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "dynamicTypes.h"
#include "filterSpecs.h"
#include "randomValue.h"
#include "servedNetwork.h"

namespace Test {

// A device whose own properties are of types that are made at run time, as it is itself.
inline Tavor::ManagedObjectType* GetGatewayType() {
   // Made at the first call and kept, so all callers compare and use one and the same type.
   static const Ref<Tavor::DynamicManagedObjectType> gateway = [] {
      using namespace Tavor;
      const DynamicTypes types("network.", "network.version.version1");
      const auto mode = types.CreateEnumeration("Mode", {"off", "on", "spare"});
      const auto slot = types.CreateDataType(
         "Slot", {types.DescribeProperty("key", GetType<std::string>()), types.DescribeProperty("mode", mode),
                  types.DescribeProperty("label", GetType<std::string>(), F_OPTIONAL)});
      const int one = F_OPTIONAL | F_READONLY;
      // Its base is the device type, so a gateway also has the properties of devices, and specs
      // and traversals for devices apply to it.
      return types.CreateManagedType(
         "Gateway",
         {types.DescribeProperty("mode", mode, one), types.DescribeProperty("modes", mode, one | F_ARRAY),
          types.DescribeProperty("slots", slot, one | F_ARRAY)},
         {}, GetMoType<Network::Device>());
   }();
   return gateway;
}

// One thread uses it; several of them may stir one network.
class RandomNetwork {
public:
   RandomNetwork(TestNetwork& network, unsigned seed)
      : _network(network),
        _random(seed),
        _values(seed, Tavor::FindVersionByQadelName("network.version.version2"),
                {Tavor::GetType<int>(), Tavor::GetType<Network::Vlan>()->GetArrayType(),
                 Tavor::GetType<Network::Lease>()}) {}

   // Serves nine devices and two tasks, some of them deferred, with random values.
   void Populate() {
      for (const std::string& id : DEVICES)
         _network.Serve(Make(id));
      for (const std::string& id : TASKS)
         _network.Serve(Make(id));
      // Up to 39 changes, so that the objects differ before anyone watches.
      for (int i = Below(40); i > 0; i--)
         Change();
   }

   // Changes a property of an object other than `locked`.
   void Change(NetworkObject* locked = nullptr) {
      // An object that has left or is locked is not replaced by another draw, so a call may change
      // nothing.
      const Ref<NetworkObject> object = _network.Find(PickObject());
      if (object && object != locked)
         ChangeProperty(object);
   }

   // Puts another object in the place of one, which may have left before.
   void Replace() {
      const std::string& id = PickObject();
      const Ref<NetworkObject> successor = Make(id);
      // Up to three properties are set before the successor is served, so it turns up with them in
      // place.
      for (int i = Below(4); i > 0; i--)
         ChangeProperty(successor);
      _network.Serve(successor);
   }

   // References to it stay.
   void Remove() { _network.Remove(PickObject()); }

   // Trees, loops, traversals that call each other, skipped steps, and all of it at once. With `onlyWhole`,
   // no parts of properties are reported.
   Ref<FilterSpec> MakeSpec(bool onlyWhole = false) {
      // A copy, since `onlyWhole` takes out each path with a dot or a bracket: `config.ports["a"]`
      // goes, "config" stays.
      Texts paths = DEVICE_PATHS;
      if (onlyWhole)
         paths.erase(std::remove_if(paths.begin(), paths.end(),
                                    [](auto& path) { return path.find_first_of(".[") != path.npos; }),
                     paths.end());
      Lumarin::RefVector<PropertySpec> reports;
      // With `changesTypes`, devices are always reported, and the .9 isn't drawn at all.
      if (changesTypes || Chance(.9))
         reports.push_back(Chance(.1) ? ReportAll(DEVICE) : Report(DEVICE, PickSome(paths, 4)));
      if (Chance(.3))
         reports.push_back(ReportAll(METER));
      // Specs for types below the device type overlap with the one for devices: an object gets the
      // paths of its own type and of its bases.
      if (Chance(.3))
         reports.push_back(Report(SWITCH, PickSome({"firmware", "stack", "members"}, 2)));
      if (Chance(.3))
         reports.push_back(Report(CORE_SWITCH, PickSome({"firmware", "load"}, 2)));
      if (Chance(.3))
         reports.push_back(Report(GetGatewayType()->GetName(),
                                  PickSome(onlyWhole ? Texts{"mode", "modes", "slots"} : GATEWAY_PATHS, 3)));
      if (Chance(.5))
         reports.push_back(Report(TASK, PickSome({"progress", "target"}, 2)));
      Lumarin::RefVector<ObjectSpec> roots;
      // One root in seven of ten specs, otherwise two or three.
      for (int i = Chance(.7) ? 1 : 2 + Below(2); i > 0; i--)
         roots.push_back(MakeRoot());
      return Spec(reports, roots);
   }

   // The device x1 may come back as a switch of either type, or as a task. References name any device type.
   bool changesTypes = false;
   // Specs are such as a client of version 1 can make.
   bool isOld = false;

   // 0 never holds; 1 holds except when the generator gives its very maximum.
   bool Chance(double probability) { return _random() < probability * _random.max(); }
   // From 0 to `count` - 1. `count` must not be 0, as it is a divisor.
   int Below(std::size_t count) { return static_cast<int>(_random() % count); }

private:
   typedef std::vector<std::string> Texts;

   static constexpr const char* DEVICE = "network.Device";
   static constexpr const char* SWITCH = "network.Switch";
   static constexpr const char* CORE_SWITCH = "network.CoreSwitch";
   static constexpr const char* METER = "network.Meter";
   static constexpr const char* TASK = "network.Task";
   // The first letter decides the type, see `TypeOf`. "d10" begins like "d1", and one id holds a
   // quote, a bracket, a dot and a backslash, which a path has to escape. "x1" must stay last,
   // because `MakeRoot` leaves out the last one.
   static inline const Texts DEVICES = {"d1", "d10", "d2", "d\"].3\\", "s1", "s2", "m1", "g1", "x1"};
   static inline const Texts TASKS = {"t1", "t2"};
   // What stands twice is picked more often: the first draw gives "config" in 2 of 21 cases. Some
   // paths lie within others, and "members2" begins like "members" without being a part of it.
   static inline const Texts DEVICE_PATHS = {"name",
                                             "name",
                                             "members",
                                             "members",
                                             "members2",
                                             "members[\"d1\"]",
                                             "uplink",
                                             "config",
                                             "config",
                                             "config.location",
                                             "config.backups",
                                             "config.ports",
                                             "config.ports[\"a\"]",
                                             "config.ports[\"b\"].speed",
                                             "config.vlans[1].label",
                                             "config.console",
                                             "channels",
                                             "tags",
                                             "extra",
                                             "extra",
                                             "console"};
   static inline const Texts GATEWAY_PATHS = {"mode",  "modes",        "slots",
                                              "slots", "slots[\"a\"]", "slots[\"b\"].mode"};
   // With the type that has them.
   static inline const std::vector<std::pair<const char*, const char*>> EDGES = {
      {DEVICE, "members"},
      {DEVICE, "members"},
      {DEVICE, "members"},
      {DEVICE, "uplink"},
      {DEVICE, "uplink"},
      {DEVICE, "spare"},
      {DEVICE, "task"},
      {TASK, "target"},
      {SWITCH, "stack"},
      {SWITCH, "members"},
      {DEVICE, "members[\"d2\"]"},
      {DEVICE, "config.backups"},
      {DEVICE, "config.ports[\"a\"].peer"}};

   // Ids with "d" and "x" end up as plain devices.
   static Tavor::ManagedObjectType* TypeOf(const std::string& id) {
      return id[0] == 't'   ? Tavor::GetMoType<Network::Task>()
             : id[0] == 's' ? Tavor::GetMoType<Network::Switch>()
             : id[0] == 'm' ? Tavor::GetMoType<Network::Meter>()
             : id[0] == 'g' ? GetGatewayType()
                            : Tavor::GetMoType<Network::Device>();
   }
   Ref<NetworkObject> Make(const std::string& id) {
      const bool isTask = changesTypes && id == "x1" && Chance(.3);
      return _network.Make(id, isTask ? Tavor::GetMoType<Network::Task>() : PickType(id), Chance(.25));
   }
   // With `changesTypes`, the type for "x1" is drawn anew for each reference, so it may differ
   // from that of the object served.
   Ref<MoRef> To(const std::string& id) { return new MoRef(PickType(id), id); }

   Tavor::ManagedObjectType* PickType(const std::string& id) {
      if (!changesTypes || id != "x1")
         return TypeOf(id);
      return Pick<Tavor::ManagedObjectType*>({Tavor::GetMoType<Network::Device>(),
                                              Tavor::GetMoType<Network::Switch>(),
                                              Tavor::GetMoType<Network::CoreSwitch>()});
   }

   // The result points into `choices`, which must not be empty. When they are a list written in
   // the call, it has to be used or copied within the same statement.
   template<class T>
   const T& Pick(const std::vector<T>& choices) {
      return choices[Below(choices.size())];
   }
   const std::string& PickObject() { return Pick(Chance(.9) ? DEVICES : TASKS); }
   // Items whose keys may stand twice now and then.
   Texts PickKeys(const Texts& choices, int most) {
      Texts picked = PickSome(choices, most);
      // Repeats one of those picked, so there may be one more than `most`. In `Leaves`, a second
      // "d1" in "members" then stands at `members["d1"]#`.
      if (!picked.empty() && Chance(.1))
         picked.push_back(Pick(picked));
      return picked;
   }
   // None twice.
   Texts PickSome(Texts choices, int most) {
      Texts picked;
      // From none to `most`, or fewer if the choices run out.
      for (int i = Below(most + 1); i > 0 && !choices.empty(); i--) {
         picked.push_back(Pick(choices));
         // Takes out all copies of the pick, or one that stands twice in the choices could come
         // again. It compares with the copy in `picked`, because elements of `choices` move during
         // the removal.
         choices.erase(std::remove(choices.begin(), choices.end(), picked.back()), choices.end());
      }
      return picked;
   }
   Ref<MoRef> MaybeTo(const Texts& ids) { return Chance(.2) ? nullptr : To(Pick(ids)); }

   Ref<Tavor::DataArray<MoRef>> MakeDevices() {
      const Ref<Tavor::DataArray<MoRef>> devices = new Tavor::DataArray<MoRef>;
      for (const std::string& id : PickKeys(DEVICES, 3))
         devices->Append(To(id));
      return devices;
   }

   Ref<Tavor::DataArray<Network::Port>> MakePorts() {
      const Ref<Tavor::DataArray<Network::Port>> ports = new Tavor::DataArray<Network::Port>;
      // The last key contains a quote, a dot and a bracket, so a path that isn't escaped and read
      // properly falls apart at the wrong place.
      for (const std::string& key : PickKeys({"a", "a", "b", "a\".b["}, 3)) {
         // Drawn in a statement of its own: C++ leaves the order of arguments open, and `MaybeTo`
         // draws too, so one seed could give different ports with different compilers.
         const int speed = Below(2);
         ports->Append(new Network::Port(key, speed, MaybeTo(DEVICES)));
      }
      return ports;
   }

   Ref<Any> MakeMode() {
      // There is no C++ type for this enumeration, so its type makes the value from a name.
      Ref<Any> mode;
      Lumarin::NarrowToType<Tavor::EnumType>(GetGatewayType()->GetProperty("mode")->GetType())
         ->StringToEnum(Pick<std::string>({"off", "on", "spare"}), mode);
      return mode;
   }

   Ref<Any> MakeSlots() {
      auto* const type =
         Lumarin::NarrowToType<Tavor::ArrayType>(GetGatewayType()->GetProperty("slots")->GetType());
      Ref<Any> slots;
      // The array and its slots are created and filled through their types, since these exist only
      // at run time.
      type->CreateInstance(slots);
      for (const std::string& key : PickKeys({"a", "b", "c"}, 3)) {
         Ref<Any> slot;
         Lumarin::NarrowToType<Tavor::DataObjectType>(type->GetItemType())->CreateInstance(slot);
         auto* const fields = Lumarin::NarrowToType<Tavor::DataObject>(slot);
         const auto set = [&](const char* name, Any* value) {
            fields->_GetDataType()->GetProperty(name)->SetAny(fields, value);
         };
         set("key", Text(key));
         set("mode", MakeMode());
         // Only the label is optional; key and mode are set in every slot.
         if (Chance(.5))
            set("label", Text(Pick<std::string>({"voice", "data"})));
         Lumarin::NarrowToType<Tavor::DataArrayBase>(slots)->CheckedAppend(slot);
      }
      return slots;
   }

   Ref<Any> MakeConfig() {
      const Ref<Network::Config> config = new Network::Config;
      if (Chance(.7))
         config->SetLocation(Pick<std::string>({"hall", "roof"}));
      config->SetBackups(MakeDevices());
      config->SetPorts(MakePorts());
      // The console is one of the ports set just above. Without any, `Below` would divide by 0, so
      // the check comes first.
      if (!config->GetPorts()->IsEmpty() && Chance(.3))
         config->SetConsole(config->GetPorts()->GetAt(Below(config->GetPorts()->GetLength())));
      // An empty key here stands for a jack whose key is unset.
      for (const std::string& key : PickKeys({"", "in", "out"}, 2)) {
         const Lumarin::Optional<std::string> optionalKey =
            key.empty() ? Lumarin::Optional<std::string>() : key;
         config->GetJacks()->Append(new Network::Jack(optionalKey, Pick<std::string>({"voice", "data"})));
      }
      // Texts, so that `PickKeys` can choose them. "1" and "10" begin alike, and one key is
      // negative.
      for (const std::string& key : PickKeys({"1", "10", "-1"}, 2))
         config->GetVlans()->Append(new Network::Vlan(std::stoi(key), Pick<std::string>({"voice", "data"})));
      return config;
   }

   // The name of the property decides the kind of value; names that no branch knows, such as
   // "name" and "firmware", get a text.
   Ref<Any> MakeValue(const std::string& property) {
      if (property == "members" || property == "stack")
         return MakeDevices();
      if (property == "uplink" || property == "spare" || property == "target")
         return To(Pick(DEVICES));
      if (property == "task")
         return To(Pick(TASKS));
      if (property == "config")
         return MakeConfig();
      if (property == "console")
         return new Network::Port(Pick<std::string>({"a", "b"}), 1, nullptr);
      if (property == "mode")
         return MakeMode();
      if (property == "slots")
         return MakeSlots();
      if (property == "modes")
         return _values.Make(GetGatewayType()->GetProperty(property)->GetType(), 1);
      // This property takes values of different types, so one change can turn a text into an array
      // or an object. "extra" isn't among the choices, so the call goes only one level deeper.
      if (property == "extra")
         return MakeValue(
            Pick<std::string>({"name", "config", "members", "tags", "slots", "sensors", "sensors"}));
      if (property == "sensors") {
         const Ref<Tavor::DataArray<Network::Sensor>> sensors = new Tavor::DataArray<Network::Sensor>;
         for (const std::string& key : PickKeys({"a", "b", "c"}, 3))
            sensors->Append(new Network::Sensor(key, Below(2)));
         return sensors;
      }
      // With three values to choose from, one in three draws repeats the value before it.
      if (property == "members2" || property == "progress" || property == "load")
         return Number(Below(3));
      if (property == "channels") {
         const Ref<Tavor::Array<int>> channels = new Tavor::Array<int>;
         for (const std::string& channel : PickKeys({"1", "6", "11"}, 3))
            channels->Append(std::stoi(channel));
         return channels;
      }
      if (property == "tags") {
         const Ref<Tavor::Array<std::string>> tags = new Tavor::Array<std::string>;
         for (const std::string& tag : PickKeys({"", "new", "o\"d\\d]"}, 3))
            tags->Append(tag);
         return tags;
      }
      return Text(Pick<std::string>({"x", "y", "z"}));
   }

   // One of the properties that only meters have: fields of every kind.
   void ChangeReading(NetworkObject* meter) {
      Lumarin::RefVector<Tavor::ManagedProperty> properties;
      Tavor::GetMoType<Network::Meter>()->GetProperties(properties);
      // `GetProperties` also gives those of the bases, which `ChangeProperty` handles with the
      // other devices' ones.
      properties.erase(
         std::remove_if(properties.begin(), properties.end(),
                        [](auto& property) { return property->GetMoType()->GetName() != METER; }),
         properties.end());
      Tavor::ManagedProperty* const property = Pick(properties);
      Ref<Any> value = meter->Get(property->GetName());
      // Seven in ten times, an object changes in a single field. The field is set in a clone,
      // because the old value still belongs to the meter and must not change under it.
      if (auto* old = dynamic_cast<Tavor::DataObject*>(value.Get()); old && Chance(.7)) {
         Tavor::DataProperty* const field = Pick(old->_GetDataType()->GetProperties());
         value = old->_Clone();
         field->SetAny(Lumarin::NarrowToType<Tavor::DataObject>(value), _values.Make(field->GetType(), 1));
      } else {
         // Only optional properties may become null here.
         value = property->IsOptional() && Chance(.2) ? nullptr : _values.Make(property->GetType(), 2);
      }
      if (property->IsLink())
         meter->Assign(property->GetName(), value);  // an empty key can't be compared
      else
         meter->Set(property->GetName(), value);
   }

   void ChangeProperty(NetworkObject* object) {
      static const Texts OF_TASKS = {"progress", "target"};
      static const Texts OF_SWITCHES = {"firmware", "stack"};
      static const Texts OF_CORE_SWITCHES = {"firmware", "stack", "load", "load"};
      static const Texts OF_GATEWAYS = {"mode", "modes", "slots", "slots", "slots"};
      static const Texts OF_DEVICES = {"name",     "name",   "members",  "members", "members", "members",
                                       "members2", "uplink", "uplink",   "spare",   "task",    "config",
                                       "config",   "config", "channels", "tags",    "extra",   "console"};
      // Goes by the object's type and not by its id, as "x1" may be a switch or a task. T, S, C, G
      // and M are the first letters of the types' names.
      const char kind = object->_GetRef()->GetMoType()->GetWsdlName()[0];
      if (kind == 'M' && Chance(.7))
         return ChangeReading(object);
      // A task gets only its own properties, having none of a device's. The other kinds fall
      // through to those of devices when their chance fails: a switch does so in four of five
      // cases.
      const std::string& property = Pick(kind == 'T'                 ? OF_TASKS
                                         : kind == 'S' && Chance(.2) ? OF_SWITCHES
                                         : kind == 'C' && Chance(.3) ? OF_CORE_SWITCHES
                                         : kind == 'G' && Chance(.5) ? OF_GATEWAYS
                                                                     : OF_DEVICES);
      // Each chance applies to what the ones before it left: about 2 in 100 changes set a fault, 8
      // null, 9 assign a value and 81 set one.
      if (Chance(.02))
         object->Set(property, Ref<Any>(new Tavor::Fault::SecurityError));
      else if (Chance(.08))
         object->Set(property, nullptr);
      else if (Chance(.1))
         object->Assign(property, MakeValue(property));
      else
         object->Set(property, MakeValue(property));
   }

   // Each traversal stands in the root's selections or in an earlier one's, and any may name any.
   Ref<ObjectSpec> MakeRoot() {
      // `Below` gets 8 for nine devices and gives 0 to 7, so "x1" at index 8 is never drawn.
      const Ref<MoRef> object = To(DEVICES[Below(DEVICES.size() - 1)]);  // a root keeps its type
      const Ref<ObjectSpec> root = From(object, {}, Chance(.25));
      // All the selections that may take another traversal, beginning with the root's.
      std::vector<Tavor::DataArray<SelectionSpec>*> places = {root->GetSelectSet()};
      const int count = 1 + Below(4);
      for (int i = 0; i < count; i++) {
         // A copy of the edge, so that another path can be put in below without changing `EDGES`.
         auto [type, path] = Pick(EDGES);
         if (isOld && path == std::string("spare"))
            path = "uplink";
         const Ref<SelectionSpec> traversal = Follow(std::to_string(i), type, path, {}, Chance(.25));
         // Has to come before the traversal's own selections join `places`. Otherwise it could be
         // put into itself, and whoever goes through nested traversals, as `CollectNames` does,
         // would never come to an end.
         Pick(places)->Append(traversal);
         places.push_back(Lumarin::NarrowToType<TraversalSpec>(traversal)->GetSelectSet());
      }
      // At 0 the traversals form a plain tree; at 1 practically every place names every traversal,
      // its own included, which makes loops. With two traversals there are three places, so up to
      // six names.
      const double density = Pick<double>({0, .3, .3, .6, 1});
      for (Tavor::DataArray<SelectionSpec>* place : places)
         for (int i = 0; i < count; i++)
            if (Chance(density))
               place->Append(Named(std::to_string(i)));
      return root;
   }

   TestNetwork& _network;
   std::mt19937 _random;
   RandomValues _values;
};

}  // namespace Test
