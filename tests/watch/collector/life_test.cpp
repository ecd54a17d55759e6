// How filters and collectors come and go, their settings, and what they report of themselves.

#include "fixture.h"
#include "support/builtProgram.h"
#include "tavor/server/activationScope.h"

using namespace Test;
using Tavor::Fault::ManagedObjectNotFound;
using testing::Contains;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

// The alias gives these tests a suite name of their own while they use the shared fixture as it
// is.
typedef CollectorTest LifeTest;

TEST_F(LifeTest, AFilterIsAServedObjectUntilItIsDestroyed) {
   // With no filter yet the property is an empty array, hence "" and not "nothing".
   EXPECT_EQ(Told(_client->Call(_client->collector, "filter")), "");
   const Ref<FilterSpec> spec = Names({"d1"});
   const Ref<MoRef> filter = _client->CreateFilter(spec, true)->GetResult<MoRef>();
   EXPECT_THAT(filter->GetId(), StartsWith("session[" + _client->session->GetId() + "]"));
   EXPECT_EQ(_client->Call(filter, "spec")->GetResult<FilterSpec>(), spec);
   EXPECT_TRUE(_client->Call(filter, "partialUpdates")->GetResult<Tavor::Primitive<bool>>()->GetValue());
   // The collector that every session finds in place can't be destroyed by a client, unlike one
   // made by UseNewCollector.
   EXPECT_EQ(Told(_client->Call(_client->collector, "destroy")), "NotSupported");
   EXPECT_EQ(Told(_client->Call(_client->collector, "filter")), filter->GetId());
   EXPECT_EQ(
      _client->Check("")->GetResult<Collector::UpdateSet>()->GetFilterSet()->GetAt(0)->GetFilter()->GetId(),
      filter->GetId());

   EXPECT_EQ(Told(_client->Call(filter, "destroy")), "nothing");
   // Only the destroyed filter watched d1, so this change must not lead to a version after 1.
   Rename("d1", "x");
   EXPECT_EQ(Told(_client->Check("1")), "nothing");
   EXPECT_TRUE(_client->Call(filter, "destroy")->IsFault<ManagedObjectNotFound>());
}

// Served, but without properties.
class Plain : public Tavor::InvokeMixin, public Lumarin::ObjectImpl {
public:
   Tavor::Type* _GetType() override { return _reference->GetMoType(); }
   MoRef* _GetRef() override { return _reference; }
   void _Unregistered() override {}

private:
   // The reference claims the type of a device, while the class has none of a device's getters.
   // The object is therefore found, and only the access to its properties fails.
   const Ref<MoRef> _reference{new MoRef(Tavor::GetMoType<Network::Device>(), "plain")};
};

TEST_F(LifeTest, BadSpecsMakeNoFilter) {
   const CapturedLog log(Tavor::Activation::OP_ID);
   const Ref<Plain> plain(new Plain());
   _server->RegisterManagedObject(plain);
   // Two of the ids are unknown, and the fault names the first of them.
   EXPECT_EQ(Told(_client->CreateFilter(Names({"d1", "lost1", "lost2"}))), "ManagedObjectNotFound lost1");
   EXPECT_THAT(Told(_client->CreateFilter(Names({"plain"}))), StartsWith("SystemError "));
   // There is no object in this spec, so the property name is checked against the type alone.
   EXPECT_EQ(Told(_client->CreateFilter(Spec({Report(DEVICE, {"color"})}, {}))), "InvalidProperty");
   EXPECT_NE(
      _client->CreateFilter(new FilterSpec(nullptr, new Tavor::DataArray<ObjectSpec>(1), {}))->GetFault(),
      nullptr);
   // None of the refused calls above may leave a filter behind in the count.
   EXPECT_EQ(_client->GetStats()["FilterCount"], 0);

   Ref<Tavor::PropertyProvider> provider;
   // The three outcomes: a provider for a proper object, a plain false for an unknown reference,
   // and false with a line in the log for an object that fails when asked.
   EXPECT_TRUE(Tavor::PropertyCollectorInt::GetPropertyProvider(_server, _network.To("d1"), provider));
   EXPECT_FALSE(Tavor::PropertyCollectorInt::GetPropertyProvider(_server, _network.To("lost"), provider));
   EXPECT_FALSE(Tavor::PropertyCollectorInt::GetPropertyProvider(_server, plain->_GetRef(), provider));
   // ElementsAre allows no second line, so neither the unknown reference nor the refused filters
   // may log anything.
   EXPECT_THAT(log.GetLines(),
               ElementsAre(StartsWith("4 : GetPropertyProvider got unexpected error for ref=plain: ")));
   _server->UnregisterManagedObject(plain);

   // This spec does not come from Names, so the missing object is no fault here and arrives as
   // part of the first update.
   _client->CreateFilter(Spec({Report(DEVICE, {"name"})}, {From(_network.To("lost"))}));
   EXPECT_EQ(Told(_client->Wait("")), "1: (no lost)");
}

