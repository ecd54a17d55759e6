/*
 * Runs the HTTP client and its cookie store against servers scripted in the same process. In a
 * typical test a script plays the server's end of a connection, MakeAgent aims a client at the
 * server's port, and Ask turns the outcome, answer or exception, into one text to compare. Tests
 * that have to act while a request is under way call Send and Await apart and use events to follow
 * the other threads. The server's counts of accepted and open connections show whether the client
 * reuses, replaces or closes them.
 */
#include <lumarin/http_client.h>

#include <malloc.h>
#include <sys/wait.h>

#include <gmock/gmock.h>
#include <lumarin/thread.h>

#include "support/builtProgram.h"
#include "support/capturedLog.h"
#include "support/event.h"
#include "support/fileLimit.h"
#include "support/scriptedServer.h"

namespace Lumarin {
namespace Http {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

const long long PATIENCE = 60000000;

const ScriptedServer::Script SAY_HELLO =
   ScriptedServer::Answering([](const std::string&) { return MakeResponse("hello"); });
const ScriptedServer::Script MIRROR =
   ScriptedServer::Answering([](const std::string& request) { return MakeResponse(request); });
const ScriptedServer::Script STALL = [](Peer& peer) { peer.Stall(); };

Ref<UserAgent> MakeAgent(int port, HttpConnectionPool* pool = nullptr, CookieStore* cookies = nullptr,
                         const std::string& host = "127.0.0.1") {
   Ref<ConnectionSpec> spec;
   CreateTcpConnectionSpec(host, port, spec);
   Ref<UserAgent> agent;
   CreateHttpUserAgent(spec, cookies, pool, agent);
   return agent;
}

Ref<HttpConnectionPool> MakePool(int maxConnections, long long idleLimit, int maxIdle) {
   Ref<HttpConnectionPool> pool;
   CreateHttpConnectionPool(maxConnections, idleLimit, maxIdle, pool);
   return pool;
}

// A POST if there is a body.
Ref<ClientRequest> MakeRequest(const std::string& body = "") {
   Ref<ClientRequest> request;
   CreateHttpRequest(body.empty() ? METHOD_GET : METHOD_POST, "/ports", request);
   request->Write(body.data(), body.size());
   return request;
}

Ref<PendingRequestItem> Send(UserAgent* agent, ClientRequest* request = nullptr,
                             const RequestDone& done = {}) {
   Ref<PendingRequestItem> item;
   // The Ref from MakeRequest is a temporary that lives to the end of this statement, so the raw
   // pointer is valid during the call. Afterwards the request exists only if the agent has taken a
   // reference.
   agent->SendRequest(request ? request : MakeRequest().Get(), done, item);
   return item;
}

// "200 OK: body", or the exception's text.
std::string Await(UserAgent* agent, PendingRequestItem* item, long long timeout = PATIENCE) {
   try {
      Ref<ClientResponse> response;
      agent->WaitForResponse(item, timeout, response);
      std::string text =
         PrintFormatter::PrintToString(ResponseCode::Formatter(response->GetResponseCode())) + ": ";
      char buffer[4096];
      // A negative count marks the end of the body. A count of 0 is no end and just leads to
      // another read.
      for (int count; (count = response->Read(buffer, sizeof buffer)) >= 0;)
         text.append(buffer, count);
      return text;
   } catch (const Exception& e) {
      return e.GetMessage();
   }
}

std::string Ask(UserAgent* agent, ClientRequest* request = nullptr) {
   return Await(agent, Send(agent, request));
}

TEST(HttpClient, SendsItsOwnHeadersAndTheCallers) {
   ScriptedServer server(MIRROR);
   const std::string host = "Host: 127.0.0.1:" + std::to_string(server.GetPort()) + "\r\n";
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   EXPECT_EQ(Ask(agent), "200 OK: GET /ports HTTP/1.1\r\n" + host + "\r\n");

   const Ref<ClientRequest> request = MakeRequest("eth0");
   request->SetHeader("x-rack", "1");
   // The name is matched without regard to case: this replaces x-rack, and the later spelling is
   // the one sent.
   request->SetHeader("X-Rack", "2");
   EXPECT_EQ(Ask(agent, request),
             "200 OK: POST /ports HTTP/1.1\r\n" + host + "X-Rack: 2\r\nContent-Length: 4\r\n\r\neth0");
   request->SetHeader("host", "rack");
   EXPECT_EQ(Ask(agent, request),
             "200 OK: POST /ports HTTP/1.1\r\nX-Rack: 2\r\nhost: rack\r\nContent-Length: 4\r\n\r\neth0");
   // Three requests went over one connection: the agent keeps it between requests even if the
   // caller gives no pool.
   EXPECT_EQ(server.GetAccepted(), 1);
}

TEST(HttpClient, RefusesWhatWouldBreakTheHead) {
   Ref<ClientRequest> request = MakeRequest();
   EXPECT_THROW(request->SetHeader("A", "1\r\nB: 2"), InvalidArgumentException);
   EXPECT_THROW(request->SetHeader("A\nB", "1"), InvalidArgumentException);
   EXPECT_THROW(request->SetHeader("", "1"), InvalidArgumentException);
   EXPECT_THROW(CreateHttpRequest(METHOD_GET, "/a\nb", request), InvalidArgumentException);
   EXPECT_THROW(CreateHttpRequest(METHOD_GET, "/a HTTP/1.0", request), InvalidArgumentException);
   EXPECT_THROW(CreateHttpRequest(2, "/", request), InvalidArgumentException);
   EXPECT_THROW(MakeAgent(80, nullptr, nullptr, "rack\r\nA:1"), InvalidArgumentException);
   EXPECT_THROW(MakeAgent(65536), InvalidArgumentException);

   Ref<CookieStore> cookies;
   CreateCookieStore(cookies);
   // The store takes this text without complaint. It is the sending that refuses the line break,
   // once the text would become part of a head.
   cookies->SetCookie("a=1\r\nB: 2");
   EXPECT_THROW(Send(MakeAgent(80, nullptr, cookies)), InvalidArgumentException);
}

TEST(HttpClient, ReadsEveryFormOfResponseWholeAndByteByByte) {
   const std::string unreadable = "The response cannot be read: ";
   const std::string cutShort = "Closed before the end of the response";
   // Pairs of the bytes that the server sends and a text that the outcome must contain. An empty
   // reason phrase is filled in from the code, as for 404; interim 1xx answers are skipped; a body
   // without a stated length lasts until the connection closes. The body limit is met in two ways:
   // 268435457 is 2^28 + 1, and the chunk size 10000001 is the same number in hexadecimal.
   const std::pair<std::string, std::string> cases[] = {
      {"HTTP/1.1 302 Elsewhere\r\nLocation: /a\r\nContent-Length: 2\r\n\r\nab", "302 Elsewhere: ab"},
      {"HTTP/1.1 404 \r\nContent-Length: 0\r\n\r\n", "404 Not Found: "},
      {"HTTP/1.1 204 No Content\r\n\r\n", "204 No Content: "},
      {"HTTP/1.0 200 OK\r\n\r\nto the end", "200 OK: to the end"},
      {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 102 Busy\r\nA: 1\r\n\r\n" + MakeResponse("ab"), "200 OK: ab"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1;x=y\r\nc\r\n0\r\nA: 1\r\n\r\n",
       "200 OK: abc"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "200 OK: "},
      {"", cutShort},
      {"HTTP/1.1 100 Continue\r\n\r\n", cutShort},
      {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nab", cutShort},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n", cutShort},
      {"220 ready\r\n", unreadable + "bad version"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nab", unreadable},
      {"HTTP/1.1 200 OK\r\nContent-Length: 268435457\r\n\r\n", unreadable + "body limit exceeded"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n10000001\r\n",
       unreadable + "body limit exceeded"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nxyz\r\n", unreadable + "bad chunk"}};
   for (const auto& [answer, expected] : cases) {
      // Sends the answer in one piece, then byte by byte. For the empty answer the first piece
      // size is 0, but the sending loop then has nothing to do and does not hang.
      for (const std::size_t piece : {answer.size(), std::size_t(1)}) {
         // C++17 cannot capture a structured binding by name, hence the reference made in the
         // capture list. The script's return closes the connection, which cuts the unfinished
         // answers short.
         ScriptedServer server([&, &answer = answer](Peer& peer) {
            peer.ReadRequest();
            for (std::size_t i = 0; i < answer.size(); i += piece) {
               peer.Send(answer.substr(i, piece));
               std::this_thread::sleep_for(std::chrono::microseconds(50));
            }
         });
         EXPECT_THAT(Ask(MakeAgent(server.GetPort())), HasSubstr(expected)) << answer;
      }
   }
}

TEST(HttpClient, CarriesLongHeadsAndBodies) {
   std::string body;
   for (int port = 0; body.size() < 9 << 20; ++port)
      body += "eth" + std::to_string(port);
   ScriptedServer server(ScriptedServer::Answering([](const std::string& request) {
      // The client's limit for a head lies between these sizes: the POST's answer with 30000 bytes
      // of header passes, the GET's with 70000 is refused.
      const std::size_t head = request[0] == 'P' ? 30000 : 70000;
      return MakeResponse(request.substr(request.find("\r\n\r\n") + 4), "200 OK",
                          "A: " + std::string(head, 'a') + "\r\n");
   }));
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   EXPECT_TRUE(Ask(agent, MakeRequest(body)) == "200 OK: " + body);
   EXPECT_EQ(Ask(agent), "The response cannot be read: header limit exceeded");
}

TEST(HttpClient, AnAnswerIsReadInAnyStepsAndGoneOnceItIsClosed) {
   ScriptedServer server(SAY_HELLO);
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   Ref<ClientResponse> response;
   agent->WaitForResponse(Send(agent), PATIENCE, response);
   char buffer[4];
   // Asking for nothing, or for less than nothing, gives 0 and not the end, and takes no bytes:
   // the next read still begins with h.
   EXPECT_EQ(response->Read(buffer, 0), 0);
   EXPECT_EQ(response->Read(buffer, -1), 0);
   EXPECT_EQ(response->Read(buffer, 4), 4);
   EXPECT_EQ(std::string(buffer, 4), "hell");
   response->Close();
   EXPECT_EQ(response->Read(buffer, 4), -1);
}

// The C library may keep 64 MB for each thread.
TEST(HttpClient, TheMemoryOfALongAnswerGoesBackToTheSystem) {
   const std::size_t length = 150 << 20;
   ScriptedServer server([](Peer& peer) {
      peer.ReadRequest();
      peer.Send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(length) + "\r\n\r\n");
      const std::string part(1 << 20, 'x');
      for (std::size_t sent = 0; sent < length; sent += part.size())
         peer.Send(part);
   });
   // The arena field counts the heap memory that malloc got from the system other than by mmap,
   // whether in use or free, so it stays high if freed memory is not given back.
   const std::size_t before = mallinfo2().arena;
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   Ref<ClientResponse> response;
   agent->WaitForResponse(Send(agent), PATIENCE, response);
   std::size_t read = 0;
   char buffer[8192];
   for (int count; (count = response->Read(buffer, sizeof buffer)) >= 0;)
      read += count;
   // Drops the answer before the measuring. The agent still lives, so whatever its kept connection
   // holds on to is counted.
   response = nullptr;
   EXPECT_EQ(read, length);
   EXPECT_LT(mallinfo2().arena, before + (100 << 20));
}

TEST(HttpClient, TakesAnAnswerThatComesWhileItStillSends) {
   ScriptedServer server([](Peer& peer) {
      // Reads the head alone and answers while 20 MB of body are still on their way. The script
      // then ends, so the client's sending may fail, and the answer has to win over that failure.
      peer.ReadHead();
      peer.Send(MakeResponse("too long", "413 Too Large", "Connection: close\r\n"));
   });
   EXPECT_EQ(Ask(MakeAgent(server.GetPort()), MakeRequest(std::string(20 << 20, 'b'))),
             "413 Too Large: too long");
}

TEST(HttpClient, FindsServersByNameAndSaysWhyNot) {
   ScriptedServer server(SAY_HELLO);
   const Ref<UserAgent> agent = MakeAgent(server.GetPort(), nullptr, nullptr, "localhost");
   const Ref<PendingRequestItem> first = Send(agent), second = Send(agent);
   EXPECT_EQ(Await(agent, first), "200 OK: hello");
   EXPECT_EQ(Await(agent, second), "200 OK: hello");
   EXPECT_THAT(first->ToString(), StartsWith("GET /ports #"));

   Ref<System::BindingInfo> peer, own;
   agent->GetBindingInfo(typeid(System::TCPBindingInfo), peer, own);
   EXPECT_EQ(peer->ToString(), "127.0.0.1:" + std::to_string(server.GetPort()));
   EXPECT_THAT(own->ToString(), StartsWith("127.0.0.1:"));
   // The connection is no pipe, so both references must come back null. They still hold the
   // addresses from the call before, which shows that the call clears them.
   agent->GetBindingInfo(typeid(System::NamedPipeBindingInfo), peer, own);
   EXPECT_TRUE(!peer && !own);

   const ReservedPort closed;
   EXPECT_EQ(Ask(MakeAgent(closed.GetPort())),
             "Cannot connect to 127.0.0.1:" + std::to_string(closed.GetPort()) + ": Connection refused");
   EXPECT_THAT(Ask(MakeAgent(80, nullptr, nullptr, "a..b")), StartsWith("Cannot find a..b:80: "));
   EXPECT_EQ(MakeAgent(80, nullptr, nullptr, "::1")->GetConnectionSpec()->ToString(), "[::1]:80");
}

TEST(HttpClient, EndsARequestWhenTheSystemHasNoMoreSockets) {
   ScriptedServer server(SAY_HELLO);
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   Ask(agent);
   agent->Reset();
   Ref<PendingRequestItem> item;
   {
      // The limit is lifted at the closing brace, before Await. The failure has to be kept in the
      // item until somebody waits for it.
      const FileLimit none(0);
      item = Send(agent);
   }
   EXPECT_THAT(Await(agent, item), HasSubstr("Too many open files"));
   EXPECT_EQ(Ask(agent), "200 OK: hello");
}

TEST(HttpClient, NeverUsesAConnectionThatIsSpoilt) {
   // The first answer announces the close; the second brings an extra answer that nobody asked
   // for. On a reused connection the next request would read that b as its own answer.
   for (const std::string& answer :
        {MakeResponse("a", "200 OK", "Connection: close\r\n"), MakeResponse("a") + MakeResponse("b")}) {
      ScriptedServer server(ScriptedServer::Answering([&](const std::string&) { return answer; }));
      const Ref<UserAgent> agent = MakeAgent(server.GetPort());
      EXPECT_EQ(Ask(agent), "200 OK: a");
      EXPECT_EQ(Ask(agent), "200 OK: a");
      EXPECT_EQ(server.GetAccepted(), 2);
   }
}

TEST(HttpClient, GoesOnAfterTheServerClosedAnIdleConnection) {
   ScriptedServer server([](Peer& peer) {
      peer.ReadRequest();
      peer.Send(MakeResponse("once"));
   });
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   for (int i = 0; i < 20; ++i) {
      ASSERT_EQ(Ask(agent), "200 OK: once");
      ASSERT_TRUE(Eventually([&] { return server.GetOpen() == 0; }));
   }
}

TEST(HttpClient, ClosesItsEndOfAConnectionThatTheServerHasEnded) {
   for (const bool promises : {false, true}) {
      ScriptedServer server([](Peer& peer) {
         for (int i = 0; i < 2; ++i) {
            peer.ReadRequest();
            peer.Send(MakeResponse("hello"));
         }
         // Ends the server's sending but keeps its end open, so the count of open connections
         // falls only if the client closes too.
         peer.EndSending();
         peer.Stall();
      });
      const Ref<UserAgent> agent = MakeAgent(server.GetPort(), MakePool(0, -1, -1));
      const Ref<ClientRequest> request = MakeRequest();
      if (promises)
         request->PromiseToWait();
      for (int i = 0; i < 20; ++i) {
         ASSERT_EQ(Ask(agent, request), "200 OK: hello");
         ASSERT_EQ(Ask(agent, request), "200 OK: hello");
         ASSERT_TRUE(Eventually([&] { return server.GetOpen() == 0; }));
      }
   }
}

TEST(HttpClient, LetsIdleConnectionsGo) {
   ScriptedServer server(SAY_HELLO);
   const auto allGo = [&] { return Eventually([&] { return server.GetOpen() == 0; }); };
   Ref<UserAgent> agent = MakeAgent(server.GetPort(), MakePool(0, 10000, 5));
   Ask(agent);
   EXPECT_TRUE(allGo()) << "after their time";

   agent = MakeAgent(server.GetPort(), MakePool(0, -1, 0));
   Ask(agent);
   EXPECT_TRUE(allGo()) << "when there are too many";

   // A long time limit and room for 5 leave the reset, and then the release of the agent, as the
   // reasons for closing.
   const Ref<HttpConnectionPool> pool = MakePool(0, 10 * PATIENCE, 5);
   agent = MakeAgent(server.GetPort(), pool);
   Ask(agent);
   agent->Reset();
   EXPECT_TRUE(allGo()) << "at a reset";
   Ask(agent);
   agent = nullptr;
   EXPECT_TRUE(allGo()) << "with their agent";
   EXPECT_TRUE(Eventually([&] { return pool->GetRefCount() == 1; }));
}

TEST(HttpClient, AResetLetsBusyConnectionsEndTheirRequests) {
   // Declared before the server, so destroyed after it: its script uses them from another thread.
   Event asked, released;
   ScriptedServer server(ScriptedServer::Answering([&](const std::string&) {
      asked.Report();
      released.Wait();
      return MakeResponse("late");
   }));
   const Ref<UserAgent> agent = MakeAgent(server.GetPort(), MakePool(0, -1, -1));
   const Ref<PendingRequestItem> item = Send(agent);
   ASSERT_TRUE(asked.Wait());
   agent->Reset();
   released.Report();
   EXPECT_EQ(Await(agent, item), "200 OK: late");
   // A connection from before the reset is not kept for later requests once its answer is in.
   EXPECT_TRUE(Eventually([&] { return server.GetOpen() == 0; }));
}

TEST(HttpClient, AFullPoolServesRequestsInTurn) {
   Event released;
   std::atomic<int> count{0};
   ScriptedServer server(ScriptedServer::Answering([&](const std::string&) {
      released.Wait();
      return MakeResponse(std::to_string(++count));
   }));
   const Ref<HttpConnectionPool> pool = MakePool(1, -1, 1);
   const Ref<UserAgent> agent = MakeAgent(server.GetPort(), pool), other = MakeAgent(server.GetPort(), pool);
   // The counter numbers the answers in the order of service, over the one connection that the
   // pool allows. Item 1 is terminated while it waits its turn and gets no number, so item 0 has
   // 1, item 2 has 2 and item 3 has 3. Awaiting them backwards shows that the order of waits has
   // no influence.
   const Ref<PendingRequestItem> items[] = {Send(agent), Send(agent), Send(agent), Send(other)};
   EXPECT_TRUE(items[1]->Terminate(nullptr));
   released.Report();
   EXPECT_EQ(Await(other, items[3]), "200 OK: 3");
   EXPECT_EQ(Await(agent, items[2]), "200 OK: 2");
   EXPECT_EQ(Await(agent, items[0]), "200 OK: 1");
   // Agents share the limit but not their connections: the first agent's has to close before the
   // other's can open.
   EXPECT_EQ(server.GetAccepted(), 2) << "one for each agent";
}

TEST(HttpClient, ATimeOutEndsTheRequestAndItsConnection) {
   ScriptedServer server([](Peer& peer) {
      peer.ReadRequest();
      peer.Send(MakeResponse("whole"));
      peer.ReadRequest();
      peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nha");
      peer.Stall();
   });
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   Ask(agent);
   Event timedOut;
   const Ref<PendingRequestItem> item =
      Send(agent, nullptr, [&](Exception* error, ClientResponse* response, PendingRequestItem*) {
         if (dynamic_cast<TimeoutException*>(error) && !response)
            timedOut.Report();
      });
   EXPECT_EQ(Await(agent, item, 20000), "Operation timed out");
   EXPECT_TRUE(timedOut.Wait());
   EXPECT_FALSE(item->Terminate(nullptr));
   EXPECT_TRUE(Eventually([&] { return server.GetOpen() == 0; }));
}

TEST(HttpClient, TerminateWakesAThreadThatReads) {
   Event asked;
   ScriptedServer server([&](Peer& peer) {
      peer.ReadRequest();
      peer.Send(MakeResponse(""));
      peer.ReadRequest();
      asked.Report();
      peer.Stall();
   });
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   Ask(agent);
   const Ref<PendingRequestItem> item = Send(agent);
   std::thread other([&] {
      asked.Wait();
      // A local of this thread, which may be gone when the waiting thread throws. What arrives
      // there must still be of this type.
      const NotFoundException reason("rack");
      EXPECT_TRUE(item->Terminate(&reason));
   });
   Ref<ClientResponse> response;
   EXPECT_THROW(agent->WaitForResponse(item, -1, response), NotFoundException);
   other.join();
}

TEST(HttpClient, ARequestOutlivesItsAgentAndWhatItsCompletionThrowsIsLogged) {
   CapturedLog log;
   ScriptedServer server(STALL);
   // The agent is a temporary and is released at the end of this statement, with the request still
   // open. From then on the test has just the item to end it.
   const Ref<PendingRequestItem> item =
      Send(MakeAgent(server.GetPort()), nullptr,
           [](Exception* error, ClientResponse*, PendingRequestItem*) { error->Throw(); });
   EXPECT_TRUE(item->Terminate(nullptr));
   EXPECT_FALSE(item->Terminate(nullptr));
   ASSERT_TRUE(Eventually([&] { return !log.GetLines().empty(); }));
   EXPECT_EQ(log.GetLines()[0],
             "4 : Unhandled exception in the completion of a request: Operation was canceled");
}

TEST(HttpClient, TheNextRequestHasTheCookie) {
   ScriptedServer server(ScriptedServer::Answering([](const std::string& request) {
      return MakeResponse(request, "200 OK", "Set-Cookie: a=1; Path=/\r\nset-cookie: b=2\r\n");
   }));
   Ref<CookieStore> cookies;
   CreateCookieStore(cookies);
   // The proxy shows the cookies of the store but drops what an agent wants to set, so the
   // reader's first answer leaves the store empty. Its second request carries what the other agent
   // has stored.
   const Ref<CookieStore> proxy(new CookieStoreReadOnlyProxy(cookies));
   const Ref<UserAgent> reader = MakeAgent(server.GetPort(), nullptr, proxy);
   Ask(reader);
   EXPECT_EQ(cookies->GetCookies(), "");
   Ask(MakeAgent(server.GetPort(), nullptr, cookies));
   EXPECT_THAT(Ask(reader), HasSubstr("\r\nCookie: a=1; b=2\r\n"));
}

// The first requests of a client, and the first after the server was started anew.
TEST(HttpClient, ASlowAnswerReplacesNoSessionThatHasComeMeanwhile) {
   for (const char* sent : {"", "session=old"}) {
      Event asked, loggedIn;
      ScriptedServer server(ScriptedServer::Answering([&](const std::string& request) {
         if (request[0] == 'P')
            return MakeResponse("", "200 OK", "Set-Cookie: session=guest\r\nSet-Cookie: session=ada\r\n");
         asked.Report();
         loggedIn.Wait();
         return MakeResponse("", "200 OK", "Set-Cookie: session=nobody\r\nSet-Cookie: rack=2\r\n");
      }));
      Ref<CookieStore> cookies;
      CreateCookieStore(cookies);
      cookies->SetCookie(sent);
      const Ref<UserAgent> agent = MakeAgent(server.GetPort(), nullptr, cookies);
      const Ref<PendingRequestItem> slow = Send(agent);
      ASSERT_TRUE(asked.Wait());
      Ask(agent, MakeRequest("log in"));
      loggedIn.Report();
      Await(agent, slow);
      // Of the log-in's two cookies the later, ada, counts. The slow answer belongs to a request
      // sent before that, so its session=nobody is dropped, but rack=2 is taken because nothing
      // else has set it meanwhile.
      EXPECT_EQ(cookies->GetCookies(), "session=ada; rack=2") << sent;
      Ask(agent);
      // This request was sent with session=ada, so its answer may replace it.
      EXPECT_EQ(cookies->GetCookies(), "session=nobody; rack=2") << "the server has ended the other one";
   }
}

TEST(HttpClient, AForkedChildMakesNoRequestsAndLeavesItsParentsAlone) {
   Event asked, released;
   ScriptedServer server(ScriptedServer::Answering([&](const std::string&) {
      asked.Report();
      released.Wait();
      return MakeResponse("hello");
   }));
   const Ref<UserAgent> agent = MakeAgent(server.GetPort());
   const Ref<PendingRequestItem> item = Send(agent);
   ASSERT_TRUE(asked.Wait());
   const pid_t child = fork();
   if (child == 0) {
      // If a call hangs, the alarm kills the child, and the parent sees a status other than 0.
      alarm(20);
      Ref<ClientResponse> response;
      EXPECT_THROW(Send(agent), InvalidStateException);
      EXPECT_THROW(agent->WaitForResponse(item, -1, response), InvalidStateException);
      EXPECT_FALSE(item->Terminate(nullptr));
      agent->Reset();  // as destructors do when the child exits
      // Leaves without destructors or exit handlers, which belong to the parent's run of the
      // tests. HasFailure carries the child's failed expectations over as the exit status.
      _exit(HasFailure());
   }
   int status = 0;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
   released.Report();
   // The child had a copy of the same socket. Its Reset must not have ended the connection for the
   // parent.
   EXPECT_EQ(Await(agent, item, 10000000), "200 OK: hello");
}

// The pool's threads stayed with the parent, also where no connection was ever made.
TEST(HttpClient, AChildWithoutThePoolIsRefusedAtOnce) {
   ScriptedServer server(SAY_HELLO);
   EXPECT_EQ(RunBuiltProgram("forked_client", {std::to_string(server.GetPort())}),
             "child: refused\nparent: ended\n");
}

TEST(CookieStore, KeepsTheLatestWithinItsLimit) {
   Ref<CookieStore> cookies;
   CreateCookieStore(cookies);
   // Each of these takes about 110 bytes in the Cookie line, over 100000 together, so the store
   // has to drop old ones to stay below 20000.
   for (int i = 0; i < 1000; ++i)
      cookies->SetCookie("port" + std::to_string(i) + "=" + std::string(100, 'x'));
   cookies->SetCookie("session=" + std::string(1000000, 'x'));
   EXPECT_THAT(cookies->GetCookies(), testing::EndsWith("; port999=" + std::string(100, 'x')));
   EXPECT_LT(cookies->GetCookies().size(), 20000u);
}

TEST(CookieStore, KeepsReplacesAndRemoves) {
   // Each header is set after a=1 and b=2. A replaced cookie keeps its place, so a=3 stays in
   // front. Max-Age wins over Expires, and values that cannot be read are ignored. An age of
   // 9000000000000000000 is close to the largest signed 64-bit number, so adding it to the present
   // time must not overflow into the past. The three dates in the past use the three forms that
   // HTTP knows.
   const std::pair<const char*, const char*> cases[] = {
      {"c=\"x=y\"; HttpOnly", "a=1; b=2; c=\"x=y\""},
      {" a = 3 ", "a=3; b=2"},
      {"nothing", "a=1; b=2"},
      {"a=; Max-Age=0", "b=2"},
      {"a=3; max-age=-99999999999999", "b=2"},
      {"a=3; Max-Age=9000000000000000000", "a=3; b=2"},
      {"a=3; Expires=Thu, 01 Jan 1970 00:00:00 GMT", "b=2"},
      {"a=3; expires=Sunday, 06-Nov-94 08:49:37 GMT", "b=2"},
      {"a=3; expires=Sun Nov  6 08:49:37 1994", "b=2"},
      {"a=3; Expires=Fri, 01 Jan 2100 00:00:00 GMT", "a=3; b=2"},
      {"a=3; Max-Age=600; Expires=Thu, 01 Jan 1970 00:00:00 GMT", "a=3; b=2"},
      {"a=3; Max-Age=soon; Expires=never", "a=3; b=2"}};
   for (const auto& [header, expected] : cases) {
      Ref<CookieStore> cookies;
      CreateCookieStore(cookies);
      for (const char* set : {"a=1", "b=2", header})
         cookies->SetCookie(set);
      EXPECT_EQ(cookies->GetCookies(), expected) << header;
   }
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
