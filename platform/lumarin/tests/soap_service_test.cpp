#include <lumarin/soap.h>

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <future>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <lumarin/thread.h>

#include "http_fixture.h"
#include "support/event.h"

namespace Lumarin {
namespace Soap {
namespace {

const std::string BEFORE_CONTENT =
   "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
   "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
   " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
   " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n"
   "<soapenv:Body>\n";
const std::string AFTER_CONTENT = "\n</soapenv:Body>\n</soapenv:Envelope>";

std::string FaultText(const std::string& text) {
   return BEFORE_CONTENT + "<soapenv:Fault><faultcode>ServerFaultCode</faultcode><faultstring>" + text +
          "</faultstring><detail><InvalidRequestFault></InvalidRequestFault>"
          "</detail></soapenv:Fault>" +
          AFTER_CONTENT;
}

// What became of a request: its whole body, or why it could not be read.
typedef std::function<void(const std::string& body, const std::string& error, Reply* reply)> Answer;

// Reads a request as the dispatcher of calls does: each read begins under a lock that its completion takes.
class Reading : public ObjectImpl {
public:
   Reading(Reply* reply, const Answer& answer) : _reply(reply), _answer(answer) {}
   void Start(SoapRequest* request) {
      std::lock_guard<std::mutex> lock(_mutex);
      request->ReadBody(_buffer, sizeof _buffer, MakeFunctor(this, &Reading::Done));
   }

private:
   void Done(SoapRequest* request, Exception* error, int count) {
      std::lock_guard<std::mutex> lock(_mutex);
      if (error || count <= 0)
         return _answer(_body, error ? error->GetMessage() : "", _reply);
      _body.append(_buffer, count);
      request->ReadBody(_buffer, sizeof _buffer, MakeFunctor(this, &Reading::Done));
   }

   const Ref<Reply> _reply;
   const Answer _answer;
   std::mutex _mutex;
   char _buffer[10];
   std::string _body;
};

class ReadingHandler : public virtual SoapRequestHandler, public ObjectImpl {
public:
   explicit ReadingHandler(const Answer& answer) : _answer(answer) {}
   void HandleRequest(SoapRequest* request, Reply* reply, Session* session) override {
      EXPECT_NE(nullptr, session);
      std::string soapAction = "none", userAgent = "none";
      request->GetSoapAction(soapAction);
      request->GetUserAgent(userAgent);
      {
         std::lock_guard<std::mutex> lock(_mutex);
         _headers = soapAction + " " + userAgent;
         _session = session;
      }
      Ref<Reading>(new Reading(reply, _answer))->Start(request);
   }

   // The last request's SOAPAction and User-Agent.
   std::string GetHeaders() {
      std::lock_guard<std::mutex> lock(_mutex);
      return _headers;
   }

   // Whether the last request's is open.
   bool IsSessionOpen() {
      std::lock_guard<std::mutex> lock(_mutex);
      Ref<Session> found;
      return GetSessionManager()->GetSession(_session->GetId(), found);
   }

private:
   const Answer _answer;
   std::mutex _mutex;
   std::string _headers;
   Ref<Session> _session;
};

void Echo(const std::string& body, const std::string& error, Reply* reply) {
   if (!error.empty())
      return reply->SendFault(0, error, "", nullptr);
   Http::WriteText(reply, body);
   reply->EndReply();
}

class SoapServiceTest : public Http::HttpServerTest {
protected:
   void Serve(const std::string& path, const Answer& answer) {
      CreateSoapSvcOnHttp(Service::GetDefaultLogger(), _service, path, _soap);
      _handler = new ReadingHandler(answer);
      _soap->SetHandler(_handler);
      _soap->Start();
   }
   static std::string Post(const std::string& address, const std::string& body) {
      return "POST " + address + " HTTP/1.1\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
             body;
   }