// Creating the filter succeeds, and the fault comes only when updates are computed. It carries the
// filter's id so that the client knows which one to destroy, after which the collector works
// again.
TEST_F(LifeTest, AFilterThatAsksTooMuchOfItsObjectsIsNamedAtEachCheck) {
   const Ref<FilterSpec> spec = Names({"d1", "d2", "d3"});
   // The path has more than 8000000 characters and applies to three objects, so together they come
   // to over 24000000.
   spec->GetPropSet()->Append(Report(DEVICE, {"config.ports[\"" + std::string(8000000, 'x') + "\"]"}));
   const Ref<MoRef> filter = _client->CreateFilter(spec)->GetResult<MoRef>();
   const std::string complaint =
      "SystemError Filter " + filter->GetId() + ": too many paths and TraversalSpecs for so many objects";
   EXPECT_EQ(Told(_client->Check("")), complaint);
   EXPECT_EQ(Told(_client->Wait("")), complaint);
   _client->Call(filter, "destroy");
   EXPECT_EQ(Told(_client->Check("")), "nothing");
}

TEST_F(LifeTest, TheSettingsOfFiltersAreReadAtEachCall) {
   const CapturedLog log(Tavor::Activation::OP_ID);
   // With a limit of 1 the filters for d1 and d2 are both made, and the one for d3 is refused
   // while those two exist. Once d2's filter is destroyed, d3 gets in.
   GetSettings()->SetInt(Tavor::PropertyCollectorSettings::MAX_FILTER_COUNT, 1);
   Watch({"d1"});
   const Ref<MoRef> oneMore = Watch({"d2"});
   EXPECT_EQ(Told(_client->CreateFilter(Names({"d3"}))), "SystemError Session filter limit exceeded");
   _client->Call(oneMore, "destroy");
   // A history below 2 is not an error: the value is ignored with a line in the log, and the
   // default of 10 is used.
   GetSettings()->SetInt(Tavor::PropertyCollectorSettings::FILTER_HISTORY_SIZE, 1);
   Watch({"d3"});
   EXPECT_EQ(Told(_client->Check("")), "1: enter d1 name=a | enter d3 name=c");
   const std::string begin = "4 PropertyCollector: (opID) ";
   EXPECT_THAT(
      log.GetLines(),
      testing::IsSupersetOf<std::string>(
         {begin + "Session " + _client->session->GetId() + " failed to create filter, limit reached (1)",
          begin + "ignoring propertyCollector/filterHistorySize of 1  (must be >=2) using default of 10"}));
}

TEST(CollectorConfigTest, LimitsOutOfRangeChangeNothing) {
   // In the first case both values are out of range and the seconds are named, so they are checked
   // first. The other two show that 0 and -1 are fine as seconds, while 0 and -2 are refused as a
   // number of objects.
   const std::pair<Tavor::PropertyCollectorConfig, const char*> cases[] = {
      {{-2, 0}, "maxWaitSecondsLimit=-2"}, {{0, 0}, "maxObjectsLimit=0"}, {{-1, -2}, "maxObjectsLimit=-2"}};
   // The init capture is needed because a lambda can't capture a structured binding by name before
   // C++20.
   for (const auto& [bad, text] : cases)
      EXPECT_THAT([&bad = bad] { Tavor::SetPropertyCollectorConfig(bad); },
                  testing::ThrowsMessage<Lumarin::InvalidArgumentException>(
                     std::string("Invalid argument : ") + text));
   // Starts with zeros, so that the 900 and 100 below can only come from the getter.
   Tavor::PropertyCollectorConfig config{0, 0};
   Tavor::GetPropertyCollectorConfig(&config);
   // The seconds of the second and third case were valid by themselves, yet 900 is still in place:
   // a refused call sets neither value.
   EXPECT_EQ(std::pair(config.maxWaitSecondsLimit, config.maxObjectsLimit), std::pair(900, 100));
}

