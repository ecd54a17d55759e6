// What clients are told in single cases. rightPicture_test.cpp has the proof that it adds up.

#include <optional>

#include "graphFixture.h"

namespace Test {
namespace {

constexpr bool PARTIAL = true;

// Starts each test with a rack that holds d1, and with d2 standing apart. Watch, or a direct
// emplace of the filter, has to come before Since, Next and Continue, which use the filter without
// a check.
class UpdateCheckerTest : public GraphTest {
protected:
   UpdateCheckerTest() {
      Add("d1");
      Add("d2");
      Add("rack", {"d1"});
   }

   // Gives the first answer, version 1.
   std::string Watch(FilterSpec* spec, bool partial = false, unsigned history = 10) {
      // Replaces the filter of an earlier Watch, so a test can watch anew with another spec.
      _filter.emplace(_server, Compile(spec), partial, history);
      _version = 0;
      return Next();
   }
   // Each answer takes a version.
   std::string Since(long long base, int most = -1) {
      // Kept so that Continue can ask for the rest of the same answer, with neither version moved.
      _base = base;
      _version++;
      return Continue(most);
   }
   // The version is passed before Since raises it: at version 1 this computes from 1 to 2, as for
   // a client that has every answer so far.
   std::string Next() { return Since(_version); }
   std::string Continue(int most) { return Show(_filter->Compute(_base, _version, most)); }
   UpdateChecker& Checker() { return *_filter->checker; }

