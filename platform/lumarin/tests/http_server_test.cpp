/*
 * Checks the HTTP server at the level of bytes: raw clients send requests whole, in pieces, cut
 * off or malformed, and the tests compare status, headers, body and the fate of the connection.
 * Serve installs a test's function as the handler, which runs on the server's threads, so what it
 * shares with the test goes through promises, events, atomics or a mutex. Some tests keep the
 * response beyond the handler's return, since a request is over when its response is finished or
 * released. Others stop the service, fork the process or let clients stall.
 */
#include <lumarin/http_server.h>

#include <fcntl.h>
#include <sys/wait.h>

#include <atomic>
#include <ctime>
#include <future>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <lumarin/date_time.h>
#include <lumarin/thread.h>

#include "http_fixture.h"
#include "support/capturedLog.h"
#include "support/event.h"
#include "support/fileLimit.h"

namespace Lumarin {
namespace Http {
namespace {

using testing::HasSubstr;

std::string ReadAll(Reader* reader) {
   std::string text;
   char buffer[1000];
   // Ends at a negative count. If the body is cut off, Read throws instead, and the exception goes
   // through to the handler.
   for (int count; (count = reader->Read(buffer, sizeof buffer)) >= 0;) {
      EXPECT_GT(count, 0) << "a reader waits until it has something";
      text.append(buffer, count);
   }
   return text;
}

// The next bytes, as many as the text has, but for the line with the date.
std::string ReceiveUndated(RawClient& client, const std::string& like) {
   // An HTTP date has a fixed length, so this example measures the line: 37 bytes, without the
   // null byte that sizeof counts.
   const std::size_t dateLength = sizeof "Date: Sun, 06 Nov 1994 08:49:37 GMT\r\n" - 1;
   // Takes exactly one answer's worth, so a byte too many or too few shows here or in the next
   // answer.
   std::string wire = client.ReceiveBytes(like.size() + dateLength);
   return wire.erase(wire.find("Date: "), dateLength);
}

TEST_F(HttpServerTest, ShowsTheRequestAsItWasSent) {
   Serve([](Request* request, Response* response) {
      std::string joined, absent = "untouched", user, password;
      EXPECT_EQ("/a%20b/{x}?q=1&r=\xc3\xa4#f", request->GetUri());
      EXPECT_TRUE(request->GetHeader("x-LIST", joined));
      // Two lines with the same name but for its case come joined by a comma, with the spaces
      // around the values removed.
      EXPECT_EQ("one,two", joined);
      EXPECT_FALSE(request->GetHeader("X-Absent", absent));
      EXPECT_EQ("untouched", absent);
      EXPECT_TRUE(request->GetCredentials(user, password));
      EXPECT_EQ("eve", user);
      // The first colon ends the user's name, so the password may contain one.
      EXPECT_EQ("a:b", password);
      EXPECT_EQ(0x110, request->GetVersion());
      WriteText(response, ReadAll(request));
      response->Finish();
   });
   const std::string head =
      "POST /a%20b/{x}?q=1&r=\xc3\xa4#f HTTP/1.1\r\nHost: x\r\nX-List: one\r\nx-list:  two \r\n"
      "Authorization: basic ZXZlOmE6Yg==\r\n";
   EXPECT_EQ("hello", Ask(head + "Content-Length: 5\r\n\r\nhello").body);
   EXPECT_EQ(
      "hello world",
      Ask(head +
          "Transfer-Encoding: chunked\r\n\r\n5;x=y\r\nhello\r\n6\r\n world\r\n0\r\nX-List: late\r\n\r\n")
         .body);
}

TEST_F(HttpServerTest, CompletesTheResponseInManyWays) {
   struct Case {
      const char* name;
      Handler handler;
      const char* wire;
   };
   const Case cases[] = {
      {"finish", [](Request*, Response* r) { r->Finish(); }, "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"},
      {"status", [](Request*, Response* r) { r->SendStatus(ResponseCode::NotFound); },
       "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n"},
      {"own status and body",
       [](Request*, Response* r) {
          r->SetContentType("text/html", "");
          r->SendStatus(ResponseCode::Info(403, "Forbidden: Really"), "no");
       },
       "HTTP/1.1 403 Forbidden: Really\r\nContent-Type: text/html\r\nContent-Length: 2\r\n\r\nno"},
      {"text before the status stays",
       [](Request*, Response* r) {
          WriteText(r, "half");
          // The text is still held back, so the head can carry the new status, and the text
          // becomes its body.
          r->SendStatus(ResponseCode::InternalServerError);
       },
       "HTTP/1.1 500 Internal Server Error\r\nContent-Type: text/html; charset=utf-8\r\n"
       "Content-Length: 4\r\n\r\nhalf"},
      {"redirect", [](Request*, Response* r) { r->Redirect("/there"); },
       "HTTP/1.1 302 Found\r\nLocation: /there\r\nContent-Length: 0\r\n\r\n"},
      {"authentication", [](Request*, Response* r) { r->RequestAuthentication("My \"own\" realm"); },
       "HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Basic realm=\"My \\\"own\\\" realm\"\r\n"
       "Content-Length: 0\r\n\r\n"},
      {"not modified",
       [](Request*, Response* r) {
          r->SetHeader("X-Generation", "1");
          // Replaces the value, but the name keeps its first spelling.
          r->SetHeader("x-generation", "7");
          r->SetStatus(ResponseCode::NotModified);
          r->Finish();
       },
       "HTTP/1.1 304 Not Modified\r\nX-Generation: 7\r\n\r\n"},
      {"only the first completion counts",
       [](Request*, Response* r) {
          r->SetContentType("text/xml", "utf-8");
          WriteText(r, "<a/>");
          r->Finish();
          // Finish has completed the response, so what follows must leave no trace on the wire.
          WriteText(r, "more");
          r->SendStatus(ResponseCode::NotFound);
          r->Finish();
       },
       "HTTP/1.1 200 OK\r\nContent-Type: text/xml; charset=utf-8\r\nContent-Length: 4\r\n\r\n<a/>"},
      {"released without an end", [](Request*, Response* r) { WriteText(r, "half"); },
       "HTTP/1.1 500 Internal Server Error\r\nContent-Type: text/html; charset=utf-8\r\n"
       "Content-Length: 4\r\n\r\nhalf"},
      {"exception", [](Request*, Response*) { throw 42; },
       "HTTP/1.1 500 Internal Server Error\r\nContent-Length: 0\r\n\r\n"},
   };
   // Set by the test and read on the server's threads. It is changed between requests, after the
   // answer before has arrived in full.
   std::atomic<const Case*> current(nullptr);
   Serve([&current](Request* request, Response* response) { current.load()->handler(request, response); });

   // One connection for all: each answer must end exactly where the next one begins.
   RawClient client(GetPort());
   std::string expected;
   for (const Case& item : cases) {
      SCOPED_TRACE(item.name);
      current = &item;
      client.Send(GET_REQUEST);
      expected = item.wire;
      EXPECT_EQ(expected, ReceiveUndated(client, expected));
   }
}

TEST_F(HttpServerTest, AnswersToHeadTellOnlyTheLength) {
   Serve([](Request* request, Response* response) {
      // One case states a length and writes nothing, the other writes 100000 bytes that must be
      // counted and not sent. Both share a connection, so a stray body would spoil the next
      // answer.
      if (request->GetUri() == "/stated")
         response->SetContentLength(369);
      else
         WriteText(response, std::string(100000, 'x'));
      response->Finish();
   });
   RawClient client(GetPort());
   for (auto [uri, length] : {std::pair("/stated", "369"), std::pair("/written", "100000")}) {
      client.Send(std::string("HEAD ") + uri + " HTTP/1.1\r\n\r\n");
      EXPECT_EQ(length, client.Receive(true).headers["content-length"]) << uri;
   }
}

TEST_F(HttpServerTest, RefusesHeadersThatWouldBreakTheMessage) {
   Serve([](Request*, Response* response) {
      EXPECT_THROW(response->SetHeader("X-A", "1\r\nSet-Cookie: a=b"), InvalidArgumentException);
      EXPECT_THROW(response->SetHeader("X-A\n", "1"), InvalidArgumentException);
      EXPECT_THROW(response->SetContentType("text/html", "a\nb"), InvalidArgumentException);
      EXPECT_THROW(response->SetStatus(ResponseCode::Info(200, "a\r\nb")), InvalidArgumentException);
      // The length is given because the null byte in the middle would otherwise end the text.
      EXPECT_THROW(response->Redirect(std::string("/a\0b", 4)), InvalidArgumentException);
      response->Finish();
   });
   RawClient client(GetPort());
   client.Send(GET_REQUEST);
   const std::string expected = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
   EXPECT_EQ(expected, ReceiveUndated(client, expected));
}

TEST_F(HttpServerTest, AnswersHaveADate) {
   Serve([](Request*, Response* response) { response->Finish(); });
   for (const char* request : {GET_REQUEST, "no request\r\n\r\n"}) {
      const std::time_t before = System::GetRealTime() / 1000000;
      const std::string date = Ask(request).headers["date"];
      std::vector<std::string> possible;
      // The clock may move on between the request and this check, so the date may be that of any
      // second in between.
      for (std::time_t second = before; second <= System::GetRealTime() / 1000000; ++second) {
         char text[64];
         std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", std::gmtime(&second));
         possible.push_back(text);
      }
      EXPECT_THAT(possible, testing::Contains(date));
   }
}

TEST_F(HttpServerTest, TakesTheRarerFormsOfRequests) {
   Serve([](Request* request, Response* response) {
      response->SendStatus(ResponseCode::Ok, request->GetUri() + " " + ReadAll(request));
   });
   // Of a full address just the path and the query reach the handler; if the path is missing it
   // becomes /, so a bare query b arrives as /?b.
   const struct {
      const char* request;
      const char* answer;
      bool endsConnection;
   } cases[] = {
      {"\r\n\r\nGET /a HTTP/1.1\r\n\r\n", "/a ", false},
      {"POST /a HTTP/1.1\r\nContent-Length: 2\r\n\r\nok\r\n", "/a ok", false},
      {"POST http://device:80/a?b=//c HTTP/1.1\r\n\r\n", "/a?b=//c ", false},
      {"GET HTTPS://device?b HTTP/1.1\r\n\r\n", "/?b ", false},
      {"GET http://device HTTP/1.1\r\n\r\n", "/ ", false},
      {"GET /a?b=http://c/d HTTP/1.1\r\n\r\n", "/a?b=http://c/d ", false},
      // A proxy may have taken the body for longer or shorter, so what follows it is no request.
      {"POST /a HTTP/1.1\r\nTransfer-Encoding: identity\r\nContent-Length: 2\r\n\r\nok", "/a ok", true},
      {"POST /a HTTP/1.0\r\nConnection: keep-alive\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nok\r\n0\r\n\r\n",
       "/a ok", true},
   };
   for (const auto& item : cases) {
      SCOPED_TRACE(item.request);
      RawClient client(GetPort());
      // Each request is followed at once by another one. If the connection lives on, /next is
      // answered; if not, it must be ignored and the connection closed.
      client.Send(std::string(item.request) + "GET /next HTTP/1.1\r\n\r\n\r\n");
      EXPECT_EQ(item.answer, client.Receive().body);
      if (!item.endsConnection) {
         EXPECT_EQ("/next ", client.Receive().body);
         client.EndSending();
      }
      EXPECT_TRUE(client.IsClosed());
   }
}

TEST_F(HttpServerTest, RefusesPortsThatDoNotExist) {
   Ref<System::ServerSocket> socket;
   // In 16 bits, 65536 would become 0, which asks for a free port, and 99999 would become 34463,
   // so a cut number would open the wrong port unnoticed.
   for (const int port : {99999, 65536, -1})
      EXPECT_THROW(System::CreateServerSocket("127.0.0.1", port, socket), Exception) << port;
}

TEST_F(HttpServerTest, WarnsOfSettingsThatMakeNoSense) {
   CapturedLog log;
   // Both bad values fall back to their defaults, while lingerTimeout is accepted in silence. The
   // warnings come in the order in which the service reads its settings, not in that of the map,
   // where idleTimeout is first.
   Configure({{"stallTimeout", "abc"}, {"idleTimeout", "0"}, {"lingerTimeout", "5"}});
   EXPECT_THAT(
      log.GetLines(),
      testing::ElementsAre("4 : lumarin/http/stallTimeout out of range: abc, ignoring and using default:60",
                           "4 : lumarin/http/idleTimeout out of range: 0, ignoring and using default:1200"));
}

TEST_F(HttpServerTest, RefusesWhatIsNoProperRequest) {
   Serve([](Request*, Response* response) { response->Finish(); });
   // The limit of the head lies between 60000 and 70000 bytes and holds for the request line and
   // the headers together, so two parts of 40000 are too much. The last request contains null
   // bytes, hence its stated length.
   const struct {
      std::string request;
      int status;
   } cases[] = {
      {"GET / HTTP/1.1\r\nX-Long: " + std::string(60000, 'x') + "\r\n\r\n", 200},
      {"GET / HTTP/1.1\r\nX-Long: " + std::string(70000, 'x') + "\r\n\r\n", 431},
      {"GET /" + std::string(70000, 'x') + " HTTP/1.1\r\n\r\n", 431},
      {"GET /" + std::string(40000, 'x') + " HTTP/1.1\r\nX-Long: " + std::string(40000, 'x') + "\r\n\r\n",
       431},
      {"PATCH / HTTP/1.1\r\n\r\n", 501},
      {"GET / HTTP/1.1\r\nno colon\r\n\r\n", 400},
      {"POST / HTTP/1.1\r\nContent-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", 400},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked, gzip\r\n\r\n0\r\n\r\n", 400},
      {"GET / HTTP/1.1\r\nTransfer-Encoding: identity\r\n\r\n", 200},
      {std::string("\x16\x03\x01\x02\x00\x01\x00\x01\xfc\x03\x03", 11), 400},
   };
   for (const auto& item : cases) {
      SCOPED_TRACE(item.request.substr(0, 60));
      EXPECT_EQ(item.status, Ask(item.request).status);
   }
}

TEST_F(HttpServerTest, AnswersLateAndFromOtherThreads) {
   const int count = 300;
   std::mutex mutex;
   std::vector<Ref<Response>> open;
   std::promise<void> allOpen;
   Serve([&](Request* request, Response* response) {
      if (request->GetUri() == "/now")
         return response->SendStatus(ResponseCode::Ok, "now");
      std::lock_guard<std::mutex> lock(mutex);
      // Keeping the reference keeps the request open after the handler has returned, so an answer
      // that is still to come holds no thread.
      open.push_back(response);
      // Reached once: each client's /now waits behind its first request, so no more than 300
      // responses get here.
      if (open.size() == count)
         allOpen.set_value();
   });
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 0; i < count; ++i) {
      clients.push_back(std::make_unique<RawClient>(GetPort()));
      // The second request of the same connection waits for the first one's answer.
      clients.back()->Send(std::string(GET_REQUEST) + "GET /now HTTP/1.1\r\n\r\n");
   }
   ASSERT_EQ(std::future_status::ready, allOpen.get_future().wait_for(std::chrono::seconds(10)));
   EXPECT_EQ("now", Ask("GET /now HTTP/1.1\r\n\r\n").body);

