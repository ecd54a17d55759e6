/*
 * Checks how a served object gives its properties by path: several at once with Contents, singly
 * with Fetch, and as changes with Watch and Changes. The tests store values with Set, which
 * compares old and new and records the differences, and then compare the answers as short texts.
 * Watch has to come before Changes, which tells what was recorded after `_version`. Guard and
 * Censor are put on the server to refuse or replace what the getters return. Later tests cover
 * links between ports, objects of run-time types, log lines and settings.
 */
#include <tavor/managedObjectImpl.h>

#include <thread>

#include <qadel/core/faults.h>
#include <tavor/version.h>
#include "providerFixture.h"
#include "support/builtProgram.h"
#include "support/unsetLinks.h"

namespace Test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

// Refuses `disk`, fails on `disk2`, and hides the firmware.
class Guard : public virtual ActivationValidator,
              public virtual ActivationResponseFilter,
              public Lumarin::ObjectImpl {
public:
   explicit Guard(ServedRack* rack) : _rack(rack) {}

   // Refuses in two ways that are reported differently: a thrown exception ends as a general
   // message and a log line, while an error set on the response reaches the caller by its own name
   // and isn't logged. Other properties pass.
   bool Validate(Activation* call) override {
      // Validators must run while the reader holds no lock on the rack.
      EXPECT_TRUE(_rack->IsUnlocked());
      EXPECT_EQ(call->_target, _rack->_GetRef());
      EXPECT_EQ(call->_version, GetCurrentActivation()->_version);
      if (call->_method->GetName() == "GetDisk2")
         throw Lumarin::TimeoutException();
      if (call->_method->GetName() == "GetDevices")
         throw std::runtime_error("no list");
      if (call->_method->GetName() != "GetDisk")
         return true;
      call->_response->SetError(new Fault::SecurityError());
      return false;
   }
   void Filter(Activation* call, Any*, Ref<Any>& out) override {
      if (call->_method->GetName() == "GetFirmware")
         out = Text("hidden");
   }

private:
   // A plain pointer, so the guard doesn't keep the rack alive and must not be called after it has
   // gone.
   ServedRack* const _rack;
};

// Refuses the setup and the disk, and shows no port but "a".
class Censor : public virtual ActivationValidator,
               public virtual ActivationResponseFilter,
               public Lumarin::ObjectImpl {
public:
   bool Validate(Activation* call) override {
      if (call->_method->GetName() != "GetSetup" && call->_method->GetName() != "GetDisk")
         return true;
      call->_response->SetError(new Fault::SecurityError());
      return false;
   }
   void Filter(Activation* call, Any* in, Ref<Any>& out) override {
      if (call->_method->GetName() != "GetPorts")
         return;
      // A new array is needed because `in` can be the very array that the rack stores, and
      // removing items there would change the property for everyone.
      const Ref<DataArray<Port>> shown = new DataArray<Port>();
      for (int i = 0; i < static_cast<DataArray<Port>*>(in)->GetLength(); i++)
         if (Port* port = static_cast<DataArray<Port>*>(in)->GetAt(i); port->GetKey() == "a")
            shown->Append(port);
      out = shown;
   }
};

// GoogleTest runs suites whose names end in DeathTest first, before other tests can leave threads
// behind that a forked child would lack.
typedef ProviderTest ProviderDeathTest;

TEST_F(ProviderTest, HasTheIdThatItWasGiven) {
   EXPECT_EQ(_rack->_GetRef()->ToString(), "test.watch.Rack:rack-1");
   EXPECT_EQ(Ref<ServedRack>(new ServedRack("literal"))->_GetRef()->GetId(), "literal");
   EXPECT_EQ(Ref<ServedRack>(new ServedRack())->_GetRef()->GetId().size(), 36u);
}

