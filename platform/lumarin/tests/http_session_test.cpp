/*
 * Checks over real sockets how ResolveSession ties HTTP clients to sessions by a cookie, and which
 * sessions give way when places run short. Handlers resolve a session on the server's side and
 * leave it where the test can look at it. Raw clients then flood the server, stay silent or keep
 * requests open. IsOpen asks the session manager which sessions survived. The manager, the session
 * resolver and the idle time are shared beyond a single server, so tests put back what they
 * change.
 */
#include <lumarin/http_server.h>

#include <algorithm>
#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "http_fixture.h"
#include "support/event.h"

namespace Lumarin {
namespace Http {
namespace {

const char BROWSER_COOKIE[] = "halden_debug_session";
const char SOAP_COOKIE[] = "halden_soap_session";

class HttpSessionTest : public HttpServerTest {
protected:
   struct Visit {
      int result;
      Ref<Session> session;
      std::string setCookie;

      // Cuts "name=secret; Path=/..." down to "name=secret", ready to be sent back. Without a
      // semicolon, find gives npos and the whole string is returned, so an empty setCookie stays
      // empty.
      std::string GetCookie() const { return setCookie.substr(0, setCookie.find(';')); }
   };

   HttpSessionTest() {
      // The request path carries the cookie name: "/halden_soap_session" without its slash. Both
      // fields are written before Finish sends the answer, so Come may read them once Ask has
      // returned.
      Serve([this](Request* request, Response* response) {
         _result = ResolveSession(request, request->GetUri().substr(1), response, _session);
         response->Finish();
      });
   }
   // An empty resolver brings back the built-in one. The setting does not belong to the fixture's
   // server, so a resolver left by one test would also serve the next.
   ~HttpSessionTest() override { SetSessionResolver(SessionResolver()); }

