// Both adapters together, as hosts and clients use them.

#include <lumarin/insist.h>

#include <tavor/diff.h>

#include "outcomes.h"
#include "support/randomValue.h"
#include "support/scarceMemory.h"

using namespace Test;
using Lumarin::Service::Logger;
using Tavor::Activation;
using Tavor::MoRef;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The one of the thread's allocations that reaches 0 fails.
static thread_local int countdown = 0;

// Counts only while armed. With countdown at 3 the first two calls take it to 2 and 1 and answer
// false, and the third takes it to 0 and answers true. From then on the first half of the
// condition is false, so nothing more fails until the thread sets it again.
static bool MustAllocationFail() {
   return countdown > 0 && --countdown == 0;
}

namespace {

class Calls : public HostAndClient {
protected:
   // Gives the activation with which the host ran the method. The blocking Run() returns after the
   // handler has run, so seen is set by then. The Ref keeps the activation, and the session it
   // names, readable after the call is over.
   Ref<Activation> Run(const SwitchClient& caller) {
      Ref<Activation> seen;
      host.served->onRun = [&](Activation* activation) { seen = activation; };
      caller->Run();
      return seen;
   }
};
// Runs the whole suite with GetParam() false and then true. With true the connection is a named
// pipe, as the binding info in EachConnectionHasOneSessionWithItsUser shows.
INSTANTIATE_TEST_SUITE_P(, Calls, testing::Bool(), HostAndClient::GetName);

TEST_P(Calls, EveryShapeOfMethodAnswersAndLeavesNoEntry) {
   // The length must be given: without it the string would end at its zero byte. The seven bytes
   // are markup characters, a quote, a line break, the zero and one two-byte UTF-8 letter.
   const std::string odd("<%\"\n\0\xC3\xA4", 7);
   EXPECT_EQ(client->Echo(odd), odd);
   EXPECT_EQ(client->Echo(""), "");
   EXPECT_EQ(client->GetFirmware(), "2.1");
   Ref<MoRef> task;
   client->Update(task);
   EXPECT_EQ(task->ToString(), "rack.Update:update-1");
   // Starts out set, so the check for null passes only if the null result really replaces what the
   // variable held.
   Ref<Tavor::Any> nothing = task;
   client->Mirror(nullptr, nothing);
   EXPECT_TRUE(nothing == nullptr);

   // The first array goes in with one element, the second as null. What comes back for speeds is
   // an array of length 0 and not null, so a caller may ask for its length without a check.
   const Ref<Tavor::DataArray<Rack::Port>> ports(new Tavor::DataArray<Rack::Port>());
   ports->Append(new Rack::Port());
   Ref<Tavor::Array<Rack::Speed>> speeds;
   client->Connect(task, ports, nullptr, speeds);
   EXPECT_EQ(speeds->GetLength(), 0);

   // The asynchronous shape of the same call. Once its answer is there, Cancel() has nothing left
   // to stop and says false.
   Later later;
   client->Echo("later", later.GetCompletion(), later.item);
   EXPECT_EQ(later.Get(), "later");
   EXPECT_FALSE(later.item->Cancel());
   // A caller can have its answer a moment before the entry is removed, hence the polling.
   EXPECT_TRUE(Eventually([&] { return host.ListCommands().empty(); }));
}

TEST_P(Calls, NobodyNeedsToWaitForTheEnd) {
   std::promise<void> ran;
   // set_value() throws when it is called a second time, so this handler also objects to a call
   // that is run twice.
   host.served->onRun = [&](Activation*) { ran.set_value(); };
   Ref<Lumarin::System::ScheduledItem> item;
   // The completion is empty: nothing on the client's side waits or is told, and yet the method
   // must run and its entry must go.
   client->Run({}, item);
   ran.get_future().wait();
   EXPECT_TRUE(Eventually([&] { return host.ListCommands().empty(); }));
}

TEST_P(Calls, RandomValuesComeBackTheSame) {
   using Tavor::GetType;
   // An object, a fault, an enum and arrays of objects and of strings stand beside the plain
   // types, as each may be written and read in a way of its own.
   const std::vector<Type*> types = {GetType<Rack::Port>(),  GetType<Rack::Overheated>(),
                                     GetType<Rack::Speed>(), GetType<Rack::Port>()->GetArrayType(),
                                     GetType<double>(),      GetType<std::string>()->GetArrayType(),
                                     GetType<long long>(),   GetType<Lumarin::System::DateTime>()};
   RandomValues random(17, Tavor::FindVersionByQadelName("rack.version.version1"), types);
   for (int i = 0; i < 200; i++) {
      const Ref<Any> value = random.Make(GetType<Any>(), 3);
      Ref<Any> back;
      client->Mirror(value, back);
      // Stops at the first difference. The round in the message tells which of the 200 values it
      // was.
      ASSERT_TRUE(Tavor::AreEqualAnys(value, back)) << i;
   }
}

// Covers arguments the client cannot write and results the host cannot write. The first give
// InvalidRequest, the second a SystemError, as the caller did nothing wrong.
TEST_P(Calls, WhatCannotBeWrittenIsAFault) {
   CapturedLog log;
   // Without an element the array counts as not initialized. The second Connect() below has a peer
   // and fails all the same, and the log names ports.
   const Ref<Tavor::DataArray<Rack::Port>> ports(new Tavor::DataArray<Rack::Port>());
   Ref<Tavor::Array<Rack::Speed>> speeds(new Tavor::Array<Rack::Speed>{static_cast<Rack::Speed>(1)});
   Ref<Tavor::Array<int>> numbers;
   Later never;
   MoRef* peer = client->_GetRef();
   const std::string invalid = "qadel.fault.InvalidRequest";
   EXPECT_EQ(GetOutcome([&] { client->Connect(nullptr, ports, speeds, speeds); }), invalid);
   // The asynchronous form refuses by throwing from the call itself. Its item stays null, so there
   // is nothing to cancel or to wait for.
   EXPECT_EQ(GetOutcome([&] { client->Connect(peer, ports, speeds, never.GetCompletion(), never.item); }),
             invalid);
   EXPECT_TRUE(never.item == nullptr);
   EXPECT_EQ(GetOutcome([&] { client->ListPorts(0, numbers); }),
             "qadel.fault.SystemError: Failed to serialize result");
   EXPECT_THAT(log.GetLines(),
               testing::IsSupersetOf({"4 : PutParameters failed: Not initialized: rack.Port[] #ports",
                                      "8 : Failed to serialize result of method rack.Switch.listPorts: Not "
                                      "initialized: int[] #result"}));

   // Cut at its zero, the id would be another object's.
   const Ref<Rack::SwitchStub> other(
      new Rack::SwitchStub(std::string("switch:1\0b", 10), client.adapter, nullptr));
   EXPECT_EQ(GetOutcome([&] { return other->Echo("x"); }), "qadel.fault.SystemError: internal error");
   // Neither the calls refused by the client nor those that failed on the host may leave an entry
   // behind.
   EXPECT_TRUE(Eventually([&] { return host.ListCommands().empty(); }));
}

TEST_P(Calls, AFailedCallIsDumpedWithoutItsSecrets) {
   CapturedLog log;
   const Ref<Rack::Port> port(new Rack::Port());
   // The key has the same text as the two secret arguments, so a single search for it covers a
   // secret inside an object too.
   port->SetKey(std::string("sesame"));
   EXPECT_THROW(client->Login("admin", "sesame", "sesame", port), Rack::Overheated::Exception);
   // ElementsAre wants exactly these lines in this order, so an extra line that gave a secret away
   // would fail the test as well. For the port, its type may be shown but not its key.
   EXPECT_THAT(
      log.GetLines(),
      ElementsAre("8 : Calling [login] on [rack.Switch:switch:1] gave the fault rack.Overheated",
                  "8 : ============BEGIN FAILED METHOD CALL DUMP============",
                  "8 : Invoking [login] on [rack.Switch:switch:1]", "8 : Arg user:\n\"admin\"",
                  "8 : Arg adminPassword:\n(not shown)\n", "8 : Arg token:\n(not shown)\n",
                  AllOf(HasSubstr("Arg port:\n(rack.Port)"), Not(HasSubstr("sesame"))),
                  "8 : Fault Msg: \"Too hot.\"", "8 : ============END FAILED METHOD CALL DUMP============"));
   // The outcome is of no interest here. The call is made for its dump, in which a null argument
   // has its heading and nothing after it.
   GetOutcome([&] { client->Login("admin", "", "", nullptr); });
   EXPECT_THAT(log.GetLines(), testing::Contains("8 : Arg port:\n"));
}

TEST_P(Calls, OfAHugeArgumentTheDumpHasTheStart) {
   CapturedLog log;
   EXPECT_THROW(client->Login(std::string(1500000, 'x'), "", "", nullptr), Rack::Overheated::Exception);
   // The opening quote and 999,999 letters make 1,000,000 characters. The other 500,001 letters
   // and the closing quote are cut off.
   EXPECT_THAT(log.GetLines(), testing::Contains("8 : Arg user:\n\"" + std::string(999999, 'x')));
}

TEST_P(Calls, CancelledAndAsynchronousCallsAreNotDumpedAsWarnings) {
   CapturedLog log;
   Later later;
   // The same fault that makes a blocking Login() write a dump goes to the completion here, and
   // the log stays empty.
   client->Login("admin", "", "", nullptr, later.GetCompletion(), later.item);
   EXPECT_EQ(later.Get(), "rack.Overheated");
   host.served->onRun = [](Activation*) {
      Ref<Tavor::MethodFault>(new Tavor::Fault::RequestCanceled())->Throw();
   };
   EXPECT_EQ(GetOutcome([&] { client->Run(); }), CANCELED);
   EXPECT_THAT(log.GetLines(), IsEmpty());

   // With Verbose on, the dump of a cancelled call does appear, at level 32 instead of 8.
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(Logger::Verbose);
   GetOutcome([&] { client->Run(); });
   // Verbose goes off again for whatever runs next. Tests that compare their whole log expect no
   // lines of that level.
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(Logger::Dump | Logger::Error | Logger::Warning |
                                                      Logger::Info);
   // The fault was thrown without a text, and the dump says so instead of printing an empty
   // message.
   EXPECT_THAT(log.GetLines(),
               testing::IsSupersetOf({"32 : ============BEGIN CANCELED METHOD CALL DUMP============",
                                      "32 : Fault has an empty message"}));
}

TEST_P(Calls, EachConnectionHasOneSessionWithItsUser) {
   const Ref<Activation> first = Run(client);
   EXPECT_EQ(first->_requestContext->GetUserAgent(), "Halden Dorn Connection");
   Ref<Lumarin::System::BindingInfo> user, pipe, unused;
   // The user as the client's adapter knows it. The session on the host must carry the same one,
   // which ties the two ends of the connection together.
   client.adapter->GetBindingInfo(typeid(Lumarin::Sentrin::SentrinBindingInfo), user, unused);
   EXPECT_EQ(first->_session->GetUserBinding(), user->ToString());
   EXPECT_NE(user->ToString(), "host");
   first->_session->GetBindingInfo(typeid(Lumarin::System::NamedPipeBindingInfo), pipe, unused);
   // Without a pipe the binding is null and counts as an empty string. With one it must name the
   // host's tree.
   EXPECT_EQ(pipe ? pipe->ToString() : "", GetParam() ? host.tree : "");
   // A second client on the same connection shares its session: sessions belong to connections,
   // not to stubs.
   EXPECT_EQ(Run(SwitchClient(client.svc))->_session, first->_session);

   // The temporary client, and its connection with it, goes at the end of this statement. Its
   // session must then end by itself while the first one stays.
   const Ref<Lumarin::Session> nobodys = Run(SwitchClient(ConnectHere(host.tree)))->_session;
   EXPECT_EQ(nobodys->GetUserBinding(), "");
   EXPECT_TRUE(Eventually([&] { return !IsManaged(nobodys); }));
   EXPECT_TRUE(IsManaged(first->_session));

   // Closing a session doesn't close the connection. The next call gets a new session, and the
   // user carries over to it.
   first->_session->CloseSession();
   const Ref<Lumarin::Session> next = Run(client)->_session;
   EXPECT_NE(next, first->_session);
   EXPECT_EQ(next->GetUserBinding(), user->ToString());
}

TEST_P(Calls, AServerOfTheHostsOwnGetsEveryCommandAndMayRefuseIt) {
   struct Refusing : ForwardingServer {
      using ForwardingServer::ForwardingServer;
      // Refuses in two ways. A fault reaches the client as it is, while any other exception
      // becomes "internal error" there and leaves its text, "no room", in the host's log. The
      // remaining methods are passed on.
      void Invoke_Task(Activation* activation) override {
         if (activation->_method->GetName() == "run")
            throw Rack::Overheated::Exception(new Rack::Overheated(90));
         if (activation->_method->GetName() == "hold")
            throw std::runtime_error("no room");
         ForwardingServer::Invoke_Task(activation);
      }
   };
   CapturedLog log;
   Ref<Tavor::DornServerAdapter> adapter;
   CreateDornServerAdapter(Lumarin::Service::GetDefaultLogger(), new Refusing(host.server), host.svc, RACK,
                           adapter);
   // Puts the new adapter in the host's place and stops the old one before the new one starts, so
   // that the calls below can be answered by the new one alone.
   std::exchange(host.adapter, adapter)->Stop();
   adapter->Start();
   EXPECT_EQ(client->Echo("queued"), "queued");
   EXPECT_EQ(GetOutcome([&] { client->Run(); }), "rack.Overheated");
   EXPECT_EQ(StartHold(client).Get(), "qadel.fault.SystemError: internal error");
   EXPECT_TRUE(Eventually([&] { return log.GetLines().back() == "4 : Unexpected exception: no room"; }));
}

// More calls than get sockets of their own.
TEST_P(Calls, ManyMayBlockAtOnce) {
   std::vector<std::future<std::string>> calls;
   for (int i = 0; i < 100; i++)
      calls.push_back(BlockInHold(client));
   // All 100 calls must be inside the method before the first one is answered. If fewer could run
   // at a time, TakeHeld() would not get its 100.
   for (const Ref<Activation>& held : host.served->TakeHeld(100))
      Answer(held, "held");
   for (std::future<std::string>& call : calls)
      EXPECT_EQ(call.get(), "held");
   EXPECT_EQ(client->Echo("x"), "x");
}

TEST_P(Calls, CancellingEndsTheCallAndLeavesItsEntry) {
   // The first Cancel() ends the call and says so, the second finds it ended. The answer that
   // follows can't change the caller's outcome.
   Later call = StartHold(client);
   const Ref<Activation> held = host.served->TakeHeld(1)[0];
   EXPECT_TRUE(call.item->Cancel());
   EXPECT_FALSE(call.item->Cancel());
   EXPECT_EQ(call.Get(), CANCELED);
   Answer(held, "too late");
   // The cancelled caller no longer takes its entry away, so exactly one is left. It is an ASSERT
   // because the next line reads the first entry.
   ASSERT_EQ(host.ListCommands().size(), 1u);
   // Read without polling: the status is to be "done" when Answer() returns, even though nobody
   // waits for it.
   EXPECT_EQ(Read(DornContext(host.svc->GetDb()), host.ListCommands()[0] + "status"), "done");
}

TEST_P(Calls, ACallThatItsMethodForgetsEnds) {
   Later call = StartHold(client);
   // The result is dropped at once, and the activation goes without an answer. That has to end the
   // call with a fault, as the caller would wait for ever otherwise.
   host.served->TakeHeld(1);
   EXPECT_EQ(call.Get(), "qadel.fault.SystemError: The call ended without an answer");
}

TEST_P(Calls, ClosingCancelsAsynchronousCallsAndRefusesLaterOnes) {
   std::future<std::string> blocking = BlockInHold(client);
   const Ref<Activation> held = host.served->TakeHeld(1)[0];
   Later call = StartHold(client);
   // Close() treats the two calls under way differently: the asynchronous one is cancelled, the
   // blocking one still gets its answer further down.
   client.adapter->Close();
   EXPECT_EQ(call.Get(), CANCELED);
   EXPECT_EQ(GetOutcome([&] { return client->Echo("x"); }), UNREACHABLE);
   EXPECT_EQ(GetOutcome([&] { StartHold(client); }), UNREACHABLE);
   Answer(held, "all the same");
   EXPECT_EQ(blocking.get(), "all the same");
   // A count of 1 is the client's own reference, so the closed adapter and its calls have let go
   // of the connection.
   EXPECT_TRUE(Eventually([&] { return client.svc->GetRefCount() == 1; }));
}

TEST_P(Calls, StoppingAnswersEverybodyAndEndsTheSessions) {
   CapturedLog log;
   std::future<std::string> blocking = BlockInHold(client);
   Later call = StartHold(client);
   const Lumarin::RefVector<Activation> held = host.served->TakeHeld(2);
   // Stop() is called from inside a method that the adapter itself is running. It must not wait
   // for that method, or both would hang.
   host.served->onRun = [&](Activation*) { host.adapter->Stop(); };
   EXPECT_EQ(GetOutcome([&] { client->Run(); }), UNREACHABLE);
   EXPECT_EQ(blocking.get(), UNREACHABLE);
   EXPECT_EQ(call.Get(), UNREACHABLE);
   // Checked without polling: the session has ended by the time the callers have their outcomes.
   EXPECT_FALSE(IsManaged(held[0]->_session));
   Answer(held[0], "unheard");

   EXPECT_EQ(GetOutcome([&] { return client->Echo("x"); }), UNREACHABLE);
   EXPECT_THAT(log.GetLines(),
               testing::Contains("8 : Got dorn error -14 (Nobody serves this path) when invoking [echo] on "
                                 "[rack.Switch:switch:1]"));
   EXPECT_EQ(GetOutcome([&] { return StartHold(client).Get(); }), UNREACHABLE);
   host.adapter->Stop();  // waits for the first
   // The client keeps its connection and its stub. A new adapter on the host is enough for its
   // calls to work again.
   host.StartAdapter();
   EXPECT_EQ(client->Echo("back"), "back");
}

// Lets the first allocation of Stop() fail, then in the next round the second, and so on. If there
// were four, rounds 1 to 4 would bring countdown to 0, and round 5 would leave it at 1 and be the
// last.
TEST_P(Calls, StoppingEndsTheSessionsWhenMemoryIsShortToo) {
   bool wasReached = true;
   for (int failing = 1; wasReached; failing++) {
      // Each round needs a session of its own, as the stop of the round before has ended the last
      // one.
      const Ref<Lumarin::Session> session = Run(client)->_session;
      countdown = failing;
      Lumarin::Insist([&] { host.adapter->Stop(); });
      // Reads what is left and disarms the countdown in one step. Otherwise an allocation in the
      // checks below could fail in place of one in Stop().
      wasReached = std::exchange(countdown, 0) == 0;
      EXPECT_TRUE(Eventually([&] { return !IsManaged(session); }));
      host.StartAdapter();
      // A client that could not be told was hung up on, and may find that out with its next call.
      EXPECT_TRUE(Eventually([&] { return GetOutcome([&] { return client->Echo("x"); }) == "x"; }));
   }
}

TEST_P(Calls, ALargeAnswerIsOutWhenItsMethodGoesOn) {
   const std::string large(2 << 20, 'f');
   Later call = StartHold(client);
   Answer(host.served->TakeHeld(1)[0], large);
   // Stops right after Answer() has returned. The 2 MiB must have been handed over by then, or the
   // caller would be told that the host is unreachable.
   host.adapter->Stop();
   // Compared inside EXPECT_TRUE, as EXPECT_EQ would print both long strings on failure.
   EXPECT_TRUE(call.Get() == large);
}

TEST_P(Calls, WhoGivesWayLeavesRoomToTheOthers) {
   // In MiB with 8-byte pointers: 400 and 400 are accepted, and a third 400, which would make
   // 1200, is refused. Another 200 for the first then makes 1000, but would make 1400 if the
   // refused amount had been kept. The bytes are only reported, the test allocates none.
   const long long size = sizeof(void*) == 4 ? 200 << 20 : 400 << 20;
   std::vector<Later> calls(3);
   for (Later& call : calls)
      call = StartHold(client);
   const Lumarin::RefVector<Activation> held = host.served->TakeHeld(3);
   EXPECT_TRUE(held[0]->_response->AddHeldBytes(size));
   EXPECT_TRUE(held[1]->_response->AddHeldBytes(size));
   EXPECT_FALSE(held[2]->_response->AddHeldBytes(size));
   EXPECT_TRUE(held[0]->_response->AddHeldBytes(size / 2));
   EXPECT_TRUE(held[0]->_response->AddHeldBytes(10 * size)) << "one alone may take more";
   for (const Ref<Activation>& each : held)
      Answer(each, "");
}

TEST_P(Calls, AFailedConnectionLosesItsCallsAndItsSession) {
   CapturedLog log;
   const SwitchClient bystander(Connect());
   Later lost = StartHold(client);
   std::future<std::string> blocking = BlockInHold(client);
   // Taken before the bystander calls, so both activations, and the first entry in the list below,
   // surely belong to the client's connection.
   const Lumarin::RefVector<Activation> running = host.served->TakeHeld(2);
   const Ref<Activation> held = running[0];
   const std::string lastError = GetPublisher(host.svc, host.ListCommands()[0]) + "lastError";
   Later spared = StartHold(bystander);
   const DornContext context(host.svc->GetDb());

   // Writing 0 is no failure, and the session goes on. The 5 written next makes the connection
   // count as failed and ends its calls and its session.
   context[lastError] = 0;
   EXPECT_EQ(Run(client)->_session, held->_session);
   context[lastError] = 5;
   EXPECT_EQ(lost.Get(), UNREACHABLE);
   EXPECT_EQ(blocking.get(), UNREACHABLE);
   EXPECT_TRUE(Eventually([&] { return !IsManaged(held->_session); }));
   // The bystander has a connection of its own, so its call is still held and can be answered as
   // usual.
   Answer(host.served->TakeHeld(1)[0], "spared");
   EXPECT_EQ(spared.Get(), "spared");
   EXPECT_EQ(client->Echo("anew"), "anew");
}

TEST_P(Calls, TheKeepAliveIsWrittenOnlyWhileCallsWait) {
   // Set before brisk is made. It is brisk that makes the calls below, not the client of the
   // fixture.
   const ScopedSetting interval("tavor/dornStubAdapter/keepAliveMS", 5);
   const SwitchClient brisk(Connect());
   const DornContext context(host.svc->GetDb());
   // Puts the value back to 0 and waits for it to change, so each question needs a fresh write.
   // The time is an upper limit: a write ends the wait early.
   const auto isWrittenWithin = [&](unsigned milliseconds) {
      context[COMMANDS + "keepalive"] = 0;
      Dorn_WaitForChange(context, (COMMANDS + "keepalive").c_str(), "0", 0, milliseconds);
      return static_cast<int>(context[COMMANDS + "keepalive"]) == 1;
   };
   EXPECT_FALSE(isWrittenWithin(30));
   Later first = StartHold(brisk), second = StartHold(brisk);
   // One of two waiting calls ends, and the writing must go on for the other. Asking twice shows
   // that it is repeated and not done once.
   first.item->Cancel();
   first.Get();
   EXPECT_TRUE(isWrittenWithin(60000));
   EXPECT_TRUE(isWrittenWithin(60000));
   second.item->Cancel();
   second.Get();
   EXPECT_TRUE(Eventually([&] { return !isWrittenWithin(100); }));  // one may have been under way
}

TEST(Adapters, RefuseWhatCannotWork) {
   CapturedLog log;
   const SwitchHost host;
   Logger* logger = Lumarin::Service::GetDefaultLogger();
   Ref<Tavor::DornServerAdapter> server;
   Ref<Tavor::StubAdapter> stub;
   // The two slashes count, so the result has exactly the given length.
   const auto pathOf = [](int length) { return "/" + std::string(length - 2, 'p') + "/"; };
   // One path is too long, one lacks its last slash, one its first, and one is empty. Both
   // adapters refuse them when they are created.
   for (const std::string& path : {pathOf(254), std::string("/rack"), std::string("rack/"), std::string()}) {
      EXPECT_THROW(CreateDornServerAdapter(logger, host.server, host.svc, path, server),
                   Lumarin::InvalidArgumentException);
      EXPECT_THROW(CreateDornStubAdapter(logger, host.svc, path, stub), Lumarin::InvalidArgumentException);
   }
   // A path of 253 characters passes the creation and is refused by Start(). The same goes for a
   // connection made as a guest.
   CreateDornServerAdapter(logger, host.server, host.svc, pathOf(253), server);
   EXPECT_THROW(server->Start(), Lumarin::InvalidArgumentException);
   CreateDornServerAdapter(logger, host.server, ConnectAsGuest(host.tree), RACK, server);
   EXPECT_THROW(server->Start(), Lumarin::InvalidArgumentException);

   const SwitchClient client(host.svc);
   Lumarin::RefVector<Any> args;
   Ref<Any> result;
   EXPECT_THROW(client.adapter->Invoke(nullptr, nullptr, args, nullptr, result),
                Tavor::Fault::NotSupported::Exception);
   EXPECT_THAT(log.GetLines(), testing::Contains("4 : DornStubAdapterImpl::Invoke is not supported"));
}

TEST(Adapters, WhatTheDatabaseRefusesIsAFault) {
   CapturedLog log;
   const ScopedSetting limit("dorn/maxUserMB", 1);
   const SwitchHost host;
   const SwitchClient guest(ConnectAsGuest(host.tree));
   // One such text, 614,400 bytes, is below the limit of 1 MB, and two, 1,228,800 bytes, are above
   // it. So an argument may fit while its echo does not fit beside it.
   const std::string large(600 << 10, 'f');
   EXPECT_EQ(GetOutcome([&] { return guest->Echo(large); }),
             "qadel.fault.SystemError: unknown internal error");
   Later call = StartHold(guest);
   // Here the fault itself is too large to be written. The caller must still get an answer, and it
   // is a short fault instead.
   host.served->TakeHeld(1)[0]->_response->SetError(new Tavor::Fault::SystemError(large + large));
   EXPECT_EQ(call.Get(), "qadel.fault.SystemError: internal error");

   const DornContext context(guest.svc->GetDb());
   // Fills the guest's share first, so that from here on there is no room for the argument either.
   context[AddEntry(context, COMMANDS) + "image"] = large;
   Later refused;
   // The asynchronous form reports this through its completion and must not throw, as nothing here
   // would catch it. The blocking form below throws.
   guest->Echo(large, refused.GetCompletion(), refused.item);
   EXPECT_EQ(refused.Get(), "qadel.fault.SystemError: internal error");
   EXPECT_EQ(GetOutcome([&] { return guest->Echo(large); }), "qadel.fault.SystemError: internal error");
}

TEST(Adapters, LateAnswersToCancelledCallsLeaveRoomForTheNext) {
   const ScopedSetting limit("dorn/maxUserMB", 1);
   const SwitchHost host;
   const SwitchClient guest(ConnectAsGuest(host.tree));
   // Four late answers of 409,600 bytes come to 1,638,400, more than the limit of 1 MB. The last
   // Echo() can succeed only if what the cancelled calls left has been cleared away.
   const std::string large(400 << 10, 'f');
   for (int i = 0; i < 4; i++) {
      Later cancelled = StartHold(guest);
      const Ref<Activation> held = host.served->TakeHeld(1)[0];
      cancelled.item->Cancel();
      EXPECT_EQ(cancelled.Get(), CANCELED);
      Answer(held, large);
   }
   EXPECT_EQ(guest->Echo(large), large);
}

TEST(Adapters, EachHasItsOwnMeter) {
   const auto find = [](const char* name) {
      Ref<Lumarin::PerfCounter::PublishedAccumulator> meter;
      Lumarin::PerfCounter::GetPublishedAccumulatorMap()->Find(name, meter);
      return meter;
   };
   const SwitchHost host;
   Ref<Tavor::DornServerAdapter> second;
   // Another path, so that the Echo() below is served by the first adapter and is counted by its
   // meter alone.
   CreateDornServerAdapter(Lumarin::Service::GetDefaultLogger(), host.server, host.svc, "/spare/", second);
   second->Start();
   SwitchClient(host.svc)->Echo("x");
   EXPECT_TRUE(Eventually([&] { return find("/Tavor/DornAdapter/SetDoneTime")->GetCount() == 1; }));
   EXPECT_EQ(find("/Tavor/DornAdapter1/SetDoneTime")->GetCount(), 0);
   second->Stop();
   // Stopping takes the meter out of the map, so its name is free again.
   EXPECT_TRUE(find("/Tavor/DornAdapter1/SetDoneTime") == nullptr);
}

}  // namespace