TEST_F(ProviderTest, GivesContents) {
   _rack->Set("setup", NewLayout("top", NewDataArray(NewPort("a", 10))));
   _rack->Set("disk", Ints({4, 5}));
   EXPECT_EQ(Contents({}), "");
   // Paths without a value are left out and not reported as lacking: `disk2` is unset, the layout
   // has no port to take a speed from, and no item has the key z. An array that was never set
   // still counts as a value, an empty one.
   EXPECT_EQ(
      Contents({"firmware", "disk2", "ports", "setup.name", "setup.port.speed", R"(setup.ports["z"])"}),
      "firmware 1.0, ports [0], setup.name top");
   _rack->reads = 0;
   // Keys of an int array are the items themselves, so `disk[5]` finds the second item, 5. The
   // four paths belong to two properties, and each property is read once, so that its parts come
   // from the same value.
   EXPECT_EQ(Contents({"disk", "disk.length", "disk2", "disk[5]"}), "disk [2], disk.length 2, disk[5] 5");
   EXPECT_EQ(_rack->reads, 2);

   EXPECT_EQ(Fetch(R"(setup.ports["a"].speed)"), "10");
   EXPECT_EQ(Fetch("disk2"), "-");
   EXPECT_EQ(Fetch("disk[6]"), "false");
}

TEST_F(ProviderTest, WrongPathsAreMissingAndStopNothing) {
   _rack->Set("disk", Ints({4}));
   // The long number doesn't fit an int and x is no number, so both are faults in the path and not
   // merely keys without an item.
   const PropertySet paths = {"colour", "disk[99999999999]", "disk[x]", "firmware"};
   const std::string missing =
      "colour lacks: InvalidProperty, disk[99999999999] lacks: InvalidProperty, disk[x] lacks: "
      "InvalidProperty";
   EXPECT_EQ(Contents(paths), "firmware 1.0, " + missing);
   EXPECT_EQ(Watch(paths), "assign firmware 1.0, " + missing);
   EXPECT_EQ(Contents({""}), " lacks: InvalidProperty");
   for (const char* path : {"", "colour", "disk[x]"})
      EXPECT_THROW(Fetch(path), Core::InvalidProperty::Exception);
}

TEST_F(ProviderTest, TellsEverythingFirstAndThenWhatChanged) {
   _rack->Set("setup", NewLayout("top", NewDataArray(NewPort("a"), NewPort("b"))));
   EXPECT_EQ(Watch({"disk2", "firmware", R"(ports["a"])", "setup"}),
             R"(assign disk2 -, assign firmware 1.0, indirectRemove ports["a"] [0], assign setup Layout)");
   EXPECT_EQ(Changes(), "");

   // Values are compared by content: an equal text in a new object records nothing, and Set
   // returns false.
   EXPECT_FALSE(_rack->Set("firmware", Text("1.0")));
   EXPECT_TRUE(_rack->Set("disk", Ints({1})));
   EXPECT_EQ(_listener->changes, 0);
   EXPECT_FALSE(_rack->_HasChanges(_version, _paths));

   _rack->reads = 0;
   // Against the layout before, the name differs, a is gone, b has gained a speed and c is new.
   // These four changes come from one read of `setup`, as the counter shows.
   _rack->Set("setup", NewLayout("low", NewDataArray(NewPort("b", 10), NewPort("c"))));
   EXPECT_GT(_listener->changes, 0);
   const long long before = _version;
   EXPECT_EQ(Changes(),
             R"(assign setup.name low, remove setup.ports["a"] -, assign setup.ports["b"].speed 10, )"
             R"(add setup.ports["c"] Port)");
   EXPECT_EQ(_rack->reads, 1);
   // Going back to the earlier version asks for the same changes again. With false they are told
   // as one assign of the path that is watched.
   _version = before;
   EXPECT_EQ(Changes(false), "assign setup Layout");

   _server->RegisterManagedObject(_rack);
   _server->UnregisterManagedObject(_rack);
   EXPECT_EQ(_listener->destructions, 1);
}