   Ref<SoapSvc> _soap;
   Ref<ReadingHandler> _handler;
};

TEST_F(SoapServiceTest, AnswersWithAnEnvelope) {
   const struct {
      const char* name;
      Answer answer;
      int status;
      std::string text;
   } cases[] = {
      {"result", Echo, 200, BEFORE_CONTENT + "<a/>" + AFTER_CONTENT},
      {"fault in place of half a result",
       [](const std::string&, const std::string&, Reply* reply) {
          Http::WriteText(reply, "<half>");
          reply->BeginFaultReply();
          Http::WriteText(reply, "<soapenv:Fault/>");
          reply->EndFaultReply();
       },
       500, BEFORE_CONTENT + "<soapenv:Fault/>" + AFTER_CONTENT},
      {"whole fault",
       [](const std::string&, const std::string&, Reply* reply) {
          Http::WriteText(reply, "<half>");
          reply->SendFault(0, "a < b & c", "", nullptr);
          reply->EndReply();
          reply->SendFault(0, "too late", "", nullptr);
       },
       500, FaultText("a &lt; b &amp; c")},
      {"no end",
       [](const std::string&, const std::string&, Reply* reply) { Http::WriteText(reply, "<half>"); }, 500,
       FaultText("The request ended without a reply")},
      {"exception", [](const std::string&, const std::string&, Reply*) { throw 42; }, 500,
       FaultText("The request ended without a reply")},
   };
   for (const auto& item : cases) {
      SCOPED_TRACE(item.name);
      Serve("/soap", item.answer);
      WireResponse response = Ask(Post("/soap", "<a/>"));
      EXPECT_EQ(item.status, response.status);
      EXPECT_EQ("text/xml; charset=utf-8", response.headers["content-type"]);
      EXPECT_EQ(item.text, response.body);
      _soap->Stop();
   }
}

TEST_F(SoapServiceTest, ServesItsPathAndWhatLiesBelow) {
   Serve("/soap", Echo);
   const struct {
      std::string request;
      int status;
   } cases[] = {
      {Post("/soap", ""), 200},
      {Post("/soap/", ""), 200},
      {Post("/soap/x?y=/z", ""), 200},
      {Post("/soap?x", ""), 200},
      {Post("/soapx", ""), 404},
      {Post("/", ""), 404},
      {"GET /soap HTTP/1.1\r\n\r\n", 405},
      {"PUT /soap HTTP/1.1\r\n\r\n", 405},
      {"GET /service HTTP/1.1\r\n\r\n", 404},
   };
   for (const auto& item : cases)
      EXPECT_EQ(item.status, Ask(item.request).status) << item.request;

   // The number of the run tells clients that the server was started anew.
   const std::string infoRequest = "GET /soap/service HTTP/1.1\r\n\r\n";
   WireResponse info = Ask(infoRequest);
   EXPECT_EQ("text/xml; charset=utf-8", info.headers["content-type"]);
   EXPECT_EQ(0u, info.headers.count("set-cookie"));
   EXPECT_THAT(info.body,
               testing::MatchesRegex("<\\?xml version=\"1.0\" encoding=\"UTF-8\"\\?><service><instanceId>"
                                     "[-0-9a-f]{36}</instanceId></service>"));
   EXPECT_EQ(info.body, Ask(infoRequest).body);
   _soap->Start();
   EXPECT_NE(info.body, Ask(infoRequest).body);
}

TEST_F(SoapServiceTest, TellsWhenNoSessionCanBeHad) {
   Serve("", Echo);
   for (auto [result, status] : {std::pair(-1, 503), std::pair(2, 401)}) {
      const int given = result;
      Http::SetSessionResolver(
         [given](Http::Request*, const std::string&, Http::Response*, Ref<Session>&) { return given; });
      EXPECT_EQ(status, Ask(Post("/any/where", "")).status);
   }
   Http::SetSessionResolver(Http::SessionResolver());
   EXPECT_EQ(200, Ask(Post("/any/where", "")).status);
   EXPECT_EQ(200, Ask("GET /any/service HTTP/1.1\r\n\r\n").status);
}

TEST_F(SoapServiceTest, ReadsSlowBodiesWithoutWaiting) {
   Serve("/", Echo);
   const int count = 50;
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 0; i < count; ++i) {
      clients.push_back(std::make_unique<RawClient>(GetPort()));
      clients.back()->Send("POST / HTTP/1.1\r\nSOAPAction: \"urn:a\"\r\nContent-Length: 36\r\n\r\n");
   }
   for (const std::string piece : {"<a>", "0123456789", "0123456789", "012345678", "</a>"}) {
      for (auto& client : clients)
         client->Send(piece);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
   }
   for (auto& client : clients) {
      EXPECT_EQ(BEFORE_CONTENT + "<a>01234567890123456789012345678</a>" + AFTER_CONTENT,
                client->Receive().body);
   }
   EXPECT_EQ("\"urn:a\" none", _handler->GetHeaders());
}

// Notes each piece of a body, with a "!" when it is known to be the last. Like the dispatcher of calls, its
// reads only borrow it.
class PieceHandler : public virtual SoapRequestHandler, public ObjectImpl {
public:
   PieceHandler(Event& hasPiece, Event& isGone) : _hasPiece(hasPiece), _isGone(isGone) {}
   ~PieceHandler() override { _isGone.Report(); }

