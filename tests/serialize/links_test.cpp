#include <algorithm>
#include <array>
#include <set>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <lumarin/exception.h>

#include <links.h>
#include <tavor/debugSerialize.h>
#include <tavor/diff.h>
#include <tavor/link.h>
#include <tavor/managedType.h>
#include "passBySoap.h"
#include "support/storedText.h"

namespace Test {
namespace {

using namespace Tavor;
using Lumarin::Ref;
using testing::ElementsAre;
using testing::IsEmpty;

Net::Node* NewNode(const std::string& key) {
   Net::Node* node = new Net::Node();
   node->SetKey(key);
   return node;
}

Ref<Net::Rack> NewRack(const std::string& key) {
   const Ref<Net::Rack> rack = new Net::Rack();
   rack->SetKey(key);
   return rack;
}

// Notes what is reported, and goes on.
class Reports : public ReportingLinkErrorHandler {
public:
   mutable std::vector<std::string> texts;

private:
   void Report(Problem, const std::string& message, DataObject* scope, DataObject*) const override {
      EXPECT_NE(scope, nullptr);
      texts.push_back(message);
   }
};

std::vector<std::string> Verify(DataObject* root) {
   Reports reports;
   VerifyLinks(root, reports);
   return reports.texts;
}

TEST(Links, EveryLinkMustLeadToAnObjectOfItsType) {
   Ref<Net::Node> root = NewNode("root");
   root->SetNext(new Net::Hub("hub", {}, nullptr, nullptr, nullptr, {}, nullptr, 3));
   root->SetNodes(NewDataArray(NewNode("a"), NewNode("b")));
   root->SetPeer(std::string("hub"));
   root->SetPeers(new Array<std::string>({"a", "b"}));
   EXPECT_THAT(Verify(root), IsEmpty());

   // The root and objects in ordinary fields are no targets.
   root->SetInner(NewNode("inner"));
   root->SetPeer(std::string("root"));
   root->SetPeers(new Array<std::string>({"inner", "", "a"}));
   EXPECT_THAT(Verify(root),
               ElementsAre("Empty link in field peers[1] (wsdl name peers, data type net.Node[])",
                           "Unable to resolve link 'root'", "Unable to resolve link 'inner'",
                           "Unable to resolve link ''"));

   Ref<Net::Mixed> mixed = new Net::Mixed();
   mixed->SetStrangers(NewDataArray(new Net::Stranger("x")));
   mixed->SetNode(std::string("x"));
   EXPECT_THAT(Verify(mixed),
               ElementsAre("Type mis-match when resolving link. Expected net.Node found net.Stranger"));
}

TEST(Links, LinkableObjectsNeedKeysOfTheirOwn) {
   Ref<Net::Mixed> mixed = new Net::Mixed();
   mixed->SetLabels(
      NewDataArray(new Net::Label(), new Net::Label(std::string()), new Net::Label(std::string("x"))));
   mixed->SetStrangers(NewDataArray(new Net::Stranger("y"), new Net::Stranger("y")));
   EXPECT_THAT(
      Verify(mixed),
      ElementsAre(
         "Duplicate key 'y' in linkable net.Stranger referenced by field strangers (wsdl name strangers)",
         "Unset key in linkable net.Label referenced by field labels (wsdl name labels)",
         "Empty key in linkable net.Label referenced by field labels (wsdl name labels)"));
}

TEST(Links, OneObjectInTwoPlacesIsNoDuplicate) {
   Ref<Net::Node> root = NewNode("root");
   root->SetNext(NewNode("a"));
   root->SetNodes(NewDataArray(root->GetNext()));
   EXPECT_THAT(Verify(root), IsEmpty());
}

TEST(Links, ThrowingHandlerNamesTheProblem) {
   static const ThrowLinkErrorHandler handler;
   Ref<Net::Node> root = NewNode("root");
   root->SetPeer(std::string("a"));
   try {
      VerifyLinks(root, handler);
      FAIL();
   } catch (const Lumarin::NotFoundException& e) {
      EXPECT_EQ(e.GetMessage(), "Object not found: Unable to resolve link 'a'");
   }
   root->SetNodes(NewDataArray(NewNode("a"), NewNode("a")));
   Ref<LinkResolver> resolver;
   EXPECT_THROW(CreateLinkResolver(root, handler, resolver), Lumarin::AlreadyExistsException);
   EXPECT_EQ(resolver, nullptr);
}

TEST(Links, ResolverFindsObjectsByKey) {
   Reports reports;
   Ref<Net::Node> root = NewNode("root");
   Ref<Net::Node> a = NewNode("a"), b = NewNode("b");
   root->SetNodes(NewDataArray(a.Get()));
   Ref<LinkResolver> resolver;
   CreateLinkResolver(root, reports, resolver);
   EXPECT_EQ(resolver->Resolve("a"), a);

   std::vector<DataObject*> found;
   Ref<Array<std::string>> keys = new Array<std::string>({"a", "b"});
   resolver->Resolve(keys, found);
   EXPECT_THAT(found, ElementsAre(a.Get(), nullptr));
   EXPECT_THAT(reports.texts,
               ElementsAre("Unable to resolve link 'b'", "Unable to resolve link 'b' at array index 1"));

   reports.texts.clear();
   resolver->AddLinkable(b);
   resolver->AddLinkable(b);
   resolver->RemoveLinkable(a);
   resolver->Resolve(keys, found);
   EXPECT_THAT(found, ElementsAre(nullptr, b.Get()));
   EXPECT_EQ(resolver->Resolve(""), nullptr);
   EXPECT_THAT(reports.texts,
               ElementsAre("Unable to resolve link 'a'", "Unable to resolve link 'a' at array index 0",
                           "Empty link", "Unable to resolve link ''"));
}

TEST(Links, OnlyOneObjectHasAKey) {
   Reports reports;
   Ref<Net::Node> root = NewNode("root"), a = NewNode("a"), other = NewNode("a");
   Ref<LinkResolver> resolver;
   CreateLinkResolver(root, reports, resolver);
   resolver->AddLinkable(a);
   EXPECT_DEATH(resolver->AddLinkable(other), "mapped == dobj");
   EXPECT_DEATH(resolver->RemoveLinkable(root), "it != _linkables.end\\(\\)");
}

Ref<Any> Restore(Any* value) {
   return ReadStored(WriteStored(value, nullptr), nullptr);
}

TEST(StoredLinks, ObjectsWithOneKeyStayApart) {
   Ref<Net::Node> root = NewNode("src"), inner = NewNode("src"), innermost = NewNode("src");
   Ref<Net::Node> fast = NewNode("eth0"), slow = NewNode("eth0");
   fast->SetLabel(std::string("1000"));
   slow->SetLabel(std::string("100"));
   root->SetNext(inner);
   inner->SetNext(innermost);
   root->SetNodes(NewDataArray(fast.Get(), slow.Get(), fast.Get()));
   const Ref<Any> read = Restore(root);
   EXPECT_TRUE(AreEqualAnys(root, read));
   const auto* nodes = Lumarin::NarrowToType<Net::Node>(read)->GetNodes();
   EXPECT_NE(nodes->GetAt(0), nodes->GetAt(1));
   EXPECT_EQ(nodes->GetAt(0), nodes->GetAt(2)) << "it was one object";
}

TEST(StoredLinks, LinksLeadToTheObjectsOfTheValue) {
   Ref<Net::Node> a = NewNode("a"), b = NewNode("b"), guest = NewNode("a");
   guest->SetLabel(std::string("from elsewhere"));
   Ref<Net::Team> team = new Net::Team();
   team->SetMembers(NewDataArray(a.Get(), b.Get()));
   team->SetLeader(guest);
   team->SetDeputies(NewDataArray(b.Get(), guest.Get(), a.Get()));
   const Ref<Any> value = Restore(team);
   const auto* read = Lumarin::NarrowToType<Net::Team>(value);
   EXPECT_EQ(read->GetDeputies()->GetAt(0), read->GetMembers()->GetAt(1));
   EXPECT_EQ(read->GetDeputies()->GetAt(1), read->GetLeader());
   EXPECT_EQ(read->GetDeputies()->GetAt(2), read->GetMembers()->GetAt(0));
   EXPECT_EQ(read->GetLeader()->GetLabel(), std::string("from elsewhere"));
}

// Like the ports of two devices that a collector's answer holds.
TEST(StoredLinks, WhatAnAnyHoldsIsItsOwn) {
   const Ref<Net::Team> root = new Net::Team();
   root->SetMembers(NewDataArray(NewNode("eth0")));
   for (int i = 0; i < 2; i++) {
      const Ref<Net::Team> device = new Net::Team();
      device->SetMembers(NewDataArray(NewNode("eth0")));
      device->SetLeader(device->GetMembers()->GetAt(0));
      root->GetDynamicProperty()->Append(new DynamicProperty("device", device));
   }
   const Ref<Any> read = Restore(root);
   EXPECT_TRUE(AreEqualAnys(root, read));
   auto* team = Lumarin::NarrowToType<Net::Team>(read);
   std::set<Net::Node*> ports = {team->GetMembers()->GetAt(0)};
   for (int i = 0; i < 2; i++) {
      auto* device = Lumarin::NarrowToType<Net::Team>(team->GetDynamicProperty()->GetAt(i)->GetVal());
      EXPECT_EQ(device->GetLeader(), device->GetMembers()->GetAt(0));
      ports.insert(device->GetLeader());
   }
   EXPECT_EQ(ports.size(), 3u);
}

// Like one property that a collector tells of. Its parts change by their paths, so each place needs an object
// of its own, and links must lead to what stands in those places.
TEST(StoredLinks, WithinAnAnyEqualObjectsStayApartAndLinksLeadToTheirPlaces) {
   const auto newSlot = [](const std::string& key) {
      const Ref<Net::Node> slot = NewNode(key);
      slot->SetNodes(NewDataArray(NewNode("eth0")));
      return slot;
   };
   const Ref<Net::Team> device = new Net::Team(), card = new Net::Team();
   device->SetMembers(NewDataArray(newSlot("slot1").Get(), newSlot("slot2").Get(), NewNode("uplink")));
   card->SetMembers(NewDataArray(NewNode("eth0"), NewNode("console")));
   device->SetLeader(device->GetMembers()->GetAt(0));
   device->SetDeputies(
      NewDataArray(device->GetMembers()->GetAt(1)->GetNodes()->GetAt(0), card->GetMembers()->GetAt(1)));
   card->SetLeader(card->GetMembers()->GetAt(0));
   card->SetDeputies(NewDataArray(device->GetMembers()->GetAt(2)));
   device->GetDynamicProperty()->Append(new DynamicProperty("card", card));
   const Ref<Any> read = Restore(Ref<Any>(new DynamicProperty("device", device)));

   const auto getTeam = [](DynamicProperty* property) {
      return Lumarin::NarrowToType<Net::Team>(property->GetVal());
   };
   const Net::Team* readDevice = getTeam(Lumarin::NarrowToType<DynamicProperty>(read));
   const Net::Team* readCard = getTeam(readDevice->GetDynamicProperty()->GetAt(0));
   auto *slot1 = readDevice->GetMembers()->GetAt(0), *slot2 = readDevice->GetMembers()->GetAt(1);
   const std::set<Net::Node*> ports = {slot1->GetNodes()->GetAt(0), slot2->GetNodes()->GetAt(0),
                                       readCard->GetMembers()->GetAt(0)};
   EXPECT_EQ(ports.size(), 3u);
   EXPECT_EQ(readDevice->GetLeader(), slot1);
   EXPECT_EQ(readDevice->GetDeputies()->GetAt(0), slot2->GetNodes()->GetAt(0));
   EXPECT_EQ(readDevice->GetDeputies()->GetAt(1), readCard->GetMembers()->GetAt(1));
   EXPECT_EQ(readCard->GetLeader(), readCard->GetMembers()->GetAt(0));
   EXPECT_EQ(readCard->GetDeputies()->GetAt(0), readDevice->GetMembers()->GetAt(2));
}

TEST(StoredLinks, WithinAnAnyLinksPassOverWhatOnlyAnotherLinkLeadsTo) {
   const Ref<Net::Team> device = new Net::Team();
   const Ref<Net::Node> guest = NewNode("slot");
   guest->SetNodes(NewDataArray(NewNode("eth0")));
   device->SetMembers(NewDataArray(NewNode("eth0")));
   device->SetLeader(guest);
   device->SetDeputies(NewDataArray<Net::Node>(nullptr, device->GetMembers()->GetAt(0), guest.Get()));
   const Ref<Any> read = Restore(Ref<Any>(new DynamicProperty("device", device)));
   const auto* team =
      Lumarin::NarrowToType<Net::Team>(Lumarin::NarrowToType<DynamicProperty>(read)->GetVal());
   EXPECT_EQ(team->GetDeputies()->GetAt(0), nullptr);
   EXPECT_EQ(team->GetDeputies()->GetAt(1), team->GetMembers()->GetAt(0));
   EXPECT_EQ(team->GetDeputies()->GetAt(2), team->GetLeader());
}

// Four racks, three of them in anys: 1 and 3 in rack 0, and 2 in rack 1.
struct NestedRacks {
   explicit NestedRacks(DynamicProperty* root) {
      const auto get = [](DynamicProperty* property) {
         return Lumarin::NarrowToType<Net::Rack>(property->GetVal());
      };
      all[0] = get(root);
      all[1] = get(all[0]->GetDynamicProperty()->GetAt(0));
      all[2] = get(all[1]->GetDynamicProperty()->GetAt(0));
      all[3] = get(all[0]->GetDynamicProperty()->GetAt(1));
   }