TEST_F(ProviderTest, APathThatLostItsValueGetsNone) {
   _rack->Set("disk", Ints({4}));
   Watch({"disk.length", "disk[4]"});
   _rack->Set("disk", nullptr);
   EXPECT_EQ(Changes(), "assign disk.length -, assign disk[4] -");
}

TEST_F(ProviderTest, EachNestedPathGetsItsOwnAnswer) {
   _rack->Set("setup", NewLayout("top"));
   // Both paths cover the speed. With nesting allowed, each gets an answer: `setup` the new port,
   // and the longer path the 10 within it.
   Watch({"setup", "setup.port.speed"}, true);
   const Ref<Layout> setup = NewLayout("top");
   setup->SetPort(NewPort("a", 10));
   _rack->Set("setup", setup);
   const long long before = _version;
   EXPECT_EQ(Changes(), "assign setup.port Port, assign setup.port.speed 10");
   _version = before;
   _nested = false;
   EXPECT_EQ(Changes(), "assign setup.port Port");
}

TEST_F(ProviderTest, ComparesPartsOfAProperty) {
   const Ref<Port> old = NewPort("a", 10);
   const Ref<Port> now = NewPort("a", 20);
   _rack->Set("ports", NewDataArray<Port>(old));
   Watch({"ports"});
   // Stored directly, since Set would record the difference itself and leave nothing for the call
   // below to show. The value must be in place before Changes, which reads the 20 from the rack.
   _rack->values["ports"] = NewDataArray<Port>(now);
   PropertyDiffSet diffs;
   EXPECT_TRUE(_rack->_RecordPropertyChange(CheckedPropertyPath("ports[]")["a"], old, now, &diffs));
   EXPECT_THAT(diffs.modified, ElementsAre(R"(ports["a"].speed)"));
   EXPECT_EQ(Changes(), R"(assign ports["a"].speed 20)");
   EXPECT_THROW(_rack->_RecordPropertyChange(CheckedPropertyPath(""), old, now),
                Fault::InvalidArgument::Exception);
}

TEST_F(ProviderTest, TellsEachListenerOnceOfAllThatDiffers) {
   _rack->Set("ports", NewDataArray<Port>(NewPort("a"), NewPort("b", 10)));
   Watch({"ports"});
   _listener->changes = 0;
   _rack->Set("ports", NewDataArray<Port>(NewPort("b", 20), NewPort("c")));
   EXPECT_EQ(_listener->changes, 1);
   EXPECT_EQ(Changes(), R"(remove ports["a"] -, assign ports["b"].speed 20, add ports["c"] Port)");
}

// Keys come from clients, and a journal repeats them in each path below.
TEST_F(ProviderTest, WhatLiesBelowLongKeysChangesWithThePartAbove) {
   const auto set = [&](const std::string& key, int speed) {
      const Ref<Port> inner = NewPort(key, speed);
      const Ref<Port> outer = NewPort("a");
      outer->SetPorts(NewDataArray<Port>(inner));
      _rack->Set("ports", NewDataArray<Port>(outer));
      return Changes();
   };
   const std::string key(2000, 'k');
   Watch({"ports"});
   set("b", 10);
   EXPECT_EQ(set("b", 20), R"(assign ports["a"].ports["b"].speed 20)");
   // The long key would stand in the paths of the change, so the array that holds the item is told
   // instead. It is told whole even where, as in the next step, the speed alone differs.
   EXPECT_EQ(set(key, 10), R"(assign ports["a"].ports [1])");
   EXPECT_EQ(set(key, 20), R"(assign ports["a"].ports [1])");
}

TEST_F(ProviderTest, HidesChangesThatTheCallerCannotKnow) {
   _rack->Set("setup", NewLayout("top"));
   Watch({"setup"});
   const Ref<Layout> setup = NewLayout("top");
   setup->SetLocation(std::string("hall"));
   _rack->Set("setup", setup);
   {
      // Speaks for an older client until the end of the block. Version 1 has no location, so there
      // is nothing to tell, and the change is still there for the newer caller afterwards.
      const Caller older(GetVersionMap()->GetVersion("test.watch.version1"));
      EXPECT_EQ(Changes(), "");
   }
   EXPECT_EQ(Changes(), "assign setup.location hall");
}

