/*
 * Opens calls that stay unanswered on a scripted server and watches the GET requests the client
 * sends beside them to learn the service state. Start hands over the answers and connects a new
 * adapter, StartEcho opens calls, and the server's handler records each ping and picks its answer.
 * Pings run beside the test's own thread, so the tests wait for log lines or recorded pings before
 * they judge a call. The answers and the recorded pings are shared with the handler under one
 * lock. Tests change the client's settings before they connect.
 */
#include <gmock/gmock.h>

#include "clients.h"

namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// In microseconds: 3600 seconds times 1000000, too much for an int of 32 bits.
const long long HOUR = 3600000000;

// The XML comment stands in the same element as the id, so a test that expects "first" in the log
// also checks that the comment doesn't become part of it.
std::string GetState(const std::string& instanceId) {
   return MakeResponse("<service><instanceId><!-- of this run -->" + instanceId + "</instanceId></service>");
}

// A server that never answers calls. It answers pings from a list, and those after that not at all.
class Pings : public testing::Test {
protected:
   Pings() {
      // A ping each millisecond keeps the tests quick, and a timeout of an hour keeps an
      // unanswered ping from ending calls. Tests of the timeout shorten it.
      _client.pingInterval = 1000;
      _client.pingTimeout = HOUR;
      _client.logMask = ~0u;
   }
   ~Pings() override {
      // The one reference left is the fixture's own. Other holders have to let go before _log is
      // destroyed.
      _adapter->Close();
      Eventually(
         [this] { return _adapter->GetRefCount() == 1; });  // a last answer may still write to the log
   }

   void Start(std::vector<std::string> answers) {
      if (_adapter)
         _adapter->Close();
      // Held until Connect is done, so a ping that comes at once waits in Answer until the lists
      // are those of the new run.
      const std::lock_guard<std::mutex> lock(_lock);
      _answers = std::move(answers);
      _pings.clear();
      _adapter = _client.Connect(_server.GetPort());
   }

   std::vector<std::string> GetPings() {
      const std::lock_guard<std::mutex> lock(_lock);
      return _pings;
   }

   bool Logs(int level, const std::string& end) {
      const auto line =
         testing::AllOf(testing::StartsWith(std::to_string(level) + " "), testing::EndsWith(end));
      return Eventually([&] { return testing::Matches(Contains(line))(_log.GetLines()); });
   }

   CapturedLog _log;
   Client _client;
   Ref<Tavor::StubAdapter> _adapter;

private:
   std::string Answer(const std::string& request) {
      if (request[0] != 'G')
         return "";
      const std::lock_guard<std::mutex> lock(_lock);
      _pings.push_back(request);
      // The ping is counted already: with three answers the third gets _answers[2], and the fourth
      // is recorded but finds none left.
      return _pings.size() <= _answers.size() ? _answers[_pings.size() - 1] : "";
   }

   std::mutex _lock;
   std::vector<std::string> _answers, _pings;
   // Declared last and so destroyed first, before the lock and the lists that its handler uses.
   ScriptedServer _server{
      ScriptedServer::Answering([this](const std::string& text) { return Answer(text); })};
};

TEST_F(Pings, GoOnWhileACallWaitsAlsoWhenTheServerIsANewOne) {
   Start({GetState("first"), GetState("first"), GetState("second")});
   const Outcome call = StartEcho(_adapter);
   EXPECT_TRUE(Logs(Logger::Trace, "service state setting instance id to first"));
   EXPECT_TRUE(Logs(Logger::Trace, "service state instance id changed from 'first' to 'second'"));
   EXPECT_TRUE(Eventually([&] { return GetPings().size() == 4; }));
   EXPECT_FALSE(call.HasEnded());
}