   void HandleRequest(SoapRequest* request, Reply* reply, Session*) override { Read(request, reply); }

private:
   void Read(SoapRequest* request, const Ref<Reply>& reply) {
      request->ReadBody(_buffer, sizeof _buffer, [this, reply](SoapRequest* request, Exception*, int count) {
         if (count <= 0)
            return reply->EndReply();
         Http::WriteText(reply, std::string(_buffer, count) + (request->IsBodyRead() ? "!" : ","));
         _hasPiece.Report();
         Read(request, reply);
      });
   }

   Event& _hasPiece;
   Event& _isGone;
   char _buffer[4];
};

TEST_F(SoapServiceTest, AReadKeepsItsHandlerAndKnowsTheLastPiece) {
   Event hasPiece, isGone;
   CreateSoapSvcOnHttp(Service::GetDefaultLogger(), _service, _soap);
   _soap->SetHandler(new PieceHandler(hasPiece, isGone));
   _soap->Start();
   RawClient client(GetPort());
   client.Send("POST / HTTP/1.1\r\nContent-Length: 8\r\n\r\nab");
   ASSERT_TRUE(hasPiece.Wait());
   _soap->Stop();
   ASSERT_TRUE(isGone.StaysAway());
   client.Send("cdefgh");
   EXPECT_EQ(BEFORE_CONTENT + "ab,cdef,gh!" + AFTER_CONTENT, client.Receive().body);
   EXPECT_TRUE(isGone.Wait());
}

TEST_F(SoapServiceTest, TellsOfBodiesThatEndTooEarly) {
   Serve("/", Echo);
   RawClient client(GetPort());
   client.Send("POST / HTTP/1.1\r\nContent-Length: 36\r\n\r\n<a>0123456789");
   client.EndSending();
   WireResponse response = client.Receive();
   EXPECT_EQ(500, response.status);
   EXPECT_EQ(FaultText("The client hung up in the middle of its request"), response.body);
}

// Unfinished requests count, and so do those that wait for their answers.
TEST_F(SoapServiceTest, WhatRequestsHoldHasACeiling) {
   Configure({{"maxUnfinishedMegabytes", "1"}});
   Event isWaiting;
   std::mutex mutex;
   std::vector<Ref<Reply>> waiting;
   Serve("/", [&](const std::string& body, const std::string& error, Reply* reply) {
      if (!error.empty() || StringUtil::EndsWith(body, "end"))
         return Echo(body, error, reply);
      const std::lock_guard<std::mutex> lock(mutex);
      waiting.push_back(reply);
      isWaiting.Report();
   });
   const std::string large = Post("/", std::string(40000, 'x') + "end");  // five fit
   RawClient smallWait(GetPort()), largeWait(GetPort()), unfinished(GetPort());
   smallWait.Send(Post("/", "<wait/>"));
   largeWait.Send(Post("/", std::string(40000, 'x')));
   ASSERT_TRUE(isWaiting.Wait(2));
   unfinished.Send(large.substr(0, large.size() - 3));
   std::this_thread::sleep_for(std::chrono::milliseconds(1100));
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 0; i < 5; ++i)
      clients.emplace_back(std::make_unique<RawClient>(GetPort()))->Send(large.substr(0, large.size() - 3));
   EXPECT_TRUE(largeWait.IsClosed());
   EXPECT_TRUE(unfinished.IsClosed());
   for (auto& client : clients) {
      client->Send("end");
      EXPECT_EQ(200, client->Receive().status);
   }
   EXPECT_EQ(200, Ask(Post("/", std::string(200000, 'x') + "end")).status) << "one may take nearly all";