   std::optional<PlainFilter> _filter;
   long long _base = 0;
   long long _version = 0;
};

TEST_F(UpdateCheckerTest, TellsWhoCameWhoChangedAndWhoLeft) {
   EXPECT_EQ(Watch(Below("rack", {"name"})), "enter d1 name=D1; enter rack name=RACK");
   EXPECT_TRUE(_filter->hasRecorded);
   // Neither change is for the client: d2 isn't in view, and members2 isn't among the reported
   // paths. The answer is empty and nothing is recorded.
   Set("d2", "name", Text("unseen"));
   Set("d1", "members2", Number(2));
   EXPECT_EQ(Next(), "");
   EXPECT_FALSE(_filter->hasRecorded);

   Set("d1", "name", Text("core"));
   EXPECT_EQ(Next(), "modify d1 name=core");
   SetMembers("rack", {"d2"});
   // d2 enters with the name that it was given while out of view.
   EXPECT_EQ(Next(), "enter d2 name=unseen; leave d1");
}

TEST_F(UpdateCheckerTest, ReadsOnlyWhatChanged) {
   Watch(Below("rack", {"name"}));
   std::string read;
   // Set only after the first answer, which has to read everything. Of the two passes below, the
   // first reads d1 alone and the second reads nothing.
   _network.onRead = [&](NetworkObject* object) { read += object->_GetRef()->GetId() + " "; };
   Set("d1", "name", Text("core"));
   Next();
   Next();
   EXPECT_EQ(read, "d1 ");
}

TEST_F(UpdateCheckerTest, AnObjectThatMovesOrIsHeldTwiceDoesNotLeave) {
   Add("d3");
   SetMembers("rack", {"d1", "d2"});
   SetMembers("d1", {"d3"});
   Watch(Below("rack"));
   // Between two answers d3 moves from d1 to d2, and d1 gets a second holder in d2. Neither is
   // news, as both were and are in view.
   SetMembers("d1", {});
   SetMembers("d2", {"d3", "d1"});
   EXPECT_EQ(Next(), "");
   // d1 has lost the rack but is still held by d2.
   SetMembers("rack", {"d2"});
   EXPECT_EQ(Next(), "");
}

TEST_F(UpdateCheckerTest, ACycleLeavesWithItsLastSupport) {
   // Together with the next two lines this makes the cycle d1, d2, d3, d1, with d3 also holding
   // itself.
   Add("d3", {"d1", "d3"});
   SetMembers("d1", {"d2"});
   SetMembers("d2", {"d3"});
   SetMembers("rack", {"d1", "d3"});
   Watch(Below("rack"));
   // The rack's reference to d3 alone supports the whole cycle.
   SetMembers("rack", {"d3"});
   EXPECT_EQ(Next(), "");
   // Now the three are held only by each other, which doesn't count, so they leave together.
   SetMembers("rack", {});
   EXPECT_EQ(Next(), "leave d1; leave d2; leave d3");
}

TEST_F(UpdateCheckerTest, ASkippedRootIsInViewWhileATraversalReachesIt) {
   EXPECT_EQ(Watch(Below("rack", {"name"}, SKIP)), "enter d1 name=D1");
   SetMembers("d1", {"rack"});
   EXPECT_EQ(Next(), "enter rack name=RACK");
   SetMembers("d1", {});
   // The rack is still a root whose edges are followed, so d1 stays while the rack itself leaves.
   EXPECT_EQ(Next(), "leave rack");
}

// The root is read twice in that pass: for its edges, and whole when it comes into view.
TEST_F(UpdateCheckerTest, WhoWasToldToEnterStaysForThePass) {
   Watch(Below("rack", {"name"}, SKIP));
   SetMembers("d2", {"rack"});
   SetMembers("rack", {"d1", "d2"});
   // Cuts d2 off while the pass is reading it, after the rack's edges have already led there. d2
   // still refers to the rack, which therefore comes into view.
   _network.onRead = [&](NetworkObject* object) {
      if (object->_GetRef()->GetId() == "d2")
         SetMembers("rack", {"d1"});
   };
   EXPECT_EQ(Next(), "enter d2 name=D2; enter rack name=RACK");
   // Only the next pass acts on the cut, and the rack leaves too, because d2 was what held it in
   // view.
   EXPECT_EQ(Next(), "leave d2; leave rack");
}

TEST_F(UpdateCheckerTest, PartialUpdatesNameItemsAndLeaveOutEdges) {
   Watch(Below("rack", {"members"}), PARTIAL);
   SetMembers("rack", {"d2"});
   // d2 enters with its members whole, as its client has nothing to add parts to. The rack is told
   // as one item removed and one added.
   EXPECT_EQ(Next(), "enter d2 members; leave d1; modify rack -members[\"d1\"] +members[\"d2\"]");
   Watch(Below("rack", {"name"}), PARTIAL);
   SetMembers("rack", {"d1"});
   // The members are followed but not reported here, so their change shows only in who enters and
   // leaves.
   EXPECT_EQ(Next(), "enter d1 name=D1; leave d2");
}

TEST_F(UpdateCheckerTest, AnEdgeWithinAReportedPathIsToldOnce) {
   const auto configure = [&](const char* location, const std::vector<std::string>& backups) {
      const Ref<Network::Config> config = new Network::Config;
      config->SetLocation(std::string(location));
      config->SetBackups(_network.ToList(backups));
      Set("rack", "config", config);
   };
   // One edge lies within the reported config and the other outside all reported paths.
   Watch(Spec({Report(DEVICE, {"config"})}, {From(_network.To("rack"), {Follow("", DEVICE, "config.backups"),
                                                                        Follow("", DEVICE, "members")})}),
         PARTIAL);
   configure("hall", {});
   // There was no config before, so it is told whole and not in parts.
   EXPECT_EQ(Next(), "modify rack config");
   configure("roof", {"d2"});
   SetMembers("rack", {});
   // The new backup is told once, though config.backups is both followed and reported. The change
   // to members is not told, only its effect on d1.
   EXPECT_EQ(Next(), "enter d2 config; leave d1; modify rack +config.backups[\"d2\"] config.location=roof");
}

TEST_F(UpdateCheckerTest, AKeyIsWatchedHoweverItIsSpelled) {
   Set("d1", "config", Ref<Any>(new Network::Config));
   const Ref<Network::Config> config = new Network::Config;
   // The first round leaves d1 with the keys 1 and p1. The second watches that state and then adds
   // 6 and p6, so the last answer is about these two alone.
   for (int key : {1, 6}) {
      config->GetVlans()->Append(new Network::Vlan(key, {}));
      config->GetPorts()->Append(new Network::Port("p" + std::to_string(key), 1, nullptr));
      Watch(Below("d1", {"config.vlans[06]", "config.vlans[-7]", "config.vlans[0]", R"(config.ports["\p6"])",
                         R"(config.ports["\\p6"])"}));
      // A clone is set because the next round appends to config, which must not alter what d1
      // already holds.
      Set("d1", "config", Ref<Any>(config->_Clone()));
   }
   // The answer uses the client's own spellings. Vlans -7 and 0 don't exist, and the doubled
   // backslash asks for a port whose name starts with a backslash.
   EXPECT_EQ(Next(), R"(modify d1 config.ports["\p6"] config.vlans[06])");
}

TEST_F(UpdateCheckerTest, AnEdgeThatCannotBeReadLeadsNowhere) {
   Watch(Below("rack", {"members"}));
   Set("rack", "members", Ref<Any>(new Tavor::Fault::SecurityError));
   // The exclamation mark tells that the value couldn't be read. d1 leaves, as nothing readable
   // leads to it any more.
   EXPECT_EQ(Next(), "leave d1; modify rack !members");
}

TEST_F(UpdateCheckerTest, WhoHasMissedAValueGetsNoPartsOfIt) {
   Watch(Below("rack", {"members"}), PARTIAL);
   _network.onRead = [](NetworkObject*) { throw Lumarin::InvalidStateException(); };
   _network.Find("rack")->Assign("members", _network.ToList({"d1"}));
   // The read failed, so the client has no members left to which parts could be added.
   EXPECT_EQ(Next(), "leave d1; modify rack !members");
   _network.onRead = {};
   SetMembers("rack", {"d1", "d2"});
   // Told whole for that reason. An added d2 alone would leave the client without d1.
   EXPECT_EQ(Next(), "enter d1 members; enter d2 members; modify rack members");
}

// Shows no members of anything until somebody unlocks it.
struct Lock : public virtual Tavor::ActivationResponseFilter, public Lumarin::ObjectImpl {
   void Filter(Tavor::Activation* call, Any*, Ref<Any>& out) override {
      // While locked, the result of GetMembers is replaced by an empty list. Other calls pass
      // unchanged.
      if (!isOpen && call->_method->GetName() == "GetMembers")
         out = new Tavor::DataArray<MoRef>();
   }
   bool isOpen = false;
};

TEST_F(UpdateCheckerTest, WhoGotAFilteredValueGetsNoPartsOfTheRealOne) {
   const Ref<Lock> lock = new Lock();
   _network.GetServer()->AddActivationResponseFilter(lock);
   // The lock is still closed, so the client gets an empty list while the rack really holds d1.
   Watch(Below("rack", {"members"}), PARTIAL);
   lock->isOpen = true;
   SetMembers("rack", {"d1", "d2"});
   // Compared with the real old value only d2 is new, but this client has never seen d1 either. So
   // the list has to come whole.
   EXPECT_EQ(Next(), "enter d1 members; enter d2 members; modify rack members");
}

TEST_F(UpdateCheckerTest, AnObjectOfWhichTheVersionSeesNothingStillEnters) {
   Set("d1", "config", Ref<Any>(new Network::Config));
   const CallerScope oldCaller(Tavor::FindVersionByQadelName("network.version.version1"));
   // In the old version the path gives nothing to show, yet d1 is told to enter, and only once.
   EXPECT_EQ(Watch(Spec({Report(DEVICE, {"config.rack"})}, {From(_network.To("d1"))})), "enter d1");
   EXPECT_EQ(Next(), "");
}

TEST_F(UpdateCheckerTest, HoldsBackWhatIsBeyondTheBudgetButNoMissingObject) {
   _filter.emplace(_server,
                   Compile(Spec({Report(DEVICE, {})},
                                {From(_network.To("a1")), From(_network.To("a2")), From(_network.To("d1")),
                                 From(_network.To("d2")), From(_network.To("rack"))})));
   // The budget of one goes to d1. The missing objects are told beyond it.
   EXPECT_EQ(Since(0, 1), "enter d1; missing a1; missing a2");
   EXPECT_TRUE(Checker().HasOverflowedUpdates());
   // Asks for the same versions again and gets what was held back, so no object is told twice.
   EXPECT_EQ(Continue(2), "enter d2; enter rack");
   EXPECT_FALSE(Checker().HasOverflowedUpdates());
   EXPECT_TRUE(_filter->hasRecorded);
}

TEST_F(UpdateCheckerTest, WhatWasLostOrFlushedIsToldAgain) {
   Watch(Below("rack", {"name"}));
   Set("rack", "name", Text("top"));
   SetMembers("rack", {"d2"});
   // Only one of three updates fits. The others are held back until they are asked for or flushed.
   EXPECT_EQ(Since(1, 1), "modify rack name=top");
   Checker().FlushUpdates();
   EXPECT_FALSE(Checker().HasOverflowedUpdates());
   // The client still stands at version 1, so it gets all three however often it asks, also the
   // one that it was told before.
   for (int attempt = 0; attempt < 2; attempt++)
      EXPECT_EQ(Since(1), "enter d2 name=D2; leave d1; modify rack name=top");
   // A client at 0 has nothing yet: the rack enters instead of being modified, and no leave is
   // told for d1.
   EXPECT_EQ(Since(0), "enter d2 name=D2; enter rack name=top");
}

TEST_F(UpdateCheckerTest, BeyondItsHistoryAnObjectEntersAnew) {
   Watch(Below("d1", {"name", "members2"}), false, 2);
   Set("d1", "name", Text("a"));
   Next();
   // This computation pushes the client's state out of the history, and still knows it.
   Set("d1", "name", Text("b"));
   EXPECT_EQ(Since(1), "modify d1 name=b");
   // The state of version 1 is out of the history of two by now, so d1 is told whole, with
   // members2 although it hasn't changed.
   EXPECT_EQ(Since(1), "enter d1 members2 name=b");
}

TEST_F(UpdateCheckerTest, BeyondItsHistoryAnObjectStillLeaves) {
   Watch(Below("rack", {"name"}), false, 2);
   for (const char* name : {"a", "b"}) {
      Set("d1", "name", Text(name));
      Next();
   }
   SetMembers("rack", {});
   Next();
   // Version 1 is beyond the history, but to tell that d1 left takes none of its old values.
   EXPECT_EQ(Since(1), "leave d1");
   // A client that starts anew never had d1 and hears nothing of it.
   EXPECT_EQ(Since(0), "enter rack name=RACK");
}

TEST_F(UpdateCheckerTest, RefusesVersionsFromBeforeWhatItHasForgotten) {
   Watch(Below("rack"), false, 2);
   SetMembers("rack", {});
   EXPECT_EQ(Next(), "leave d1");
   Next();
   // d1 left in version 2 and is still remembered in version 3, for clients that have it from
   // version 1.
   EXPECT_EQ(Checker().GetObjectCount(), 2u);
   EXPECT_TRUE(Checker().CanAnswerFrom(1));

   Next();
   EXPECT_EQ(Checker().GetObjectCount(), 1u);
   EXPECT_EQ(_filter->CountRegistrations(), 1);
   // Version 4 has forgotten d1. A client at 1 still shows it and could no longer be told to drop
   // it, whereas one at 0 never had it and one at 2 knows that it left.
   EXPECT_FALSE(Checker().CanAnswerFrom(1));
   EXPECT_TRUE(Checker().CanAnswerFrom(0));
   EXPECT_TRUE(Checker().CanAnswerFrom(2));
}

TEST_F(UpdateCheckerTest, ARootGoesMissingWhereOthersLeave) {
   SetMembers("rack", {"d1", "d2"});
   Watch(Below("rack"));
   _network.Remove("d1");
   // d1 was only reached through the rack, so it leaves. The rack is named as a root, so below it
   // is told as missing.
   EXPECT_EQ(Next(), "leave d1");
   _network.Remove("rack");
   EXPECT_EQ(Next(), "leave d2; missing rack");
   EXPECT_EQ(Next(), "");
   // Told only once to those who follow, but again to a client that starts anew.
   EXPECT_EQ(Since(0), "missing rack");
}

TEST_F(UpdateCheckerTest, ASuccessorIsToldWholeAndWatched) {
   Watch(Below("rack", {"name", "members2"}));
   // Puts a new object under the same id. It is told with all reported paths, also members2, and
   // as modified because the client already has a rack.
   Add("rack", {"d2"});
   EXPECT_EQ(Next(), "enter d2 members2 name=D2; leave d1; modify rack members2 name=RACK");
   Set("rack", "name", Text("top"));
   EXPECT_EQ(Next(), "modify rack name=top");
}

TEST_F(UpdateCheckerTest, WhoComesAfterTheFilterHasLookedInVainIsToldAndWatched) {
   Watch(Below("rack", {"name"}));
   // Held here so that the same objects can be served again after their removal.
   const Ref<NetworkObject> device = _network.Find("d1");
   const Ref<NetworkObject> rack = _network.Find("rack");
   _network.Remove("d1");
   _network.Remove("rack");
   EXPECT_EQ(Next(), "leave d1; missing rack");
   _network.Serve(rack);
   // The rack already refers to d1, but d1 is not served yet, so only the rack enters.
   EXPECT_EQ(Next(), "enter rack name=RACK");
   _network.Serve(device);
   EXPECT_EQ(Next(), "enter d1 name=D1");
   Set("d1", "name", Text("back"));
   EXPECT_EQ(Next(), "modify d1 name=back");

   _network.Remove("d1");
   Next();
   // At this point the filter still watches the rack and d1 is gone. With the checker all
   // registrations have to end, whatever they wait for.
   _filter->checker = nullptr;
   EXPECT_EQ(_filter->CountRegistrations(), 0);
}

// Where a host drops the old object first, the new one often gets its address.
class DeviceInPlace : public NetworkObject {
public:
   DeviceInPlace(TestNetwork& network, const std::string& id)
      : NetworkObject(Tavor::GetMoType<Network::Device>(), id, false, network.onRead) {}