// Such a client has nothing where the array stands, and can't add to it.
TEST_F(ProviderTest, TellsNothingFromWithinWhatIsHidden) {
   const auto set = [&](const std::vector<std::string>& keys) {
      const Ref<DataArray<Fan>> fans = new DataArray<Fan>();
      for (const std::string& key : keys)
         fans->Append(new Fan(key, 900));
      _rack->Set("anything", fans);
   };
   set({"a"});
   Watch({"anything"});
   set({"a", "b"});
   {
      const Caller older(GetVersionMap()->GetVersion("test.watch.version1"));
      EXPECT_EQ(Changes(), "");
   }
   EXPECT_EQ(Changes(), R"(add anything["b"] Fan)");
}

TEST_F(ProviderTest, AGetterThatThrowsLeavesTheOthersAlone) {
   const std::string unexpected = "unexpected error reading property";
   const std::string where = " reading property: test.watch.Rack, GetSetup: ";
   // Of these, SecurityError alone is passed on by name, and it isn't logged. The others reach the
   // caller as one general message, while the log gets the details; even a thrown int, which has
   // no text, is caught.
   const struct {
      std::function<void()> fail;
      std::string fault;
      std::string logged;
   } cases[] = {
      {[] { throw Fault::SecurityError::Exception(new Fault::SecurityError()); }, "SecurityError", ""},
      {[] { throw Fault::NotSupported::Exception(new Fault::NotSupported()); }, unexpected,
       "fault" + where + "qadel.fault.NotSupported"},
      {[] { throw Lumarin::TimeoutException(); }, unexpected, "exception" + where + "Operation timed out"},
      {[] { throw std::runtime_error("no disk"); }, unexpected, "exception" + where + "no disk"},
      {[] { throw 1; }, unexpected, "exception" + where + "unknown exception"},
   };
   for (const auto& each : cases) {
      CapturedLog log;
      FailReading("setup", each.fail);
      const std::string missing = "setup.name lacks: " + each.fault + ", setup.port lacks: " + each.fault;
      EXPECT_EQ(Contents({"firmware", "setup.name", "setup.port"}), "firmware 1.0, " + missing);
      // Two paths fail but one line is logged, as the getter runs once. The log is looked at
      // before Watch, which reads again.
      if (each.logged.empty())
         EXPECT_THAT(log.GetLines(), IsEmpty());
      else
         EXPECT_THAT(log.GetLines(), ElementsAre("4 PropertyProvider: Unexpected " + each.logged));
      EXPECT_EQ(Watch({"firmware", "setup.name", "setup.port"}), "assign firmware 1.0, " + missing);
      EXPECT_ANY_THROW(Fetch("setup"));
      EXPECT_TRUE(_rack->IsUnlocked());
   }
}

TEST_F(ProviderTest, EachPropertyPassesValidatorsAndFilters) {
   const Caller caller(GetVersionMap()->GetVersion("test.watch.version2"));
   const Ref<Guard> guard = new Guard(_rack);
   _server->AddActivationValidator(guard);
   _server->AddActivationResponseFilter(guard);
   _rack->Set("disk", Ints({4}));
   const PropertySet paths = {"devices", "disk.length", "disk2", "disk[4]", "firmware", "ports"};
   // `disk.length` and `disk[4]` share the refusal because the guard judges the property's getter,
   // not the path.
   const std::string missing =
      "devices lacks: unexpected error validating or filtering property, "
      "disk.length lacks: SecurityError, "
      "disk2 lacks: unexpected error validating or filtering property, "
      "disk[4] lacks: SecurityError";
   EXPECT_EQ(Contents(paths), "firmware hidden, ports [0], " + missing);
   const std::string logged = "4 PropertyProvider: Unexpected fault validating or filtering property: ";
   EXPECT_THAT(_log.GetLines(), ElementsAre(logged + "test.watch.Rack::devices: no list",
                                            logged + "test.watch.Rack::disk2: Operation timed out"));
   EXPECT_EQ(Watch(paths), "assign firmware hidden, assign ports [0], " + missing);
   EXPECT_EQ(Fetch("firmware"), "hidden");
   EXPECT_THROW(Fetch("disk[4]"), Fault::SecurityError::Exception);
}