   const std::lock_guard<std::mutex> lock(mutex);
   waiting.clear();
   EXPECT_EQ(500, smallWait.Receive().status);
}

TEST_F(SoapServiceTest, WhatRequestsHoldCountsUntilItIsFreed) {
   Configure({{"maxUnfinishedMegabytes", "1"}});
   Event isRead;
   std::mutex mutex;
   std::vector<Ref<Reply>> waiting;
   Serve("/", [&](const std::string&, const std::string& error, Reply* reply) {
      const std::lock_guard<std::mutex> lock(mutex);
      if (error.empty())
         waiting.push_back(reply);  // also when its client has had to give way
      isRead.Report();
   });
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 1; i <= 30; ++i) {
      clients.emplace_back(std::make_unique<RawClient>(GetPort()))->Send(Post("/", std::string(40000, 'x')));
      ASSERT_TRUE(isRead.Wait(i));
   }
   const std::lock_guard<std::mutex> lock(mutex);
   EXPECT_GE(waiting.size(), 5u);  // five fit
   EXPECT_LE(waiting.size(), 15u);
   waiting.clear();
}

TEST_F(SoapServiceTest, AnswersCountWhileTheyAreWritten) {
   Configure({{"maxUnfinishedMegabytes", "20"}});
   std::string text;
   for (int i = 0; text.size() < 6000000; ++i)
      text += std::to_string(i) + ' ';
   const int calls = 10;
   Event hasWritten, mayEnd, hasEnded;
   std::atomic<int> written{0};
   Serve("/", [&](const std::string&, const std::string&, Reply* reply) {
      try {
         Http::WriteText(reply, text);
         ++written;
      } catch (const CanceledException&) {
      }
      hasWritten.Report();
      mayEnd.Wait();      // also in cancelled calls, whose text counts no more
      reply->EndReply();  // to no avail when it was cancelled
      hasEnded.Report();
   });
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 1; i <= calls; ++i) {
      clients.emplace_back(std::make_unique<RawClient>(GetPort()))->Send(Post("/", ""));
      EXPECT_TRUE(hasWritten.Wait(i));
   }
   EXPECT_GE(written, 2);
   EXPECT_LE(written, 3);
   mayEnd.Report();
   int answered = 0;
   for (auto& client : clients) {
      if (client->IsClosed())
         continue;
      ++answered;
      EXPECT_EQ(BEFORE_CONTENT + text + AFTER_CONTENT, client->Receive().body);
   }
   EXPECT_EQ(written, answered);
   EXPECT_TRUE(hasEnded.Wait(calls));
}

TEST_F(SoapServiceTest, AnAnswerCountsForLittleMoreThanItsText) {
   Configure({{"maxUnfinishedMegabytes", "20"}});
   const std::string line(1000, 'x');
   const int calls = 8;
   Event hasWritten;
   std::mutex mutex;
   std::vector<Ref<Reply>> written;
   Serve("/", [&](const std::string&, const std::string&, Reply* reply) {
      for (int i = 0; i < 1400; ++i)
         Http::WriteText(reply, line);
      const std::lock_guard<std::mutex> lock(mutex);
      written.push_back(reply);
      hasWritten.Report();
   });
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 0; i < calls; ++i)
      clients.emplace_back(std::make_unique<RawClient>(GetPort()))->Send(Post("/", ""));
   EXPECT_TRUE(hasWritten.Wait(calls));
   const std::lock_guard<std::mutex> lock(mutex);
   written.clear();
}