TEST(CollectorConfigTest, TheConfiguredLimitsAreReadOnce) {
   // Limits that are read once per process can't be tried with several values in this one, so each
   // case runs a program of its own.
   EXPECT_EQ(RunBuiltProgram("collectorLimits", {"30", "-1"}), "30 -1\n30 -1\n");
   EXPECT_EQ(RunBuiltProgram("collectorLimits", {"30", "0"}),
             "Invalid argument : maxObjectsLimit=0\n900 100\n");
}

TEST_F(LifeTest, AFurtherCollectorHasItsOwnFiltersAndTakesThemWithIt) {
   Watch({"d1"});
   _client->UseNewCollector();
   const Ref<MoRef> filter = Watch({"d2"});
   // The new collector counts its versions from 1 and does not report d1, which belongs to the
   // first collector's filter.
   EXPECT_EQ(Told(_client->Check("")), "1: enter d2 name=b");
   const ReplyRef wait = _client->WaitEx("1", 900, {});
   // The wait has to be standing when the collector is destroyed, or this would test a call that
   // comes too late.
   _client->AwaitRest();
   EXPECT_EQ(Told(_client->Call(_client->collector, "destroy")), "nothing");
   EXPECT_EQ(Told(wait), "RequestCanceled");
   // The session must let go of the collector too, and not just stop answering for it.
   Ref<Lumarin::Object> kept;
   _client->session->LookupObject(_client->collector->GetId(), kept);
   EXPECT_EQ(kept, nullptr);
   EXPECT_TRUE(_client->Check("1")->IsFault<ManagedObjectNotFound>());
   EXPECT_TRUE(_client->Call(filter, "spec")->IsFault<ManagedObjectNotFound>());
   // Back at the first collector, whose filter for d1 has to be untouched by the end of the other.
   _client->collector = CollectorClient::WellKnown();
   EXPECT_EQ(Told(_client->Check("")), "1: enter d1 name=a");
}

// The first wait stands in a getter while the session is closed, so the test covers a call being
// computed, one queued behind it and calls that come after the end.
TEST_F(LifeTest, CallsThatComeTooLateAreAnswered) {
   Watch({"d1"});
   ReplyRef queued;
   const ReplyRef computed =
      WhileComputing([&] { return _client->Wait(""); },
                     [&] {
                        Watch({"d2"});
                        // Queued, because the collector is still busy with the first wait.
                        queued = _client->Wait("");
                        _client->session->CloseSession();
                        EXPECT_EQ(Told(_client->Wait("")), "RequestCanceled");
                        EXPECT_EQ(Told(_client->CreateFilter(Names({"d3"}))), "RequestCanceled");
                     });
   // The computation under way is finished and delivered. It lacks d2, whose filter was made after
   // it had begun.
   EXPECT_EQ(Told(computed), "1: enter d1 name=a");
   EXPECT_EQ(Told(queued), "RequestCanceled");
   EXPECT_EQ(Told(_client->Check("1")), "RequestCanceled");
   EXPECT_EQ(_client->GetStats()["FilterCount"], 0);
}

// Its client can go, also before the call has come in.
class LeavingReply : public Reply {
public:
   explicit LeavingReply(bool hasGone) : _hasGone(hasGone) {}
   // Either runs the work at once, as if the client had left before the call came in, or keeps it
   // for the test to run. The cast to void gives both arms of the conditional the same type.
   void WhenGone(const Lumarin::Functor<void>& work) override { _hasGone ? work() : void(leave = work); }

   Lumarin::Functor<void> leave;

private:
   const bool _hasGone;
};