// The paths of single changes would name the items that the caller must not see.
TEST_F(ProviderTest, WhatACallerMayNotSeeIsToldWhole) {
   const Ref<Censor> censor = new Censor();
   _server->AddActivationValidator(censor);
   _server->AddActivationResponseFilter(censor);
   _rack->Set("setup", NewLayout("top", NewDataArray(NewPort("vault"))));
   _rack->Set("ports", NewDataArray(NewPort("vault"), NewPort("a")));
   Watch({"ports", R"(ports["vault"])", "setup.name", "setup.ports"}, true);
   _rack->Set("setup", NewLayout("low", NewDataArray(NewPort("vault", 10), NewPort("safe"))));
   // Of the three ports the censor shows one, hence [1]. Telling of safe as an added item, or of
   // the speed of vault, would give away their keys, so the array is assigned whole.
   _rack->Set("ports", NewDataArray(NewPort("vault", 10), NewPort("safe"), NewPort("a")));
   EXPECT_EQ(Changes(), R"(assign ports [1], indirectRemove ports["vault"] -, )"
                        "setup.name lacks: SecurityError, setup.ports lacks: SecurityError");
   _rack->Set("ports", NewDataArray(NewPort("a", 10)));
   EXPECT_EQ(Changes(), R"(assign ports [1], indirectRemove ports["vault"] -)");

   // Once, although `disk2` sorts between the parts of `disk`.
   Watch({"disk", "disk.length", "disk2"}, true);
   // By character order `disk.length` comes first, then `disk2`, then `disk[4]`, since . is below
   // 2 and 2 is below [. The recorded item thus lies apart from the other parts of `disk`.
   _rack->_RecordAdd(CheckedPropertyPath("disk[]")[4]);
   _rack->_RecordAssign(CheckedPropertyPath("disk2"));
   EXPECT_EQ(Changes(), "assign disk2 -, disk lacks: SecurityError, disk.length lacks: SecurityError");
}

// A client reads links with what they lead to.
TEST_F(ProviderTest, WhatHasToDoWithLinksIsToldWhole) {
   const auto set = [&](Port* uplink, const std::vector<Port*>& ports) {
      const Ref<Layout> setup = NewLayout("top", new DataArray<Port>());
      for (Port* port : ports)
         setup->GetPorts()->Append(port);
      setup->SetUplink(uplink);
      _rack->Set("setup", setup);
      return Changes();
   };
   const Ref<Port> a = NewPort("a"), b = NewPort("b"), inner = NewPort("inner");
   Watch({"setup", "setup.name"}, true);
   EXPECT_EQ(set(a, {a}), "assign setup Layout, assign setup.name top");
   EXPECT_EQ(set(a, {a, b}), R"(add setup.ports["b"] Port)");
   // Only the link moves, and as a link it can't be told without the port it leads to.
   EXPECT_EQ(set(b, {a, b}), "assign setup Layout");

   const Ref<Port> withTwin = NewPort("c");
   withTwin->SetPorts(NewDataArray<Port>(inner));
   withTwin->SetTwin(inner);
   // The twin leads to a port within the added one, so the part is complete by itself.
   EXPECT_EQ(set(b, {a, b, withTwin}), R"(add setup.ports["c"] Port)");
   const Ref<Port> withLinkOut = NewPort("d");
   withLinkOut->SetTwin(a);
   // Here the twin of d leads to a, which lies outside d, so adding d alone would leave the link
   // open.
   EXPECT_EQ(set(b, {b, withTwin, withLinkOut}), "assign setup Layout");

   // It has the key b but another type, so it takes the place of a port that the uplink leads to.
   const Ref<UplinkPort> successor = new UplinkPort();
   successor->SetKey("b");
   EXPECT_EQ(set(successor, {successor, withTwin, withLinkOut}), "assign setup Layout");
}