   std::thread([&open] {
      // No lock is needed: the 300 responses have arrived, and the /now requests still to come do
      // not touch the list.
      for (Response* response : open)
         response->SendStatus(ResponseCode::Ok, "late");
      open.clear();
   }).join();
   for (auto& client : clients) {
      ASSERT_EQ("late", client->Receive().body);
      ASSERT_EQ("now", client->Receive().body);
   }
}

TEST_F(HttpServerTest, StreamsWhatIsLongerThanItHoldsBack) {
   // Status 500 after the first half tells the client only if the head has not left.
   Serve([](Request* request, Response* response) {
      const bool breaksOff = request->GetUri() == "/broken";
      // /broken asks for status 500 when much of the text has left, /abandoned sets it at the
      // start and then returns without an end. In both cases the client must be able to tell that
      // the body is incomplete.
      const bool isAbandoned = request->GetUri() == "/abandoned";
      if (isAbandoned)
         response->SetStatus(ResponseCode::InternalServerError);
      for (int i = 0; i < 300; ++i)
         WriteText(response, std::string(1000, 'a' + i % 26));
      if (!isAbandoned)
         breaksOff ? response->SendStatus(ResponseCode::InternalServerError) : response->Finish();
   });
   std::string expected;
   for (int i = 0; i < 300; ++i)
      expected += std::string(1000, 'a' + i % 26);

   RawClient client(GetPort());
   for (int i = 0; i < 2; ++i) {
      client.Send(GET_REQUEST);
      WireResponse response = client.Receive();
      EXPECT_EQ("chunked", response.headers["transfer-encoding"]);
      EXPECT_TRUE(response.isWhole);
      EXPECT_EQ(expected, response.body);
   }
   client.Send("GET /broken HTTP/1.1\r\n\r\n");
   // The last chunk must be missing, as the head with status 200 can no longer be taken back.
   EXPECT_FALSE(client.Receive().isWhole);
   EXPECT_FALSE(Ask("GET /abandoned HTTP/1.1\r\n\r\n").isWhole);

   // HTTP/1.0 has no chunks, so the end of the connection marks the end of the body, and
   // keep-alive cannot be granted. A body that breaks off must therefore end in an error instead
   // of a plain close.
   WireResponse old = Ask("GET / HTTP/1.0\r\nConnection: keep-alive\r\n\r\n");
   EXPECT_EQ("close", old.headers["connection"]);
   EXPECT_EQ(expected, old.body);
   EXPECT_THROW(Ask("GET /broken HTTP/1.0\r\n\r\n"), std::runtime_error)
      << "a plain end would pass for success";
}

TEST_F(HttpServerTest, WritersWaitForSlowClientsAndHearOfThoseWhoLeave) {
   std::atomic<int> written(0);
   std::promise<std::string> outcome;
   Serve([&](Request*, Response* response) {
      try {
         for (const std::string text(100000, 'x');; ++written)
            WriteText(response, text);
      } catch (const Exception& error) {
         outcome.set_value(error.GetMessage());
      }
   });
   auto client = std::make_unique<RawClient>(GetPort());
   client->Send(GET_REQUEST);
   client->ReceiveBytes(1000);
   int before;
   // Waits until the writer has made no progress for 200 ms, a sign that it is blocked in Write.
   do {
      before = written;
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
   } while (written != before);
   // 200 blocks are 20 MB: room for socket buffers, but not for an unlimited queue.
   EXPECT_LT(written, 200) << "what a client does not take must not pile up";

   client.reset();
   std::future<std::string> result = outcome.get_future();
   ASSERT_EQ(std::future_status::ready, result.wait_for(std::chrono::seconds(10)));
   EXPECT_THAT(result.get(), HasSubstr("gone"));
}

TEST_F(HttpServerTest, AnswersBeforeTheBodyWasRead) {
   Serve([](Request*, Response* response) { response->SendStatus(ResponseCode::BadRequest, "too much"); });
   RawClient client(GetPort());
   client.Send("POST / HTTP/1.1\r\nContent-Length: 20000000\r\n\r\n" + std::string(10000000, 'x'));
   // The client goes on sending after the answer may have come. The server must not cut it off so
   // hard that the answer is lost before it is read.
   client.Send(std::string(10000000, 'x'));
   WireResponse response = client.Receive();
   EXPECT_EQ("too much", response.body);
   EXPECT_EQ("close", response.headers["connection"]);
   EXPECT_TRUE(client.IsClosed());
   EXPECT_EQ("too much", Ask("POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nno length\r\n").body);
}

TEST_F(HttpServerTest, AsksForTheBodyOnlyWhenItIsWanted) {
   Serve([](Request* request, Response* response) {
      // The 100 is sent when the handler first reads. For /no it reads nothing, so the first thing
      // to arrive must be the 404.
      request->GetUri() == "/no" ? response->SendStatus(ResponseCode::NotFound)
                                 : response->SendStatus(ResponseCode::Ok, ReadAll(request));
   });
   RawClient client(GetPort());
   client.Send("PUT /yes HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 4\r\n\r\n");
   EXPECT_EQ(100, client.Receive().status);
   client.Send("body");
   EXPECT_EQ("body", client.Receive().body);
   client.Send("PUT /no HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 4\r\n\r\n");
   EXPECT_EQ(404, client.Receive().status);
}

// Whatever the point where a client stops sending, it gets one answer, and the server goes on.
TEST_F(HttpServerTest, AnswersRequestsThatAreCutAnywhere) {
   Serve([](Request* request, Response* response) {
      try {
         response->SendStatus(ResponseCode::Ok, ReadAll(request));
      } catch (const Exception&) {
         // Answers a cut body; where the head is cut there is no request to handle, and the server
         // gives the 400 itself.
         response->SendStatus(ResponseCode::BadRequest, "cut");
      }
   });
   for (const std::string request :
        {"POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 6\r\n\r\nabcdef",
         "POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n3\r\ndef\r\n0\r\n\r\n"}) {
      for (std::size_t length = 1; length <= request.size(); ++length) {
         SCOPED_TRACE(request.substr(0, length));
         RawClient client(GetPort());
         client.Send(request.substr(0, length));
         // Ends the sending direction alone, so the client can still receive the answer.
         client.EndSending();
         const WireResponse response = client.Receive();
         EXPECT_EQ(length < request.size() ? 400 : 200, response.status);
         EXPECT_EQ(length < request.size() ? response.body : "abcdef", response.body);
         EXPECT_TRUE(client.IsClosed());
      }
   }
}

TEST_F(HttpServerTest, TakesRequestsByteByByte) {
   Serve(
      [](Request* request, Response* response) { response->SendStatus(ResponseCode::Ok, ReadAll(request)); });
   RawClient client(GetPort());
   for (char c : std::string("POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n0\r\n\r\n")) {
      client.Send(std::string(1, c));
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
   EXPECT_EQ("abc", client.Receive().body);
}

TEST_F(HttpServerTest, StopsWithoutLosingAnswersAndStartsAgain) {
   std::promise<Ref<Response>> opened;
   std::future<Ref<Response>> open = opened.get_future();
   // The handler holds a copy, so a count back at 1 proves that the service has let go of the
   // handler.
   const auto token = std::make_shared<int>();
   Serve([&opened, token](Request*, Response* response) { opened.set_value(response); });
   RawClient idle(GetPort());
   RawClient waiting(GetPort());
   waiting.Send(GET_REQUEST);
   Ref<Response> response = open.get();

   // Stop returns while one response is still open. It closes the idle connection and refuses new
   // ones, but the open response can be finished later.
   _service->Stop();
   EXPECT_TRUE(idle.IsClosed());
   EXPECT_THROW(RawClient client(GetPort()), std::runtime_error);
   response->SendStatus(ResponseCode::Ok, "late");
   EXPECT_EQ("late", waiting.Receive().body);
   EXPECT_TRUE(waiting.IsClosed());
   for (int i = 0; i < 1000 && token.use_count() > 1; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   EXPECT_EQ(1, token.use_count()) << "the handler is still held";

   Serve([](Request*, Response* response) { response->SendStatus(ResponseCode::Ok, "again"); });
   EXPECT_EQ("again", Ask(GET_REQUEST).body);
   Ref<System::ServerSocket> second;
   // The service listens on its port again, so a second socket for the same port must be refused.
   EXPECT_THROW(System::CreateServerSocket("127.0.0.1", GetPort(), second), Exception);
}

TEST_F(HttpServerTest, StartsAgainWhileAChildHasTheSocket) {
   Serve([](Request*, Response* response) { response->SendStatus(ResponseCode::Ok, "again"); });
   const pid_t child = fork();
   if (child == 0) {
      // Keeps the inherited listening socket open in the child while the parent stops and starts
      // the service.
      pause();
      _exit(0);
   }
   _service->Stop();
   EXPECT_NO_THROW(_service->Start());
   kill(child, SIGKILL);
   waitpid(child, nullptr, 0);
}

TEST_F(HttpServerTest, AForkedChildServesNobodyAndLeavesItsParentsClientsAlone) {
   std::promise<Ref<Response>> opened;
   Serve([&opened](Request* request, Response* response) {
      if (request->GetUri() == "/late")
         opened.set_value(response);
      else
         response->SendStatus(ResponseCode::Ok, "soon");
   });
   RawClient idle(GetPort()), waiting(GetPort());
   idle.Send(GET_REQUEST);
   EXPECT_EQ("soon", idle.Receive().body);
   waiting.Send("GET /late HTTP/1.1\r\n\r\n");
   Ref<Response> response = opened.get_future().get();
   const pid_t child = fork();
   if (child == 0) {
      alarm(20);
      _service->Stop();
      EXPECT_THROW(_service->Start(), InvalidStateException);
      EXPECT_THROW(response->SendStatus(ResponseCode::Ok, "child"), InvalidStateException);
      // In the parent, a response released without an end is answered with 500. Here nothing may
      // be sent, as the connection is still the parent's and its client waits for another answer.
      response = nullptr;  // as destructors do when the child exits
      _service = nullptr;
      _exit(HasFailure());
   }
   int status = 0;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
   response->SendStatus(ResponseCode::Ok, "late");
   EXPECT_EQ("late", waiting.Receive().body);
   idle.Send(GET_REQUEST);
   EXPECT_EQ("soon", idle.Receive().body);
   EXPECT_EQ("soon", Ask(GET_REQUEST).body);
}

TEST_F(HttpServerTest, HangsUpOnClientsThatStall) {
   Configure({{"stallTimeout", "1"}, {"idleTimeout", "1"}, {"lingerTimeout", "1"}});

   std::promise<void> readerFailed, writerFailed;
   Serve([&](Request* request, Response* response) {
      try {
         ReadAll(request);
         // Endless for one address, not entered for the others. The loop ends when Write throws
         // because the client takes nothing.
         for (const std::string text(100000, 'x'); request->GetUri() == "/endless";)
            WriteText(response, text);
      } catch (const Exception&) {
         (request->GetUri() == "/endless" ? writerFailed : readerFailed).set_value();
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(request->GetUri() == "/slow" ? 3000 : 0));
      response->SendStatus(ResponseCode::Ok, "slow");
   });
   RawClient idle(GetPort()), halfHead(GetPort()), halfBody(GetPort()), takesNothing(GetPort()),
      waits(GetPort());
   halfHead.Send("GET / HT");
   halfBody.Send("POST / HTTP/1.1\r\nContent-Length: 5\r\n\r\n12");
   takesNothing.Send("GET /endless HTTP/1.1\r\n\r\n");
   waits.Send("GET /slow HTTP/1.1\r\n\r\n");
   EXPECT_TRUE(idle.IsClosed());
   EXPECT_TRUE(halfHead.IsClosed());
   EXPECT_TRUE(halfBody.IsClosed());
   readerFailed.get_future().get();
   writerFailed.get_future().get();
   EXPECT_EQ("slow", waits.Receive().body) << "an answer may take its time";
}

// A client that asks without a pause, so that the thread which answers it keeps its connection.
class QuickClientTest : public HttpServerTest {
protected:
   QuickClientTest() {
      Serve([this](Request* request, Response* response) {
         // The handler returns at once, and a thread of the pool finishes the response. The Ref in
         // the capture keeps it from being released, which would answer with 500.
         if (request->GetUri() == "/later")
            return System::GetThreadPool()->QueueWork([late = Ref<Response>(response)] { late->Finish(); });
         response->SendStatus(ResponseCode::Ok, ReadAll(request));
         if (request->GetUri() == "/stay") {
            // Copied before the report: once the test knows that the handler stays, it may end and
            // destroy the fixture, but the event must last until this thread has left Wait.
            const std::shared_ptr<Event> mayLeave = _mayLeave;
            _stays.Report();
            mayLeave->Wait();
         }
      });
      _client = std::make_unique<RawClient>(GetPort());
   }
   // Runs before the base class stops the service, so a handler still in Wait can leave even if
   // the test ended early.
   ~QuickClientTest() override { _mayLeave->Report(); }

   // Sends the text on the heels of some requests, and takes their answers.
   void SendQuickly(const std::string& text) {
      // Sent in one go, so the server can find the next request waiting when it has answered the
      // one before. The answer to the added text is left for the test to read.
      _client->Send(std::string(GET_REQUEST) + GET_REQUEST + GET_REQUEST + text);
      for (int i = 0; i < 3; ++i)
         ASSERT_EQ(200, _client->Receive().status);
   }

   std::unique_ptr<RawClient> _client;
   Event _stays;
   const std::shared_ptr<Event> _mayLeave = std::make_shared<Event>();
};

TEST_F(QuickClientTest, IsHeardWhileAHandlerThatHasAnsweredStaysOn) {
   SendQuickly("GET /stay HTTP/1.1\r\n\r\n");
   EXPECT_EQ(200, _client->Receive().status);
   ASSERT_TRUE(_stays.Wait());
   // The thread that served /stay is still in its handler, so another one has to take over the
   // connection.
   SendQuickly("");
   _mayLeave->Report();
   SendQuickly("");
}

TEST_F(QuickClientTest, MayPauseAnywhere) {
   const std::string body(3000000, 'x');  // more than the socket takes at once
   for (const std::string& request : {std::string("POST / HTTP/1.1\r\nContent-Length: 2\r\n\r\nok"),
                                      std::string("GET /later HTTP/1.1\r\n\r\n"),
                                      "POST / HTTP/1.1\r\nContent-Length: 3000000\r\n\r\n" + body}) {
      // The pause falls before the request, within its first line, before its last byte, and after
      // its end, where the second part is empty.
      for (const std::size_t cut : {std::size_t(0), std::size_t(7), request.size() - 1, request.size()}) {
         SendQuickly(request.substr(0, cut));
         std::this_thread::sleep_for(std::chrono::milliseconds(15));
         _client->Send(request.substr(cut));
         const WireResponse response = _client->Receive();
         EXPECT_EQ(200, response.status);
         EXPECT_TRUE(request.substr(request.find("\r\n\r\n") + 4) == response.body) << cut;
      }
   }
   SendQuickly("no request\r\n\r\n");
   EXPECT_EQ(400, _client->Receive().status);
}

TEST_F(QuickClientTest, MeetsANewHandlerAndTheStop) {
   SendQuickly("");
   // Replaces the handler of a running service. The client's connection, open since before, must
   // meet the new one too.
   Serve([](Request*, Response* response) { response->SendStatus(ResponseCode::Ok, "new"); });
   SendQuickly(GET_REQUEST);
   EXPECT_EQ("new", _client->Receive().body);
   _service->Stop();
   EXPECT_TRUE(_client->IsClosed());
}

TEST_F(HttpServerTest, ServesBesideAThousandIdleConnections) {
   // Clients and server are in one process, so 1000 connections take more than 2000 files.
   const FileLimit enough(4096);

   Serve([](Request*, Response* response) { response->SendStatus(ResponseCode::Ok, "served"); });
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 0; i < 1000; ++i)
      clients.push_back(std::make_unique<RawClient>(GetPort()));
   EXPECT_EQ("served", Ask(GET_REQUEST).body);
   for (auto& client : clients)
      client->Send(GET_REQUEST);
   for (auto& client : clients)
      ASSERT_EQ("served", client->Receive().body);
   // Child processes must not keep connections open.
   for (int file = 3; file < 2000; ++file) {
      // Gives -1 for a number that is not open; getsockname then passes over files that are not
      // sockets. The clients' sockets are checked like the server's.
      const int flags = fcntl(file, F_GETFD);
      sockaddr_storage address;
      socklen_t length = sizeof address;
      if (flags >= 0 && getsockname(file, reinterpret_cast<sockaddr*>(&address), &length) == 0) {
         ASSERT_TRUE(flags & FD_CLOEXEC) << file;
      }
   }
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