TEST_F(LifeTest, AWaitEndsWithItsClient) {
   Watch({"d1"});
   // Brings the client to version 1, so that a wait from "1" has nothing to report and can only
   // end through its client.
   _client->Check("")->GetResult();
   for (const bool hasGone : {true, false}) {
      const Ref<LeavingReply> reply(new LeavingReply(hasGone));
      // The activation is built by hand because the call needs this special reply.
      const Ref<Tavor::Activation> wait(new Tavor::Activation(
         _client->collector, _client->collector->GetMoType()->GetMethod("waitForUpdates"), {Text("1")},
         _client->session, nullptr, reply, nullptr));
      dynamic_cast<Tavor::DirectAdapterServer&>(*_server).InvokeHere(wait);
      if (!hasGone) {
         EXPECT_TRUE(IsPending(reply));
         reply->leave();
      }
      // Only that an answer comes is checked, not what it says.
      EXPECT_TRUE(reply->Await(std::chrono::seconds(10))) << hasGone;
   }
   _client->CancelWait();
}

TEST_F(LifeTest, ASessionThatClosedWithoutACollectorCanStillRead) {
   // No call has come before this, so the session ends before a collector was made for it. Filters
   // and updates are then refused, cancelling finds nothing to do, and plain reads still work.
   _client->session->CloseSession();
   EXPECT_EQ(Told(_client->CreateFilter(Names({"d1"}))), "RequestCanceled");
   for (const ReplyRef& reply : {_client->Check(""), _client->Wait(""), _client->WaitEx("", {}, {})})
      EXPECT_EQ(Told(reply), "RequestCanceled");
   EXPECT_EQ(Told(_client->CancelWait()), "nothing");
   EXPECT_EQ(Told(_client->CancelPages("0")), "nothing");
   EXPECT_EQ(_client->Call(_client->collector, "filter")->GetFault(), nullptr);
   EXPECT_EQ(Told(_client->Retrieve(Names({"d1"}))), "d1 name=a");
   // The page comes with a token, but a closed session keeps no pages, so asking for the next one
   // fails.
   EXPECT_EQ(Told(_client->FirstPage(Names({"d1", "d2"}), 1)), "d1 name=a; token 0");
   EXPECT_EQ(Told(_client->NextPage("0")), "InvalidArgument token");
   _client->UseNewCollector();
   EXPECT_TRUE(_client->Check("")->IsFault<ManagedObjectNotFound>());
}

// Each of two sessions has a collector that watches the filters of both, so ending one concerns
// the other. They are destroyed on two threads, in many rounds, to meet different interleavings; a
// deadlock would show as a test that hangs.
TEST_F(LifeTest, CollectorsThatWatchEachOtherCanEndAtOnce) {
   for (int round = 0; round < 50; round++) {
      CollectorClient clients[] = {CollectorClient(_server), CollectorClient(_server)};
      for (CollectorClient& client : clients)
         client.UseNewCollector();
      Lumarin::RefVector<Reply> waits;
      for (CollectorClient& client : clients) {
         client.CreateFilter(Spec({Report("qadel.query.PropertyCollector", {"filter"})},
                                  {From(clients[0].collector), From(clients[1].collector)}));
         ASSERT_THAT(Told(client.Check("")), StartsWith("1: enter"));
         waits.push_back(client.Wait("1"));
         client.AwaitRest();
      }
      std::thread other([&] { clients[0].Call(clients[0].collector, "destroy"); });
      clients[1].Call(clients[1].collector, "destroy");
      other.join();
      // A wait is either cancelled by the end of its own collector or first learns, as version 2,
      // that a watched one is gone. Which of the two happens depends on the threads.
      for (const ReplyRef& wait : waits)
         EXPECT_THAT(Told(wait), testing::AnyOf("RequestCanceled", StartsWith("2: (no session[")));
   }
}

// The first filter of a session also brings its collector into being. If two calls at once made
// one each, a filter would be lost and the check would show a single "enter" instead of two.
TEST_F(LifeTest, FirstCallsThatComeAtOnceShareOneCollector) {
   for (int round = 0; round < 50; round++) {
      CollectorClient client(_server);
      const Ref<FilterSpec> spec = Names({"d1"});
      std::thread other([&] { client.CreateFilter(spec); });
      client.CreateFilter(spec);
      other.join();
      ASSERT_EQ(Told(client.Check("")), "1: enter d1 name=a | enter d1 name=a");
   }
}

