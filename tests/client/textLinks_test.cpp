// How the property cache follows links that are texts: each holds the key of an object in the same property.

#include <random>

#include "cacheFixture.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;

TEST_F(Cache, FollowsTextLinksToWhatStandsThereNow) {
   const auto makeChanges = [] {
      return Lumarin::RefVector<Change>{
         Assign("config.uplink.speed", 4), Assign("config.ports[\"c\"]", NewPort("c")),
         Assign("config.uplink.speed", 5), Assign("config.ports[\"a\"].key", "d"),
         Assign("config.uplink", "d"),     Assign("config.uplink.speed", 6),
         Remove("config.ports[\"d\"]"),    Add("config.ports[\"d\"]", NewPort("d")),
         Assign("config.uplink.speed", 7), Assign("config.ports", NewDataArray(NewPort("d"))),
         Assign("config.uplink.speed", 8), Assign("config.uplink.breakout", NewPort("e")),
         Assign("config.uplink", "e"),     Assign("config.uplink.speed", 9)};
   };
   for (Change* change : makeChanges())
      Apply({change});
   const std::string expected = Show(Get("config"));
   Restart(false);
   Apply(makeChanges());
   EXPECT_EQ(Show(Get("config")), expected);
   EXPECT_THAT(expected, testing::HasSubstr("speed = 9"));
}

// In one batch as in many.
TEST_F(Cache, FollowsTextLinksBetweenAnyChanges) {
   std::mt19937 random(7);
   int lastKey = 8;
   const auto newKey = [&] { return std::to_string(++lastKey); };
   const auto anyKey = [&] { return std::to_string(lastKey - int(random() % 8)); };
   const auto newPort = [&] {
      Rack::Port* port = NewPort(newKey());
      port->SetBreakout(random() % 2 == 0 ? NewPort(newKey()) : nullptr);
      return port;
   };
   const std::function<Change*()> kinds[] = {
      [&] { return Add("config.ports[\"" + std::to_string(lastKey + 1) + "\"]", newPort()); },
      [&] { return Remove("config.ports[\"" + anyKey() + "\"]"); },
      [&] { return Assign("config.ports[\"" + anyKey() + "\"]", newPort()); },
      [&] { return Assign("config.ports[\"" + anyKey() + "\"].key", newKey()); },
      [&] { return Assign("config.ports", NewDataArray(newPort(), newPort())); },
      [&] { return Assign("config.uplink", anyKey()); },
      [&] { return Assign("config.uplink.key", newKey()); },
      [&] { return Assign("config.uplink.breakout", newPort()); },
      [&] { return Assign("config.uplink.breakout", nullptr); },
      [&] { return Assign("config.uplink.speed", int(random())); }};
   for (int round = 0; round < 200; round++) {
      Restart(false);
      Lumarin::RefVector<Change> changes;
      while (changes.size() < 30) {
         const Ref<Change> change = kinds[random() % std::size(kinds)]();
         const Ref<Any> value = change->GetVal() == nullptr ? nullptr : change->GetVal()->_Clone();
         try {
            Apply({change});
            changes.push_back(new Change(change->GetName(), change->GetOp(), value));
         } catch (const InvalidProperty&) {  // it leads nowhere
         }
      }
      const std::string expected = Show(Get("config"));
      Restart(false);
      Apply(changes);
      ASSERT_EQ(Show(Get("config")), expected);
   }
}

TEST_F(Cache, FollowsNoTextLinkToWhatHasGone) {
   for (Change* removal : {Remove("config.ports[\"c\"]"), Assign("config.ports", nullptr)}) {
      Restart(false);
      EXPECT_THROW(Apply({Assign("config.uplink.speed", 4), removal, Assign("config.uplink.speed", 5)}),
                   InvalidProperty);
   }
}

TEST_F(Cache, FollowsTextLinksToObjectsThatChangedThroughAnotherValue) {
   const Ref<Rack::Config> config(NewConfig());
   config->SetHeight(2);  // or it is taken for the one that is there
   Rack::Port* const uplink = config->GetPorts()->GetAt(2);
   const Ref<Rack::Cabling> cabling(new Rack::Cabling());
   cabling->SetUplink(uplink);
   Batch batch =
      NewDataArray(NewUpdate("device-7", {Assign("config", config), Assign("config.uplink.speed", 2)}),
                   NewUpdate("device-8", {Assign("config", NewConfig()), Assign("config.extra", cabling),
                                          Assign("config.extra.uplink.key", "z")}),
                   NewUpdate("device-7", {Assign("config.uplink", "z"), Assign("config.uplink.speed", 3)}));
   _cache->ApplyUpdates(batch);
   EXPECT_EQ(uplink->GetSpeed().Get(), 3);
}

// They come in the order of their paths.
TEST_F(Cache, TakesManyObjectsBehindTextLinks) {
   Lumarin::RefVector<Change> changes = {Assign("config", NewConfig())};
   auto* config = Unbox<Rack::Config*>(changes[0]->GetVal());
   for (int i = 0; i < 500; i++) {
      const std::string key = std::to_string(i);
      config->GetPorts()->Append(NewPort(key));
      config->GetTrunk()->Append(key);
      changes.push_back(Assign("config.trunk[\"" + key + "\"].breakout", NewPort("below " + key)));
      changes.push_back(Assign("config.trunk[\"" + key + "\"].speed", 4));
   }
   Apply(changes);
   const Ref<Any> copy = Get("config");
   EXPECT_EQ(Unbox<Rack::Config*>(copy)->GetPorts()->GetAt(502)->GetBreakout()->GetKey(), "below 499");
}

}  // namespace
