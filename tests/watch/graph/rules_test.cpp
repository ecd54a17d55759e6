/*
 * Tests how filter specs become compiled Rules: which specs are refused and with what error, how
 * types, versions, skips and traversals are resolved, and how much memory and work the result may
 * take. A test fills the network with Add and SetMembers, builds a spec from the fixture's helpers
 * and compiles it. The rules are then run once through Retrieve, or step by step through a
 * PlainFilter, whose Compute takes the version that the client has and the new one. Answers are
 * compared as text, and MemoryMeter is restarted just before the part whose peak counts.
 */
#include "graphFixture.h"

#include "cost/memoryMeter.h"

namespace Test {
namespace {

using namespace Tavor;

Version* OldVersion() {
   return FindVersionByQadelName("network.version.version1");
}

class RulesTest : public GraphTest {
protected:
   // Compiles the spec for the old version and turns the outcome into a short text. The two more
   // specific faults are tried before the general one. The last cast is to a reference, so that a
   // fault of any other kind throws std::bad_cast and fails the test.
   static std::string GetRefusal(FilterSpec* spec) {
      try {
         Compile(spec, OldVersion());
         return "accepted";
      } catch (const MethodFault::Exception& e) {
         if (auto* fault = dynamic_cast<Core::InvalidProperty*>(e.GetFault()))
            return "property " + fault->GetName();
         if (auto* fault = dynamic_cast<Fault::InvalidType*>(e.GetFault()))
            return "type " + fault->GetArgument().Get();
         return "argument " + dynamic_cast<Fault::InvalidArgument&>(*e.GetFault()).GetInvalidProperty().Get();
      } catch (const Lumarin::TypeMismatchException&) {
         return "unknown type";
      }
   }

   Ref<ObjectSpec> FromRack(const Selections& selections = {}, bool skip = false) {
      return From(_network.To("rack"), selections, skip);
   }