TEST_F(LifeTest, ASessionMayOutliveTheServer) {
   // Made without a server of its own, this collector depends on the one installed by
   // SetAdapterServer, which the test then takes away.
   const ServedCollector served(nullptr, "serverless");
   _client->collector = served.GetRef();
   const Ref<MoRef> filter = Watch({"d1"});
   EXPECT_EQ(Told(_client->Check("")), "1: enter d1 name=a");
   const ReplyRef wait = _client->Wait("1");
   _client->AwaitRest();

   // From here to the reinstallation only EXPECT is used, since an ASSERT would leave the process
   // without a server for later tests.
   Tavor::SetAdapterServer(nullptr);
   const ReplyRef refused = _client->CreateFilter(Names({"d2"}));
   EXPECT_EQ(Told(refused), "SystemError No adapter server is installed");
   // The fault's reason is short, while its message also says what the host has to do.
   EXPECT_EQ(refused->GetFault()->GetMsg(),
             "No adapter server is installed: the host has to call SetAdapterServer");
   // Ending the session has to cancel the wait even with no server installed.
   _client->session->CloseSession();
   EXPECT_EQ(Told(wait), "RequestCanceled");
   Tavor::SetAdapterServer(_server);
   // The session closed while no server was installed, so the test itself takes the filter out of
   // the app.
   Lumarin::Service::GetApp()->UnregisterObject(filter->GetId());
}

// Fails whatever it is given.
class BrokenResponse : public virtual Tavor::ActivationResponse, public Lumarin::ObjectImpl {
public:
   // Throws an int, which a handler for exception classes alone would let through.
   void SetDone(Any*) override { throw 17; }
   void SetError(Tavor::MethodFault*) override { throw Lumarin::Exception("line is down"); }
};

TEST_F(LifeTest, AHostsOwnCollectorAnswersEveryCallOnce) {
   const CapturedLog log(Tavor::Activation::OP_ID);
   Ref<Collector> collector;
   // A collector can only be created within the scope of an activation, as the loop below does.
   EXPECT_THROW(Tavor::CreatePropertyCollector(_server, collector), Lumarin::WrongThreadException);
   const ReplyRef reply(new Reply());
   // The broken response comes first and both wait at the same collector, so its failure must not
   // keep the second from being answered.
   for (const Ref<Tavor::ActivationResponse>& response :
        Lumarin::RefVector<Tavor::ActivationResponse>{new BrokenResponse(), reply}) {
      const Ref<Tavor::Activation> call(
         new Tavor::Activation(nullptr, nullptr, {}, _client->session, nullptr, response));
      const Tavor::ActivationScope scope(call);
      if (collector == nullptr)
         Tavor::CreatePropertyCollector(_server, collector);
      Ref<Collector::UpdateSet> unused;
      // There is no filter and thus nothing to report: the call returns at once, leaves `unused`
      // alone and marks the activation as one that is completed later.
      collector->WaitForUpdates({}, unused);
      EXPECT_TRUE(call->_completedLater);
   }
   // Gives up the last reference held here, which ends both waits.
   collector = nullptr;
   EXPECT_EQ(Told(reply), "RequestCanceled");
   EXPECT_THAT(
      log.GetLines(),
      Contains(
         "8 : PropertyCollectorImpl::ProcessGUReqs: Unhandled exception delivering updates: line is down"));
}

// It may be about something else than the answer, and go on without the caller.
TEST_F(LifeTest, WhatAHostReadsItselfCountsForNobody) {
   const std::vector<std::string> ids = AddPorts(2000);
   const ReplyRef gone(new Reply(0));
   const Ref<MoRef> device(_network.To("d1"));
   // The current call reads the name of a device. What the host reads through the collector within
   // its scope is a separate matter.
   const Ref<Tavor::Activation> call(new Tavor::Activation(
      device, device->GetMoType()->GetProperty("name")->GetAccessor(), {}, _client->session, nullptr, gone));
   const Tavor::ActivationScope scope(call);
   Ref<Collector> collector;
   Tavor::CreatePropertyCollector(_server, collector);
   Ref<Tavor::DataArray<Collector::ObjectContent>> contents;
   const Ref<Tavor::DataArray<FilterSpec>> specs(Tavor::NewDataArray(Names(ids).Get()));
   collector->RetrieveContents(specs, contents);
   // All 2000 objects arrive, and none of their size is charged to the reply of the surrounding
   // call.
   EXPECT_EQ(contents->GetLength(), 2000);
   EXPECT_EQ(gone->GetHeldBytes(), 0);
}

