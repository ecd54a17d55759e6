/*
 * Feeds batches of property changes to a client's cache and checks what it then holds, which
 * changes it leaves in the batch, and how it fails. Apply passes changes to ApplyUpdates and
 * returns those left as short texts, Get reads a property back, and Show turns values into text
 * for comparison. What one Apply stores is the ground for the next, so the order within a test
 * matters, and Restart gives a cache in its first state. The last tests use random values, first
 * directly and then by way of a real server and its collector.
 */
#include <random>
#include <thread>

#include <gmock/gmock.h>

#include <tavor/propertyCollector.h>

#include "cacheFixture.h"
#include "clients.h"

namespace {

using Lumarin::Ref;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using namespace Tavor;

// Lets every line through while it lives.
struct Tracing {
   Tracing() { Lumarin::Service::GetDefaultLogger()->SetLevelMask(~0u); }
   // Sets a fixed mask and not the one it found, so two of these should not overlap.
   ~Tracing() { Lumarin::Service::GetDefaultLogger()->SetLevelMask(30); }
};

TEST_F(Cache, GivesCopiesOfWhatItWasTold) {
   EXPECT_EQ(Unbox<std::string>(Get("firmware")), "4.2");
   // Changes only the copy that Get returned. The next Get has to show the config as it was first
   // told.
   Unbox<Rack::Config*>(Get("config"))->GetPorts()->GetAt(0)->SetSpeed(9);
   EXPECT_EQ(Show(Get("config")), Show(Ref<Any>(NewConfig())));
   EXPECT_EQ(Get("ports"), nullptr);
   EXPECT_EQ(Get("firmware", "device-8"), nullptr);
   Apply({Assign("config", nullptr)});
   EXPECT_EQ(Get("config"), nullptr);
}

TEST_F(Cache, GivesCopiesWhoseLinksLeadToTheirOwnObjects) {
   // Not among the ports of the cabling, so a link to it leads out of the value that is copied.
   const Ref<Rack::Port> elsewhere = NewPort("c");
   const Ref<Rack::Cabling> cabling(new Rack::Cabling());
   cabling->SetPorts(NewDataArray(NewPort("a"), NewPort("b")));
   cabling->SetUplink(cabling->GetPorts()->GetAt(1));
   cabling->SetTrunk(NewDataArray(cabling->GetPorts()->GetAt(0), elsewhere.Get(), elsewhere.Get()));
   cabling->GetTrunk()->Append(nullptr);
   Apply({Assign("config.extra", cabling.Get())});
   const Ref<Any> copy = Get("config");
   auto* copied = Unbox<Rack::Cabling*>(Unbox<Rack::Config*>(copy)->GetExtra());
   EXPECT_NE(copied, cabling);
   // A link within the value has to lead to the port in the copy, not to the one in the cache.
   EXPECT_EQ(copied->GetUplink(), copied->GetPorts()->GetAt(1));
   ASSERT_EQ(copied->GetTrunk()->GetLength(), 4);
   EXPECT_EQ(copied->GetTrunk()->GetAt(0), copied->GetPorts()->GetAt(0));
   // A port outside the value is copied too, but just once: both entries that led to it lead to
   // the same copy.
   EXPECT_NE(copied->GetTrunk()->GetAt(1), elsewhere);
   EXPECT_EQ(copied->GetTrunk()->GetAt(1)->GetKey(), "c");
   EXPECT_EQ(copied->GetTrunk()->GetAt(2), copied->GetTrunk()->GetAt(1));
   EXPECT_EQ(copied->GetTrunk()->GetAt(3), nullptr);
}

// A slot and the one within it hold each other.
class Circles : public Cache {
protected:
   // Counts itself in an int of the test, which shows whether the slots that hold it were freed.
   // The int has to outlive the card, as the destructor writes to it.
   struct Card : Primitive<std::string> {
      explicit Card(int& alive) : Primitive("card"), alive(alive) { ++alive; }
      ~Card() override { --alive; }
      int& alive;
   };