// A call may go on waiting for as long as its session is there.
TEST_F(SoapServiceTest, WhoLeavesALargeRequestBehindLosesItsSession) {
   Configure({{"stallTimeout", "1"}});
   for (const int size : {1000, 1000000}) {
      Event hasCome;
      Ref<Reply> waiting;
      Serve("/", [&](const std::string&, const std::string&, Reply* reply) {
         waiting = reply;
         hasCome.Report();
      });
      {
         RawClient client(GetPort());
         client.HurryToVanish();
         client.Send(Post("/", std::string(size, 'x')));
         ASSERT_TRUE(hasCome.Wait());
      }
      const bool isLost = Eventually([&] { return !_handler->IsSessionOpen(); }, std::chrono::seconds(4));
      EXPECT_EQ(size != 1000, isLost);
   }
}

TEST_F(SoapServiceTest, OfTwoAnswersAtOnceOneCounts) {
   Serve("/", [](const std::string&, const std::string&, Reply* reply) {
      std::thread rival([reply] { reply->SendFault(0, std::string(2000, 'a'), "", nullptr); });
      reply->SendFault(0, std::string(2000, 'b'), "", nullptr);
      rival.join();
   });
   RawClient client(GetPort());
   for (int i = 0; i < 100; ++i) {
      client.Send(Post("/", ""));
      ASSERT_THAT(client.Receive().body,
                  testing::AnyOf(FaultText(std::string(2000, 'a')), FaultText(std::string(2000, 'b'))));
   }
}

TEST_F(SoapServiceTest, CompletesAReadWhoseRequestIsAnsweredMeanwhile) {
   // Answers as soon as it waits for the rest of the body.
   class Hasty : public virtual SoapRequestHandler, public ObjectImpl {
   public:
      void HandleRequest(SoapRequest* request, Reply* reply, Session*) override {
         request->ReadBody(
            buffer, sizeof buffer, [this, reply = Ref<Reply>(reply)](SoapRequest* request, auto, auto) {
               request->ReadBody(buffer, sizeof buffer, [this](SoapRequest*, Exception* error, int) {
                  outcome.set_value(error ? error->GetMessage() : "");
               });
               System::GetThreadPool()->QueueWork([reply] { reply->EndReply(); });
            });
      }
      char buffer[100];
      std::promise<std::string> outcome;
   };
   Ref<Hasty> handler(new Hasty);
   CreateSoapSvcOnHttp(Service::GetDefaultLogger(), _service, _soap);
   _soap->SetHandler(handler);
   _soap->Start();
   EXPECT_EQ(200, Ask("POST / HTTP/1.1\r\nContent-Length: 36\r\n\r\n<a>").status);
   EXPECT_THAT(handler->outcome.get_future().get(), testing::HasSubstr("answered"));
}

// Runs a service on pipes in the place of standard input and output.
std::string RunOnConsole(SoapSvc* service, const std::string& input) {
   int in[2], out[2];
   EXPECT_EQ(0, pipe(in) + pipe(out));
   EXPECT_EQ(static_cast<ssize_t>(input.size()), write(in[1], input.data(), input.size()));
   close(in[1]);
   std::fflush(stdout);
   const int ownInput = dup(STDIN_FILENO), ownOutput = dup(STDOUT_FILENO);
   dup2(in[0], STDIN_FILENO);
   dup2(out[1], STDOUT_FILENO);
   service->Start();
   dup2(ownInput, STDIN_FILENO);
   dup2(ownOutput, STDOUT_FILENO);
   for (int file : {in[0], out[1], ownInput, ownOutput})
      close(file);
   std::string text(65536, '\0');
   text.resize(read(out[0], &text[0], text.size()));
   close(out[0]);
   return text;
}