TEST_F(LifeTest, ASessionReportsItsStatisticsAndMeters) {
   Watch({"d1", "d2"});
   Watch({"d3"});
   ASSERT_THAT(Told(_client->Check("")), StartsWith("1: "));
   Rename("d3", "x");
   // Two filters watch three objects in all. The one check was a full scan and gave version 1. The
   // rename after it has triggered the filter of d3, but nobody has asked since, so there is no
   // incremental scan.
   EXPECT_EQ(_client->GetStats(), (std::map<std::string, long long>{{"FilterCount", 2},
                                                                    {"TotalObjectCount", 3},
                                                                    {"NullCollectorCount", 0},
                                                                    {"TriggeredFiltersCount", 1},
                                                                    {"QueuedOpsCount", 0},
                                                                    {"IncrementalScans", 0},
                                                                    {"FullScans", 1},
                                                                    {"TriggeredProcessGUReqs", 0},
                                                                    {"ReadLocked", 0},
                                                                    {"LastVersionNum", 1}}));

   const std::string prefix =
      "/SessionStats/SessionPool/Id='" + _client->session->GetId() + "'/Username=''/PropertyCollector/";
   // Gives -1 for a meter that is not published, which is different from one that has counted
   // nothing.
   const auto countOf = [&](const char* name) {
      Ref<Lumarin::PerfCounter::PublishedAccumulator> meter;
      Lumarin::PerfCounter::GetPublishedAccumulatorMap()->Find(prefix + name, meter);
      return meter == nullptr ? -1 : meter->GetCount();
   };
   EXPECT_EQ(countOf("ComputeGUReqTime"), 1);
   // This is measured around the delivery itself, so the answer can be here before the meter has
   // counted it.
   EXPECT_TRUE(Eventually([&] { return countOf("SetDoneTime") == 1; }));
   EXPECT_EQ(countOf("ComputeFilterUpdatesTime"), 0);
   EXPECT_EQ(countOf("ComputeProvidersTime"), 0);
   _client.reset();
   // Counts are never below -1, so the sum is -2 only when both meters are gone.
   EXPECT_TRUE(
      Eventually([&] { return countOf("ComputeGUReqTime") + countOf("ComputeProvidersTime") == -2; }));
}

TEST_F(LifeTest, ATraceFollowsARequestThroughItsCycle) {
   const CapturedLog log(Tavor::Activation::OP_ID);
   Watch({"d1"});
   // The trace lines have level 64, which is 0x40. The mask 0x7e includes that bit and 0x1e does
   // not. It is raised after Watch, so that only the wait is traced.
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0x7e);
   const std::string session = "Session " + _client->session->GetId();
   _client->Wait("")->GetResult();
   const std::string end =
      "64 PropertyCollector: ProcessGUReqs End: " + session + " (1 filter updates, 1 GUReqs)";
   // The cycle logs its end after the answer has gone out, so this line is awaited before the
   // level is lowered again.
   EXPECT_TRUE(Eventually([&] { return testing::Value(log.GetLines(), Contains(end)); }));
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0x1e);
   // Other lines may stand between these and the order is not checked. The durations differ from
   // run to run, hence the patterns.
   EXPECT_THAT(log.GetLines(),
               testing::IsSupersetOf<testing::Matcher<std::string>>(
                  {"64 PropertyCollector: (opID) TriggerProcessGUReqs: " + session,
                   "64 PropertyCollector: ProcessGUReqs Start: " + session,
                   "64 PropertyCollector: (opID) ComputeGUReq: _done = true, _baseVersion = 0, "
                   "_truncatedVersion = -1, _wait = true, _maxUpdates = -1, _firstTime = true, "
                   "_result.version = 1, len(_result.filterSet) = 1",
                   testing::ContainsRegex("opID\\) ComputeGUReq took [0-9]+ microSec"),
                   testing::ContainsRegex("opID\\) SetDone took [0-9]+ microSec")}));
}

}  // namespace
