// Every call ends, and only once: under load, and when a process is killed. The times are printed, not
// asserted.

#include <set>

#include "outcomes.h"
#include "support/builtProgram.h"
#include "support/longRun.h"

using namespace Test;
using Lumarin::System::GetMonotonicTime;
using Lumarin::System::SysCommand;

namespace {

const int THREADS = 64;
const int CALLS = 10 * GetTestLength();  // of each

// Prints the time from its construction to the end of its scope, so where it is declared decides
// what is measured. It keeps the pointer and not a copy of the text, which suits string literals.
class Stopwatch {
public:
   explicit Stopwatch(const char* what) : _what(what) {}
   ~Stopwatch() { std::printf("%s after %lld ms\n", _what, (GetMonotonicTime() - _start) / 1000); }

private:
   const char* const _what;
   const long long _start = GetMonotonicTime();
};

// Starts this many threads. They have ended when the result goes.
std::vector<std::future<void>> StartThreads(int count, const std::function<void(int)>& work) {
   // std::async gives each thread its own copy of work, but what a lambda captured by reference
   // must outlive the threads.
   std::vector<std::future<void>> threads;
   for (int i = 0; i < count; i++)
      threads.push_back(std::async(std::launch::async, work, i));
   return threads;
}

// get() passes on an exception thrown in a thread. The destructor of a future would wait too, but
// would drop it.
void Join(std::vector<std::future<void>> threads) {
   for (std::future<void>& thread : threads)
      thread.get();
}

class Load : public HostAndClient {
protected:
   // Calls until one fails, and gives its outcome.
   std::string CallUntilFailure(const SwitchClient& caller, bool isBlocking) {
      // The count goes up between two rounds, so a call that fails is left out of answers.
      for (;; ++answers) {
         const std::string outcome = GetOutcome([&] {
            if (isBlocking)
               return caller->Echo("x");
            Later call;
            caller->Echo("x", call.GetCompletion(), call.item);
            return call.Get();
         });
         if (outcome != "x")
            return outcome;
      }
   }