   // Makes one round trip and hands over what the handler left behind. The session is moved out,
   // so the fixture keeps no reference to it. When the answer sets no cookie, setCookie is empty.
   Visit Come(const std::string& cookieName, const std::string& cookies) {
      WireResponse response = Ask("GET /" + cookieName + " HTTP/1.1\r\nCookie: " + cookies + "\r\n\r\n");
      return {_result, std::move(_session), response.headers["set-cookie"]};
   }

private:
   int _result = 0;
   Ref<Session> _session;
};

std::string GetSecret(const std::string& setCookie) {
   // For "n=abc; Path=/" begin is 2 and the length 5 - 2 = 3, which gives "abc".
   const std::size_t begin = setCookie.find('=') + 1;
   return setCookie.substr(begin, setCookie.find(';') - begin);
}

TEST_F(HttpSessionTest, ACookieBringsTheClientBackToItsSession) {
   const Visit first = Come(SOAP_COOKIE, "a=b");
   EXPECT_EQ(1, first.result);
   EXPECT_THAT(first.setCookie,
               testing::MatchesRegex("halden_soap_session=[0-9a-f]{32}; Path=/; HttpOnly; SameSite=Lax"));
   const std::string secret = GetSecret(first.setCookie);
   EXPECT_NE(secret, first.session->GetId());
   EXPECT_NE(secret, first.session->GetSessionNonce());
   // The client's port is not known beforehand, so only its address is compared. The server's own
   // side must match in full.
   Ref<System::BindingInfo> peer, own;
   first.session->GetBindingInfo(typeid(System::TCPBindingInfo), peer, own);
   EXPECT_THAT(peer->ToString(), testing::StartsWith("127.0.0.1:"));
   EXPECT_EQ("127.0.0.1:" + std::to_string(GetPort()), own->ToString());

   // The same cookie name comes twice, first with a stale value. The resolver has to go on to the
   // second one instead of making a new session at the first mismatch.
   const Visit second = Come(SOAP_COOKIE, "a=b; halden_soap_session=old; halden_soap_session=" + secret);
   EXPECT_EQ(0, second.result);
   EXPECT_TRUE(second.session == first.session);
   EXPECT_EQ("", second.setCookie);
   // The secret alone finds the session: one handed out under the SOAP name also works under the
   // browser name.
   EXPECT_TRUE(Come(BROWSER_COOKIE, "halden_debug_session=" + secret).session == first.session);

   first.session->CloseSession();
   const Visit third = Come(SOAP_COOKIE, "halden_soap_session=" + secret);
   EXPECT_EQ(1, third.result);
   EXPECT_NE(secret, GetSecret(third.setCookie)) << "a client must not choose its secret";
}

TEST_F(HttpSessionTest, TheHostMayResolveSessionsItself) {
   SetSessionResolver([](Request*, const std::string&, Response*, Ref<Session>&) { return 2; });
   EXPECT_EQ(2, Come(SOAP_COOKIE, "").result);
   SetSessionResolver(SessionResolver());
   EXPECT_EQ(1, Come(SOAP_COOKIE, "").result);
}

// Auth data that marks a session as logged in. The tests need no more of it than its presence.
class User : public virtual SessionAuthData, public ObjectImpl {
public:
   void SessionClosed() override {}
   void GetStats(PerfCounter::LwStatsBuilder&) override {}
   std::string GetUser() override { return "eve"; }
};

// Many clients that never come back; one connection stands for all of them.
void Flood(int port, int count) {
   // Requests go out in batches of 100 whose answers are read before the next batch, so all of
   // them have been handled on return. A count that is no multiple of 100 is rounded up. No cookie
   // is sent, so each request asks for a session of its own.
   RawClient client(port);
   for (int i = 0; i < count; i += 100) {
      for (int j = 0; j < 100; ++j)
         client.Send("GET /halden_soap_session HTTP/1.1\r\n\r\n");
      for (int j = 0; j < 100; ++j)
         client.Receive();
   }
}

// Looks the session up by its id, since a Ref held by the test says nothing about whether the
// manager still knows it. The reference found is dropped on return.
bool IsOpen(Session* session) {
   Ref<Session> found;
   return GetSessionManager()->GetSession(session->GetId(), found);
}

TEST_F(HttpSessionTest, StrangersCannotDriveOutUsersAndRequestsUnderWay) {
   // Three clients that differ in what protects them: user logs in and comes back, idler does
   // neither, and passerBy logs in but never returns.
   const Visit user = Come(SOAP_COOKIE, ""), idler = Come(SOAP_COOKIE, ""), passerBy = Come(SOAP_COOKIE, "");
   user.session->SetAuthData(Ref<User>(new User));
   Come(SOAP_COOKIE, user.GetCookie());
   passerBy.session->SetAuthData(Ref<User>(new User));  // as clients do that log in each time

   // A second server holds one request open, as the fixture's handler finishes at once. Its
   // sessions come from the same manager, so the flood on the first server competes with them. The
   // visitor is stored before set_value, so it can be read after get.
   std::promise<Ref<Response>> opened;
   Ref<Session> visitor;
   Ref<System::ServerSocket> socket;
   System::CreateServerSocket("127.0.0.1", 0, socket);
   Ref<HttpSvc> other;
   CreateHttpSvc(socket, nullptr, other);
   other->SetHandler(Ref<FunctionHandler>(new FunctionHandler([&](Request* request, Response* response) {
      ResolveSession(request, SOAP_COOKIE, response, visitor);
      opened.set_value(response);
   })));
   other->Start();
   RawClient waiting(socket->GetPort());
   waiting.Send(GET_REQUEST);
   Ref<Response> response = opened.get_future().get();

   Flood(GetPort(), 10100);
   EXPECT_TRUE(IsOpen(user.session));
   EXPECT_TRUE(IsOpen(visitor));
   EXPECT_FALSE(IsOpen(idler.session));
   EXPECT_TRUE(Eventually([&] { return !IsOpen(passerBy.session); }))
      << "it ends on the pool, which tells its user";

   // Once the answer is finished nothing protects the visitor, who has no login, and the next
   // flood pushes the session out.
   response->Finish();
   EXPECT_EQ(200, waiting.Receive().status);
   Flood(GetPort(), 10100);
   EXPECT_FALSE(IsOpen(visitor));
}

TEST_F(HttpSessionTest, ASessionInUseOutlivesAnyFlood) {
   const Visit first = Come(SOAP_COOKIE, "");
   // There is no login here; coming back between floods is what keeps the session. The five rounds
   // add up to 30000 strangers, far more than the single flood of 10100 that ends an idle session.
   for (int i = 0; i < 5; ++i) {
      Flood(GetPort(), 6000);
      ASSERT_EQ(0, Come(SOAP_COOKIE, first.GetCookie()).result) << i;
   }
}

// Blocks the handler until the request body has fully arrived or reading ends. A client that holds
// back a byte thus keeps its request unfinished.
void AwaitEnd(Request* request) {
   char byte;
   while (request->Read(&byte, 1) > 0) {
   }
}

// Users have taken all sessions but a hundred, or a few less. The first one's request is still under way.
class FewSessionsTest : public HttpSessionTest {
protected:
   FewSessionsTest() {
      Serve([this](Request* request, Response* response) {
         Ref<Session> session;
         const int outcome = ResolveSession(request, SOAP_COOKIE, response, session);
         // Returning without an answer keeps the request under way until someone finishes the
         // stored response. The response is stored before the count goes up, so whoever sees the
         // new count finds it in the list. Without a session, "/wait" goes on to the 503 below.
         if (session && request->GetUri() == "/wait") {
            _open.push_back(response);
            ++_openCount;
            return;
         }
         if (request->GetUri() == "/user" && outcome == SessionOutcome::Made) {
            session->SetAuthData(Ref<User>(new User));
            _users.push_back(session);
         }
         AwaitEnd(request);
         response->SendStatus(session ? ResponseCode::Ok : ResponseCode::ServiceUnavailable);
      });
      _slow = std::make_unique<RawClient>(GetPort());
      _slow->Send("GET /user HTTP/1.1\r\n\r\n");
      // Two bytes are announced and one is sent, so this user's handler stays in AwaitEnd. That
      // makes _users[0] the one user with a request under way. With the 99 rounds of 100 below,
      // 9901 users are logged in.
      _slow->Send("POST /user HTTP/1.1\r\nContent-Length: 2\r\n" + TakeCookie(*_slow) + "a");
      for (int i = 0; i < 99; ++i)
         AddUsers(100);
   }
   ~FewSessionsTest() override {
      // Ends what the test left open, so that its waits and logins take no places from later
      // tests.
      for (Response* response : _open)
         response->Finish();
      for (Session* session : _users)
         session->CloseSession();
   }