   // Hands out the same static block each time, so the next device gets the address of the last.
   // Only one may live at a time: the old one must be gone before another is made.
   static void* operator new(std::size_t size) {
      alignas(std::max_align_t) static char memory[4096];
      EXPECT_LE(size, sizeof(memory));
      return memory;
   }
   // The memory is static and must not be given back.
   static void operator delete(void*) {}
};

TEST_F(UpdateCheckerTest, ASuccessorAtTheSameAddressIsNotTakenForItsPredecessor) {
   const auto serve = [&](const char* name) {
      const Ref<NetworkObject> device = new DeviceInPlace(_network, "d1");
      device->Set("name", Text(name));
      _network.Serve(device);
   };
   _network.Remove("d1");
   serve("old");
   Watch(Below("rack", {"name"}));
   // Both objects change, so that both are looked up in the next pass.
   Set("rack", "name", Text("top"));
   Set("d1", "name", Text("older"));
   // Swaps d1 in the middle of the pass, once the rack has been looked up. An address alone could
   // not tell the new device from the old.
   _server->afterLookup = [&](const std::string& id) {
      if (id == "rack") {
         _network.Remove("d1");
         serve("new");
      }
   };
   EXPECT_EQ(Next(), "modify d1 name=new; modify rack name=top");
   _server->afterLookup = {};  // the filter looks once more when it ends
}

TEST_F(UpdateCheckerTest, AnIdMayComeBackWithAnotherType) {
   Watch(Spec({Report(DEVICE, {"name"}), Report(SWITCH, {"firmware"})},
              {From(_network.To("rack"), {Follow("", DEVICE, "members")})}));
   SetMembers("rack", {});
   EXPECT_EQ(Next(), "leave d1");
   Add<Network::Switch>("d1");
   SetMembers("rack", {"d1"});
   // The filter uses the type of the new object: firmware is now reported, though it has no value
   // yet.
   EXPECT_EQ(Next(), "enter d1 firmware name=D1");
   Set("d1", "firmware", Text("2.0"));
   EXPECT_EQ(Next(), "modify d1 firmware=2.0");
}

// The type is what the object says of itself. A reference that changes nothing but its type is no news.
TEST_F(UpdateCheckerTest, AnIdMayComeBackWithAnotherTypeWhileOthersReferToIt) {
   Watch(Spec({Report(DEVICE, {"name"}), Report(SWITCH, {"firmware"})},
              {From(_network.To("rack"), {Follow("", DEVICE, "members", {Follow("", SWITCH, "stack")})})}));
   // The rack's members still name d1 while the object under that id becomes a switch.
   const Ref<NetworkObject> successor = Add<Network::Switch>("d1");
   successor->Set("firmware", Text("2.0"));
   successor->Set("stack", _network.ToList({"d2"}));
   // The old device leaves first. The filter is triggered by itself, and the next pass brings the
   // switch in along with what its stack refers to.
   EXPECT_EQ(Next(), "leave d1");
   EXPECT_TRUE(_filter->IsTriggered());
   EXPECT_EQ(Next(), "enter d1 firmware=2.0 name=D1; enter d2 name=D2");
   // A client at version 1 has the device, but is also told to enter the switch anew and not
   // merely what differs.
   EXPECT_EQ(Since(1), "enter d1 firmware=2.0 name=D1; enter d2 name=D2");
   successor->Set("firmware", Text("2.1"));
   EXPECT_EQ(Next(), "modify d1 firmware=2.1");

   // No report covers tasks, so d1 leaves, and d2 leaves with the stack that led to it.
   _network.Add<Network::Task>("d1");
   EXPECT_EQ(Next(), "leave d1; leave d2");
   EXPECT_EQ(Next(), "");
   Add("d1");
   EXPECT_EQ(Next(), "enter d1 name=D1");
   SetMembers("rack", {});
   EXPECT_EQ(Next(), "leave d1");
}

TEST_F(UpdateCheckerTest, WhateverAReferenceNamesItsObjectIsWatchedAsWhatItIs) {
   const Ref<FilterSpec> spec = Spec({Report(DEVICE, {"name"}), Report(SWITCH, {"firmware"})},
                                     {From(_network.To("rack"), {Follow("", DEVICE, "members")})});
   // Made while d1 is a device, so the reference goes on naming that type after a switch has taken
   // the id.
   const Ref<MoRef> asDevice = _network.To("d1");
   const Ref<NetworkObject> device = _network.Find("d1");
   const Ref<NetworkObject> successor = Add<Network::Switch>("d1");
   successor->Set("firmware", Text("2.0"));
   Set("rack", "members", Tavor::NewDataArray<MoRef>(asDevice));
   // Firmware is reported, so what counts is the type of the object found and not that of the
   // reference.
   EXPECT_EQ(Watch(spec), "enter d1 firmware=2.0 name=D1; enter rack name=RACK");
   EXPECT_EQ(Retrieve(spec), "d1 firmware=2.0 name=D1; rack name=RACK");

   _network.Serve(device);
   EXPECT_EQ(Next(), "leave d1");
   EXPECT_EQ(Next(), "enter d1 name=D1");
   // After one leave and one enter the filter has settled and doesn't trigger itself again.
   EXPECT_FALSE(_filter->IsTriggered());
   _network.Serve(successor);
   EXPECT_EQ(Next(), "leave d1");
   EXPECT_EQ(Next(), "enter d1 firmware=2.0 name=D1");
   EXPECT_FALSE(_filter->IsTriggered());
}

TEST_F(UpdateCheckerTest, WhoComesAfterAReferenceThatNamesItsBaseTypeIsToldAtOnce) {
   const Ref<NetworkObject> device = _network.Find("d1");
   _network.Remove("d1");
   Watch(Spec({Report(DEVICE, {"name"}), Report(SWITCH, {"firmware"})},
              {From(_network.To("rack"), {Follow("", DEVICE, "members", {Follow("", SWITCH, "stack")})})}));
   const Ref<NetworkObject> late = Add<Network::Switch>("d1");
   late->Set("stack", _network.ToList({"d2"}));
   // Nothing was in view under that id, so no leave comes first. The budget of one is spent on d1,
   // and d2, found through its stack, follows in the same version.
   EXPECT_EQ(Since(1, 1), "enter d1 firmware name=D1");
   EXPECT_EQ(Continue(1), "enter d2 name=D2");
   EXPECT_TRUE(_filter->hasRecorded);
   EXPECT_EQ(Next(), "");
   EXPECT_EQ(Since(1), "enter d1 firmware name=D1; enter d2 name=D2");
   late->Set("firmware", Text("2.0"));
   EXPECT_EQ(Next(), "modify d1 firmware=2.0");
}

TEST_F(UpdateCheckerTest, AnObjectThatLeavesDuringTheRegistrationKeepsNoListener) {
   const Ref<NetworkObject> leaving = _network.Find("d1");
   // Removes d1 right after it was looked up, when the filter has found it but has yet to finish
   // watching it.
   _server->afterLookup = [&](const std::string&) { _network.Remove("d1"); };
   EXPECT_EQ(Watch(Below("d1")), "missing d1");
   _server->afterLookup = {};
   EXPECT_EQ(_filter->CountRegistrations(), 1);  // it waits for another
   _network.Serve(leaving);
   // The arrival uses up the waiting registration, and no pass has run since to make another.
   EXPECT_EQ(_filter->CountRegistrations(), 0);
}

TEST_F(UpdateCheckerTest, AnObjectThatFailedCountsAsMissingAndLosesItsListenerAllTheSame) {
   Watch(Below("d1", {"name"}));
   Set("d1", "name", Text("core"));
   _server->afterLookup = [](const std::string&) { throw Lumarin::InvalidStateException(); };
   // d1 still exists, but the lookup threw, and to the client that is the same as a missing root.
   EXPECT_EQ(Next(), "missing d1");
   _server->afterLookup = {};
   EXPECT_EQ(_filter->CountRegistrations(), 2);  // with this one, and for another to come
   _filter->checker = nullptr;
   EXPECT_EQ(_filter->CountRegistrations(), 0);
}

TEST_F(UpdateCheckerTest, OtherExceptionsReachTheCallerAndLeaveNoListener) {
   // The rack is looked up before d1, which is found through it, so the pass breaks off halfway.
   // Unlike the exception above, this one isn't turned into a missing object, and what was
   // registered until then must still be released with the checker.
   _server->afterLookup = [](const std::string& id) {
      if (id == "d1")
         throw std::bad_alloc();
   };
   EXPECT_THROW(Watch(Below("rack")), std::bad_alloc);
   _filter->checker = nullptr;
   EXPECT_EQ(_filter->CountRegistrations(), 0);
}

}  // namespace
}  // namespace Test