   // Puts a new slot around the given one and links them both ways. Reference counts alone can't
   // free such a pair: one of the links has to be cut first.
   static Ref<Rack::Slot> MakeSlotAround(Rack::Slot* inner) {
      const Ref<Rack::Slot> slot(new Rack::Slot());
      slot->SetInner(inner);
      inner->SetOuter(slot);
      return slot;
   }
};

TEST_F(Circles, AreFreedWithTheValuesOfTheCache) {
   // The ways in which a value leaves the cache: its property is replaced, a part around it is
   // replaced, a link within it is cleared, its object leaves, or the cache itself goes. After the
   // third, the outermost slot stays in the cache while the two inner ones, which still hold each
   // other, have to go.
   const std::function<void()> ends[] = {
      [&] { Apply({Assign("config", NewConfig())}); }, [&] { Apply({Assign("config.extra", 1)}); },
      [&] { Apply({Assign("config.extra.inner", nullptr)}); },
      [&] {
         _cache->ApplyUpdates(_batch = NewDataArray(NewUpdate("device-7", {}, ObjectUpdate::Kind::Leave)));
      },
      [&] { _cache = nullptr; }};
   const Ref<Any> heldByOthersToo = Box("label");
   for (const auto& end : ends) {
      Restart(false);
      int alive = 0;
      Ref<Rack::Slot> slot(new Rack::Slot());
      slot->SetCard(new Card(alive));
      slot = MakeSlotAround(MakeSlotAround(slot));
      // This is the middle one of the three slots. Its card is held by the test as well, which
      // must not keep the circle from being freed.
      slot->GetInner()->SetCard(heldByOthersToo);
      Apply({Assign("config.extra", slot)});
      // The test's own references go, also those in the batch, so from here the cache alone keeps
      // the circle.
      slot = nullptr;
      _batch = nullptr;
      EXPECT_EQ(alive, 1);
      end();
      EXPECT_EQ(alive, 0);
   }
}

TEST_F(Circles, AreFreedWhenTheyAreNoNews) {
   int alive = 0;
   // The same value is sent twice. The first time it is news and stays in the batch, the second
   // time it equals what is cached and is taken out. Each round makes a card, so one of the two
   // must be gone at the end.
   for (std::size_t changesLeft : {1, 0}) {
      Ref<Rack::Slot> slot(new Rack::Slot());
      slot->SetKey("inner");
      slot->SetCard(new Card(alive));
      slot = MakeSlotAround(slot);
      slot->SetKey("slot");
      _batch = NewDataArray(NewUpdate("device-7", {Assign("config.extra", slot)}));
      slot = nullptr;
      _cache->ApplyUpdates(_batch);
      EXPECT_EQ(GetChangesLeft().size(), changesLeft);
   }
   EXPECT_EQ(alive, 1);
   // The cache has to go before alive does, since the card it holds counts down in it.
   _cache = nullptr;
   EXPECT_EQ(alive, 0);
}

// Also when another object has the same key, or the object has none.
TEST_F(Circles, TakeValuesBehindLinksToObjectsOfTheProperty) {
   const Ref<Rack::Cabling> cabling(new Rack::Cabling());
   cabling->SetPorts(NewDataArray(NewPort("a")));
   cabling->SetUplink(cabling->GetPorts()->GetAt(0));
   // The uplink leads to port "a", so a breakout set through the link has to appear on that port
   // in the list. It is looked up in the test's own cabling, which the cache has therefore taken
   // as it is, without a copy.
   Apply({Assign("config.extra", cabling), Assign("config.extra.uplink.breakout", NewPort("b"))});
   EXPECT_NE(cabling->GetPorts()->GetAt(0)->GetBreakout(), nullptr);

   // The path inner.outer leads back to the slot it started from, so the card lands on the slot
   // held here. Port "b" is then added to that card and replaced by one with speed 2.
   const Ref<Rack::Slot> slot = MakeSlotAround(new Rack::Slot());
   Apply({Assign("config.extra", slot), Assign("config.extra.inner.outer.card", new Rack::Cabling()),
          Add("config.extra.inner.outer.card.ports[\"b\"]", NewPort("b")),
          Assign("config.extra.inner.outer.card.ports[\"b\"]", NewPort("b", 2))});
   EXPECT_EQ(Unbox<Rack::Cabling*>(slot->GetCard())->GetPorts()->GetAt(0)->GetSpeed().Get(), 2);
   // The test still holds this slot, so the circle is cut by hand to let both slots go.
   slot->SetInner(nullptr);
}

TEST_F(Circles, StayWithWhoHoldsThem) {
   const Ref<Rack::Slot> inner(new Rack::Slot());
   Apply({Assign("config.extra", MakeSlotAround(inner))});
   // Replaces the value with the circle while the test holds its inner slot. The cache must then
   // leave the links alone, or the holder would find its object taken apart.
   Apply({Assign("config", NewConfig())});
   ASSERT_NE(inner->GetOuter(), nullptr);
   EXPECT_EQ(inner->GetOuter()->GetInner(), inner);
   inner->SetOuter(nullptr);
}

TEST_F(Cache, TakesChangesWithoutEffectOutOfTheBatch) {
   // Equal values, an unset property set to null, a length, and the indirect removal of a port
   // that isn't there change nothing. What stays are the pin and the height, which do.
   EXPECT_THAT(Apply({Assign("firmware", "4.2"), Assign("pin", 1), Assign("ports", nullptr),
                      Assign("config", NewConfig()), Assign("config.name", "north"),
                      Assign("config.ports.length", 7), Assign("config.ports[\"a\"]", NewPort("a")),
                      new Change("config.ports[\"z\"].speed", Change::Op::IndirectRemove, nullptr),
                      Assign("config.height", 2)}),
               ElementsAre("assign pin", "assign config.height"));
}

// On the wire, names are texts, and a link is the key of what it leads to.
TEST_F(Cache, KnowsNamesAndLinksAgain) {
   const auto apply = [this] {
      _batch = NewDataArray(
         new ObjectUpdate(ObjectUpdate::Kind::Modify, new MoRef(GetMoType<Rack::Shelf>(), "shelf"),
                          NewDataArray(Assign("model", "Port"), Assign("console", "a")), nullptr));
      _cache->ApplyUpdates(_batch);
      return GetChangesLeft();
   };
   EXPECT_THAT(apply(), ElementsAre("assign model", "assign console"));
   EXPECT_EQ(Unbox<TypeName>(Get("model", "shelf")), "rack.Port");
   // The same texts again are no news. They have to be turned into a name and a link before they
   // are compared, or each repeat would count as a change.
   EXPECT_THAT(apply(), testing::IsEmpty());
   EXPECT_THAT(_log.GetLines(), testing::IsEmpty());
}

TEST_F(Cache, AppliesLeavesLast) {
   // The leave of device-7 comes first in the batch but takes effect after the enter, so the new
   // firmware is gone too. The leave of device-9, which the cache was told nothing of, does no
   // harm.
   Batch batch = NewDataArray(NewUpdate("device-7", {}, ObjectUpdate::Kind::Leave),
                              NewUpdate("device-7", {Assign("firmware", "5")}, ObjectUpdate::Kind::Enter),
                              NewUpdate("device-9", {}, ObjectUpdate::Kind::Leave));
   _cache->ApplyUpdates(batch);
   EXPECT_EQ(Get("firmware"), nullptr);
}

TEST_F(Cache, SplitsWholeChangesOnceItHasSeenAPartialOne) {
   // Differs from the fixture's config in three places: the height, peer "d" that is gone, and
   // peer "f" that is new.
   const auto change = [] {
      Rack::Config* config = NewConfig();
      config->SetHeight(2);
      config->GetPeers()->RemoveAt(0);
      config->GetPeers()->Append(NewDeviceRef("f"));
      return Assign("config", config);
   };
   EXPECT_THAT(Apply({change()}), ElementsAre("assign config"));
   // The first change is the partial one that makes the cache split later ones. The second puts
   // the config back, so that the next whole change has the same three differences.
   Apply({Assign("config.height", 3), Assign("config", NewConfig())});
   // The parts take the place of the whole change, between its neighbours, and the firmware that
   // is the same as before drops out.
   EXPECT_THAT(Apply({Assign("pin", 1), change(), Assign("firmware", "4.2"), Assign("firmware", "5")}),
               ElementsAre("assign pin", "add config.peers[\"f\"]", "remove config.peers[\"d\"]",
                           "assign config.height", "assign firmware"));
   // Item 3 is the height, after the pin, the added peer and the removed one.
   EXPECT_EQ(Unbox<int>(_batch->GetAt(0)->GetChangeSet()->GetAt(3)->GetVal()), 2);
   EXPECT_EQ(Show(Get("config")), Show(Ref<Change>(change())->GetVal()));
}

TEST_F(Cache, ChangesParts) {
   typedef Rack::Config& C;
   // Each change by path stands beside the same change made by hand. What is in brackets is a key
   // or a value and no position: fans[1] is the first fan and vlans[20] the item 20. The key in
   // the second case has a quote, a bracket and a dot, which must not end it early. Adding a port
   // with a key that is there already gives two of them, and a path through a link changes the
   // port it leads to.
   const std::pair<Ref<Change>, std::function<void(C)>> cases[] = {
      {Assign("config.name", nullptr), [](C c) { c.SetName({}); }},
      {Assign("config.ports[\"b\\\"].\"].speed", 4), [](C c) { c.GetPorts()->GetAt(1)->SetSpeed(4); }},
      {Assign("config.ports[\"c\"]", NewPort("c", 4)), [](C c) { c.GetPorts()->GetAt(2)->SetSpeed(4); }},
      {Add("config.ports[\"a\"]", NewPort("a")), [](C c) { c.GetPorts()->Append(NewPort("a")); }},
      {Remove("config.fans[1]"), [](C c) { c.GetFans()->RemoveAt(0); }},
      {Remove("config.cables[\"d\"]"), [](C c) { c.GetCables()->RemoveAt(1); }},
      {Add("config.tags[\"z\"]", "z"), [](C c) { c.GetTags()->Append("z"); }},
      {Remove("config.tags[\"x\"]"), [](C c) { c.SetTags(new Array<std::string>{"y"}); }},
      {Add("config.vlans[30]", 30), [](C c) { c.GetVlans()->Append(30); }},
      {Remove("config.vlans[20]"), [](C c) { c.SetVlans(new Array<int>{10}); }},
      {Add("config.extra[2]", 2),
       [](C c) {
          c.SetExtra(new Array<int>{1, 2});
       }},
      {Remove("config.peers[\"d\"]"), [](C c) { c.GetPeers()->RemoveAt(0); }},
      {Assign("config.peers[\"d\"]", NewDeviceRef("f")),
       [](C c) { c.GetPeers()->SetAt(0, NewDeviceRef("f")); }},
      {Assign("config.model", "Port"), [](C c) { c.SetModel(TypeName("rack.Port")); }},
      {Assign("config.calls", new Array<std::string>{"Echo"}),
       [](C c) { c.SetCalls(new Array<MethodName>{"rack.Device.echo"}); }},
      {Assign("config.watched", "ports.length"), [](C c) { c.SetWatched(PropertyPath("ports.length")); }},
      {Assign("config.uplink", "a"), [](C c) { c.SetUplink(std::string("a")); }},
      {Assign("config.uplink.speed", 4), [](C c) { c.GetPorts()->GetAt(2)->SetSpeed(4); }},
      {Assign("config.trunk[\"a\"].speed", 4), [](C c) { c.GetPorts()->GetAt(0)->SetSpeed(4); }}};
   for (const auto& [change, byHand] : cases) {
      // A fresh cache for each case, so that none builds on the one before.
      Restart(false);
      const Ref<Rack::Config> expected(NewConfig());
      byHand(*expected);
      EXPECT_EQ(Apply({change}).size(), 1u) << change->GetName();
      EXPECT_EQ(Show(Get("config")), Show(expected)) << change->GetName();
   }
}

TEST_F(Cache, RetriesAChangeThatCameTooEarly) {
   // Both speeds come before their fans and are tried again once the fans are there. The one for
   // fan 8 then changes nothing and is taken out, the one for fan 7 stays where it was in the
   // batch.
   EXPECT_THAT(Apply({Assign("config.fans[7].speed", 4), Assign("config.fans[8].speed", 1),
                      Add("config.fans[7]", NewFan(7)), Add("config.fans[8]", NewFan(8))}),
               ElementsAre("assign config.fans[7].speed", "add config.fans[7]", "add config.fans[8]"));
   EXPECT_EQ(Unbox<Rack::Config*>(Get("config"))->GetFans()->GetAt(3)->GetSpeed().Get(), 4);
}

TEST_F(Cache, RefusesWhatDoesNotFitAndStaysAsItWas) {
   const std::string unknown = "Update referred to unknown property: rack.Device:device-7.config";
   const std::string failed = "error: Failed to apply property path update: ";
   // Each change has the text that must be in the log. The first cases have paths that don't lead
   // to anything or don't allow the operation, the last ones have keys that aren't there or values
   // of a wrong type.
   const std::pair<Ref<Change>, std::string> cases[] = {
      {Add("firmware", "5"), ""},
      {Assign("colour", "red"), ""},
      {Assign("", "red"), ""},
      {Assign("config.", 1), ""},
      {Assign("counters.load", 1),
       "Failed to apply partial update for property counters: no original value in cache"},
      {Assign("pin.x", 1),
       "Failed to apply partial update for property pin: original value in cache is empty"},
      {Assign("config.colour", 1), unknown + ".colour"},
      {Assign("config[1]", 1), unknown},
      {Assign("config.standby.name", "a"), unknown},
      {Assign("config.ports.speed", 1), unknown},
      {Assign("config.ports[\"a\"]x", 1), unknown},
      {Remove("config.ports[1]"), unknown},
      {Remove("config.fans[one]"), unknown},
      {Remove("config.notes[\"a\"]"), unknown},
      {Remove("config.serials[1]"), unknown},
      {Remove("config.name"), unknown},
      {Add("config.tags[\"z\"]", nullptr), unknown},
      {Assign("config.tags[\"x\"]", "z"), unknown},
      {Assign("config.peers[\"d\"]", "d"), unknown},
      {Assign("config.fans[1]", nullptr), unknown},
      {Assign("config.trunk[\"gone\"].speed", 1), unknown},
      {Assign("config.fans[1]", 1), "Object must be either a data object or a fault, but it is 4"},
      {Remove("config.ports[\"z\"]"), failed + "No data object found for key z"},
      {Remove("config.fans[9]"), failed + "No data object found for 9"},
      {Remove("config.peers[\"z\"]"), failed + "Moref z not found"},
      {Remove("config.tags[\"z\"]"), failed + "No string found for key z"},
      {Remove("config.vlans[9]"), failed + "No int found for 9"},
      {Assign("config.height", "high"), failed + "Wrong property type string for height (config.height):"},
      {Assign("config.fans[1].key", nullptr), failed + "Wrong property type (null) for key"}};
   // Gives the pin an empty value, which the cache reports in other words than the counters, for
   // which it has no value at all.
   Apply({Assign("pin", nullptr)});
   const std::string before = Show(Get("config"));
   for (const auto& [change, logged] : cases) {
      CapturedLog log;
      EXPECT_THROW(Apply({change}), InvalidProperty) << change->GetName();
      if (!logged.empty()) {
         EXPECT_THAT(log.GetLines(), Contains(HasSubstr(logged))) << change->GetName();
      }
   }
   // Here the value is of the wrong kind for its place, or the path goes on below a string, or
   // there is no change at all. That is another exception than for an unknown property. The cast
   // gives the list a single type.
   for (Change* change : {Add("config.fans[3]", NewPort("a")), Assign("config.fans[1]", NewPort("a")),
                          Add("config.vlans[3]", "3"), Assign("config.name.first", "a"), (Change*)nullptr})
      EXPECT_THROW(Apply({change}), Lumarin::TypeMismatchException);
   // Compared after all the failures, so none of them may have left half a change behind.
   EXPECT_EQ(Show(Get("config")), before);
}

TEST_F(Cache, LogsTheStartOfAHugeChangeThatDoesNotFit) {
   CapturedLog log;
   EXPECT_THROW(Apply({Assign("config.height", std::string(5000000, 'x'))}), InvalidProperty);
   for (const std::string& line : log.GetLines())
      EXPECT_LT(line.size(), 2001000u);  // the change, and an error that has it too
}

TEST_F(Cache, KeepsWhatCameBeforeAFailureAndNothingAfterIt) {
   // The first change has no effect and is taken out, the second is applied, the third fails. The
   // second firmware and the leave must then have no effect.
   _batch = NewDataArray(NewUpdate("device-7", {Assign("firmware", "4.2"), Assign("pin", 1),
                                                Assign("config.colour", 1), Assign("firmware", "5")}),
                         NewUpdate("device-7", {}, ObjectUpdate::Kind::Leave));
   EXPECT_THROW(_cache->ApplyUpdates(_batch), InvalidProperty);
   EXPECT_THAT(GetChangesLeft(), ElementsAre("assign pin", "assign config.colour", "assign firmware"));
   // Read from another thread, as a lock that the exception had left held would not stop the
   // thread that holds it if it may lock twice.
   std::thread([&] {
      EXPECT_EQ(Unbox<int>(Get("pin")), 1);
      EXPECT_EQ(Unbox<std::string>(Get("firmware")), "4.2");
   }).join();
}

TEST_F(Cache, TakesAValueThatCannotBeCompared) {
   // A whole property may change its type. The two values can't be compared, so the change stays
   // in the batch, and the cache warns and takes the new value.
   EXPECT_THAT(Apply({Assign("firmware", 5)}), ElementsAre("assign firmware"));
   EXPECT_THAT(_log.GetLines(),
               ElementsAre("4 PropertyCache: Failed to diff device-7:firmware, had string, got int"));
   EXPECT_EQ(Unbox<int>(Get("firmware")), 5);
}

TEST_F(Cache, LetsNoValueGrowDeeperAndDeeper) {
   // Sends up to 1000 small changes, one batch each. The cache has to refuse one of them before
   // the value gets too deep.
   const auto grow = [&](const std::function<Change*(int)>& deeper) {
      for (int i = 0; i < 1000; i++)
         Apply({deeper(i)});
   };
   std::string path = "config";
   EXPECT_THROW(grow([&](int) { return Assign(path += ".standby", new Rack::Config()); }), InvalidProperty);

   Restart(false);
   // An even step hangs a new port under the uplink, and the odd one after it leads the uplink to
   // that port. So step 0 adds port "0", step 1 moves to it, and step 2 adds port "1" below it,
   // while the paths stay short.
   const auto followLink = [](int i) {
      const std::string key = std::to_string(i / 2);
      return i % 2 == 0 ? Assign("config.uplink.breakout", NewPort(key)) : Assign("config.uplink", key);
   };
   EXPECT_THROW(grow(followLink), InvalidProperty);
   Restart(false);
   // The same steps in a single batch, since the limit has to hold within a batch as well.
   Lumarin::RefVector<Change> changes;
   for (int i = 0; i < 1000; i++)
      changes.push_back(followLink(i));
   EXPECT_THROW(Apply(changes), InvalidProperty);

   int depth = 0;
   const auto newSlot = [&](Rack::Slot* outer) {
      return new Rack::Slot(std::to_string(depth++), nullptr, nullptr, outer);
   };
   Restart(false);
   path = "config.extra";
   EXPECT_THROW(grow([&](int) {
                   // Each round sends a chain of 101 slots whose top also links to its lowest. The
                   // path goes over that link, so two names more in it reach 100 slots further
                   // down, where the next chain is hung.
                   const Ref<Rack::Slot> top = newSlot(nullptr);
                   Rack::Slot* lowest = top;
                   for (int i = 0; i < 100; i++) {
                      lowest->SetInner(newSlot(nullptr));
                      lowest = lowest->GetInner();
                   }
                   top->SetOuter(lowest);
                   // The exchange returns the path as it was, so the first chain goes to
                   // config.extra and the second to config.extra.outer.inner.
                   return Assign(std::exchange(path, path + ".outer.inner"), top);
                }),
                InvalidProperty);
   // Each round makes 101 slots. More than 210 means that at least two chains were taken before
   // the refusal, less than 1000 that it came in the ninth round at the latest.
   EXPECT_THAT(depth, testing::AllOf(testing::Gt(210), testing::Lt(1000)));

   Restart(false);
   Ref<Rack::Slot> elsewhere = newSlot(nullptr);
   EXPECT_THROW(grow([&](int i) {
                   return i % 2 == 0 ? Assign("config.extra", newSlot(elsewhere))
                                     : Assign("config.extra.outer.inner", elsewhere = newSlot(nullptr));
                }),
                InvalidProperty);
}

TEST_F(Cache, ShowsValuesToItsFilters) {
   std::vector<std::string> seen;
   AddFilter([&](Any* value) {
      const auto config = dynamic_cast<Rack::Config*>(value);
      seen.push_back((config  ? config->GetName().Get()
                      : value ? Unbox<std::string>(value)
                              : "unset") +
                     " over " + Unbox<std::string>(Get("firmware")));
   });
   // A filter sees a value before it is stored, hence "5 over 4.2", and also when it is the same
   // as before. For a change to a part it is given the whole config with the part changed. The
   // indirect removal at the end isn't shown, so six changes give five entries.
   Apply({Assign("firmware", "5"), Assign("firmware", "5"), Assign("pin", nullptr),
          Assign("config.name", "south"), Assign("config.name", "south"),
          new Change("config.name", Change::Op::IndirectRemove, nullptr)});
   EXPECT_THAT(seen, ElementsAre("5 over 4.2", "5 over 5", "unset over 5", "south over 5", "south over 5"));
}

TEST_F(Cache, KeepsSecretsOutOfTheLog) {
   const Tracing tracing;
   const Ref<Rack::Config> config(NewConfig());
   config->GetPorts()->GetAt(0)->SetCommunity(std::string("4711"));
   // These take different ways to the log: a whole property, a part, and a whole value that is
   // split because a part came before it. The failure below adds the way of an error.
   Apply({Assign("pin", 4711), Assign("config.ports[\"a\"].community", "47110"), Assign("config", config)});
   EXPECT_THROW(Apply({Assign("config.ports[\"a\"].community", 4711)}), InvalidProperty);
   // This line and the next show that the changes were logged at all, so that the last check means
   // something. It finds "47110" too, which begins with 4711.
   EXPECT_THAT(_log.GetLines(), Contains(HasSubstr("Updated whole property device-7:pin (assign):")));
   EXPECT_THAT(_log.GetLines(), Contains(HasSubstr("Replacing change device-7:config with:")));
   EXPECT_THAT(_log.GetLines(), Not(Contains(HasSubstr("4711"))));
}

// Few keys, so that two of them have much in common.
Ref<Rack::Config> MakeRandomConfig(std::mt19937& random, int depth) {
   const auto sometimes = [&] { return random() % 2 == 0; };
   const Ref<Rack::Config> config(new Rack::Config());
   for (int i = 0; i < 3; i++) {
      // The keys are "a", "a." and "a.]", now and then with a quote at the end. These characters
      // also occur in the syntax of paths, so the paths made from the keys have to escape them.
      const std::string key = std::string("a.]").substr(0, i + 1) + (random() % 20 == 0 ? "\"" : "");
      if (sometimes())
         config->GetPorts()->Append(NewPort(key, sometimes()));
      if (sometimes())
         config->GetFans()->Append(NewFan(-i, sometimes()));
      if (sometimes())
         config->GetCables()->Append(NewCable(NewDeviceRef(key)));
      if (sometimes())
         config->GetNotes()->Append(new Rack::Note(key));
      if (sometimes())
         config->GetTags()->Append(key);
      if (sometimes())
         config->GetVlans()->Append(i);
      if (sometimes())
         config->GetSerials()->Append(i);
      if (sometimes())
         config->GetPeers()->Append(NewDeviceRef(key));
      // Drawn without regard to the ports, so a link may have the key of a port that this config
      // lacks.
      if (sometimes())
         config->GetTrunk()->Append(key);
      if (sometimes())
         config->SetUplink(key);
   }
   if (depth > 0 && sometimes())
      config->SetStandby(MakeRandomConfig(random, depth - 1));
   if (depth > 0) {
      // With depth 0 this one gets neither a standby nor an extra, which ends the recursion.
      const Ref<Rack::Config> other = MakeRandomConfig(random, 0);
      // Objects, arrays of several kinds and null, so that the type of the extra often changes
      // from one config to the next.
      const Ref<Any> extras[] = {nullptr,
                                 other,
                                 other->GetFans(),
                                 other->GetVlans(),
                                 NewDataArray<Any>(NewFan(sometimes())),
                                 NewDataArray<Any>(NewDeviceRef("d"))};
      config->SetExtra(extras[random() % std::size(extras)]);
   }
   return config;
}

TEST_F(Cache, TakesEveryWholeValueWithCoarseConversion) {
   Restart(true);
   // A fixed seed gives the same configs in each run, so a failure can be repeated.
   std::mt19937 random(7);
   std::size_t parts = 0;
   for (int i = 0; i < 200; i++) {
      const Ref<Rack::Config> config = MakeRandomConfig(random, 2);
      ASSERT_NO_THROW(parts += Apply({Assign("config", config)}).size())
         << Show(Get("config")) << Show(config);
      ASSERT_EQ(Show(Get("config")), Show(config));
   }
   // More than five parts a round on average, which shows that the values were split and not just
   // taken whole.
   EXPECT_GT(parts, 1000u);
}

// All the way: the server's journal, its collector, SOAP, the cache.
TEST_F(Cache, FollowsAServersCollector) {
   typedef Core::PropertyCollector Collector;
   Host host;
   SetAdapterServer(host.server);
   Ref<Collector> served;
   CreatePropertyCollector("collector", host.server, served);
   // The stub below finds the collector by its id, so it has to be registered before the first
   // call.
   host.server->RegisterManagedObject(served);

   const Ref<StubAdapter> adapter = Client().Connect(host.Listen());
   const Ref<Collector> collector = new Core::PropertyCollectorStub("collector", adapter, nullptr);
   const Ref<MoRef> filter = CreateFilter(collector, host.device->_GetRef());

   std::mt19937 random(11);
   std::string version;
   for (int i = 0; i < 100; i++) {
      Ref<Rack::Config> config;
      // One to three changes between two polls. The cache has to end up with the last config,
      // whatever the collector makes of those before it.
      for (int changes = 1 + i % 3; changes > 0; changes--)
         host.device->Configure(config = MakeRandomConfig(random, 2));
      Ref<Collector::UpdateSet> updateSet;
      collector->WaitForUpdates(version, updateSet);
      version = updateSet->GetVersion();
      Batch batch = updateSet->GetFilterSet()->GetAt(0)->GetObjectSet();
      // Written down before the update, which changes both the cache and the batch.
      const std::string story = Show(Get("config")) + Show(batch);
      EXPECT_NO_THROW(_cache->ApplyUpdates(batch)) << story;
      PropertyDiffSet diffs;  // the order of items with keys is not kept
      DiffAnys("config", Get("config"), config, diffs);
      if (diffs.added.size() + diffs.deleted.size() + diffs.modified.size() > 0) {
         ADD_FAILURE() << story << Show(config);
         // Later rounds would build on the wrong value and fail for no reason of their own.
         break;
      }
   }
   EXPECT_THAT(_log.GetLines(), testing::IsEmpty());
   Ref<Collector::Filter>(new Collector::FilterStub(filter->GetId(), adapter, nullptr))->Destroy();
   host.server->UnregisterManagedObject(served);
   // The host goes at the end of the test, so nothing may refer to its server after that.
   SetAdapterServer(nullptr);
}

}  // namespace