   // The number of its rack; 4 when it stands in none.
   int FindPort(const Net::Rack* port) const {
      const auto hasPort = [&](const Net::Rack* rack) {
         return !rack->GetRacks()->IsEmpty() && rack->GetRacks()->GetAt(0) == port;
      };
      return static_cast<int>(std::find_if(all.begin(), all.end(), hasPort) - all.begin());
   }

   std::array<Net::Rack*, 4> all;
};

// Some of the racks have a port, which says the same in each. One rack has links to it, before its own port.
TEST(StoredLinks, WithinAnAnyLinksLeadWhereTheyLeadOverSoap) {
   const struct {
      std::vector<int> owners;
      std::array<int, 4> linked;  // by the rack with the link
   } cases[] = {
      {{0}, {0, 0, 0, 0}},    {{2}, {2, 2, 2, 2}},    {{0, 1}, {0, 1, 1, 0}},
      {{0, 2}, {0, 2, 2, 0}}, {{1, 3}, {3, 1, 1, 3}}, {{0, 1, 2, 3}, {0, 1, 2, 3}},
   };
   for (const auto& [owners, linked] : cases) {
      for (int holder = 0; holder < 4; holder++) {
         SCOPED_TRACE("ports in " + testing::PrintToString(owners) + ", links in " + std::to_string(holder));
         std::array<Ref<Net::Rack>, 4> racks;
         for (Ref<Net::Rack>& rack : racks)
            rack = NewRack("rack");
         Ref<Net::Rack> port;
         for (const int owner : owners) {
            port = NewRack("eth0");
            racks[owner]->GetRacks()->Append(port);
         }
         racks[holder]->SetParent(port);
         racks[holder]->SetRow(NewDataArray(port.Get()));
         for (const auto& [around, within] : {std::pair(0, 1), std::pair(1, 2), std::pair(0, 3)})
            racks[around]->GetDynamicProperty()->Append(new DynamicProperty("module", racks[within]));
         const Ref<Any> value(new DynamicProperty("rack", racks[0]));
         for (const Ref<Any>& result : {Restore(value), PassByStream(value), PassByDocument(value)}) {
            const NestedRacks read(Lumarin::NarrowToType<DynamicProperty>(result));
            EXPECT_EQ(read.FindPort(read.all[holder]->GetParent()), linked[holder]);
            EXPECT_EQ(read.FindPort(read.all[holder]->GetRow()->GetAt(0)), linked[holder]);
         }
      }
   }
}

// Unlike what an any holds.
TEST(StoredLinks, WhatAFaultHoldsBelongsToTheValueAroundIt) {
   const Ref<Net::Rack> rack = NewRack("rack"), port = NewRack("eth0"), module = NewRack("module");
   rack->SetParent(port);
   rack->SetRacks(NewDataArray(NewRack("first").Get(), NewRack("second").Get()));
   rack->GetRacks()->GetAt(0)->SetJam(new Net::Jam(NewDataArray(port.Get())));
   rack->GetRacks()->GetAt(1)->GetDynamicProperty()->Append(new DynamicProperty("module", module));
   module->GetRacks()->Append(NewRack("eth0"));
   const Ref<Any> value(new DynamicProperty("rack", rack));
   for (const Ref<Any>& result : {Restore(value), PassByStream(value), PassByDocument(value)}) {
      const auto* read =
         Lumarin::NarrowToType<Net::Rack>(Lumarin::NarrowToType<DynamicProperty>(result)->GetVal());
      const auto* jam = Lumarin::NarrowToType<Net::Jam>(read->GetRacks()->GetAt(0)->GetJam());
      EXPECT_EQ(read->GetParent(), jam->GetRacks()->GetAt(0));
   }
}

// What can't be read is not written.
TEST(StoredLinks, LinkableObjectsNeedKeys) {
   StoredText store;
   store.Write(Box(1), nullptr);
   const std::string before = store.GetText();
   for (const Lumarin::Optional<std::string>& key : {Lumarin::Optional<std::string>(), {std::string()}}) {
      Ref<Net::Mixed> mixed = new Net::Mixed();
      mixed->SetLabels(NewDataArray(new Net::Label(std::string("x")), new Net::Label(key)));
      EXPECT_THROW(store.Write(mixed, nullptr), Lumarin::NotInitializedException);
      EXPECT_EQ(store.GetText(), before);
   }
}

// Each of 40 folders links to the next one twice: written in full, the last would stand there 2^39 times.
TEST(StoredLinks, LinksCannotMultiplyWithoutEnd) {
   Ref<Net::Rack> root = new Net::Rack();
   root->SetKey("root");
   Ref<Net::Rack> last;
   for (int i = 0; i < 40; i++) {
      Ref<Net::Rack> folder = new Net::Rack();
      folder->SetKey(std::to_string(i));
      if (last != nullptr)
         folder->SetRow(NewDataArray(last.Get(), last.Get()));
      root->GetRacks()->Append(folder);
      last = folder;
   }
   EXPECT_THROW(WriteStored(root, nullptr), Lumarin::InvalidArgumentException);
}

// Many objects may link to a large one, but not to endlessly much.
TEST(StoredLinks, ALargeValueMayHaveManyLinks) {
   Ref<Net::Node> leader = NewNode("leader");
   Ref<DataArray<Net::Team>> teams = new DataArray<Net::Team>();
   for (int i = 0; i < 3000; i++)
      teams->Append(new Net::Team(NewDataArray(NewNode("member")), leader, nullptr));
   leader->SetLabel(std::string(10000, 'x'));
   EXPECT_NO_THROW(WriteStored(teams, nullptr));
   leader->SetLabel(std::string(100000, 'x'));
   EXPECT_THROW(WriteStored(teams, nullptr), Lumarin::InvalidArgumentException);

   leader->SetLabel({});
   const Ref<MoRef> longId(new MoRef(GetMoType<ManagedObject>(), std::string(100000, 'x')));
   leader->GetDynamicProperty()->Append(new DynamicProperty("owner", longId));
   EXPECT_THROW(WriteStored(teams, nullptr), Lumarin::InvalidArgumentException);
}

// An inventory whose servers are much larger than the links to them.
TEST(StoredLinks, AGrownInventoryCanBeStored) {
   const auto add = [](DataArray<Net::Rack>* racks, int key) {
      const Ref<Net::Rack> rack = new Net::Rack();
      rack->SetKey(std::to_string(key));
      racks->Append(rack);
      return rack;
   };
   const Ref<DataArray<Net::Rack>> racks = new DataArray<Net::Rack>();
   for (int i = 0; i < 20; i++) {
      const Ref<Net::Rack> server = add(racks, i);
      for (int disk = 0; disk < 50; disk++)
         add(server->GetRacks(), disk);
   }
   for (int i = 20; i < 1020; i++)
      add(racks, i)->SetParent(racks->GetAt(i % 20));
   EXPECT_TRUE(AreEqualAnys(Restore(racks), racks));
}

TEST(StoredLinks, ManySmallObjectsMayHaveManyLinksEach) {
   Ref<DataArray<Net::Node>> switches = new DataArray<Net::Node>();
   for (int i = 0; i < 11; i++)
      switches->Append(NewNode("switch " + std::to_string(i)));
   Ref<DataArray<Net::Rack>> racks = new DataArray<Net::Rack>();
   for (int i = 0; i < 10000; i++) {
      Ref<Net::Rack> rack = new Net::Rack();
      rack->SetKey(std::to_string(i));
      rack->SetUplinks(switches);
      racks->Append(rack);
   }
   EXPECT_NO_THROW(WriteStored(racks, nullptr));
}

TEST(StoredLinks, ACircleIsRefused) {
   Ref<Net::Rack> root = new Net::Rack(), child = new Net::Rack();
   root->SetKey("root");
   child->SetKey("child");
   root->GetRacks()->Append(child);
   child->SetParent(root);
   EXPECT_THROW(WriteStored(root, nullptr), Lumarin::InvalidArgumentException);
   Ref<Lumarin::StringWriter> trace;
   Lumarin::CreateStringWriter(trace);
   EXPECT_THROW(SerializeObjectDebug(trace, root), Lumarin::InvalidArgumentException);
   child->SetParent(nullptr);
}

TEST(StoredLinks, WrongLinksAreRefused) {
   const std::string node = "<v k=\"v/_type\">net.Node</v><v k=\"v/key\">r</v>";
   const struct {
      const char* keys;
      const char* problem;
   } cases[] = {
      {"<v k=\"v/peer/_type\">net.Hub</v><v k=\"v/peer/_key\">a</v>", ""},
      {"<v k=\"v/peer/_type\">net.Stranger</v><v k=\"v/peer/_key\">a</v>", "net.Stranger"},
      {"<v k=\"v/peer/_type\">qadel.ManagedObject</v><v k=\"v/peer/_key\">a</v>", "qadel.fault.InvalidType"},
      {"<v k=\"v/peer/_type\"></v><v k=\"v/peer/_key\">a</v>", ""},
      {"<v k=\"v/peer/_type\"></v><v k=\"v/peer/_key\"></v>", ""},
      {"<v k=\"v/peers/_type\">net.Node[]</v><v k=\"v/peers/_length\">1</v>",
       "Not initialized: net.Node peers at /v/peers/e[0]"},
      {"<v k=\"v/next/_type\">net.Node</v>", "Not initialized: string key at /v/next/key"},
      {"<v k=\"v/next/_type\">net.Node</v><v k=\"v/next/key\"></v>",
       "Not initialized: string key at /v/next/key"},
      {"<v k=\"v/next/_type\">net.Node</v><v k=\"v/next/key\">a</v>"
       "<v k=\"v/next/next/_type\">net.Node</v><v k=\"v/next/next/key\">a</v>",
       ""},
   };
   for (const auto& [keys, problem] : cases) {
      std::string message;
      try {
         ReadStored("<config>" + node + keys + "</config>", nullptr);
      } catch (const Lumarin::Exception& e) {
         message = e.GetMessage();
      }
      EXPECT_EQ(message, problem) << keys;
   }
}

}  // namespace
}  // namespace Test