// A client that reads a part by itself doesn't know that it stood in a linkable field.
TEST_F(ProviderTest, NoLinkWithinAPartLeadsBackToIt) {
   const auto change = [&](const std::function<void(Port * a, Port * below, Port * b)>& link) {
      const Ref<Port> a = NewPort("a"), below = NewPort("below"), b = NewPort("b");
      a->SetPorts(NewDataArray<Port>(below));
      link(a, below, b);
      const Ref<Layout> setup = NewLayout("top", new DataArray<Port>());
      _rack->Set("setup", setup);
      Changes();
      const Ref<Layout> grown = NewLayout("top", NewDataArray<Port>(a, b));
      _rack->Set("setup", grown);
      const std::string told = Changes();
      // Has to follow Changes, because it alters the layout that the rack still holds. Some cases
      // link ports in a circle, which counted references wouldn't free.
      UnsetLinks(grown);
      return told;
   };
   Watch({"setup"});
   const char* const PARTS = R"(add setup.ports["a"] Port, add setup.ports["b"] Port)";
   EXPECT_EQ(change([](Port*, Port*, Port*) {}), PARTS);
   EXPECT_EQ(change([](Port* a, Port* below, Port*) { a->SetTwin(below); }), PARTS);
   EXPECT_EQ(change([](Port* a, Port* below, Port*) { below->SetTwin(a); }), "assign setup Layout");
   // The port below may link to itself, because it is told inside a, where its place in an array
   // is known. For b in the next case that doesn't hold, as b is the top of its own part.
   EXPECT_EQ(change([](Port*, Port* below, Port*) { below->SetTwin(below); }), PARTS);
   EXPECT_EQ(change([](Port*, Port*, Port* b) { b->SetTwin(b); }), "assign setup Layout");
   EXPECT_EQ(change([](Port* a, Port*, Port* b) { b->SetTwin(a); }), "assign setup Layout");
}

TEST_F(ProviderTest, NoLinkCanLeadToWhatHasNoKey) {
   const auto set = [&](const std::string& label) {
      const Ref<Jack> jack = new Jack();
      jack->SetLabel(label);
      const Ref<Layout> setup = NewLayout(label);
      setup->SetJacks(NewDataArray<Jack>(jack));
      _rack->Set("setup", setup);
      return Changes();
   };
   Watch({"setup"});
   EXPECT_EQ(set("in"), "assign setup Layout");
   // Jacks have no key to name one by, so the array is assigned, but the rest of the layout can
   // still be told in parts.
   EXPECT_EQ(set("out"), "assign setup.jacks [1], assign setup.name out");
}

TEST_F(ProviderTest, LinksMayGoRoundAmongWhatHasNoKey) {
   const Ref<Reel> reel = new Reel();
   reel->SetNext(reel);
   const auto set = [&](Port* port) {
      const Ref<Layout> setup = NewLayout("top", NewDataArray<Port>(port));
      setup->SetExtra(reel);
      _rack->Set("setup", setup);
      return Changes();
   };
   Watch({"setup"});
   set(NewPort("a"));
   EXPECT_EQ(set(NewPort("b")), R"(remove setup.ports["a"] -, add setup.ports["b"] Port)");
   // Opens the circle, as a reel that holds a reference to itself would never be freed.
   reel->SetNext(nullptr);
}