   // Each traversal names the next, and the root the first.
   Ref<FilterSpec> MakeRing(int count) {
      // With a count of 3, traversal 0 names 1, 1 names 2 and 2 names 0, so the last closes the
      // ring.
      Selections ring;
      for (int i = 0; i < count; i++)
         ring.push_back(
            Follow(std::to_string(i), DEVICE, "members", {Named(std::to_string((i + 1) % count))}));
      // The rack is no Task, so the outer traversal leads nowhere from it. It is there to define
      // the ring's traversals, of which the root then selects only "0".
      return Spec({Report(DEVICE, {})}, {FromRack({Follow("", TASK, "target", ring), Named("0")}, SKIP)});
   }
   // Each traversal names all, and so does the root.
   Ref<FilterSpec> MakeMesh(int count) {
      Selections names, mesh;
      for (int i = 0; i < count; i++)
         names.push_back(Named(std::to_string(i)));
      // A mesh of 30 holds 30 * 30 = 900 names, as each traversal gets the whole list.
      for (int i = 0; i < count; i++)
         mesh.push_back(Follow(std::to_string(i), DEVICE, "members", names));
      return Spec({Report(DEVICE, {})}, {FromRack(mesh, SKIP)});
   }
};

TEST_F(RulesTest, RefusePathsThatDontFit) {
   // The valid "name" stands beside each bad path, so the refusal must pick out the right one. The
   // keys of channels are bare integers and those of members are quoted, and 99999999999 is more
   // than 32 bits can hold.
   for (const char* path :
        {"", "[", "colour", "name.length", "name.", "channels[x]", "channels[]", "channels[99999999999]",
         "channels[\"1\"]", "members[1]", "members[\"d1]", "uplink.name", "console.speed", "power"})
      EXPECT_EQ(GetRefusal(Spec({Report(DEVICE, {"name", path})}, {})), std::string("property ") + path);
   // A negative key is a key like others, and "members.length" may be reported although it can't
   // be followed as an edge.
   for (const char* path : {"channels[-1]", "members.length", "console", "config.ports[\"a\"].peer"})
      EXPECT_EQ(GetRefusal(Spec({Report(DEVICE, {path})}, {})), "accepted") << path;
}

TEST_F(RulesTest, RefusePathsThatAreDeeperThanAnyValue) {
   std::string path = "config";
   // The loop appends 399 times, which makes a path of 400 names with "config". That is the
   // longest accepted, and the one added below makes 401.
   for (int depth = 1; depth < 400; depth++)
      path += ".fallback";
   EXPECT_EQ(GetRefusal(Spec({Report(DEVICE, {path})}, {})), "accepted");
   path += ".fallback";
   EXPECT_EQ(GetRefusal(Spec({Report(DEVICE, {path})}, {})), "property " + path);
}

// Each would add the same value to every answer.
TEST_F(RulesTest, RefuseASecondSpellingOfAPath) {
   // Both spellings of a pair give the same key: 07 is the integer 7, and an escaped d is a plain
   // d.
   const std::pair<const char*, const char*> cases[] = {{"config.vlans[07].label", "config.vlans[7].label"},
                                                        {R"(members["\d1"])", R"(members["d1"])"}};
   for (const auto& [first, second] : cases) {
      // The list is read from its end, so "first" is taken and "second" is the one refused, though
      // it stands in front.
      EXPECT_EQ(GetRefusal(Spec({Report(DEVICE, {second, first})}, {})), std::string("property ") + second);
      // The very same spelling twice is no mistake.
      EXPECT_EQ(GetRefusal(Spec({Report(DEVICE, {first, first})}, {})), "accepted");
   }
   // Here the escape stands for a backslash, so the keys are 1 and \1, which differ.
   EXPECT_EQ(GetRefusal(Spec({Report(DEVICE, {R"(members["1"])", R"(members["\\1"])"})}, {})), "accepted");
}

TEST_F(RulesTest, RefuseEdgesThatHoldNoReferences) {
   for (const char* path : {"", "name", "config", "config.ports", "console", "extra", "members.length"})
      EXPECT_EQ(GetRefusal(Spec({}, {FromRack({Follow("", DEVICE, path)})})),
                std::string("property ") + path);
}

TEST_F(RulesTest, TellTheFirstMistakeThatTheyMeet) {
   // Names belong to one root. Within it a nested traversal may not reuse the name of the one
   // around it, while two roots may both have an "a", and neither can select the other's.
   const std::pair<Ref<FilterSpec>, const char*> cases[] = {
      {Spec({Report("network.Port", {})}, {}), "type network.Port"},
      {Spec({Report("network.Device[]", {})}, {}), "type network.Device[]"},
      {Spec({Report("network.Router", {})}, {}), "unknown type"},
      {Spec({}, {FromRack({Follow("", "string", "members")})}), "type string"},
      {Spec({}, {FromRack({new SelectionSpec})}), "argument unlabelled SelectionSpec"},
      {Spec({}, {FromRack({Follow("a", DEVICE, "members", {Follow("a", DEVICE, "uplink")})})}),
       "argument duplicate TraversalSpec name"},
      {Spec({}, {FromRack({Follow("a", DEVICE, "members")}), FromRack({Named("a")})}),
       "argument undefined TraversalSpec name"},
      {Spec({}, {FromRack({Follow("a", DEVICE, "members")}), FromRack({Follow("a", DEVICE, "uplink")})}),
       "accepted"},
      {Spec({}, {From(nullptr)}), "argument obj"},
      // Paths and selections are read backwards, names last, and reports before roots.
      {Spec({Report(DEVICE, {"first", "last"})}, {}), "property last"},
      {Spec({}, {FromRack({Follow("", DEVICE, "first"), Follow("", DEVICE, "last")})}), "property last"},
      {Spec({}, {FromRack({Follow("", DEVICE, "first"), Named("nobody")})}), "property first"},
      {Spec({Report(DEVICE, {"report"})}, {FromRack({new SelectionSpec})}), "property report"},
   };
   for (const auto& [spec, refusal] : cases)
      EXPECT_EQ(GetRefusal(spec), refusal);
}

TEST_F(RulesTest, SubtypesInheritPathsButNotAllBesideASpecOfTheirOwn) {
   Add<Network::Switch>("rack")->Set("firmware", Text("1.0"));
   const std::string ofDevices = "rack channels members name=RACK tags";
   // With no spec of its own, a switch is reported with all that a switch has, so firmware and
   // stack come on top of what a device has.
   EXPECT_EQ(Retrieve(Spec({ReportAll(DEVICE)}, {FromRack()})),
             "rack channels firmware=1.0 members name=RACK stack tags");
   // The empty spec for switches is enough to cut "all" down to the properties of a device.
   EXPECT_EQ(Retrieve(Spec({ReportAll(DEVICE), Report(SWITCH, {})}, {FromRack()})), ofDevices);
   // Paths that are listed by name add up over the type and its base.
   EXPECT_EQ(Retrieve(Spec({Report(DEVICE, {"name"}), Report(SWITCH, {"firmware"})}, {FromRack()})),
             "rack firmware=1.0 name=RACK");
   // A spec for the base type covers the rack but names no paths, so it shows without properties.
   // Without a spec that fits its type, as below, it doesn't show.
   EXPECT_EQ(Retrieve(Spec({Report("qadel.ManagedObject", {})}, {FromRack()})), "rack");
   EXPECT_EQ(Retrieve(Spec({Report(TASK, {})}, {FromRack()})), "");
}

// Clients can name a root of each type that there is. All of these add something to what they inherit.
TEST_F(RulesTest, SubtypesTakeNoCopiesOfWhatTheyInherit) {
   std::vector<std::string> paths;
   // The long keys make copies easy to measure: paths[0] has 9 + 1 + 100 + 2 = 112 characters.
   for (int i = 0; i < 1000; i++)
      paths.push_back("members[\"" + std::to_string(i) + std::string(100, 'x') + "\"]");
   const Ref<Rules> rules = Compile(Spec({Report(DEVICE, paths), ReportAll(DEVICE)}, {}));
   // Restarted after the compile, so that only what the node types take is measured.
   MemoryMeter::Restart();
   for (ManagedObjectType* type : {GetMoType<Network::Device>(), GetMoType<Network::Switch>(),
                                   GetMoType<Network::CoreSwitch>(), GetMoType<Network::Meter>()})
      rules->GetOrCreateNodeType(type);
   const std::size_t taken = MemoryMeter::GetPeak();
   // The limit is about 3 * 1000 * 112 = 336,000 bytes. A copy of the paths for each of the four
   // types would take at least 448,000.
   EXPECT_LT(taken, 3 * paths.size() * paths[0].size());
   // The weight that the rules state for themselves must not fall below half of what these types
   // really take.
   EXPECT_LT(taken, 2 * rules->GetWeight());
}

TEST_F(RulesTest, AVersionSeesNeitherNewPropertiesNorEdgesInheritedAlongThem) {
   Add("d1");
   Add<Network::Switch>("rack")->Set("spare", _network.To("d1"));
   const Ref<FilterSpec> all = Spec({ReportAll(DEVICE)}, {FromRack()});
   EXPECT_EQ(Retrieve(all), "rack channels members name=RACK spare stack tags");
   EXPECT_EQ(Retrieve(Compile(all, OldVersion())), "rack channels members name=RACK stack tags");

   const Ref<FilterSpec> spares = Spec({Report(DEVICE, {})}, {FromRack({Follow("", DEVICE, "spare")})});
   EXPECT_EQ(Retrieve(spares), "d1; rack");
   // The spec still compiles for the old version, but the edge isn't followed there, so d1 stays
   // out.
   EXPECT_EQ(Retrieve(Compile(spares, OldVersion())), "rack");
}

TEST_F(RulesTest, SkipsCountUnlessTheyAreIgnored) {
   Add("d1");
   Add("rack", {"d1"});
   const Ref<FilterSpec> skipped =
      Spec({Report(DEVICE, {})}, {FromRack({Follow("", DEVICE, "members", {}, SKIP)}, SKIP)});
   EXPECT_TRUE(Compile(skipped)->IsAllSkipped());
   EXPECT_EQ(Retrieve(skipped), "");
   // The third argument makes the rules ignore the skips, and both objects show.
   EXPECT_FALSE(Compile(skipped, nullptr, true)->IsAllSkipped());
   EXPECT_EQ(Retrieve(Compile(skipped, nullptr, true)), "d1; rack");

   // Without any root there is nothing that isn't skipped.
   EXPECT_TRUE(Compile(Spec({}, {}))->IsAllSkipped());
   // Only the root is skipped here. What lies below it is still reported.
   EXPECT_FALSE(Compile(Below("rack", {}, SKIP))->IsAllSkipped());
   // One root that doesn't skip the rack is enough to show it, wherever it stands among those that
   // do.
   EXPECT_EQ(Retrieve(Spec({Report(DEVICE, {})}, {FromRack({}, SKIP), FromRack(), FromRack({}, SKIP)})),
             "rack");
}

TEST_F(RulesTest, MergeTraversalsThatBehaveAlike) {
   Add("d1")->Set("uplink", _network.To("u1"));
   Add("d2")->Set("uplink", _network.To("u2"));
   for (const char* id : {"u1", "u2"})
      Add(id);
   Add("rack", {"d1"});
   Add("shelf", {"d2"});
   // The outer traversals bear different names, which must not keep them from being merged.
   const auto from = [&](const char* root, bool skip) {
      return From(_network.To(root),
                  {Follow(root, DEVICE, "members", {Follow("", DEVICE, "uplink", {}, skip)})}, SKIP);
   };
   const Ref<Rules> alike = Compile(Spec({Report(DEVICE, {})}, {from("rack", false), from("shelf", false)}));
   // One edge type for members and one for uplink serve both roots.
   EXPECT_EQ(alike->GetEdgeTypeCount(), 2u);
   EXPECT_EQ(Retrieve(alike), "d1; d2; u1; u2");

   const Ref<Rules> unlike = Compile(Spec({Report(DEVICE, {})}, {from("rack", false), from("shelf", SKIP)}));
   // The uplink traversals differ in their skip, and so the members traversals differ too, since
   // they lead on to different ones. That gives 2 * 2 edge types, and u2 is no longer shown.
   EXPECT_EQ(unlike->GetEdgeTypeCount(), 4u);
   EXPECT_EQ(Retrieve(unlike), "d1; d2; u1");
}

TEST_F(RulesTest, RootsWithTheSameSelectionsShareEvenACycle) {
   Lumarin::RefVector<ObjectSpec> roots;
   for (const std::string id : {"1", "2", "3"}) {
      Add("d" + id);
      Add("rack" + id, {"d" + id});
      // Names the traversal that encloses it, which closes the cycle from down to up and back.
      const Ref<SelectionSpec> up = Follow("up", DEVICE, "uplink", {Named("down")});
      roots.push_back(
         From(_network.To("rack" + id), {Follow("down", DEVICE, "members", {up}, id == "3")}, SKIP));
   }
   const Ref<Rules> rules = Compile(Spec({Report(DEVICE, {})}, roots));
   // Roots 1 and 2 share two edge types. The third skips what "down" finds, so it needs two of its
   // own, and d3 doesn't show.
   EXPECT_EQ(rules->GetEdgeTypeCount(), 4u);
   EXPECT_EQ(Retrieve(rules), "d1; d2");
}

// With a search for each traversal, or a look at each edge set for each activation, this would take minutes.
TEST_F(RulesTest, ALongRingOfTraversalsIsCompiledAndFollowed) {
   Add("shelf", {"rack"});
   // As the rack refers to itself, the whole ring becomes active at it.
   Add("rack", {"rack", "shelf"});
   const Ref<Rules> rules = Compile(MakeRing(30000));
   EXPECT_EQ(Retrieve(rules), "rack; shelf");
   PlainFilter filter(_server, rules);
   EXPECT_EQ(Show(filter.Compute(0, 1)), "enter rack; enter shelf");
   SetMembers("shelf", {});
   // The rack still refers to itself and to the shelf, so nothing leaves.
   EXPECT_EQ(Show(filter.Compute(1, 2)), "");
   SetMembers("rack", {});
   EXPECT_EQ(Show(filter.Compute(2, 3)), "leave rack; leave shelf");
}

// Fifty shelves go one after another, and with each of them every device loses 900 reasons to follow its own
// references.
TEST_F(RulesTest, WhatManyTraversalsLoseTakesLittleMemory) {
   std::vector<std::string> all = {""};
   for (int i = 0; i < 1000; i++) {
      all.push_back(std::to_string(i));
      Add(all.back(), {"hub"});
   }
   Add("hub");
   for (int i = 0; i < 50; i++) {
      // The first slot holds the previous shelf, or the hub for shelf 0. This links shelf49 down
      // to shelf0, and each shelf also lists all 1,000 devices.
      all[0] = i > 0 ? "shelf" + std::to_string(i - 1) : "hub";
      Add("shelf" + std::to_string(i), all);
   }
   Add("rack", {"shelf49"});
   PlainFilter filter(_server, Compile(MakeMesh(30)));
   // 1,000 devices, 50 shelves and the hub. The rack is a skipped root.
   EXPECT_EQ(filter.Compute(0, 1)->GetObjectSet()->GetLength(), 1051);
   SetMembers("rack", {});
   MemoryMeter::Restart();
   EXPECT_EQ(filter.Compute(1, 2)->GetObjectSet()->GetLength(), 1051);
   // Kept one by one, the lost reasons would be 50 * 1,000 * 900 = 45 million, far beyond this
   // limit even at one byte each.
   EXPECT_LT(MemoryMeter::GetPeak(), 5000000);
}

// A rack of 4,000 devices, each of which refers to ten of them.
TEST_F(RulesTest, OnlyWhatNoRealFilterAsksHasALimit) {
   const int count = 4000;
   std::vector<std::string> all;
   for (int i = 0; i < count; i++)
      all.push_back(std::to_string(i));
   // Device 27 gets 20 to 29, since 27 / 10 * 10 is 20. Each device is thus in its own group and
   // the ring never runs out.
   for (int i = 0; i < count; i++)
      Add(all[i], {all.begin() + i / 10 * 10, all.begin() + i / 10 * 10 + 10});
   Add("rack", all);
   const auto below = [&](const std::vector<std::string>& paths) { return Below("rack", paths, SKIP); };
   const auto toMembers = [&](int count) {
      Selections traversals = {Follow("", DEVICE, "members")};
      for (int i = 0; i < count; i++)
         traversals.push_back(Follow("", DEVICE, "members[\"" + std::to_string(i) + "\"]"));
      return Spec({Report(DEVICE, {})}, {FromRack(traversals, SKIP)});
   };
   const auto keyed = [](int count) {
      std::vector<std::string> paths;
      for (int i = 0; i < count; i++)
         paths.push_back("config.vlans[" + std::to_string(i) + "].label");
      return paths;
   };

   // These must pass. The ring follows 4,000 * 10 * 30 = 1.2 million references, while the ring of
   // 100 that is refused below would follow 4 million.
   EXPECT_NE(Retrieve(MakeRing(30)), "");
   EXPECT_NE(Retrieve(toMembers(20)), "");
   EXPECT_NE(Retrieve(below(keyed(50))), "");
   // A large inventory has many objects, and few references of each.
   for (int i = 0; i < 60000; i++) {
      all.push_back("stored " + std::to_string(i));
      Add(all.back());
   }
   Add("rack", all);
   EXPECT_NE(Retrieve(MakeRing(20)), "");
   // Back to the 4,000 devices, so that the refusals below don't come from the stored objects.
   Add("rack", {all.begin(), all.begin() + count});
   for (const Ref<FilterSpec>& spec : {MakeRing(5000), MakeRing(100), toMembers(250), below(keyed(500)),
                                       below({"config.ports[\"" + std::string(300000, 'x') + "\"].speed"})}) {
      EXPECT_THROW(Retrieve(spec), Fault::InvalidArgument::Exception);
      // The compile is inside the check as well, so a spec may be refused there or only when it is
      // computed.
      EXPECT_THROW(PlainFilter(_server, Compile(spec)).Compute(0, 1), Fault::InvalidArgument::Exception);
   }
}

// A client can make up any number of them.
TEST_F(RulesTest, FewTraversalsMayFollowReferencesToNowhere) {
   std::vector<std::string> gone;
   for (int i = 0; i < 100000; i++)
      gone.push_back("gone " + std::to_string(i));
   Add("rack", gone);
   EXPECT_EQ(Retrieve(MakeRing(20)), "");
   // Fewer references than before, but with five times the traversals they are refused.
   gone.resize(30000);
   Add("rack", gone);
   EXPECT_THROW(Retrieve(MakeRing(100)), Fault::InvalidArgument::Exception);

   // They count no more when they come.
   gone.resize(20000);
   Add("rack", gone);
   PlainFilter filter(_server, Compile(MakeRing(20)));
   EXPECT_EQ(Show(filter.Compute(0, 1)), "");
   // Each of them now refers to the first and to itself, so the ring goes on from all 20,000, and
   // this must still be answered.
   for (const std::string& id : gone)
      Add(id, {gone[0], id});
   EXPECT_EQ(filter.Compute(1, 2)->GetObjectSet()->GetLength(), 20000);
}

TEST_F(RulesTest, TraversalsTakeNoMemoryAtObjectsThatReferToNothing) {
   std::vector<std::string> all;
   // Odd ones are never added and even ones have no references, so 2,000 objects enter.
   for (int i = 0; i < 4000; i++)
      all.push_back((i % 2 ? "gone " : "bare ") + std::to_string(i));
   for (int i = 0; i < 4000; i += 2)
      Add(all[i]);
   Add("rack", all);
   const auto measure = [&](int traversals) {
      PlainFilter filter(_server, Compile(MakeRing(traversals)));
      // The filter is compiled by now, so the size of the ring itself isn't measured.
      MemoryMeter::Restart();
      EXPECT_EQ(filter.Compute(0, 1)->GetObjectSet()->GetLength(), 2000);
      return MemoryMeter::GetPeak();
   };
   const auto ofOne = measure(1);
   EXPECT_LT(measure(150), 1.5 * ofOne);
}

// They count once, also if they refer to nothing themselves.
TEST_F(RulesTest, WhatIsListedBeforeItComesDoesntAddUp) {
   Selections ring;
   // The traversals start from switches only. The rack is one, but the objects added later are
   // plain devices, from which the ring doesn't go on.
   for (int i = 0; i < 20; i++)
      ring.push_back(Follow(std::to_string(i), SWITCH, "members", {Named(std::to_string((i + 1) % 20))}));
   Add<Network::Switch>("rack");
   PlainFilter filter(_server, Compile(Spec({Report(DEVICE, {})}, {FromRack(ring, SKIP)})));
   std::vector<std::string> all;
   // Each round takes two versions: in the first the rack lists 20,000 more names that don't exist
   // yet, and in the second they come. The rack names 60,000 in the last round, but only the new
   // ones enter.
   for (int version = 1; version < 6; version += 2) {
      const std::size_t known = all.size();
      for (int i = 0; i < 20000; i++)
         all.push_back(std::to_string(all.size()));
      SetMembers("rack", all);
      EXPECT_EQ(Show(filter.Compute(version - 1, version)), "");
      for (std::size_t i = known; i < all.size(); i++)
         Add(all[i]);
      EXPECT_EQ(filter.Compute(version, version + 1)->GetObjectSet()->GetLength(), 20000);
   }
}

}  // namespace
}  // namespace Test