   // They log in and come back once.
   void AddUsers(int count) {
      RawClient user(GetPort());
      for (int i = 0; i < count; ++i)
         user.Send("GET /user HTTP/1.1\r\n\r\n");
      std::string backAgain;
      for (int i = 0; i < count; ++i)
         backAgain += "GET /user HTTP/1.1\r\n" + TakeCookie(user);
      user.Send(backAgain);
      for (int i = 0; i < count; ++i)
         user.Receive();
      _returns.emplace_back(backAgain, count);
   }

   // All users come back once more. Gives how many of them have lost their sessions.
   int ComeBack() {
      int lost = 0;
      RawClient users(GetPort());
      for (const auto& [requests, count] : _returns) {
         users.Send(requests);
         // A new cookie in the answer means that the old one no longer led to a session.
         for (int i = 0; i < count; ++i)
            lost += users.Receive().headers.count("set-cookie");
      }
      return lost;
   }

   // The rest of a request that comes with the cookie which the last answer has set.
   static std::string TakeCookie(RawClient& client) {
      const std::string cookie = client.Receive().headers["set-cookie"];
      return "Cookie: " + cookie.substr(0, cookie.find(';')) + "\r\n\r\n";
   }

   // False when it gets no session.
   bool Wait(const std::string& rest = "\r\n") {
      // Either the handler has stored the response, or an answer has come, which means refusal.
      // The client is kept in _waiting because its connection must stay open for the request to go
      // on.
      const int before = _openCount;
      RawClient& client = *_waiting.emplace_back(std::make_unique<RawClient>(GetPort()));
      client.Send("GET /wait HTTP/1.1\r\n" + rest);
      Eventually([&] { return _openCount > before || client.HasAnswer(); });
      return _openCount > before;
   }