TEST_F(ProviderTest, APartThatOthersMayLinkIntoIsReplacedWithTheWhole) {
   const auto set = [&](Port* module) {
      const Ref<Port> port = NewPort("a");
      module->SetPorts(NewDataArray<Port>(port));
      const Ref<Layout> setup = NewLayout("top");
      setup->SetPort(module);
      setup->SetUplink(port);
      _rack->Set("setup", setup);
      return Changes();
   };
   Watch({"setup"});
   set(NewPort("module"));
   // The module changes its type, so it can only be replaced entirely, along with the port that
   // the uplink leads to. Told as `setup.port` alone, it would leave the client's uplink at the
   // old port.
   EXPECT_EQ(set(new UplinkPort()), "assign setup Layout");
   Watch({"setup", "setup.port"}, true);
   EXPECT_EQ(set(NewPort("module")), "assign setup Layout, assign setup.port Port");
}

// The client's link would go on leading to the item that has left.
TEST_F(ProviderTest, AnItemThatMovesWhileALinkLeadsToItIsToldWithTheWhole) {
   const auto set = [&](Port* uplink, const std::vector<Port*>& below, const std::vector<Port*>& ports) {
      const Ref<Layout> setup = NewLayout("top", new DataArray<Port>());
      setup->SetPort(NewPort("module"));
      setup->GetPort()->SetPorts(new DataArray<Port>());
      for (Port* port : below)
         setup->GetPort()->GetPorts()->Append(port);
      for (Port* port : ports)
         setup->GetPorts()->Append(port);
      setup->SetUplink(uplink);
      _rack->Set("setup", setup);
      return Changes();
   };
   const Ref<Port> a = NewPort("a"), b = NewPort("b");
   Watch({"setup"});
   set(a, {a}, {b});
   EXPECT_EQ(set(a, {a, b}, {}), R"(add setup.port.ports["b"] Port, remove setup.ports["b"] -)");
   // Now a itself moves, from the module to the layout's array, and the next step moves it back.
   EXPECT_EQ(set(a, {b}, {a}), "assign setup Layout");
   EXPECT_EQ(set(a, {a, b}, {}), "assign setup Layout");
}

TEST_F(ProviderTest, ManyKeysOfOneArrayFindTheirItems) {
   const Ref<DataArray<Port>> ports = new DataArray<Port>();
   const Ref<DataArray<MoRef>> devices = new DataArray<MoRef>();
   const Ref<Array<int>> disk = new Array<int>();
   const Ref<Layout> setup = NewLayout("top");
   setup->SetSlots(new DataArray<Slot>());
   setup->SetCables(new DataArray<Cable>());
   PropertySet paths;
   std::string expected;
   // Each round adds an item to five arrays that differ in their kind of key. Where an item has a
   // field for it, the field holds the key plus one, so a wrong match shows.
   for (int i = 0; i < 30; i++) {
      const std::string key = std::to_string(i);
      ports->Append(NewPort(key, i + 1));
      ports->Append(NewPort(key, 100));  // the first one has the key
      devices->Append(NewDevice(key));
      disk->Append(i);
      setup->GetSlots()->Append(new Slot());
      setup->GetSlots()->GetAt(i)->SetKey(i);
      setup->GetSlots()->GetAt(i)->SetLabel(std::to_string(i + 1));
      setup->GetCables()->Append(new Cable());
      setup->GetCables()->GetAt(i)->SetKey(NewDevice(key));
      setup->GetCables()->GetAt(i)->SetLabel(std::to_string(i + 1));
      for (const std::string& path :
           {"ports[\"" + key + "\"].speed", "devices[\"" + key + "\"]", "disk[" + key + "]",
            "setup.slots[" + key + "].label", "setup.cables[\"" + key + "\"].label"})
         paths.insert(path);
   }
   _rack->Set("ports", ports);
   _rack->Set("devices", devices);
   _rack->Set("disk", disk);
   _rack->Set("setup", setup);
   for (const PropertyPath& path : paths) {
      // Takes the first digits in the path as the key, which needs property names without digits.
      // `disk[7]` ends in ] and is 7 itself; `ports["7"].speed` is 8.
      const int key = std::stoi(path.substr(path.find_first_of("0123456789")));
      Join(expected, path + " " + std::to_string(path.back() == ']' ? key : key + 1));
   }
   paths.insert({R"(ports["none"])", R"(devices["none"])", "disk[99]"});
   EXPECT_EQ(Contents(paths), expected);
}