TEST_F(Pings, BeginAtTheSecondCallOfAnIntervalAndCarryTheSession) {
   // No second ping falls due within the test, so the one that is found was caused by the second
   // call.
   _client.pingInterval = HOUR;
   _client.path = "/soap/";
   Start(
      {MakeResponse("<service><instanceId>a</instanceId></service>", "200 OK", "Set-Cookie: session=2\r\n")});
   Ref<Lumarin::Http::UserAgent> agent;
   Lumarin::NarrowToType<Tavor::SoapStubAdapter>(_adapter)->GetUserAgent(agent);
   agent->GetCookieStore()->SetCookie("session=1");

   EXPECT_FALSE(StartEcho(_adapter).HasEnded());
   EXPECT_EQ(GetPings().size(), 0u);
   StartEcho(_adapter);
   ASSERT_TRUE(Logs(Logger::Trace, "service state setting instance id to a"));
   EXPECT_FALSE(StartEcho(_adapter).HasEnded());
   EXPECT_THAT(GetPings(), testing::ElementsAre(testing::MatchesRegex(
                              "GET /soap/service HTTP/1.1\r\nHost: .*\r\nCookie: session=1\r\n\r\n")));
   // The session=2 that came with the ping's answer must not replace the session of the calls.
   EXPECT_EQ(agent->GetCookieStore()->GetCookies(), "session=1");
}

TEST_F(Pings, EndWithTheCallsAndLetTheAdapterGo) {
   // At a millisecond apart these last for 100 seconds, so the pings end because of Cancel and not
   // for want of answers.
   Start(std::vector<std::string>(100000, GetState("a")));
   const Outcome call = StartEcho(_adapter);
   ASSERT_TRUE(Logs(Logger::Trace, "service state setting instance id to a"));
   call.item->Cancel();
   EXPECT_TRUE(Eventually([&] { return _adapter->GetRefCount() == 1; }));
   EXPECT_THAT(GetPings()[0], testing::StartsWith("GET /soap/service "));
}

TEST_F(Pings, AreGivenUpWhenTheFirstIsRefused) {
   for (const auto& [status, level] :
        {std::pair("404 Not Found", Logger::Verbose), std::pair("501 Not Implemented", Logger::Verbose),
         std::pair("500 Broken", Logger::Error)}) {
      Start({MakeResponse("", status)});
      const Outcome call = StartEcho(_adapter);
      EXPECT_TRUE(
         Logs(level, std::string("initial service state request failed, disabling pings. error=") + status));
      // If pings were still on, this call would bring a second one, and the count below would not
      // stay at one.
      EXPECT_FALSE(StartEcho(_adapter).HasEnded());
      EXPECT_FALSE(call.HasEnded());
      EXPECT_EQ(GetPings().size(), 1u);
   }
}

TEST_F(Pings, ThatFailEndAllCallsAndLaterCallsTryAgain) {
   const std::string noId = "empty instanceId in service state document";
   // Each case has the answers and the reason to be logged. In the first, a good answer comes
   // before the 404, which makes it a failure that ends calls, unlike a 404 to the first ping.
   const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{GetState("a"), MakeResponse("", "404 Not Found")}, "404 Not Found"},
      {{GetState("")}, noId},
      {{MakeResponse("<other><instanceId>a</instanceId></other>")}, noId},
      {{MakeResponse("<service/>")}, noId},
      {{MakeResponse("<service")}, ""},
      {{"rubbish"}, "The response cannot be read"}};
   for (const auto& [answers, reason] : cases) {
      CapturedLog log;
      Start(answers);
      EXPECT_THROW(MakeStub(_adapter)->Run(), Lumarin::CanceledException);
      EXPECT_THAT(log.GetLines(), Contains(HasSubstr(" : service state request failed: " + reason)));
      const Outcome next = StartEcho(_adapter);
      // The failed run used up the answers, so one ping more shows that pinging began again. That
      // ping stays open, and so does the call.
      EXPECT_TRUE(Eventually([&, &answers = answers] { return GetPings().size() == answers.size() + 1; }));
      EXPECT_FALSE(next.HasEnded());
   }
}

