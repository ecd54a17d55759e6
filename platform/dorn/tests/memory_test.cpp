// Memory that runs out ends a connection or a call, never the process,
// and whoever comes next finds all in order.

#include "fixture.h"
#include "support/capturedLog.h"
#include "support/rawGuest.h"
#include "support/scarceMemory.h"

namespace {

// Of the allocations that the platform's threads make, first `successes` succeed, and then `failures` fail.
std::atomic<int> successes{0};
std::atomic<int> failures{0};
thread_local bool isSpared = false;

}  // namespace

// The order of the conditions counts. With `failures` at 0 nothing is counted down. With successes
// 2 and failures 1, two allocations pass, the third fails and later ones pass again. The last
// condition keeps threads that got past the first one together from failing more often than asked.
static bool MustAllocationFail() {
   return failures > 0 && !isSpared && --successes < 0 && --failures >= 0;
}

using namespace Test;

namespace {

class Memory : public testing::Test, public ServedTree {
protected:
   // The test's own thread is spared, so the failures hit the other threads of this process.
   Memory() { isSpared = true; }
   ~Memory() override { isSpared = false; }

   // Makes a call. False when the connection has ended before.
   bool Call() {
      RawGuest guest(tree);
      guest.Send(RawGuest::Message(RawGuest::HELLO, RawGuest::VERSION) +
                 RawGuest::Message(RawGuest::LEASE, 0, COMMANDS));
      const std::optional<RawGuest::Reply> hello = guest.AwaitReply(), lease = guest.AwaitReply();
      if (!hello || !lease)
         return false;
      const std::string entry = COMMANDS + "#" + std::to_string(lease->number) + "/";
      guest.Send(RawGuest::Message(RawGuest::COMMIT, 0, "",
                                   {{RawGuest::CREATE, entry}, {RawGuest::SET, entry + "op/", "invoke"}}));
      // Any reply counts, whatever its result; none means that the connection has ended.
      return guest.AwaitReply().has_value();
   }
};

TEST_F(Memory, ThatRunsOutEndsOneConnection) {
   const CapturedLog log;
   for (const int burst : {1, 5}) {
      int count = 0;
      do {
         // Each round lets one more allocation succeed, so the failure moves step by step through
         // the whole call. `successes` is set first, since a positive `failures` starts the count.
         successes = count;
         failures = burst;
         Call();
         ASSERT_TRUE(Eventually([&] { return ListChildren(host, "/db/connection/").size() == 1; })) << count;
         ++count;
      } while (failures.exchange(0) < burst);
      // The loop ends with the first round that used none of its failures. More than 50 rounds
      // show that many different allocations were hit.
      EXPECT_GT(count, 50);
      EXPECT_TRUE(Call());
   }
}

TEST_F(Memory, ThatRunsOutInACallLeavesItsConnectionAllOtherNumbers) {
   const CapturedLog log;
   int count = 0;
   do {
      RawGuest guest(tree), line(tree);
      line.Ask(RawGuest::Message(RawGuest::JOIN,
                                 guest.Ask(RawGuest::Message(RawGuest::HELLO, RawGuest::VERSION)).number));
      std::uint64_t number = guest.Lease(COMMANDS);
      const auto createNext = [&](int type) {
         const std::string entry = COMMANDS + "#" + std::to_string(number++) + "/";
         return RawGuest::Message(type, 0, "", {{RawGuest::CREATE, entry}});
      };
      successes = count++;
      failures = 1;
      line.Send(createNext(RawGuest::POST));
      line.StopSending();
      line.AwaitReply();  // there is none, only the end
      // Nothing fails from here on, yet an unused failure stays counted. That tells the loop's
      // condition that the call needed no more allocations than were granted.
      successes = 1 << 30;
      guest.Send(createNext(RawGuest::COMMIT));
      const std::optional<RawGuest::Reply> reply = guest.AwaitReply();
      EXPECT_TRUE(!reply || reply->result == 0) << count;  // the connection may have ended too
   } while (failures.exchange(0) == 0);
   EXPECT_GT(count, 5);
}

TEST_F(Memory, ThatRunsOutInAClientLeavesItsLogSinkTheConnection) {
   const auto begun = std::make_shared<std::atomic<int>>(0), ended = std::make_shared<std::atomic<int>>(0);
   int count = 0;
   do {
      const Lumarin::Ref<Lumarin::Dorn::DornSvc> guest = ConnectAsGuest(tree);
      const DornContext client(guest->GetDb());
      const std::string entry = AddEntry(client, COMMANDS);
      Lumarin::Service::SetLogSink([=](int, const std::string&, const std::string&) {
         // The sink asks over the very connection that is in use. If that were locked while it
         // logs, `ended` would stay behind `begun`.
         ++*begun;
         isSpared = true;
         Dorn_IsSet(DornContext(guest->GetDb()), entry.c_str());
         isSpared = false;
         ++*ended;
      });
      successes = count++;
      failures = 1;
      host[entry + "note"] = "uplink";
      Dorn_SetCtxAsync(client);  // leaves it to the network's thread to receive
      // Goes on once the failure has struck or the note has got through, whichever comes first.
      ASSERT_TRUE(Eventually([&] { return failures < 1 || client.IsSet(entry + "note"); }));
      ASSERT_TRUE(Eventually([&] { return *begun == *ended; })) << count;
   } while (failures.exchange(0) < 1);
   EXPECT_TRUE(Eventually([&] { return *ended > 0; }));
   // The sink holds the last guest and would go on asking it for every later log line.
   Lumarin::Service::SetLogSink({});
}

TEST_F(Memory, ThatRunsOutInACommitHidesNoChangeFromWhoWatches) {
   const auto told = std::make_shared<std::atomic<int>>(-1);
   bool hasFailed = true;
   for (int port = 0; hasFailed; ++port) {
      const std::string path = "/devices/ports/description/" + std::to_string(port) + "/";
      commands->registry->RegisterCallback(path, Lumarin::Dorn::DornCallbackRegistry::ONE_PATH,
                                           [told, port](DornUpdateInfo* change) {
                                              EXPECT_NE(change, nullptr);
                                              *told = port;
                                           });
      successes = port;
      failures = 1;
      // Here the test's own thread makes the change, so it must be open to failures, but for the
      // write alone.
      isSpared = false;
      try {
         host[path] = "uplink";
      } catch (const std::bad_alloc&) {
      }
      isSpared = true;
      hasFailed = failures.exchange(0) < 1;
      // A write that failed may leave the node unset. If the node is set, its watcher must have
      // been told.
      ASSERT_TRUE(!host.IsSet(path) || Eventually([&] { return *told == port; })) << port;
   }
   // The last port is the first write without a failure, so `told` ends as the number of rounds
   // that had one.
   EXPECT_GT(*told, 5);
}

}  // namespace