TEST_F(ProviderTest, WithoutAServerNothingIsHandedOut) {
   _rack->Set("firmware", Text("2.0"));
   SetAdapterServer(nullptr);
   const std::string missing = "firmware lacks: No adapter server is installed";
   EXPECT_EQ(Contents({"firmware"}), missing);
   EXPECT_EQ(Watch({"firmware"}), missing);
   EXPECT_THROW(Fetch("firmware"), Fault::SystemError::Exception);
}

TEST_F(ProviderTest, ObjectsOfRunTimeTypesRecordPlainPaths) {
   struct Object : DynamicPropertyProviderMixin, Lumarin::System::RWLockableObjectImpl {
      Type* _GetType() override { return GetMoType<Rack>(); }
      // Stands in for the journal and writes down each operation with its path.
      void _RecordOpInt(PropertyJournal::OpType op, const PropertyPath& path) override {
         Join(recorded, PropertyJournal::OpTypeString(op) + " " + path);
      }
      std::string recorded;
   };
   const Ref<Object> object = new Object();
   DynamicPropertyProvider* provider = object;
   provider->_UncheckedRecordAdd("disk[1]");
   provider->_UncheckedRecordRemove("disk[2]");
   provider->_UncheckedRecordAssign("firmware");
   EXPECT_EQ(object->recorded, "ADD disk[1], REMOVE disk[2], ASSIGN firmware");
}

TEST_F(ProviderTest, SlowReadsAreLoggedAndCounted) {
   // With a limit of -1 even a lock that is free at once counts as slow. The other limit, 20000
   // microseconds, is half of the 40 milliseconds that the getter sleeps.
   GetPropertyProviderSetting() = {-1, 20000, true};
   FailReading("anything", [] { std::this_thread::sleep_for(std::chrono::milliseconds(40)); });
   Ref<Lumarin::PerfCounter::PublishedAccumulator> total;
   Lumarin::PerfCounter::GetPublishedAccumulatorMap()->Add(
      "/PropertyStats/Prop='test.watch.Rack.anything'/TotalTime", total);
   const long long before = total->GetTotal();
   Contents({"anything"});
   EXPECT_GE(total->GetTotal() - before, 40);
   EXPECT_THAT(
      _log.GetLines(),
      ElementsAre(
         MatchesRegex("8 PropertyProvider: _RetrieveContents took [0-9]+ microseconds to lock .*rack-1"),
         MatchesRegex("8 PropertyProvider: It took [0-9]+ microseconds to get property anything for "
                      "test.watch.Rack:rack-1")));
}

// It would wait for itself: reads hold the object's lock.
TEST_F(ProviderDeathTest, AGetterThatWritesIsNamed) {
   // The getter runs while the reading thread has the read lock, so asking for the write lock must
   // stop the program at once, with a message that names the property.
   FailReading("setup", [this] { const ScopedWriteLock lock(_rack); });
   EXPECT_DEATH(Contents({"firmware", "setup"}),
                "!IsReadLocked\\(\\).*\n.*getting property setup for test.watch.Rack:rack-1\n");
}

TEST(WatchSettings, ComeFromTheConfiguration) {
   // Runs a separate program with the settings as arguments. Text that is no number, many, ends as
   // 1024, while -1 is kept as given, and true is printed as 1.
   const std::string text = RunBuiltProgram(
      "printWatchSettings",
      {"propertyCollector/journalMaxChange", "-1", "propertyCollector/journalNumPruneThreshold", "many",
       "propertyCollector/journalChangeEntryLimit", "3", "propertyProvider/lockWaitWarningThresholdUS", "4",
       "propertyProvider/propFetchWarningThresholdUS", "5", "lumarin/extendedPropStats", "true"});
   EXPECT_EQ(text, "-1 1024 3 4 5 1\n");
}

}  // namespace
}  // namespace Test