   CapturedLog log;
   // Counted by many threads at once. The tests wait for it to pass a number, to be sure that
   // calls are flowing when they stop or close.
   std::atomic<int> answers{0};
};
INSTANTIATE_TEST_SUITE_P(, Load, testing::Bool(), HostAndClient::GetName);

TEST_P(Load, TheEntriesLeftAreThoseOfTheCancelledCalls) {
   std::mutex lock;
   Lumarin::RefVector<Lumarin::System::ScheduledItem> running;
   std::multiset<std::string> cancelled;
   std::atomic<std::size_t> cancellations{0};
   std::atomic<bool> isOver{false};
   // Each canceller takes the whole list under the lock and cancels outside it, so the callers
   // aren't held up. Cancel() adds 1 only where it really ended a call. Calls that were answered
   // first add 0.
   auto cancellers = StartThreads(2, [&](int) {
      for (; !isOver; std::this_thread::yield()) {
         std::unique_lock<std::mutex> guard(lock);
         const auto items = std::exchange(running, {});
         guard.unlock();
         for (const auto& item : items)
            cancellations += item->Cancel();
      }
   });
   Join(StartThreads(THREADS, [&](int thread) {
      for (int i = 0; i < CALLS; i++) {
         // Thread and round make each text unique, such as "3.7", so an entry left behind can be
         // traced to its call.
         const std::string text = std::to_string(thread) + "." + std::to_string(i);
         // Even rounds block and can't be cancelled, odd ones are asynchronous and offered to the
         // cancellers.
         if (i % 2 == 0) {
            EXPECT_EQ(client->Echo(text), text);
            continue;
         }
         Later call;
         client->Echo(text, call.GetCompletion(), call.item);
         std::unique_lock<std::mutex> guard(lock);
         running.push_back(call.item);
         guard.unlock();
         const std::string outcome = call.Get();
         // Answer and cancellation race, and either may win. Only the losers of an answer are
         // noted as cancelled.
         EXPECT_THAT(outcome, testing::AnyOf(text, CANCELED));
         guard.lock();
         if (outcome == CANCELED)
            cancelled.insert(R"(<config><v k="_type">string</v><v k="_value">)" + text + "</v></config>");
      }
   }));
   // Set after the callers have been joined. Each has waited for its outcome, so items still in
   // the list belong to calls that are over.
   isOver = true;
   Join(std::move(cancellers));

   // The result isn't checked here: if the number doesn't come right, the comparison below shows
   // which entries differ.
   Eventually([&] { return host.ListCommands().size() == cancelled.size(); });
   std::multiset<std::string> left;
   for (const std::string& entry : host.ListCommands())
      left.insert(Read(DornContext(host.svc->GetDb()), entry + "op/invoke/in/args/#text"));
   // As multisets, so an entry that is left twice shows as well. The counts then prove that each
   // successful Cancel() reached exactly one caller.
   EXPECT_EQ(left, cancelled);
   EXPECT_EQ(cancellations, cancelled.size());
   std::printf("%zu of %d calls were cancelled\n", cancelled.size(), THREADS * CALLS);
}

TEST_P(Load, StoppingAnswersEveryCallerAndLeavesNoSession) {
   std::mutex lock;
   Lumarin::RefVector<Lumarin::Session> sessions;
   host.served->onRun = [&](Tavor::Activation* activation) {
      const std::lock_guard<std::mutex> guard(lock);
      sessions.push_back(activation->_session);
   };
   std::atomic<int> started{0};
   auto callers = StartThreads(THREADS / 4, [&](int thread) {
      const SwitchClient own(Connect());
      own->Run();
      ++started;
      EXPECT_EQ(CallUntilFailure(own, thread % 2), UNREACHABLE);
   });
   // Waits for all 16 callers to have run once, which puts their sessions in the list, and for the
   // load to be in flow.
   Eventually([&] { return started == THREADS / 4 && answers > THREADS * CALLS; });
   const Stopwatch stopwatch("Every caller had its answer");
   host.adapter->Stop();
   // Checked right after Stop(), without polling. No handler adds to the list any more, as each
   // caller ran once before it was counted as started.
   for (const Ref<Lumarin::Session>& session : sessions)
      EXPECT_FALSE(IsManaged(session));
   Join(std::move(callers));
}

TEST_P(Load, ClosingEndsEveryCall) {
   auto callers = StartThreads(THREADS / 4, [&](int thread) {
      // All threads share one client. Close() cancels asynchronous calls under way and refuses
      // those that begin later, so both outcomes are right.
      EXPECT_THAT(CallUntilFailure(client, thread % 2), testing::AnyOf(UNREACHABLE, CANCELED));
   });
   Eventually([&] { return answers > THREADS * CALLS; });
   client.adapter->Close();
   Join(std::move(callers));
   EXPECT_TRUE(Eventually([&] { return client.svc->GetRefCount() == 1; }));
}

// It is killed when the last reference goes.
Ref<SysCommand> StartPeer(const char* role, const std::string& socket) {
   Ref<SysCommand> peer;
   Lumarin::System::GetSystemFactory()->CreateSysCommand(BuiltProgram("dorn_peer", {role, socket}), peer);
   EXPECT_TRUE(peer->Start()) << peer->GetErrorText();
   return peer;
}

Ref<SysCommand> StartServer(const std::string& socket) {
   const Ref<SysCommand> server = StartPeer("serve", socket);
   // The process needs a while before its socket takes connections. Until then connecting throws,
   // which counts as "not yet". The connection made for the test is dropped again.
   EXPECT_TRUE(Eventually([&] {
      try {
         return ConnectAsGuest(socket) != nullptr;
      } catch (const Lumarin::Exception&) {
         return false;
      }
   }));
   return server;
}

TEST(Processes, AnotherProgramCalls) {
   const SwitchHost host;
   const Ref<SysCommand> peer = StartPeer("call", host.tree);
   Ref<Lumarin::Reader> output;
   peer->GetOutput(1, output);
   Ref<Lumarin::System::ReadStreamSink> sink;
   Lumarin::System::CreateReadStreamSink(output, -1, sink);
   // Waits for the end of the output, so the comparison sees all that was printed.
   sink->WaitDone(-1);
   std::string printed;
   sink->GetData(printed);
   // The long number is 2 to the power of 40, so it would be lost if it passed through 32 bits.
   EXPECT_EQ(printed, "2.1 whole 1099511627776 Too hot.\n");
}

TEST(Processes, AKilledClientLosesItsSession) {
   const SwitchHost host;
   Ref<SysCommand> peer = StartPeer("hold", host.tree);
   const Lumarin::RefVector<Tavor::Activation> held = host.served->TakeHeld(100);
   ASSERT_EQ(held.size(), 100u);
   EXPECT_TRUE(IsManaged(held[0]->_session));
   const Stopwatch stopwatch("The session had gone");
   // Drops the last reference, which kills the process with its 100 calls still held here.
   peer = nullptr;
   EXPECT_TRUE(Eventually([&] { return !IsManaged(held[0]->_session); }));
   for (const Ref<Tavor::Activation>& activation : held) {
      EXPECT_EQ(activation->_session, held[0]->_session);
      // Nobody is left to hear these answers, and giving them must still work.
      Answer(activation, "unheard");
   }
}

TEST(Processes, CallsEndWithAKilledServerAndWorkAgainWithTheNext) {
   CapturedLog log;
   const std::string socket = MakeTreeName();
   Ref<SysCommand> server = StartServer(socket);
   const SwitchClient client(ConnectAsGuest(socket));
   std::vector<std::future<std::string>> blocking;
   std::vector<Later> later;
   for (int i = 0; i < 10; i++) {
      blocking.push_back(BlockInHold(client));
      later.push_back(StartHold(client));
   }
   // The 20 calls and one child that is no call make 21. The server may be killed only when all
   // are written, or some would fail for another reason.
   Eventually([&] { return ListChildren(DornContext(client.svc->GetDb()), COMMANDS).size() == 21; });
   {
      const Stopwatch stopwatch("Every caller had its answer");
      server = nullptr;
      for (int i = 0; i < 10; i++) {
         EXPECT_EQ(blocking[i].get(), UNREACHABLE);
         EXPECT_EQ(later[i].Get(), UNREACHABLE);
      }
   }
   EXPECT_EQ(GetOutcome([&] { return client->Echo("x"); }), UNREACHABLE);
   server = StartServer(socket);
   // The same client, made before the first server was killed, works with the second one on the
   // same socket.
   EXPECT_EQ(client->Echo("back"), "back");
   unlink(socket.c_str());
}

TEST(Processes, AServerThatStandsStillHoldsUpNobody) {
   const std::string socket = MakeTreeName();
   Ref<SysCommand> server = StartServer(socket);
   const SwitchClient client(ConnectAsGuest(socket));
   Ref<Lumarin::Dorn::DornSvc> closing = ConnectAsGuest(socket);
   // Gives this connection a call before the standstill. The temporary client then lets go of it,
   // so that clearing closing later can end it.
   SwitchClient(closing)->Echo("x");
   const SwitchClient fresh(ConnectAsGuest(socket));  // has made no call yet
   Later stopping;
   client->Run(stopping.GetCompletion(), stopping.item);
   // Nothing reports when the server has come to a standstill, so the test gives it time.
   std::this_thread::sleep_for(std::chrono::milliseconds(200));
   for (int i = 0; i < 5000; i++) {
      // The first round goes to the connection without any earlier call, whose first call must not
      // hang either. The others pile up on one connection.
      Later call = StartHold(i == 0 ? fresh : client);
      EXPECT_TRUE(call.item->Cancel());
      EXPECT_EQ(call.Get(), CANCELED);
   }
   const DornContext context(client.svc->GetDb());
   Dorn_SetCtxAsync(context);
   Dorn_BeginTransaction(context);
   const std::string status = AddEntry(context, COMMANDS) + "status";
   // While the server stands still nobody sets this status, so the wait can end only by its limit.
   EXPECT_EQ(Dorn_CommitAndWait(context, status.c_str(), 50), 0);

   const DornContext large(closing->GetDb());
   // Its 10 MiB can't all be taken by the server, and its own limit is far off. Dropping the
   // connection below must end the wait within 20 seconds. The future is declared after large, so
   // the thread has ended before large goes.
   std::future<int> unsent = std::async(std::launch::async, [&large] {
      Dorn_BeginTransaction(large);
      const std::string entry = AddEntry(large, COMMANDS);
      large[entry + "image"] = std::string(10 << 20, 'f');
      return Dorn_CommitAndWait(large, (entry + "status").c_str(), 600000);
   });
   std::this_thread::sleep_for(std::chrono::milliseconds(200));
   closing = nullptr;
   EXPECT_EQ(unsent.wait_for(std::chrono::seconds(20)), std::future_status::ready);

   int count = 0;  // what it doesn't take must not pile up for ever
   do {
      // At most 19 rounds of 10 MiB are tried. By then a transaction must have been refused, which
      // ends the loop.
      ASSERT_LT(++count, 20);
      Dorn_BeginTransaction(context);
      context[AddEntry(context, COMMANDS) + "image"] = std::string(10 << 20, 'f');
   } while (Dorn_EndTransaction(context, 1) == 0);
   server = nullptr;
   // The call that was waiting since the standstill began ends when the server is killed.
   EXPECT_EQ(stopping.Get(), UNREACHABLE);
   unlink(socket.c_str());
}

}  // namespace