TEST(SoapConsoleTest, ServesOneRequest) {
   const std::string okHead = "Status: 200 OK\r\nContent-Type: text/xml\r\n\r\n";
   const std::string faultHead = "Status: 500 Internal Server Error\r\nContent-Type: text/xml\r\n\r\n";
   Ref<ReadingHandler> handler(new ReadingHandler(Echo));
   Ref<SoapSvc> cgi, stdio;
   CreateCgiSoapSvc(Service::GetDefaultLogger(), cgi);
   CreateSoapSvcOnStdio(Service::GetDefaultLogger(), stdio);
   cgi->SetHandler(handler);
   stdio->SetHandler(handler);

   EXPECT_EQ(okHead + BEFORE_CONTENT + "<a>0123456789</a>" + AFTER_CONTENT,
             RunOnConsole(stdio, "<a>0123456789</a>"));
   EXPECT_EQ("none none", handler->GetHeaders());

   setenv("CONTENT_LENGTH", "17", 1);
   setenv("HTTP_SOAPACTION", "urn:a", 1);
   setenv("HTTP_USER_AGENT", "test/1", 1);
   EXPECT_EQ(okHead + BEFORE_CONTENT + "<a>0123456789</a>" + AFTER_CONTENT,
             RunOnConsole(cgi, "<a>0123456789</a>not of the request"));
   EXPECT_EQ("urn:a test/1", handler->GetHeaders());
   EXPECT_EQ(faultHead + FaultText("The request ends before its stated length"), RunOnConsole(cgi, "<a>01"));
   for (const char* length : {"many", "-1"}) {
      setenv("CONTENT_LENGTH", length, 1);
      EXPECT_EQ(faultHead + FaultText("CONTENT_LENGTH is no length"), RunOnConsole(cgi, "<a/>"));
   }
   unsetenv("CONTENT_LENGTH");
   EXPECT_EQ(okHead + BEFORE_CONTENT + AFTER_CONTENT, RunOnConsole(cgi, "not of the request"));
   setenv("HTTP_TRANSFER_ENCODING", "chunked", 1);
   EXPECT_EQ(okHead + BEFORE_CONTENT + "<a/>" + AFTER_CONTENT, RunOnConsole(cgi, "<a/>"));
   for (const char* name : {"HTTP_TRANSFER_ENCODING", "HTTP_SOAPACTION", "HTTP_USER_AGENT"})
      unsetenv(name);
}

TEST(SoapBodyTest, FindsTheCall) {
   Ref<Reader> reader;
   Ref<Xml::ElementNode> call;
   Ref<Xml::Node> document;
   std::string ns;
   const auto parse = [&](const std::string& text) {
      CreateStringReader(text, reader);
      ParseSoapBody(Service::GetDefaultLogger(), reader, call, document, ns);
   };
   const std::string start = "<e:Envelope xmlns:e='http://schemas.xmlsoap.org/soap/envelope/'>";
   parse(start + "<e:Header><x/></e:Header>\n<e:Body>\n <Login xmlns='urn:demo'/><x/></e:Body></e:Envelope>");
   EXPECT_EQ("Login", call->GetName());
   EXPECT_EQ("urn:demo", ns);
   EXPECT_TRUE(NarrowToType<Xml::Document>(document) != nullptr);

   EXPECT_THROW(parse(start + "<e:Body>"), Xml::XMLParseException);
   for (const std::string text : {"<Envelope><Body><x/></Body></Envelope>", "<x/>"})
      EXPECT_THROW(parse(text), InvalidArgumentException) << text;
   EXPECT_THROW(parse(start + "<Body><x/></Body></e:Envelope>"), InvalidArgumentException);
   EXPECT_THROW(parse(start + "<e:Body> </e:Body></e:Envelope>"), InvalidArgumentException);
}

}  // namespace
}  // namespace Soap
}  // namespace Lumarin