TEST_F(Pings, ThatStayUnansweredEndAllCalls) {
   // This is 0.05 seconds, which the log line below gives as 0 whole seconds.
   _client.pingTimeout = 50000;
   Start({});
   const Outcome calls[] = {StartEcho(_adapter), StartEcho(_adapter)};
   EXPECT_THROW(MakeStub(_adapter)->Run(), Lumarin::CanceledException);
   for (const Outcome& call : calls)
      EXPECT_THROW(call.Get(), Lumarin::CanceledException);
   EXPECT_TRUE(Logs(Logger::Error, " : service state request timed out after 0 seconds"));
}

// As proxies do when their time for idle connections is the same as ours between pings.
TEST_F(Pings, DontEndCallsWhenIdleConnectionsAreClosedAsTheyCome) {
   std::atomic<int> pings{0};
   ScriptedServer server([&](Peer& peer) {
      if (peer.ReadRequest()[0] == 'P')
         return peer.Stall();
      pings++;
      peer.Send(GetState("a"));
      // Takes the next ping on this connection and leaves it unanswered as the handler ends. It is
      // not counted, so ten counted pings need the client to go on over new connections.
      peer.ReadRequest();
   });
   _adapter = _client.Connect(server.GetPort());
   const Outcome call = StartEcho(_adapter);
   EXPECT_TRUE(Eventually([&] { return pings >= 10; }));
   EXPECT_FALSE(call.HasEnded());
   call.item->Cancel();
}

TEST_F(Pings, EndCallsThatHaveTakenAllThreads) {
   Event ended;
   std::atomic<int> waiting{0};
   const int threads = 1000;
   const std::chrono::minutes patience(2);  // so many threads take their time to start
   for (int i = 0; i < threads; i++)
      Lumarin::System::GetThreadPool()->QueueWork([&] {
         waiting++;
         ended.Wait(1, patience);
         waiting--;
      });
   ASSERT_TRUE(Eventually([&] { return waiting == threads; }, patience));
   _client.pingTimeout = 50000;
   _client.blockingTimeout = 10000000;
   Start({GetState("a")});
   EXPECT_THROW(MakeStub(_adapter)->Run(), Lumarin::CanceledException);
   ended.Report();
   EXPECT_TRUE(Eventually([&] { return waiting == 0; }));
}

// A sink with a lock of its own, or one that makes calls, would hang otherwise.
TEST_F(Pings, AreLoggedWithoutTheAdaptersLock) {
   std::atomic<Lumarin::System::LockableObject*> adapter{nullptr};
   std::atomic<int> lines{0}, linesUnderLock{0};
   Lumarin::Service::SetLogSink([&](int, const std::string&, const std::string&) {
      lines++;
      // The adapter is null until Start has returned. Lines before that are counted but can't be
      // checked for the lock.
      linesUnderLock += adapter != nullptr && adapter.load()->IsLocked();
   });
   Start({GetState("a"), GetState("b"), MakeResponse("", "404 Not Found")});
   adapter = Lumarin::NarrowToType<Lumarin::System::LockableObject>(_adapter);
   EXPECT_THROW(MakeStub(_adapter)->Run(), Lumarin::CanceledException);
   StartEcho(_adapter);
   _adapter->Close();
   EXPECT_TRUE(Eventually([this] { return _adapter->GetRefCount() == 1; }));
   // Without this, the next check would also pass if nothing had been logged.
   EXPECT_GT(lines, 5);
   EXPECT_EQ(linesUnderLock, 0);
   Lumarin::Service::SetLogSink({});
}

TEST_F(Pings, AreAnsweredByOurServer) {
   Host host;
   // Holds the call open on the server until the answer to a ping has reached the client's log.
   host.device->run = [&] {
      Eventually(
         [&] { return testing::Matches(Contains(HasSubstr("setting instance id")))(_log.GetLines()); });
   };
   _adapter = _client.Connect(host.Listen());
   MakeStub(_adapter)->Run();
   EXPECT_THAT(_log.GetLines(), Contains(HasSubstr("service state setting instance id to ")));
   EXPECT_THAT(_log.GetLines(), Not(Contains(HasSubstr("Resetting"))));
   _adapter->Close();
}

}  // namespace
