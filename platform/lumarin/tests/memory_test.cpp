/*
 * Makes allocations fail at a chosen rate and checks that the thread pool, log, sessions, server
 * and client lose no more than the work at hand. A ScarceMemory object sets the rate for its
 * scope, and MustAllocationFail decides for each allocation by a shared counter. Tests either
 * spare their own thread, to hit just the threads behind the library, or expose it to see a call
 * fail. Afterwards they show that nothing was kept or leaked and that the next request is served.
 * The rate is one for the whole process, so these scopes must not overlap.
 */
#include <atomic>
#include <filesystem>
#include <thread>

#include <gtest/gtest.h>
#include <lumarin/http_client.h>
#include <lumarin/shared_lock.h>
#include <lumarin/thread.h>

#include "http_fixture.h"
#include "support/event.h"
#include "support/scarceMemory.h"
#include "support/scriptedServer.h"

namespace {

// While it is positive, one in this many allocations fails. Threads that run a test are spared.
std::atomic<int> failureRate(0);
std::atomic<unsigned> allocations(0);
thread_local bool isTester = false;

}  // namespace

static bool MustAllocationFail() {
   // Rate 1 fails every allocation that counts, rate 2 about half, and 0 none. The counter moves
   // on only for allocations that may fail. Count 0 gives 0 and fails at any rate; count 1 gives
   // 10368889, which is odd and so passes at rate 2.
   const int rate = failureRate.load(std::memory_order_relaxed);
   // Multiplied, so that the failures don't keep step with what allocates.
   return rate > 0 && !isTester && (allocations++ * 2654435761u >> 8) % rate == 0;
}

