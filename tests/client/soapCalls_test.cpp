#include <gmock/gmock.h>

#include <lumarin/app.h>
#include <qadel/core/faults.h>
#include <tavor/box.h>
#include <tavor/soapDeserialize.h>
#include <tavor/stubBackedObject.h>

#include "clients.h"
#include "support/signedRequest.h"

namespace {

using Lumarin::Ref;
using Lumarin::Soap::InvalidResponseException;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using namespace Tavor;

const ScriptedServer::Script STALL = [](Peer& peer) { peer.Stall(); };

ScriptedServer::Script Always(const std::string& response) {
   return ScriptedServer::Answering([response](const std::string&) { return response; });
}

class SoapCalls : public testing::Test {
protected:
   SoapCalls() { CreateSoapStubAdapter("127.0.0.1", _port, "/soap", GetRackVersion(), _adapter); }
   ~SoapCalls() override { _adapter->Close(); }

   Host _host;
   const int _port = _host.Listen();
   Ref<StubAdapter> _adapter;
};

TEST_F(SoapCalls, GiveResultsPropertiesAndFaults) {
   const Ref<Rack::DeviceStub> device = MakeStub(_adapter);
   EXPECT_EQ(device->Echo("a<b"), "a<b");
   EXPECT_EQ(device->GetFirmware(), "4.2");
   EXPECT_EQ(Unbox<std::string>(StartEcho(_adapter).Get()), "eth0");

   _host.device->run = [] { throw Rack::Busy::Exception(new Rack::Busy("an update")); };
   try {
      device->Run();
      ADD_FAILURE();
   } catch (const Rack::Busy::Exception& e) {
      EXPECT_EQ(Lumarin::NarrowToType<Rack::Busy>(e.GetFault())->GetWith(), "an update");
   }
   Outcome run;
   device->Run(run.GetCompletion(), run.item);
   EXPECT_THROW(run.Get(), Rack::Busy::Exception);
   EXPECT_FALSE(run.item->Cancel());
   EXPECT_THROW(MakeStub(_adapter, "device-8")->Run(), Fault::ManagedObjectNotFound::Exception);
}

TEST_F(SoapCalls, OfOneAdapterShareASession) {
   std::vector<std::string> sessions;
   std::mutex lock;
   _host.device->run = [&] {
      const std::lock_guard<std::mutex> guard(lock);
      sessions.push_back(GetCurrentActivation()->_session->GetId());
   };
   MakeStub(_adapter)->Run();
   MakeStub(_adapter)->Run();
   MakeStub(Client().Connect(_port))->Run();
   const std::lock_guard<std::mutex> guard(lock);
   EXPECT_EQ(sessions[0], sessions[1]);
   EXPECT_NE(sessions[0], sessions[2]);
}

TEST_F(SoapCalls, AreSignedWhenTheContextHasAKey) {
   const TestSupport::Identity service("sts"), holder("admin");
   std::atomic<int> proven{0};
   _host.device->run = [&] {
      boost::shared_ptr<const Quillet::SamlToken> token;
      proven += GetCurrentActivation()->FindSamlToken({service.GetCertificate()}, token);
   };
   const Ref<Rack::DeviceStub> device = MakeStub(_adapter);
   device->_SetRequestContext(TestSupport::MakeSigningContext(service, holder));
   device->Run();
   Outcome run;
   device->Run(run.GetCompletion(), run.item);
   run.Get();
   EXPECT_EQ(proven, 2);
}

TEST_F(SoapCalls, ThatCannotBeWrittenFailBeforeTheyAreSent) {
   const Ref<Rack::DeviceStub> device = MakeStub(_adapter);
   try {
      device->Configure(nullptr);
      ADD_FAILURE();
   } catch (const Fault::InvalidRequest::Exception& e) {
      EXPECT_EQ(e.GetFault()->GetMsg(),
                "Cannot write the call of configure for version rack.version.version1");
   }
   Outcome outcome;
   device->Configure(nullptr, outcome.GetCompletion(), outcome.item);
   EXPECT_THROW(outcome.Get(), Fault::InvalidRequest::Exception);
   EXPECT_FALSE(outcome.item->Cancel());

   const InvokeContextOnStack scope(GetRackVersion(), "no name", "x");
   EXPECT_THROW(device->Run(), Lumarin::InvalidArgumentException) << "the header's failures pass as they are";
}

TEST_F(SoapCalls, ReachAnObjectThroughOneThatStandsForIt) {
   Ref<ManagedObject> standIn;
   CreateStubBackedManagedObject("rack-2/device-7", MakeStub(_adapter), standIn);
   EXPECT_EQ(standIn->_GetRef()->ToString(), "rack.Device:rack-2/device-7");
   _host.server->RegisterManagedObject(standIn);

   const Ref<Rack::DeviceStub> device = MakeStub(Client().Connect(_port), "rack-2/device-7");
   EXPECT_EQ(device->Echo("eth0"), "eth0");
   EXPECT_EQ(device->GetFirmware(), "4.2");
   Ref<Any> fetched;
   Lumarin::NarrowToType<PropertyProvider>(standIn)->_FetchProperty(
      GetMoType<Rack::Device>()->GetProperty("firmware"), fetched);
   EXPECT_EQ(Unbox<std::string>(fetched), "4.2");
   _host.device->run = [] { throw Rack::Busy::Exception(new Rack::Busy("an update")); };
   EXPECT_THROW(device->Run(), Rack::Busy::Exception);
   _adapter->Close();
   EXPECT_THROW(device->Run(), Fault::SystemError::Exception);
   _host.server->UnregisterManagedObject(standIn);
}

TEST(SoapRequests, LookLikeThis) {
   std::mutex lock;
   std::string seen;
   ScriptedServer server(ScriptedServer::Answering([&](const std::string& request) {
      const std::lock_guard<std::mutex> guard(lock);
      seen = request;
      return MakeResponse("", "404 Not Found");
   }));
   const auto send = [&](int version, auto invoke) {
      Client client;
      client.version = version;
      Lumarin::RefVector<Any> args;
      Ref<Any> result;
      const Ref<Stub> stub = MakeStub(client.Connect(server.GetPort()));
      EXPECT_ANY_THROW((stub.Get()->*invoke)(GetMoType<Rack::Device>()->GetMethod("update"), args, result));
      const std::lock_guard<std::mutex> guard(lock);
      return seen;
   };
   EXPECT_EQ(send(2, &Stub::_Invoke_Task),
             "POST /soap HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.GetPort()) +
                "\r\nContent-Type: text/xml; charset=utf-8\r\nSOAPAction: \"urn:rack/2.0\"\r\n"
                "Content-Length: 408\r\n\r\n"
                "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
                " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
                " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
                " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n"
                "<soapenv:Body>\n"
                "<Update_Task xmlns=\"urn:rack\"><_this type=\"Device\">device-7</_this></Update_Task>\n"
                "</soapenv:Body>\n"
                "</soapenv:Envelope>");
   const std::string plain = send(1, &Stub::_Invoke);
   EXPECT_THAT(plain, HasSubstr("\r\nSOAPAction: \"\"\r\n"));
   EXPECT_THAT(plain, HasSubstr("<Update xmlns"));
}

TEST(SoapReplies, ThatMakeNoSenseThrow) {
   std::string elements;
   for (int i = 0; i < 200000; i++)
      elements += "<a/>";
   const std::pair<std::string, std::string> cases[] = {
      {MakeResponse(GetEchoReply("a"), "503 Back Soon"), "Invalid response code: 503 Back Soon"},
      {MakeResponse("<a>\n<b></a>", "500 Error"), "at line number 2, "},
      {MakeResponse("<a>" + elements + "</a>", "500 Error"),
       "at line number 1, The document has too many nodes"},
      {MakeResponse("<a/>", "500 Error"), "Missing Body"},
      {MakeResponse("<a><Body/></a>", "500 Error"), "Missing Fault"}};
   for (const auto& [response, expected] : cases) {
      ScriptedServer server(Always(response));
      const Ref<StubAdapter> adapter = Client().Connect(server.GetPort());
      EXPECT_THAT(GetThrown<InvalidResponseException>([&] { MakeStub(adapter)->Echo("a"); }),
                  StartsWith(expected));
      EXPECT_THAT(GetThrown<InvalidResponseException>([&] { StartEcho(adapter).Get(); }),
                  StartsWith(expected));
   }
}

TEST(SoapReplies, WithAFaultWithoutDetailGiveItsText) {
   ScriptedServer server(Always(MakeResponse(
      InEnvelope("<s:Fault><faultcode>s:Client</faultcode><faultstring>No such port</faultstring></s:Fault>"),
      "500 Error")));
   try {
      MakeStub(Client().Connect(server.GetPort()))->Run();
      ADD_FAILURE();
   } catch (const Fault::SystemError::Exception& e) {
      EXPECT_EQ(e.GetFault()->GetMsg(), "No such port");
   }
}

TEST(SoapReplies, WithAPropertyOfAnotherTypeAreRefused) {
   ScriptedServer server(
      Always(MakeResponse(InEnvelope("<FetchResponse xmlns=\"urn:rack\"><returnval xsi:type=\"Port\">"
                                     "<key>eth0</key></returnval></FetchResponse>"))));
   const Ref<Rack::DeviceStub> device = MakeStub(Client().Connect(server.GetPort()));
   Ref<Rack::Config> config;
   EXPECT_THROW(device->GetConfig(config), Lumarin::TypeMismatchException);
   Outcome outcome;
   device->GetConfig(outcome.GetCompletion(), outcome.item);
   EXPECT_THROW(outcome.Get(), Lumarin::TypeMismatchException);
}

TEST(SoapReplies, WithAFaultOfALaterVersionEndInNotFound) {
   ScriptedServer server(Always(MakeResponse(GetFaultReply("Overheated", ""), "500 Error")));
   Client client;
   EXPECT_THROW(MakeStub(client.Connect(server.GetPort()))->Run(), Lumarin::NotFoundException);
   client.version = 2;
   EXPECT_THROW(MakeStub(client.Connect(server.GetPort()))->Run(), Rack::Overheated::Exception);
}

TEST(SoapReplies, WithAnUnreadableResultFailInTwoWays) {
   CapturedLog log;
   ScriptedServer server(Always(MakeResponse(InEnvelope("<EchoResponse xmlns=\"urn:rack\"/>"))));
   Client client;
   client.logMask = ~0u;
   const Ref<StubAdapter> adapter = client.Connect(server.GetPort());
   const std::string text = GetThrown<InvalidResponseException>([&] { MakeStub(adapter)->Echo("a"); });
   EXPECT_THAT(text, HasSubstr("The return value was empty"));
   EXPECT_THROW(StartEcho(adapter).Get(), Fault::SystemError::Exception);

   const std::string from = " response from [127.0.0.1:" + std::to_string(server.GetPort()) + "]: echo";
   EXPECT_THAT(log.GetLines(), Contains(EndsWith("]: Received SOAP" + from)));
   EXPECT_THAT(log.GetLines(), Contains(EndsWith("]: Received soap" + from)));
   EXPECT_THAT(log.GetLines(), Contains(HasSubstr("]: Error deserializating SOAP response body: ")));
   EXPECT_THAT(log.GetLines(), testing::Each(HasSubstr(" tavor.soapStub[")));
}

class FunctionFilter : public virtual ResultFilter, public Lumarin::ObjectImpl {
public:
   void FilterResult(ManagedMethod* method, Any* result, MissingFields&, StubAdapter* adapter) override {
      filter(method, result, adapter);
   }
   std::function<void(ManagedMethod*, Any*, StubAdapter*)> filter;
};

TEST(SoapReplies, PassTheResultFilter) {
   ScriptedServer server(Always(MakeResponse(GetEchoReply("eth0"))));
   const Ref<FunctionFilter> filter(new FunctionFilter());
   Client client;
   client.filter = filter;
   const Ref<StubAdapter> adapter = client.Connect(server.GetPort());
   filter->filter = [&](ManagedMethod* method, Any* result, StubAdapter* caller) {
      EXPECT_EQ(caller, adapter);
      throw std::runtime_error(method->GetName() + " gave " + Unbox<std::string>(result));
   };
   EXPECT_THROW(MakeStub(adapter)->Echo("a"), std::runtime_error);
   EXPECT_EQ(GetThrown<Lumarin::Exception>([&] { StartEcho(adapter).Get(); }), "echo gave eth0");
}

// Can't be copied, like any failure when memory has run out.
class UniqueException : public Lumarin::Exception {
public:
   UniqueException() : Exception("only this one") {}
   Exception* Clone() const override { throw std::bad_alloc(); }
};

TEST(SoapReplies, WhoseFailureCannotBeCopiedEndTheirCallsToo) {
   ScriptedServer server(Always(MakeResponse(GetEchoReply("eth0"))));
   const Ref<FunctionFilter> filter(new FunctionFilter());
   filter->filter = [](ManagedMethod*, Any*, StubAdapter*) { throw UniqueException(); };
   Client client;
   client.filter = filter;
   const Ref<StubAdapter> adapter = client.Connect(server.GetPort());
   Event ended;
   const auto completion = [&](Lumarin::System::ScheduledItem*, Lumarin::Exception* error, Any* result) {
      EXPECT_STREQ(error->what(), "only this one");
      EXPECT_EQ(result, nullptr);
      ended.Report();
   };
   Ref<Lumarin::System::ScheduledItem> item;
   MakeStub(adapter)->Echo("a", completion, item);
   EXPECT_TRUE(ended.Wait());
}

TEST(SoapStubAdapter, CancelsOneCall) {
   ScriptedServer server(STALL);
   const Ref<StubAdapter> adapter = Client().Connect(server.GetPort());
   const Outcome first = StartEcho(adapter), second = StartEcho(adapter);
   EXPECT_TRUE(first.item->Cancel());
   EXPECT_THROW(first.Get(), Lumarin::CanceledException);
   EXPECT_FALSE(first.item->Cancel());
   EXPECT_FALSE(first.EndsAgain());
   EXPECT_FALSE(second.HasEnded());
}

TEST(SoapStubAdapter, EndsItsCallsWithTheReasonAndTakesNoMore) {
   CapturedLog log;
   ScriptedServer server(STALL);
   Client client;
   client.logMask = Lumarin::Service::Logger::Warning | Lumarin::Service::Logger::Info;
   const Ref<StubAdapter> adapter = client.Connect(server.GetPort());
   const Outcome outcome = StartEcho(adapter);
   std::thread blocked([&] { EXPECT_THROW(MakeStub(adapter)->Run(), Lumarin::NotFoundException); });
   EXPECT_TRUE(Eventually([&] { return server.GetAccepted() == 2; }));
   const Lumarin::NotFoundException reason("rack");
   adapter->Terminate(&reason);
   blocked.join();
   EXPECT_THROW(outcome.Get(), Lumarin::NotFoundException);
   EXPECT_TRUE(Eventually([&] { return server.GetOpen() == 0; }));

   const std::string name = "127.0.0.1:" + std::to_string(server.GetPort());
   const std::vector<std::string> lines = log.GetLines();
   EXPECT_THAT(lines.at(0), EndsWith("Resetting stub adapter for server " + name + " : Closed"));
   EXPECT_THAT(lines, Contains(EndsWith("Terminating invocation: server=" + name +
                                        ", moref=rack.Device:device-7, method=echo")));
   adapter->Close();
   EXPECT_EQ(log.GetLines(), lines);
   EXPECT_THROW(MakeStub(adapter)->Run(), Lumarin::InvalidStateException);
   EXPECT_THROW(StartEcho(adapter), Lumarin::InvalidStateException);
   Ref<Lumarin::Http::UserAgent> agent;
   Lumarin::NarrowToType<SoapStubAdapter>(adapter)->GetUserAgent(agent);
   EXPECT_EQ(agent, nullptr);
}

TEST(SoapStubAdapter, IsNotKeptByItsCalls) {
   ScriptedServer server(STALL);
   const Outcome outcome = StartEcho(Client().Connect(server.GetPort()));
   EXPECT_THROW(outcome.Get(), Lumarin::CanceledException);
}

TEST(SoapStubAdapter, LeavesNothingOfACallWhoseTimeIsOver) {
   CapturedLog log;
   ScriptedServer server(STALL);
   Client client;
   client.blockingTimeout = 50000;
   client.logMask = Lumarin::Service::Logger::Warning;
   const Ref<StubAdapter> adapter = client.Connect(server.GetPort());
   const long long start = Lumarin::System::GetMonotonicTime();
   std::vector<std::thread> threads;
   for (int i = 0; i < 20; i++)
      threads.emplace_back([&] { EXPECT_THROW(MakeStub(adapter)->Run(), Lumarin::TimeoutException); });
   for (std::thread& thread : threads)
      thread.join();
   EXPECT_GE(Lumarin::System::GetMonotonicTime() - start, 50000);
   EXPECT_TRUE(Eventually([&] { return server.GetOpen() == 0; }));
   adapter->Close();
   EXPECT_THAT(log.GetLines(), Not(Contains(HasSubstr("Terminating invocation"))));
}

// Passes everything on to a real agent, and lets a test step in.
class WatchedAgent : public virtual Lumarin::Http::UserAgent, public Lumarin::ObjectImpl {
public:
   explicit WatchedAgent(int port) {
      Lumarin::Ref<Lumarin::Http::ConnectionSpec> spec;
      Lumarin::Http::CreateTcpConnectionSpec("127.0.0.1", port, spec);
      Lumarin::Http::CreateHttpUserAgent(spec, nullptr, nullptr, _real);
   }

