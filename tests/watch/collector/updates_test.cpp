// Checks and waits: versions, answers that are cut short, and what happens while a cycle computes.

#include "fixture.h"

using namespace Test;
using testing::Contains;

namespace {

// Asks for changes with Check, which does not wait for any, and with Wait and WaitEx, which stay
// pending while there is no news. A test watches objects, changes them, mostly with Rename, and
// compares the version and the changes that Told prints. The client passes back the version it got
// last, and an empty one begins anew. A limited answer opens a sequence with versions such as 0_1,
// whose last part carries a plain number. Numbers count up as changes are computed, so the
// expected ones depend on the order of the calls.
typedef CollectorTest UpdatesTest;

TEST_F(UpdatesTest, AClientGetsEverythingAndThenOnlyWhatIsNew) {
   EXPECT_EQ(Told(_client->Check("")), "nothing");
   Watch({"d1", "d2"});
   EXPECT_EQ(Told(_client->Check("")), "1: enter d1 name=a, enter d2 name=b");
   EXPECT_EQ(Told(_client->Check("1")), "nothing");

   const ReplyRef wait = _client->Wait("1");
   Rename("d3", "unwatched");
   EXPECT_TRUE(IsPending(wait));
   Rename("d2", "x");
   EXPECT_EQ(Told(wait), "2: modify d2 name=x");
   // The filter keeps what it told, so asking again from version 1 gives the same answer under the
   // same number.
   EXPECT_EQ(Told(_client->Check("1")), "2: modify d2 name=x") << "the answer was lost";

   const ReplyRef next = _client->Wait("2");
   EXPECT_TRUE(IsPending(next));
   Watch({"d3"});
   EXPECT_EQ(Told(next), "3: enter d3 name=unwatched");
   _network.Remove("d1");
   EXPECT_EQ(Told(_client->Wait("3")), "4: (no d1)");
}

TEST_F(UpdatesTest, BadArgumentsAreRefusedInTheirOrder) {
   Watch({"d1"});
   for (const char* version :
        {"0", "-3", "abc", "5_0", "-3_1", "00_1", "_", "1_", "_1", "1_1_1", "1 ", "99999999999999999999"}) {
      // The other two arguments are wrong as well, yet the version is refused first, and before
      // any waiting. 99999999999999999999 does not fit 64 bits, unlike 9223372036854775807 below,
      // which is well formed but was not given out.
      const ReplyRef reply = _client->WaitEx(version, -1, 0);
      EXPECT_TRUE(reply->IsAnswered()) << version;
      EXPECT_EQ(Told(reply), "InvalidCollectorVersion") << version;
   }
   EXPECT_EQ(Told(_client->WaitEx("0_5", -1, 0)), "InvalidArgument options.maxWaitSeconds");
   EXPECT_EQ(Told(_client->WaitEx("", 0, 0)), "InvalidArgument options.maxObjectUpdates");
   for (const char* neverGiven : {"1", "0_5", "9223372036854775807"})
      EXPECT_EQ(Told(_client->Wait(neverGiven)), "InvalidCollectorVersion") << neverGiven;
   // Null stands for an empty version and for no options. The refused calls took no number, so the
   // first answer is 1.
   EXPECT_EQ(Told(_client->Call(_client->collector, "waitForUpdatesEx", {nullptr, nullptr})),
             "1: enter d1 name=a");
}

TEST_F(UpdatesTest, LimitsBoundOnlyTheWaitWithOptions) {
   Tavor::SetPropertyCollectorMaxWaitUnits(1000);
   Tavor::SetPropertyCollectorConfig({1, 1});
   Watch({"d1", "d2"});
   // The limit of 1 overrules the 5 that the client asks for, whereas Check, which takes no
   // options, returns both objects.
   EXPECT_EQ(Told(_client->WaitEx("", {}, 5)), "0_1: enter d1 name=a");
   EXPECT_EQ(Told(_client->Check("")), "1: enter d1 name=a, enter d2 name=b");
   EXPECT_EQ(Told(_client->WaitEx("1", {}, {})), "nothing");
   EXPECT_EQ(Told(_client->WaitEx("1", 2000000000, {})), "nothing");

   const ReplyRef plain = _client->Wait("1");
   Tavor::SetPropertyCollectorConfig({-1, -1});
   const ReplyRef unbounded = _client->WaitEx("1", {}, {});
   // This wait shows that time passes: it runs out while the two older ones, which have no bound,
   // stay pending.
   EXPECT_EQ(Told(_client->WaitEx("1", 20, {})), "nothing");
   EXPECT_TRUE(IsPending(plain));
   EXPECT_TRUE(IsPending(unbounded));
   EXPECT_EQ(Told(_client->CancelWait()), "nothing");
   EXPECT_EQ(Told(plain), "RequestCanceled");
   EXPECT_EQ(Told(unbounded), "RequestCanceled");
}

TEST_F(UpdatesTest, AnAnswerIsCutShortAtTheFirstFilterThatHasTooMuch) {
   Watch({"d1", "d2"});
   Watch({"d1", "d2", "d3"});
   Watch({"d3"});
   // The limit counts for each filter by itself: two objects of the first, and two of the second,
   // which has a third left. There the answer stops, so the third filter is not mentioned.
   EXPECT_EQ(Told(_client->WaitEx("", {}, 2)),
             "0_1: enter d1 name=a, enter d2 name=b | enter d1 name=a, enter d2 name=b");
   Rename("d1", "x");
   // The sequence ends without the new name of d1, which it had already told; that change comes
   // with version 2.
   EXPECT_EQ(Told(_client->WaitEx("0_1", {}, 2)), "1: enter d3 name=c | enter d3 name=c");
   EXPECT_EQ(Told(_client->Wait("1")), "2: modify d1 name=x | modify d1 name=x");
   EXPECT_EQ(Told(_client->Check("0_1")), "InvalidCollectorVersion");
}

TEST_F(UpdatesTest, AnyOtherRequestEndsASequence) {
   Watch({"d1", "d2", "d3"});
   int sequence = 0;
   for (const char* other : {"", "0_99", "1_3", "77"}) {
      // The number after the underscore goes on from one sequence to the next, so the four rounds
      // give 0_1 to 0_4.
      const std::string version = "0_" + std::to_string(++sequence);
      EXPECT_THAT(Told(_client->WaitEx("", {}, 1)), testing::StartsWith(version + ": enter"));
      _client->Check(other)->GetFault();
      EXPECT_EQ(Told(_client->Check(version)), "InvalidCollectorVersion") << other;
   }
   EXPECT_EQ(_client->Check("")
                ->GetResult<Collector::UpdateSet>()
                ->GetFilterSet()
                ->GetAt(0)
                ->GetObjectSet()
                ->GetLength(),
             3);
}

TEST_F(UpdatesTest, ASequenceUsesItsNumberUpThoughItsLastPartHasNoChange) {
   Watch({"d1"});
   Watch({"d2", "d3"});
   EXPECT_THAT(Told(_client->Check("")), testing::StartsWith("1: "));
   Rename("d1", "x");
   EXPECT_THAT(Told(_client->WaitEx("", {}, 1)), testing::StartsWith("0_1: enter d1 name=x | enter d"));
   // d1 was read with its new name in the first part, so the sequence becomes version 2, although
   // the object left for its last part has not changed since version 1.
   EXPECT_THAT(Told(_client->Check("0_1")), testing::StartsWith("2: enter d"));
   EXPECT_EQ(Told(_client->Check("2")), "nothing");
}

TEST_F(UpdatesTest, ASequenceGoesOnWithoutAFilterThatIsDestroyed) {
   Watch({"d1"});
   const Ref<MoRef> destroyed = Watch({"d2", "d3"});
   EXPECT_EQ(Told(_client->WaitEx("", {}, 1)), "0_1: enter d1 name=a | enter d2 name=b");
   _client->Call(destroyed, "destroy");
   // d3 was left to tell, and it went with its filter. The client gets no new version here, so 0_1
   // must stay valid for its next wait.
   EXPECT_EQ(Told(_client->Check("0_1")), "nothing");
   const ReplyRef wait = _client->Wait("0_1");  // it was told no other version
   EXPECT_TRUE(IsPending(wait));
   Rename("d3", "unwatched");
   Rename("d1", "x");
   EXPECT_EQ(Told(wait), "2: modify d1 name=x");
}

// The wait is woken for its second filter only. First it ends the other's sequence, which reads on in the
// first filter and meets a change that is a moment old.
TEST_F(UpdatesTest, AWaitHearsOfWhatWasReadForAnotherRequest) {
   _network.Add("d4");
   _network.Add("d5");
   Watch({"d1", "d2", "d3", "d4"});
   Watch({"d5"});
   ASSERT_THAT(Told(_client->Check("")), testing::StartsWith("1: "));
   const ReplyRef wait = _client->Wait("1");
   ASSERT_THAT(Told(_client->WaitEx("", {}, 1)), testing::StartsWith("0_1: enter d1"));
   // The hook runs when the ended sequence reads on, before it comes to d4. The sequence uses up
   // version 2 and has the new name of d4; the change of d5 makes version 3, and the wait from 1
   // must get both.
   OnNextRead([this] { Rename("d4", "x"); });
   Rename("d5", "y");
   EXPECT_EQ(Told(wait), "3: modify d4 name=x | modify d5 name=y");
}

TEST_F(UpdatesTest, VersionsFromBeforeWhatWasForgottenAreRefused) {
   GetSettings()->SetInt(Tavor::PropertyCollectorSettings::FILTER_HISTORY_SIZE, 2);
   _network.Add("rack")->Set("members", _network.ToList({"d1", "d2"}));
   _client->CreateFilter(NamesIn("rack"));
   ASSERT_THAT(Told(_client->Check("")), testing::StartsWith("1: "));
   _network.Find("rack")->Set("members", _network.ToList({"d1"}));
   EXPECT_EQ(Told(_client->Check("1")), "2: leave d2");
   // Each round makes one version: the rename to 2 gives version 3, the rename to 5 gives version
   // 6. With a history of 2, the leaving of d2 in version 2 is forgotten by then. A client at
   // version 1 would never hear of it, so it is refused.
   for (int version = 2; version < 6; version++) {
      Rename("d1", std::to_string(version));
      _client->Check(std::to_string(version))->GetResult();
   }
   EXPECT_EQ(Told(_client->Check("1")), "InvalidCollectorVersion");
   EXPECT_EQ(Told(_client->Check("")), "6: enter d1 name=5");
}

// A host's own server, whose look-ups can fail in a way that nobody expects.
class FragileServer : public ForwardingServer {
public:
   using ForwardingServer::ForwardingServer;
   // Throws once for each time that fails is set: exchange reads and clears the flag in one step.
   // Look-ups of other objects leave it set, as the id is compared first.
   void GetPropertyProvider(MoRef* object, Ref<Tavor::PropertyProvider>& out) override {
      if (object->GetId() == "d3" && fails.exchange(false))
         throw std::runtime_error("out of order");
      ForwardingServer::GetPropertyProvider(object, out);
   }
   std::atomic<bool> fails{false};
};

TEST_F(UpdatesTest, AfterAFailedComputationTheClientBeginsAnewAndLosesNothing) {
   const CapturedLog log(Tavor::Activation::OP_ID);
   const Ref<FragileServer> fragile(new FragileServer(_server));
   const ServedCollector served(fragile, "fragile");
   _client->collector = served.GetRef();
   Watch({"d1", "d2", "d3"});
   ASSERT_THAT(Told(_client->Check("")), testing::StartsWith("1: "));
   for (const char* id : {"d1", "d2", "d3"})
      Rename(id, "x");
   fragile->fails = true;
   // The failed computation used number 2 and may have read d1 and d2 already, so going on from 1
   // could miss them. The client has to begin anew, and version 3 brings the full state.
   EXPECT_EQ(Told(_client->Check("1")), "SystemError unknown internal error");
   EXPECT_THAT(log.GetLines(),
               Contains("4 : (opID) Unexpected exception thrown while processing updates: out of order"));
   EXPECT_EQ(Told(_client->Check("1")), "InvalidCollectorVersion");
   EXPECT_EQ(Told(_client->Check("")), "3: enter d1 name=x, enter d2 name=x, enter d3 name=x");
   Rename("d3", "y");
   EXPECT_EQ(Told(_client->Wait("3")), "4: modify d3 name=y");

   // The same while a sequence is ended.
   ASSERT_THAT(Told(_client->WaitEx("", {}, 1)), testing::StartsWith("0_1: enter d1"));
   fragile->fails = true;
   // Check first ends the open sequence, which still has to read d3 and fails there. This costs
   // number 5, so the next answer is 6.
   EXPECT_EQ(Told(_client->Check("4")), "SystemError unknown internal error");
   EXPECT_EQ(Told(_client->Check("4")), "InvalidCollectorVersion");
   EXPECT_EQ(Told(_client->Check("")), "6: enter d1 name=x, enter d2 name=x, enter d3 name=y");
}

TEST_F(UpdatesTest, AWaitHearsOfTheFailedComputationOfAnotherRequest) {
   const Ref<FragileServer> fragile(new FragileServer(_server));
   const ServedCollector served(fragile, "fragile");
   _client->collector = served.GetRef();
   Watch({"d3"});
   ASSERT_EQ(Told(_client->Check("")), "1: enter d3 name=c");
   const ReplyRef wait = _client->Wait("1");
   ASSERT_TRUE(IsPending(wait));
   fragile->fails = true;
   // The failure makes version 1 useless for the idle wait too, so that wait is answered rather
   // than left pending.
   EXPECT_EQ(Told(_client->Check("")), "SystemError unknown internal error");
   EXPECT_EQ(Told(wait), "InvalidCollectorVersion");
}

TEST_F(UpdatesTest, WhatComesWhileACycleComputesIsAppliedInItsOrder) {
   const Ref<MoRef> first = Watch({"d1"});
   ReplyRef before, after;
   const ReplyRef computed =
      WhileComputing([&] { return _client->Wait(""); },
                     [&] {
                        const Ref<MoRef> second = Watch({"d2"});
                        _client->Call(first, "destroy");
                        _client->Call(first, "destroy");
                        // Version 1 has not been given out yet; the wait is queued and judged
                        // after the running cycle has made it.
                        before = _client->Wait("1");
                        // Cancels the wait queued before it and leaves the later one.
                        _client->CancelWait();
                        after = _client->Wait("1");
                        // The list of filters already shows the queued changes, while the six
                        // calls from Watch to the second Wait still stand in the queue.
                        EXPECT_EQ(Told(_client->Call(_client->collector, "filter")), second->GetId());
                        EXPECT_EQ(_client->GetStats()["QueuedOpsCount"], 6);
                     });
   EXPECT_EQ(Told(computed), "1: enter d1 name=a");
   EXPECT_EQ(Told(before), "RequestCanceled");
   EXPECT_EQ(Told(after), "2: enter d2 name=b");
   EXPECT_TRUE(_client->Call(first, "spec")->IsFault<Tavor::Fault::ManagedObjectNotFound>());
}

TEST_F(UpdatesTest, ATimeOutDuringTheComputationIsNotLost) {
   Tavor::SetPropertyCollectorMaxWaitUnits(1000);
   _network.Add("rack");
   _client->CreateFilter(NamesIn("rack"));
   ReplyRef queued;
   const ReplyRef wait =
      WhileComputing([&] { return _client->Wait(""); },
                     [&] {
                        queued = _client->WaitEx("", 1, {});
                        // The two entries are the wait and its time-out, which comes while the
                        // cycle still computes. It must end this wait and not the first, which has
                        // no time limit.
                        EXPECT_TRUE(Eventually([&] { return _client->GetStats()["QueuedOpsCount"] == 2; }));
                     });
   EXPECT_EQ(Told(queued), "nothing");
   EXPECT_TRUE(IsPending(wait));
}

TEST_F(UpdatesTest, ManyChangesDuringAComputationMakeOneAnswer) {
   Watch({"d1", "d2", "d3"});
   ASSERT_THAT(Told(_client->Check("")), testing::StartsWith("1: "));
   Rename("d1", "x");
   const ReplyRef first = WhileComputing([&] { return _client->Wait("1"); },
                                         [&] {
                                            for (int i = 1; i <= 1000; i++)
                                               Rename("d2", std::to_string(i));
                                         });
   EXPECT_EQ(Told(first), "2: modify d1 name=x");
   EXPECT_EQ(Told(_client->Wait("2")), "3: modify d2 name=1000");
}

TEST_F(UpdatesTest, NoCycleIsQueuedUntilTheWriterHasLeftItsLocks) {
   Watch({"d1"});
   ASSERT_THAT(Told(_client->Check("")), testing::StartsWith("1: "));
   const ReplyRef wait = _client->Wait("1");
   _client->AwaitRest();
   {
      const Lumarin::System::ScopedWriteLock lock(_network.Find("d1"));
      Rename("d1", "x");
      // The filter knows of the change, but no cycle may be queued while this thread has d1
      // locked, as it would run into the lock. The second rename thus joins the first, and one
      // scan is enough.
      CollectorStats stats = _client->GetStats();
      EXPECT_EQ(stats["TriggeredFiltersCount"], 1);
      EXPECT_EQ(stats["TriggeredProcessGUReqs"] + stats["ReadLocked"], 0);
      Rename("d1", "y");
   }
   EXPECT_EQ(Told(wait), "2: modify d1 name=y");
   EXPECT_EQ(_client->GetStats()["IncrementalScans"], 1);
}

TEST_F(UpdatesTest, AWriterThatKeepsALockHoldsUpNobodyElse) {
   _network.Add("rack");
   Watch({"d1", "d2"});
   ASSERT_THAT(Told(_client->Check("")), testing::StartsWith("1: "));
   const ReplyRef wait = _client->Wait("1");
   _client->AwaitRest();
   // Held until the test ends, so the rename below queues no cycle by itself. The other thread
   // keeps no lock after its rename, and its cycle picks up both changes.
   const Lumarin::System::ScopedReadLock lock(_network.Find("rack"));
   Rename("d1", "x");
   std::thread([this] { Rename("d2", "y"); }).join();
   EXPECT_THAT(Told(wait), testing::AllOf(testing::HasSubstr("d1 name=x"), testing::HasSubstr("d2 name=y")));
}

// Objects that are made for an answer count from then on, and the work ends when the caller has gone. Next
// time, the client gets all that it missed.
TEST_F(UpdatesTest, WhatIsMadeForAnAnswerCounts) {
   const std::vector<std::string> ids = AddPorts(2000);
   for (int i = 0; i < 10; i++)
      Watch(ids);
   const std::function<ReplyRef()> calls[] = {[this] { return _client->Check(""); },
                                              [&] { return _client->Retrieve(Names(ids)); }};
   for (const auto& call : calls) {
      const ReplyRef whole = call();
      const std::string told = Told(whole);
      EXPECT_GT(whole->GetHeldBytes(), 150000);
      // From here on, a call is given up once it holds more than 70000 bytes. The whole answer
      // takes over 150000, so staying below that shows that the work stopped midway.
      const long long most = std::exchange(_client->mostHeldBytes, 70000);
      const ReplyRef gone = call();
      EXPECT_EQ(Told(gone), "RequestCanceled");
      EXPECT_LT(gone->GetHeldBytes(), 150000);
      _client->mostHeldBytes = most;
      EXPECT_THAT(Told(call()),
                  testing::EndsWith(told.substr(told.find(' '))));  // perhaps in a later version
   }
}

TEST_F(UpdatesTest, WhatOneObjectRefersToCountsWhileItIsFound) {
   const Ref<Tavor::DataArray<MoRef>> absent(new Tavor::DataArray<MoRef>());
   for (int i = 0; i < 5000; i++)
      absent->Append(_network.To("absent" + std::to_string(i)));
   _network.Find("d1")->Set("members", absent);
   const Ref<Collector::FilterSpec> spec =
      Spec({Report(DEVICE, {"name"})}, {From(_network.To("d1"), {Follow("", DEVICE, "members")})});
   EXPECT_GT(_client->Retrieve(spec)->GetHeldBytes(), 300000);
   // d1 alone refers to the 5000, so the bytes must be checked while its references are gathered,
   // not after the object is finished.
   _client->mostHeldBytes = 100000;
   const ReplyRef gone = _client->Retrieve(spec);
   EXPECT_EQ(Told(gone), "RequestCanceled");
   EXPECT_LT(gone->GetHeldBytes(), 200000);
}

// What its filter has found stays without it.
TEST_F(UpdatesTest, AWaitForNewsHoldsNothing) {
   const Ref<Tavor::DataArray<MoRef>> ports(new Tavor::DataArray<MoRef>());
   for (const std::string& id : AddPorts(2000))
      ports->Append(_network.To(id));
   _network.Find("d1")->Set("members", ports);
   const Selections unseen = {Follow("", DEVICE, "members", {}, SKIP)};
   _client->CreateFilter(Spec({Report(DEVICE, {"name"})}, {From(_network.To("d1"), unseen, SKIP)}));
   const ReplyRef wait = _client->Wait("");
   EXPECT_TRUE(IsPending(wait));
   EXPECT_EQ(wait->GetHeldBytes(), 0);
}

// The filter still holds the rest of an answer that nobody got.
TEST_F(UpdatesTest, AnAnswerThatIsGivenUpTakesNothingWithIt) {
   Tavor::SetPropertyCollectorConfig({-1, -1});
   const std::vector<std::string> ids = AddPorts(2000);
   Watch(ids);
   for (const bool isContinued : {false, true}) {
      SCOPED_TRACE(isContinued);
      const std::string from =
         isContinued ? _client->WaitEx("", {}, 400)->GetResult<Collector::UpdateSet>()->GetVersion() : "";
      // With 0, the call is given up as soon as it holds anything. 400 and 1500 together stay
      // below 2000, so in both rounds the lost answer is one that would have left a rest.
      const long long most = std::exchange(_client->mostHeldBytes, 0);
      EXPECT_EQ(Told(_client->WaitEx(from, {}, 1500)), "RequestCanceled");
      _client->mostHeldBytes = most;
      const Ref<Collector::UpdateSet> whole = _client->Check("")->GetResult<Collector::UpdateSet>();
      EXPECT_EQ(whole->GetFilterSet()->GetAt(0)->GetObjectSet()->GetLength(), 2000);
      EXPECT_EQ(Told(_client->Check(whole->GetVersion())), "nothing");
   }
}

}  // namespace