namespace Lumarin {
namespace Http {
namespace {

class ScarceMemory {
public:
   explicit ScarceMemory(int rate, bool sparesThisThread = true) {
      // Set before the rate, so that a spared thread meets no failure in between. The destructor
      // goes the other way round for the same reason.
      isTester = sparesThisThread;
      failureRate = rate;
   }
   ~ScarceMemory() { failureRate = 0, isTester = false; }
};

// The first timer of a process brings the queue of timers into being.
TEST(ThreadPool, ATimerThatFoundNoMemoryIsNotKept) {
   // Its use count tells how many copies of the timer's function are alive. One at the end means
   // that neither a failed nor a cancelled timer kept its function.
   const auto held = std::make_shared<int>();
   int failed = 0;
   for (int i = 0; i < 20; ++i) {
      const ScarceMemory scarce(2, false);
      try {
         Ref<System::ScheduledItem> timer;
         System::GetThreadPool()->ScheduleTimer([held](System::ScheduledItem*) {}, 10000000, timer);
         timer->Cancel();
      } catch (const std::bad_alloc&) {
         ++failed;
      }
   }
   // Without a failure the test would have shown nothing.
   EXPECT_GT(failed, 0);
   EXPECT_EQ(1, held.use_count());
}

TEST(Log, AnEarlierContextComesBackWithoutMemory) {
   const std::string outer(50, 'o');
   // Fifty letters are too many for the buffer inside a std::string, so a copy would have to
   // allocate.
   Service::SetLogContext("opID", outer);
   std::string previous = Service::SetLogContext("opID", std::string(50, 'i'));
   {
      const ScarceMemory none(1, false);
      // Moved, so the text brings its memory along. This thread is not spared, and an allocation
      // in here would throw.
      Service::SetLogContext("opID", std::move(previous));
   }
   EXPECT_EQ(outer, Service::SetLogContext("opID", ""));
}

int CountThreads() {
   // Linux lists one entry here for each thread of the process.
   const std::filesystem::directory_iterator threads("/proc/self/task");
   return std::distance(begin(threads), end(threads));
}

// The first one brings the event loops into being.
TEST(HttpSvc, ServicesThatFoundNoMemoryLeaveNoThreads) {
   Ref<System::ServerSocket> socket;
   System::CreateServerSocket("127.0.0.1", 0, socket);
   Ref<HttpSvc> service;
   std::thread([] {}).join();  // the thread sanitizer starts one of its own beside the first
   const int before = CountThreads();
   // Starts with every allocation failing and makes failures rarer each round, so that creation
   // breaks off at ever later points until it succeeds once.
   for (int rate = 1; !service; ++rate) {
      const ScarceMemory scarce(rate, false);
      try {
         CreateHttpSvc(socket, nullptr, service);
      } catch (const std::bad_alloc&) {
      }
   }
   // Threads that a failed round left running would add up over the rounds and exceed this margin.
   EXPECT_LE(CountThreads(), before + 4);
}

TEST(SharedLock, WaitingNeedsNoMemory) {
   Detail::SharedLock lock;
   lock.LockShared();
   // Spares this thread, which needs memory to start the writer. The writer is not spared: an
   // allocation while it waits would throw out of its thread function and end the process.
   const ScarceMemory none(1);
   std::thread writer([&lock] {
      lock.LockExclusive();
      lock.UnlockExclusive();
   });
   // Gives the writer time to reach its wait while the shared lock still blocks it.
   std::this_thread::sleep_for(std::chrono::milliseconds(20));
   lock.UnlockShared();
   writer.join();
}

// A socket that was left behind would keep the port.
TEST_F(HttpServerTest, AServiceThatFoundNoMemoryToStartCanStartLater) {
   bool isStarted = false;
   // Each failed Start must undo what it had done, or a later round could not start the same
   // service.
   for (int rate = 1; !isStarted; ++rate) {
      const ScarceMemory scarce(rate, false);
      try {
         _service->Start();
         isStarted = true;
      } catch (const std::bad_alloc&) {
      }
   }
   Serve([](Request*, Response* response) { response->Finish(); });
   EXPECT_EQ(200, Ask(GET_REQUEST).status);
}

TEST_F(HttpServerTest, StoppingNeedsNoMemory) {
   Serve([](Request*, Response* response) { response->Finish(); });
   RawClient client(GetPort());
   client.Send(GET_REQUEST);
   EXPECT_EQ(200, client.Receive().status);
   {
      const ScarceMemory none(1, false);
      // This thread and the server's are all without memory here, yet the open connection has to
      // be closed.
      _service->Stop();
   }
   EXPECT_TRUE(client.IsClosed());
}

class TestSession : public SessionMixin, public ObjectImpl {};

TEST(Session, ClosingNeedsNoMemory) {
   const Ref<Watch> watch(new Watch);
   const Ref<Session> session(new TestSession);
   session->SetObject("watch", watch);
   {
      const ScarceMemory none(1, false);
      session->CloseSession();
   }
   EXPECT_TRUE(watch->closed.Wait());
}

TEST(Session, OneThatFoundNoMemoryToBeRemovedStays) {
   const Ref<Watch> watch(new Watch);
   const Ref<Session> session(new TestSession);
   session->SetObject("watch", watch);
   GetSessionManager()->AddSession(session);
   const std::string id = session->GetId();
   {
      const ScarceMemory none(1, false);
      // A removal that fails must change nothing: the second call still finds the session and
      // closes its object.
      EXPECT_THROW(GetSessionManager()->RemoveSession(id), std::bad_alloc);
   }
   EXPECT_TRUE(GetSessionManager()->RemoveSession(id));
   EXPECT_TRUE(watch->closed.Wait());
}

// A handler that stays on after its answer keeps the client's next request from nobody.
TEST_F(HttpServerTest, WhoStaysAfterTheAnswerIsLeftWithoutMemoryToo) {
   // Shared with the handler, which may still be waiting on the event when the test body is over.
   const auto released = std::make_shared<Event>();
   std::atomic<int> requests(0);
   Serve([&requests, released](Request*, Response* response) {
      const bool stays = ++requests == 3;
      // The answer goes out before the wait, so the client can send its next request while the
      // third handler still occupies its thread.
      response->Finish();
      if (stays)
         released->Wait();
   });
   RawClient client(GetPort());
   for (int i = 0; i < 3; ++i) {
      client.Send(GET_REQUEST);
      EXPECT_EQ(200, client.Receive().status);
   }
   {
      const ScarceMemory none(1);
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
   }
   // An answer and a closed connection are both fine. Silence is not, as it would mean that nobody
   // reads the request.
   try {
      client.Send(GET_REQUEST);
      EXPECT_EQ(200, client.Receive().status);
   } catch (const std::runtime_error& error) {  // the connection may have ended
      EXPECT_STRNE("the server is silent", error.what());
   }
   released->Report();
}

// Whatever fails, it ends one request or one connection: the client hears of it, and the next one is served.
TEST_F(HttpServerTest, MemoryThatRunsOutEndsOnlyAConnection) {
   Serve([](Request* request, Response* response) {
      std::string body;
      char buffer[1000];
      for (int count; (count = request->Read(buffer, sizeof buffer)) > 0;)
         body.append(buffer, count);
      // This answer is sent from a pool thread after the handler has returned. The work therefore
      // holds a reference to the response and a copy of the body.
      if (request->GetUri() == "/later")
         return System::GetThreadPool()->QueueWork(
            [late = Ref<Response>(response), body] { late->SendStatus(ResponseCode::Ok, body); });
      WriteText(response, body);
      response->Finish();
   });
   const std::string body(200000, 'x');
   const std::string requests[] = {GET_REQUEST, "POST / HTTP/1.1\r\nContent-Length: 200000\r\n\r\n" + body,
                                   "POST /later HTTP/1.1\r\nContent-Length: 200000\r\n\r\n" + body};
   int served = 0, failed = 0;
   for (const int rate : {10, 30, 100, 1000}) {
      const ScarceMemory scarce(rate);
      for (int i = 0; i < 60; ++i) {
         try {
            RawClient client(GetPort());
            for (int j = 0; j < 3; ++j) {
               // Shifts the order by one with each connection: the first sends requests 0, 1, 2,
               // the second 1, 2, 0. So each kind also comes first on a fresh connection.
               const std::string& request = requests[(i + j) % 3];
               // Sent in two pieces, so that the server may have to keep an unfinished request. A
               // request shorter than 20 characters would make the second substr throw.
               client.Send(request.substr(0, 20));
               client.Send(request.substr(20));
               ++(client.Receive().status == 200 ? served : failed);
            }
         } catch (const std::runtime_error& error) {
            EXPECT_STRNE("the server is silent", error.what()) << rate;
            ++failed;
         }
      }
   }
   EXPECT_GT(served, 0);
   EXPECT_GT(failed, 0);
   // The rate is back to zero here, so a server that had lost a thread or its listening socket
   // would be found out.
   EXPECT_EQ(200, Ask(GET_REQUEST).status);
}

// The ceiling is far away, but the system gives nothing more.
TEST_F(HttpServerTest, WhoIsStuckWithMemoryGivesWayWhenThereIsNone) {
   Serve([](Request*, Response* response) { response->Finish(); });
   RawClient stuck(GetPort());
   // The blank line that ends the header is missing, so the server holds 50000 characters and
   // cannot go on.
   stuck.Send("GET / HTTP/1.1\r\nX-Long: " + std::string(50000, 'x'));
   std::this_thread::sleep_for(std::chrono::milliseconds(1500));
   {
      const ScarceMemory none(1);
      RawClient unlucky(GetPort());
      // The newcomer is turned away, and the stuck connection is closed as well, which frees what
      // it held.
      EXPECT_TRUE(unlucky.IsClosed());
      EXPECT_TRUE(stuck.IsClosed());
   }
   EXPECT_EQ(200, Ask(GET_REQUEST).status);
}

TEST_F(HttpServerTest, ARequestWithoutMemoryKeepsNoSessionBusy) {
   const Ref<Watch> watch(new Watch);
   Serve([&watch](Request* request, Response* response) {
      Ref<Session> session;
      if (ResolveSession(request, "session", response, session) == 1)
         session->SetObject("watch", watch);
      response->Finish();
   });
   const std::string setCookie = Ask(GET_REQUEST).headers["set-cookie"];
   // Sends back just the name and value, the part of the Set-Cookie header before the first
   // semicolon.
   const std::string request =
      "GET / HTTP/1.1\r\nCookie: " + setCookie.substr(0, setCookie.find(';')) + "\r\n\r\n";
   {
      const ScarceMemory scarce(20);
      for (int i = 0; i < 300; ++i) {
         try {
            Ask(request);
         } catch (const std::runtime_error&) {
         }
      }
   }
   // A session that a failed request left marked as busy would not count as idle. Its watch would
   // stay open and the wait below would fail.
   SetSessionIdleTimeForTests(300000);
   EXPECT_TRUE(watch->closed.Wait());
   SetSessionIdleTimeForTests(0);
}

// Neither their objects nor the next look at them may depend on it.
TEST_F(HttpServerTest, IdleSessionsEndWithoutMemoryToo) {
   class Counted : public virtual SessionObject, public ObjectImpl {
   public:
      explicit Counted(std::atomic<int>& closed) : _closed(closed) {}
      void SessionClosed() override { ++_closed; }
      void GetStats(PerfCounter::LwStatsBuilder&) override {}

   private:
      std::atomic<int>& _closed;
   };
   std::atomic<int> closed(0);
   Serve([&closed](Request* request, Response* response) {
      Ref<Session> session;
      ResolveSession(request, "session", response, session);
      session->SetObject("counted", Ref<Counted>(new Counted(closed)));
      response->Finish();
   });
   SetSessionIdleTimeForTests(30000);
   int begun = 0;
   for (int i = 0; i < 20; ++i) {
      // The sessions are made before memory gets scarce, so all of them exist. The failures fall
      // into the pause, in which they run out of idle time.
      for (int j = 0; j < 10; ++j, ++begun)
         Ask(GET_REQUEST);
      const ScarceMemory scarce(4);
      std::this_thread::sleep_for(std::chrono::milliseconds(40));
   }
   Ask(GET_REQUEST);
   // Twenty rounds of ten make 200 sessions, and the request just before adds one. It comes with
   // memory available, so a missing close points to a session lost during the rounds.
   EXPECT_TRUE(Eventually([&] { return closed == begun + 1; }));
   SetSessionIdleTimeForTests(0);
}

// Whatever fails, it ends one request, also one that waits for its turn or for its server's address.
TEST(HttpClient, MemoryThatRunsOutEndsOnlyARequest) {
   ReservedPort port;
   port.Listen();
   std::thread server([&port] {
      // The server in this test is a mere helper. Sparing its thread leaves the failures to the
      // client under test.
      isTester = true;
      for (int socket; (socket = port.Accept()) >= 0;) {
         Peer peer(socket);
         while (!peer.ReadRequest().empty())
            peer.Send(MakeResponse(std::string(20000, 'x'), "200 OK", "Set-Cookie: a=1\r\n"));
      }
   });
   std::atomic<int> answered{0}, failed{0};
   // The second host has to be looked up by name, which gives the failures one more place to
   // strike.
   for (const char* host : {"127.0.0.1", "localhost"}) {
      Ref<ConnectionSpec> spec;
      CreateTcpConnectionSpec(host, port.GetPort(), spec);
      Ref<CookieStore> cookies;
      CreateCookieStore(cookies);
      Ref<HttpConnectionPool> pool;
      CreateHttpConnectionPool(1, 1000, 1, pool);
      Ref<UserAgent> agent;
      CreateHttpUserAgent(spec, cookies, pool, agent);
      for (const int rate : {2, 5, 20, 100}) {
         const ScarceMemory scarce(rate);
         for (int i = 0; i < 100; ++i) {
            // The callbacks refer to this local event. Waiting for both of them makes sure that
            // neither runs after the round is over, and that each request ends in an answer or an
            // error.
            Event ended;
            const RequestDone done = [&](Exception* error, ClientResponse*, PendingRequestItem*) {
               ++(error ? failed : answered);
               ended.Report();
            };
            Ref<ClientRequest> request;
            CreateHttpRequest(METHOD_GET, "/", request);
            Ref<PendingRequestItem> first, second;
            agent->SendRequest(request, done, first);
            agent->SendRequest(request, done, second);
            EXPECT_TRUE(ended.Wait(2));
         }
      }
   }
   // Makes Accept return a negative number, which ends the server's loop. Without it the join
   // would wait for ever.
   port.StopListening();
   server.join();
   EXPECT_GT(answered, 0);
   EXPECT_GT(failed, 0);
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