   RefVector<Response> _open;
   std::atomic<int> _openCount{0};
   std::vector<std::unique_ptr<RawClient>> _waiting;
   RefVector<Session> _users;

private:
   std::unique_ptr<RawClient> _slow;
   std::vector<std::pair<std::string, int>> _returns;  // requests with which users come back, and how many
};

TEST_F(FewSessionsTest, UsersWhoNeverLogOutMakeRoomAfterAMinute) {
   for (int i = 0; i < 100; ++i)
      AddUsers(1);
   EXPECT_EQ(503, Ask(GET_REQUEST).status);
   SetSessionIdleTimeForTests(60000000);  // so that the minute takes two seconds
   std::this_thread::sleep_for(std::chrono::milliseconds(2100));
   RawClient person(GetPort());  // who takes some time to log in, while others come
   person.Send(GET_REQUEST);
   const std::string cookie = TakeCookie(person);
   AddUsers(500);
   person.Send("GET / HTTP/1.1\r\n" + cookie);
   WireResponse answer = person.Receive();
   EXPECT_EQ(200, answer.status);
   EXPECT_EQ("", answer.headers["set-cookie"]) << "the session is gone";
   // Sessions end on the pool, maybe after the answers have gone out, so the count is polled.
   EXPECT_TRUE(Eventually([&] { return std::count_if(_users.begin(), _users.end(), IsOpen) == 9500; }));
   // Of the first arrivals, _users[1] has been idle longest and goes, while _users[0] is held by
   // its unfinished request. The range further down covers 1 to 899, where some must remain: room
   // is not made strictly from the oldest on.
   EXPECT_FALSE(IsOpen(_users[1]));
   EXPECT_TRUE(IsOpen(_users[0]));
   EXPECT_TRUE(IsOpen(_users[2000]));
   EXPECT_TRUE(std::any_of(&_users[1], &_users[900], IsOpen)) << "some may be about to call again";
   SetSessionIdleTimeForTests(0);
}

// Else clients that call every few minutes would lose their sessions again and again.
TEST_F(FewSessionsTest, UsersStayWhoPauseAsLongAsBefore) {
   for (int i = 0; i < 100; ++i)
      AddUsers(1);
   SetSessionIdleTimeForTests(30000000);  // so that the minute takes a second
   // The pause of 2.5 seconds exceeds the shortened minute, yet nobody has asked for a place, so
   // nobody is lost. The next pause of 1.1 seconds is again over the minute but shorter than the
   // one these users are known to have made, so the newcomer is refused instead.
   std::this_thread::sleep_for(std::chrono::milliseconds(2500));
   EXPECT_EQ(0, ComeBack());
   std::this_thread::sleep_for(std::chrono::milliseconds(1100));
   EXPECT_EQ(503, Ask(GET_REQUEST).status);
   EXPECT_EQ(0, ComeBack());
   SetSessionIdleTimeForTests(0);
}

// Else they could keep every newcomer out for as long as they like.
TEST_F(FewSessionsTest, WhoWaitsWithoutALoginMakesRoomForNewcomers) {
   // There are more waits than free places, so the last ones may be refused and the result of Wait
   // is ignored.
   for (int i = 0; i < 110; ++i)
      Wait();
   std::this_thread::sleep_for(std::chrono::milliseconds(600));
   EXPECT_EQ(200, Ask(GET_REQUEST).status);
   for (Response* response : _open)
      response->Finish();
   int dropped = 0;
   for (auto& client : _waiting)
      dropped += client->IsClosed();
   EXPECT_LE(dropped, 15) << "no more than needed";
}

// Only the first of them frees a place.
TEST_F(FewSessionsTest, ManyWaitsOfOneSessionKeepNobodyOut) {
   RawClient client(GetPort());
   client.Send(GET_REQUEST);
   const std::string cookie = TakeCookie(client);
   // Waits 50 to 99 share the client's session and take no further places. The other 110 ask for
   // their own, which is more than are left. Ending the shared session stops 50 waits but frees
   // one place, so the ten newcomers below need other waits to end too.
   for (int i = 0; i < 160; ++i)
      Wait(i >= 50 && i < 100 ? cookie : "\r\n");
   std::this_thread::sleep_for(std::chrono::milliseconds(600));
   for (int i = 0; i < 10; ++i)
      EXPECT_TRUE(Wait()) << i;
}

TEST_F(HttpSessionTest, AnUnfinishedRequestKeepsNoSession) {
   Event hasCome;
   Ref<Session> unfinished;
   // The session is stored before Report, so the test may read it after Wait. Unlike the visitor's
   // request above, which had arrived in full, this one still lacks a byte and does not protect
   // its session.
   Serve([&](Request* request, Response* response) {
      Ref<Session> session;
      ResolveSession(request, SOAP_COOKIE, response, session);
      if (request->GetUri() == "/unfinished") {
         unfinished = session;
         hasCome.Report();
      }
      AwaitEnd(request);
      response->Finish();
   });
   RawClient client(GetPort());
   client.Send("POST /unfinished HTTP/1.1\r\nContent-Length: 2\r\n\r\na");
   ASSERT_TRUE(hasCome.Wait());
   Flood(GetPort(), 10100);
   EXPECT_FALSE(IsOpen(unfinished));
   // Losing the session does not break the request: the last byte lets AwaitEnd return and the
   // answer goes out.
   client.Send("b");
   EXPECT_EQ(200, client.Receive().status);
}

TEST_F(HttpServerTest, ClientsThatVanishLeaveTheirSessions) {
   Configure({{"stallTimeout", "1"}});
   SetSessionIdleTimeForTests(300000);
   // The watch is put into the session and tells when that ends; the response is held so that the
   // request stays unanswered.
   struct {
      Ref<Watch> watch{new Watch};
      Ref<Response> response;
   } gone, halfClosed;
   Event arrived;
   Serve([&](Request* request, Response* response) {
      auto& wait = request->GetUri() == "/gone" ? gone : halfClosed;
      Ref<Session> session;
      ResolveSession(request, SOAP_COOKIE, response, session);
      session->SetObject("watch", wait.watch);
      wait.response = response;
      arrived.Report();
   });
   RawClient listening(GetPort());
   listening.Send(GET_REQUEST);
   // Closes the sending side alone. This client can still receive, so it must not be taken for one
   // that has vanished.
   listening.EndSending();
   {
      RawClient vanishing(GetPort());
      vanishing.HurryToVanish();
      vanishing.Send("GET /gone HTTP/1.1\r\n\r\n");
      // Both requests must have reached the handler before the block closes the vanishing
      // connection.
      ASSERT_TRUE(arrived.Wait(2));
   }
   EXPECT_TRUE(gone.watch->closed.Wait());
   EXPECT_THROW(WriteText(gone.response, std::string(100000, 'x')), Exception) << "the connection is closed";
   gone.response->Finish();

   // The unanswered request keeps this session beyond the short idle time. After the answer has
   // been delivered, the session may end like others.
   EXPECT_TRUE(halfClosed.watch->closed.StaysAway());
   halfClosed.response->SendStatus(ResponseCode::Ok, "news");
   EXPECT_EQ("news", listening.Receive().body);
   EXPECT_TRUE(halfClosed.watch->closed.Wait());
   SetSessionIdleTimeForTests(0);
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