   void SendRequest(Lumarin::Http::ClientRequest* request, const Lumarin::Http::RequestDone& done,
                    Ref<Lumarin::Http::PendingRequestItem>& item) override {
      beforeSending();
      _real->SendRequest(request, done, item);
      afterSending();
   }
   void WaitForResponse(Lumarin::Http::PendingRequestItem* item, long long timeout,
                        Ref<Lumarin::Http::ClientResponse>& response) override {
      lastTimeout = timeout;
      _real->WaitForResponse(item, timeout, response);
   }
   void Reset() override { _real->Reset(); }
   Lumarin::Http::ConnectionSpec* GetConnectionSpec() override { return _real->GetConnectionSpec(); }
   Lumarin::Http::CookieStore* GetCookieStore() override { throw Lumarin::NotSupportedException(); }
   void GetBindingInfo(const std::type_info&, Ref<Lumarin::System::BindingInfo>&,
                       Ref<Lumarin::System::BindingInfo>&) override {}

   std::function<void()> beforeSending = [] {}, afterSending = [] {};
   long long lastTimeout = 0;

private:
   Ref<UserAgent> _real;
};

TEST(SoapStubAdapter, EndsACallThatWasSentWhileItWasClosed) {
   ScriptedServer server(STALL);
   const Ref<WatchedAgent> agent(new WatchedAgent(server.GetPort()));
   const Ref<StubAdapter> adapter = Client().Connect(agent);
   agent->afterSending = [&] {
      const Lumarin::NotFoundException reason;
      adapter->Terminate(&reason);
   };
   EXPECT_THROW(StartEcho(adapter).Get(), Lumarin::NotFoundException);
}

// As when it is closed at that moment.
TEST(SoapStubAdapter, GivesNoHandleForACallThatIsRefused) {
   ScriptedServer server(STALL);
   const Ref<WatchedAgent> agent(new WatchedAgent(server.GetPort()));
   const Ref<StubAdapter> adapter = Client().Connect(agent);
   agent->beforeSending = [] { throw Lumarin::InvalidStateException(); };
   Outcome outcome;
   EXPECT_THROW(MakeStub(adapter)->Echo("eth0", outcome.GetCompletion(), outcome.item),
                Lumarin::InvalidStateException);
   EXPECT_EQ(outcome.item, nullptr);
}

TEST(SoapStubAdapter, RecordsNoCallThatHasEndedAlready) {
   CapturedLog log;
   ScriptedServer server(Always(MakeResponse(GetEchoReply("eth0"))));
   const Ref<WatchedAgent> agent(new WatchedAgent(server.GetPort()));
   Client client;
   client.logMask = Lumarin::Service::Logger::Warning;
   const Ref<StubAdapter> adapter = client.Connect(agent);
   Outcome outcome;
   agent->afterSending = [&] { outcome.Get(); };
   MakeStub(adapter)->Echo("eth0", outcome.GetCompletion(), outcome.item);
   adapter->Close();
   EXPECT_THAT(log.GetLines(), testing::IsEmpty());
}

TEST(SoapStubAdapter, SurvivesAPingThatCannotStart) {
   CapturedLog log;
   ScriptedServer server(STALL);
   Client client;
   client.pingInterval = 0;
   client.pingTimeout = 60000000;
   client.logMask = Lumarin::Service::Logger::Error;
   const Ref<StubAdapter> adapter = client.Connect(Ref<WatchedAgent>(new WatchedAgent(server.GetPort())));
   EXPECT_THROW(MakeStub(adapter)->Run(), Lumarin::CanceledException);
   EXPECT_TRUE(Eventually([&] { return log.GetLines().size() == 2; }));
   EXPECT_THAT(log.GetLines(),
               testing::UnorderedElementsAre(EndsWith("service state request failed to start: Not Supported"),
                                             EndsWith(" : service state request failed: Not Supported")));
}

TEST(SoapStubAdapter, TakesItsTimesFromTheCallerOrTheSettings) {
   const std::string key = "tavor/soapStubAdapter/blockingTimeoutSeconds";
   const struct {
      Lumarin::Optional<long long> given;
      const char* configured;
      long long expected;
      std::string logged;
   } cases[] = {
      {{}, nullptr, 1800000000, ""},
      {5, "45", 5, ""},
      {-1, "45", -1, ""},
      {{}, "45", 45000000, ""},
      {{}, "0", 0, ""},
      {{}, "-1", -1, ""},
      {{}, "9223372036854775807", 9223372036854000000, ""},
      {{}, "-7", 1800000000, "4 : " + key + " out of range: -7, ignoring and using default:1800"},
      {{}, "soon", 1800000000, "4 : " + key + " out of range: soon, ignoring and using default:1800"}};
   const ReservedPort closed;
   Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   for (const auto& row : cases) {
      CapturedLog log;
      if (row.configured != nullptr)
         settings->SetString(key, row.configured);
      const Ref<WatchedAgent> agent(new WatchedAgent(closed.GetPort()));
      Client client;
      client.blockingTimeout = row.given;
      EXPECT_ANY_THROW(MakeStub(client.Connect(agent))->Run());
      EXPECT_EQ(agent->lastTimeout, row.expected);
      EXPECT_EQ(log.GetLines().empty() ? "" : log.GetLines()[0], row.logged);
      settings->Remove(key);
   }

   Client client;
   client.pingInterval = -2;
   EXPECT_EQ(GetThrown<Lumarin::InvalidArgumentException>([&] { client.Connect(closed.GetPort()); }),
             "Invalid argument : negative SoapStubAdapter pingInterval");
}

// Each costs the server four bytes, and this side as much as a whole configuration.
TEST(SoapReplies, OfNothingButEmptyObjectsEndAtACeiling) {
   std::string text = "<r xmlns=\"urn:rack\" xsi:type=\"ArrayOfConfig\">";
   for (int i = 0; i < 2000000; i++)
      text += "<a/>";
   CapturedLog log;
   Ref<Any> value;
   EXPECT_THROW(DeserializeSoapToObject(text + "</r>", value, GetRackVersion(), nullptr, nullptr),
                Fault::InvalidRequest::Exception);
   EXPECT_THAT(log.GetLines(), testing::ElementsAre(testing::HasSubstr("bytes of memory")));
}

}  // namespace
