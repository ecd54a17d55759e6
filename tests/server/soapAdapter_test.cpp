/*
 * Tests the SOAP adapter over real connections to the local host: its answers to good, broken,
 * cut, slow and large requests, its choice of a version, and what it keeps or frees. Helpers build
 * the call, the envelope and the HTTP request as plain text, a raw client sends them, and other
 * helpers cut the interesting part out of the response. The fixture registers a desk and starts an
 * adapter on a free port. Tests that change settings or add a validator stop that adapter first
 * and then listen again, which makes a new one on a new port.
 */
#include <atomic>
#include <cstring>
#include <thread>

#include <gmock/gmock.h>
#include <lumarin/app.h>
#include <qadel/core/faults.h>
#include <tavor/soapAdapter.h>

#include "desk.h"
#include "support/capturedLog.h"
#include "support/event.h"
#include "support/fileLimit.h"
#include "support/rawClient.h"
#include "support/users.h"

using Lumarin::Ref;
using Tavor::SoapAdapter;

namespace {

// Both texts are pasted in as they are, so a test can pass "</e:Body><e:Body>" to get two bodies.
// The envelope's start tag is 64 characters long and the header's is 10, which gives the columns
// 64 and 74 in TellsWhatIsWrongWithARequest; a change here moves them.
std::string MakeEnvelope(const std::string& header, const std::string& body) {
   return "<e:Envelope xmlns:e=\"http://schemas.xmlsoap.org/soap/envelope/\"><e:Header>" + header +
          "</e:Header><e:Body>" + body + "</e:Body></e:Envelope>";
}

// The extra headers must be whole lines with their own "\r\n", since the blank line that ends the
// head follows directly.
std::string MakeRequest(const std::string& envelope, const std::string& httpHeaders = "") {
   return "POST /soap HTTP/1.1\r\nHost: x\r\nContent-Length: " + std::to_string(envelope.size()) + "\r\n" +
          httpHeaders + "\r\n" + envelope;
}

// Every call goes to the object "desk". The arguments are pasted in as XML, so the caller escapes
// them, or leaves them broken on purpose.
std::string MakeCall(const std::string& method, const std::string& arguments = "",
                     const std::string& ns = "urn:depot") {
   return "<" + method + " xmlns=\"" + ns + "\"><_this type=\"Desk\">desk</_this>" + arguments + "</" +
          method + ">";
}

// What stands between two texts; "" when the first is missing.
std::string Between(const std::string& text, const std::string& start, const std::string& end) {
   std::size_t from = text.find(start);
   if (from == std::string::npos)
      return "";
   from += start.size();
   // When `end` is missing, npos - from is more than what is left, and substr gives the text to
   // its end.
   return text.substr(from, text.find(end, from) - from);
}

// The line breaks belong to the markers, so the content can be compared without them.
std::string GetBody(const WireResponse& response) {
   return Between(response.body, "<soapenv:Body>\n", "\n</soapenv:Body>");
}

std::string GetFaultText(const WireResponse& response) {
   return Between(response.body, "<faultstring>", "</faultstring>");
}

// A desk served over HTTP in all its versions. Unknown versions of "depot" are taken for version 2.
class SoapAdapterTest : public testing::Test {
protected:
   SoapAdapterTest() { Start(); }
   ~SoapAdapterTest() override {
      _adapter->Stop();
      _server->UnregisterManagedObject(_desk);
   }

   void Start() {
      Tavor::CreateDefaultAdapterServer(_server);
      // Registered before the adapter listens, so that the first request finds its target.
      _server->RegisterManagedObject(_desk);
      Listen();
   }

   // Called again by tests after Stop. The server and its desk stay, while `_socket` and
   // `_adapter` are replaced, so clients must ask for the port each time.
   void Listen() {
      Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
      // Port 0 lets the system choose a free one, so that test runs side by side don't get in each
      // other's way.
      Lumarin::System::CreateServerSocket("127.0.0.1", 0, _socket);
      Tavor::CreateSoapAdapter(logger, _server, _socket, "/soap", _adapter);
      // "annex" has no default version, so its unknown versions are refused where those of "depot"
      // are taken for version 2. Version 3 is known but must be turned away.
      const std::pair<const char*, SoapAdapter::HandlingType> versions[] = {
         {"depot.version.version1", SoapAdapter::ENABLED},
         {"depot.version.version2", SoapAdapter::DEFAULT_VERSION_URI},
         {"depot.version.version3", SoapAdapter::DISABLED},
         {"annex.version.version1", SoapAdapter::ENABLED},
      };
      for (const auto& version : versions)
         _adapter->AddVersion(Tavor::FindVersionByQadelName(version.first), version.second, logger);
      _adapter->Start();
   }

   // One request on a connection of its own.
   WireResponse Send(const std::string& request) {
      RawClient client(_socket->GetPort());
      client.Send(request);
      return client.Receive();
   }
   WireResponse Call(const std::string& method, const std::string& arguments = "") {
      return Send(MakeRequest(MakeEnvelope("", MakeCall(method, arguments))));
   }

   const Ref<Desk> _desk{new Desk()};
   Ref<Tavor::AdapterServer> _server;
   Ref<Lumarin::System::ServerSocket> _socket;
   Ref<SoapAdapter> _adapter;
};

// The escaped "&" shows that texts are decoded on the way in and encoded again on the way out.
// Later tests cut this request into pieces, so it has to be valid as a whole.
const std::string ECHO = MakeRequest(MakeEnvelope("", MakeCall("Echo", "<text>a&amp;b</text>")));
const char ECHO_REPLY[] = "<EchoResponse xmlns=\"urn:depot\"><returnval>a&amp;b</returnval></EchoResponse>";

TEST_F(SoapAdapterTest, AnswersCalls) {
   // Fetch reads a property of the desk. Sort goes by the name Sort_Task on the wire;
   // RefusesWhatIsNoCall shows that plain "Sort" is not found.
   const struct {
      const char* method;
      const char* arguments;
      const char* reply;
   } cases[] = {
      {"Echo", "<text>a&amp;b</text>", ECHO_REPLY},
      {"Run", "", "<RunResponse xmlns=\"urn:depot\"></RunResponse>"},
      {"Fetch", "<prop>name</prop>",
       "<FetchResponse xmlns=\"urn:depot\"><returnval xsi:type=\"xsd:string\">front "
       "desk</returnval></FetchResponse>"},
      {"Sort_Task", "",
       "<Sort_TaskResponse xmlns=\"urn:depot\"><returnval "
       "type=\"Job\">job-1</returnval></Sort_TaskResponse>"},
   };
   for (const auto& c : cases) {
      const WireResponse response = Call(c.method, c.arguments);
      EXPECT_EQ(response.status, 200);
      EXPECT_EQ(response.headers.at("content-type"), "text/xml; charset=utf-8");
      EXPECT_EQ(GetBody(response), c.reply);
   }
}

// Clients get faults that the method declares, and those that any method may raise.
TEST_F(SoapAdapterTest, SendsDeclaredFaults) {
   // `Flooded` is of neither kind. The client gets a SystemError in its place, with the name of
   // the fault's type instead of the message "a < b".
   const struct {
      Tavor::MethodFault* fault;
      const char* text;
      const char* detail;
   } cases[] = {
      {new Depot::Closed("Monday"), "a &lt; b",
       "<ClosedFault xmlns=\"urn:depot\" xsi:type=\"Closed\"><until>Monday</until></ClosedFault>"},
      {new Depot::ClosedForGood("never"), "a &lt; b",
       "<ClosedForGoodFault xmlns=\"urn:depot\" "
       "xsi:type=\"ClosedForGood\"><until>never</until></ClosedForGoodFault>"},
      {new Tavor::Fault::NotSupported(), "a &lt; b",
       "<NotSupportedFault xmlns=\"urn:depot\" xsi:type=\"kuv25:NotSupported\" xmlns:kuv25=\"urn:kuv25\">"
       "</NotSupportedFault>"},
      {new Depot::Flooded(), "depot.Flooded",
       "<SystemErrorFault xmlns=\"urn:depot\" xsi:type=\"kuv25:SystemError\" xmlns:kuv25=\"urn:kuv25\">"
       "<kuv25:reason>Invalid fault</kuv25:reason></SystemErrorFault>"},
   };
   for (const auto& c : cases) {
      // Takes over the bare pointer from the table, so each fault is freed after its turn.
      const Ref<Tavor::MethodFault> fault(c.fault);
      fault->SetMsg("a < b");
      _desk->run = [&] { fault->Throw(); };
      const WireResponse response = Call("Run");
      EXPECT_EQ(response.status, 500);
      EXPECT_EQ(GetFaultText(response), c.text);
      EXPECT_EQ(Between(response.body, "<detail>", "</detail>"), c.detail);
   }
}

TEST_F(SoapAdapterTest, RefusesWhatIsNoCall) {
   // The cases go from no XML at all, over XML that is no envelope and an envelope without a call,
   // to calls with a wrong name, a missing argument or an unknown property.
   const struct {
      std::string envelope;
      const char* text;  // how the fault's text begins
   } cases[] = {
      {"", "\nError returned by expat parser: no element found"},
      {"<a/>", "\nUnexpected element tag \"a\" seen"},
      {MakeEnvelope("", ""), "\nrequest method tag not found"},
      {MakeEnvelope("", MakeCall("Fly")), "Unable to resolve WSDL method name Fly"},
      {MakeEnvelope("", MakeCall("Sort")), "Unable to resolve WSDL method name Sort"},
      {MakeEnvelope("", MakeCall("Echo")), "\nRequired parameter text is missing"},
      {MakeEnvelope("", MakeCall("Fetch", "<prop>age</prop>")), "\nUnable to locate property \"age\""},
   };
   for (const auto& c : cases) {
      const WireResponse response = Send(MakeRequest(c.envelope));
      EXPECT_EQ(response.status, 500);
      // Compares as many characters as the expected text has, since the parser's messages go on
      // with the place of the error.
      EXPECT_EQ(GetFaultText(response).substr(0, std::string(c.text).size()), c.text);
   }
}

// What is wrong, and what the reader was doing there.
TEST_F(SoapAdapterTest, TellsWhatIsWrongWithARequest) {
   // Ends with "i:type=", so each case adds the type in quotes right behind it.
   const std::string xsi = " xmlns:i=\"http://www.w3.org/2001/XMLSchema-instance\" i:type=";
   // The message begins with the error itself and then names the surrounding elements from the
   // inside out; the first case spells out the whole chain. An element out of order is reported as
   // the absence of the one that was due, followed by the tag found there: "<spare/><device/>"
   // lacks `device`. The link in `spare` fails although `device` has a port "a", because links are
   // resolved within their own argument. A value that is no number is not repeated in the message.
   const struct {
      std::string header;
      std::string body;
      const char* text;  // how the fault's text begins
   } cases[] = {
      {"<a e:mustUnderstand=\"1\"" + xsi + "\"int\"/>", "",
       "xsi type, if present for tag with mustUnderstand=1, must be \"string\"\n"
       "\nwhile parsing child of SOAP header with local name \"a\"\nat line 1, column 74\n"
       "\nwhile parsing SOAP header\nat line 1, column 64\n"
       "\nwhile parsing SOAP envelope\nat line 1, column 0\n"
       "\nwhile parsing HTTP request before method was determined\nat line 1, column 0"},
      {"<versionURI" + xsi + "\"int\"/>", "",
       "xsi type, if present for &lt;versionURI&gt; tag, must be \"string\""},
      {"<a" + xsi + "\"s:string\"><b/></a>", "",
       "\nUnexpected element tag \"b\" seen\n"
       "\nwhile parsing string child of SOAP header with local name \"a\""},
      {"</e:Header><e:Header>", "", "\nmultiple SOAP header tags found"},
      {"", "</e:Body><e:Body>", "\nrequest method tag not found\n\nwhile parsing SOAP body"},
      {"", MakeCall("Run") + "</e:Body><e:Body>", "\nmultiple SOAP body tags found"},
      {"", MakeCall("Run") + MakeCall("Run"), "\nmultiple request method tags found"},
      {"", "<Run xmlns=\"urn:depot\"/>", "\nExpected &lt;_this&gt; tag not found"},
      {"", "<Echo xmlns=\"urn:depot\"><text/></Echo>",
       "\nGot &lt;text&gt; tag when expecting &lt;_this&gt; tag\n"
       "\nwhile parsing call information for method Echo"},
      {"", MakeCall("Run", "<_this/>"), "\nmultiple &lt;_this&gt; tags seen"},
      {"", "<Run xmlns=\"urn:depot\"><_this type=\"Parcel\"/></Run>",
       "\nAttribute \"type\" with value \"Parcel\" does not refer to a ManagedObjectType\n"
       "\nwhile parsing MoRef for ManagedObject of type "},
      {"", MakeCall("Run", "<x/>"), "\nTag x seen with no more properties expected."},
      {"", MakeCall("Echo", "<text/><text/>"), "\nSingle field text provided multiple times"},
      {"", MakeCall("Echo", "<text/><x/>"), "\nUnexpected element tag \"x\" seen"},
      {"", MakeCall("Wire", "<spare/><device/>"),
       "\nRequired parameter device is missing"
       "\nElement tag \"spare\" seen in its place: elements must stand in their declared order\n"},
      {"", MakeCall("Wire", "<device><ports><peer>a</peer><key>a</key></ports></device>"),
       "\nRequired property key is missing from data object of type Port"
       "\nElement tag \"peer\" seen in its place: elements must stand in their declared order\n"},
      {"", MakeCall("Wire", "<device><ports><key>a</key></ports></device><spare><uplink>a</uplink></spare>"),
       "\nUnable to resolve link 'a'\n"},
      {"", MakeCall("Wire", "<device/><pin>12a4</pin>"), "\nCannot parse \"(not shown)\" as an int value\n"},
      {"", MakeCall("Fetch"),
       "\nExpected &lt;prop&gt; tag not found\n"
       "\nwhile parsing call information for managed property fetch"},
      {"", MakeCall("Fetch", "<prop/><prop/>"), "\nUnexpected multiple occurrances of property tag"},
   };
   for (const auto& c : cases)
      EXPECT_EQ(
         GetFaultText(Send(MakeRequest(MakeEnvelope(c.header, c.body)))).substr(0, std::strlen(c.text)),
         c.text);
}

// Else a refusal is a way to make the server hold several times what was sent.
TEST_F(SoapAdapterTest, RefusalsQuoteOnlyTheBeginningOfALongText) {
   const std::string name(100000, 'x');
   // Each request has the long text in another place that a message may quote: a property, a link,
   // a value, a tag, a method, a namespace, a prefix, an id, a version and a header. The call of
   // Sign needs the SOAPAction, because version 1 has no `place`.
   const std::string requests[] = {
      MakeRequest(MakeEnvelope("", MakeCall("Fetch", "<prop>" + name + "</prop>"))),
      MakeRequest(MakeEnvelope("", MakeCall("Wire", "<device><uplink>" + name + "</uplink></device>"))),
      MakeRequest(MakeEnvelope("", MakeCall("Sign", "<name/><place/><legibly>" + name + "</legibly>")),
                  "SOAPAction: urn:depot/2.0\r\n"),
      MakeRequest(MakeEnvelope("", MakeCall("Run", "<" + name + "/>"))),
      MakeRequest(MakeEnvelope("", MakeCall(name))),
      MakeRequest(MakeEnvelope("", MakeCall("Run", "", name))),
      MakeRequest(MakeEnvelope("", "<" + name + ":Run/>")),
      MakeRequest(MakeEnvelope("", "<Run xmlns='urn:depot'><_this type='Desk'>" + name + "</_this></Run>")),
      MakeRequest(MakeEnvelope("<versionURI xmlns='urn:depot'>" + name + "</versionURI>", MakeCall("Run"))),
      MakeRequest(MakeEnvelope("<" + name + "/><" + name + "/>", MakeCall("Run")))};
   for (const std::string& request : requests) {
      const WireResponse response = Send(request);
      EXPECT_EQ(response.status, 500);
      // The name is 50 times as long as this limit, so quoting it whole even once would fail. The
      // search for "xxx..." makes sure that it is quoted at all.
      EXPECT_LT(response.body.size(), 2000u) << response.body.substr(0, 500);
      EXPECT_NE(response.body.find("xxx..."), std::string::npos) << response.body.substr(0, 500);
   }
}

TEST_F(SoapAdapterTest, LinksLeadToTheObjectsOfTheirArgument) {
   // Atomic, as the method runs in a thread of the server while the test reads the result in its
   // own.
   std::atomic<bool> areRight{false};
   _desk->wire = [&](Depot::Device* device, Depot::Device* spare) {
      const auto* ports = device->GetPorts();
      // The ports are "a" at 0 and "b" at 1, so the uplink "b" must be port 1 and the trunks "b"
      // and "a" ports 1 and 0. `spare` has a "b" too, and its link must lead to its own port
      // rather than to that of `device`.
      areRight = device->GetUplink() == ports->GetAt(1) && device->GetTrunks()->GetLength() == 2 &&
                 device->GetTrunks()->GetAt(0) == ports->GetAt(1) &&
                 device->GetTrunks()->GetAt(1) == ports->GetAt(0) &&
                 spare->GetUplink() == spare->GetPorts()->GetAt(0);
      return Ref<Tavor::Any>(device);
   };
   const std::string device =
      "<uplink>b</uplink><trunks>b</trunks><trunks>a</trunks><ports><key>a</key></ports><ports><key>b</key></"
      "ports>";
   const WireResponse response = Call(
      "Wire", "<device>" + device + "</device><spare><uplink>b</uplink><ports><key>b</key></ports></spare>");
   // The device that came in is sent back, and must come out as the same text: links are written
   // as keys again, not as copies of the ports.
   EXPECT_EQ(Between(response.body, "\"Device\">", "</returnval>"), device);
   EXPECT_TRUE(areRight);
}

// A host opens the circles of the fields that it knows.
TEST_F(SoapAdapterTest, CirclesBelowADynamicPropertyAreRefused) {
   int calls = 0;
   _desk->wire = [&](Depot::Device* device, Depot::Device*) {
      calls++;
      // Opens the circle of the first request, whose port names itself as its peer. In the second
      // one the outer device has no ports, as the content lies within the dynamicProperty.
      if (device->GetPorts()->GetLength() > 0)
         device->GetPorts()->GetAt(0)->SetPeer(nullptr);
      return Ref<Tavor::Any>(Tavor::Box(std::string("wired")));
   };
   const auto inPair = [](const std::string& content) {
      return "<device><dynamicProperty><name>spare</name><val "
             "xmlns:i=\"http://www.w3.org/2001/XMLSchema-instance\" i:type=\"Device\">" +
             content + "</val></dynamicProperty></device>";
   };
   const std::string port = "<ports><key>a</key></ports>",
                     circle = "<ports><key>a</key><peer>a</peer></ports>";
   EXPECT_EQ(Call("Wire", "<device>" + circle + "</device>").status, 200);
   // Links within a dynamicProperty are fine as long as they don't lead back to where they began.
   EXPECT_EQ(Call("Wire", inPair("<uplink>a</uplink>" + port)).status, 200);
   EXPECT_EQ(GetFaultText(Call("Wire", inPair(circle))),
             "Invalid argument device: links lead round in a circle through a dynamicProperty");
   // The third request was refused before it came to the desk; the first two make the count 2.
   EXPECT_EQ(calls, 2);
}

// No host gets to see such arguments, so none would open their circles.
TEST_F(SoapAdapterTest, ArgumentsOfRefusedCallsAreFreed) {
   struct Refuser : Tavor::ActivationValidator, Lumarin::ObjectImpl {
      bool Validate(Tavor::Activation* activation) override {
         // Keeps a reference to the port beyond the call, so that its count tells later who else
         // still holds it.
         port.Exchange(Lumarin::NarrowToType<Depot::Device>(activation->_arguments[0])->GetPorts()->GetAt(0));
         return validate(activation);
      }
      Lumarin::AtomicRef<Depot::Port> port;
      std::function<bool(Tavor::Activation*)> validate;
   };
   // An object of another type, to take the desk's place under the same id.
   struct ServedJob : virtual Depot::Job, Tavor::ManagedObjectImpl {
      using ManagedObjectImpl::ManagedObjectImpl;
      bool IsRunning() override { return true; }
   };
   Users users;
   const Ref<Refuser> refuser(new Refuser());
   // The validator is added while no adapter runs, and Listen then starts a new one.
   _adapter->Stop();
   _server->AddActivationValidator(refuser);
   Listen();
   // Three ways for a call to end before the method runs. The first answers with a fault and
   // returns false. The other two let the call pass and then spoil it: one has the user of the
   // session refused, the other puts a job where the desk was.
   const std::function<bool(Tavor::Activation*)> refusals[] = {
      [](Tavor::Activation* activation) {
         activation->_response->SetError(new Tavor::Fault::SecurityError());
         return false;
      },
      [&](Tavor::Activation* activation) {
         users.Refuse(activation->_session);
         return true;
      },
      [&](Tavor::Activation* activation) {
         users.Refuse(nullptr);
         _server->UnregisterManagedObject(_desk);
         _server->RegisterManagedObject(new ServedJob(activation->_target->GetId()));
         return true;
      }};
   for (const auto& refuse : refusals) {
      refuser->validate = refuse;
      EXPECT_EQ(Call("Wire", "<device><ports><key>a</key><peer>a</peer></ports></device>").status, 500);
      // The client may have its answer before the server lets go of the arguments, so this waits
      // up to 2000 times 10 ms, or 20 seconds.
      for (int i = 0; i < 2000 && refuser->port.Get()->GetRefCount() > 1; i++)
         std::this_thread::sleep_for(std::chrono::milliseconds(10));
      // The one left is the validator's own. The port is its own peer, so an unopened circle would
      // keep the count at 2 or more.
      EXPECT_EQ(refuser->port.Get()->GetRefCount(), 1);
   }
}

// Some answers can't be written to their end. The caller must not take half of one for a whole, nor be
// blamed.
TEST_F(SoapAdapterTest, HalfAnAnswerBecomesASystemError) {
   const auto getReason = [](const WireResponse& response) {
      EXPECT_EQ(response.status, 500);
      // rfind looks for the last fault, so 0 means that the body begins with a fault and holds no
      // second one: what was written of the answer before is gone.
      EXPECT_EQ(GetBody(response).rfind("<soapenv:Fault>"), 0u) << response.body;
      // Cuts out the SystemError first, so that a reason elsewhere in the response isn't taken for
      // it. The end of the start tag is left out because it carries attributes.
      return Between(Between(response.body, "<SystemErrorFault", "</SystemErrorFault>"), "reason>", "<");
   };
   const WireResponse result = Call("Fail");
   EXPECT_EQ(getReason(result), "Missing non-optional field");
   EXPECT_NE(GetFaultText(result).find("desk"), std::string::npos) << result.body;

   // Here the fault itself lacks a required field, so it can't be written either and is replaced
   // in the same way.
   _desk->run = [] { Ref<Depot::Lost>(new Depot::Lost())->Throw(); };
   EXPECT_EQ(getReason(Call("Run")), "Missing non-optional field");

   const Ref<Tavor::DataArray<Tavor::Any>> circle(new Tavor::DataArray<Tavor::Any>());
   // An array within itself would take writing without end, so it must be noticed.
   circle->Append(circle);
   _desk->wire = [&](Depot::Device*, Depot::Device*) { return circle; };
   EXPECT_NE(getReason(Call("Wire", "<device/>")).find("holds itself"), std::string::npos);
   // Opens the circle, or the array would keep itself alive.
   circle->Clear();
}

TEST_F(SoapAdapterTest, NamesARequiredPropertyThatIsNotSet) {
   CapturedLog log;
   const WireResponse response = Call("Fetch", "<prop>lastSlip</prop>");
   EXPECT_THAT(response.body, testing::HasSubstr(">Missing non-optional field<"));
   EXPECT_EQ(GetFaultText(response), "Required property lastSlip of depot.Desk is not set");
   // The log gets the same text as the client, and just this one line.
   EXPECT_THAT(log.GetLines(), testing::ElementsAre("4 : " + GetFaultText(response)));
}

TEST_F(SoapAdapterTest, RefusesAtOnceWhatCouldNotServe) {
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   Ref<SoapAdapter> adapter;
   // A missing server is refused when the adapter is made, and the version below when it is added,
   // so neither waits for the first request to fail.
   EXPECT_THROW(Tavor::CreateSoapAdapter(logger, nullptr, _socket, adapter),
                Lumarin::InvalidArgumentException);
   Tavor::CreateStdioSoapAdapter(logger, _server, adapter);
   EXPECT_THROW(adapter->AddVersion(Tavor::FindVersionByQadelName("lone.version.version1"),
                                    SoapAdapter::ENABLED, logger),
                Lumarin::InvalidArgumentException);
}

TEST_F(SoapAdapterTest, CallsHaveAnOperationId) {
   std::vector<std::string> ids;
   // Read from the log context of the thread that runs the call, where log lines of the operation
   // would find it.
   _desk->run = [&] { ids.push_back(Lumarin::Service::GetLogContext(Tavor::Activation::OP_ID)); };
   // The first two requests bring no id and get a number each. The third id is taken as it is, and
   // of the 1000 characters of the last one 64 are kept. Each Send waits for its response, so the
   // ids come in this order.
   for (const std::string& header :
        {std::string(), std::string(), std::string("<operationID>flash-7</operationID>"),
         "<operationID>" + std::string(1000, 'x') + "</operationID>"})
      Send(MakeRequest(MakeEnvelope(header, MakeCall("Run"))));
   const auto number = testing::MatchesRegex("[0-9]+");
   ASSERT_THAT(ids, testing::ElementsAre(number, number, "flash-7", std::string(64, 'x')));
   EXPECT_NE(ids[0], ids[1]);
}

// Version 2 has a parameter more, which tells the versions apart: its calls must have it.
TEST_F(SoapAdapterTest, SelectsTheVersion) {
   // Every call below leaves out `place`. Version 2 knows this parameter and names it as missing;
   // version 1 doesn't and fails with the other text, so the answer tells which version was
   // chosen.
   const std::string version1 = ">Missing argument: ";
   const std::string version2 = "Required parameter place is missing";
   const std::string perl = "User-Agent: SOAP::Lite libwww-perl/6\r\n";
   const auto inHeader = [](const std::string& uri, const std::string& ns = "urn:depot") {
      return "<versionURI xmlns=\"" + ns + "\">" + uri + "</versionURI>";
   };
   // Without a SOAPAction, or with an empty one, the namespace of the call decides. An unknown
   // SOAPAction falls back to the default version if the namespace has one. A versionURI in the
   // header goes before the SOAPAction and must be known: "urn:depot/9" is refused there, though
   // as a SOAPAction it leads to version 2. It counts only in the namespace of the call. The URI
   // "urn:kuv25/uber" gives version 2, but version 1 to the Perl client.
   const struct {
      std::string soapAction;
      std::string httpHeaders;
      std::string header;
      std::string ns;
      std::string answer;
   } cases[] = {
      {"", "", "", "urn:depot", version1},
      {"\"\"", "", "", "urn:depot", version1},
      {"\"urn:depot/2.0\"", "", "", "urn:depot", version2},
      {"urn:depot/2.0", "", "", "urn:depot", version2},
      {"\"", "", "", "urn:depot", version2},
      {"urn:depot/9", "", "", "urn:depot", version2},
      {"urn:depot/9", "", inHeader("urn:depot/9"), "urn:depot", "Unsupported version URI \"urn:depot/9\""},
      {"urn:depot/9", "", inHeader("urn:depot/2.0"), "urn:depot", version2},
      {"", "", inHeader("urn:depot/2.0", "urn:other"), "urn:depot", version1},
      {"urn:depot/3.0", "", "", "urn:depot", "Disabled version URI \"urn:depot/3.0\""},
      {"\"urn:kuv25/uber\"", "", "", "urn:depot", version2},
      {"\"urn:kuv25/uber\"", perl, "", "urn:depot", version1},
      {"", "", "", "urn:annex", version1},
      {"urn:annex/1.0", "", "", "urn:annex", version1},
      {"urn:annex/9", "", "", "urn:annex", "Unsupported version URI \"urn:annex/9\""},
      {"", "", "", "urn:shed", "Unsupported namespace \"urn:shed\" in content of SOAP body"},
      {"", "", "", "", "Unspecified namespace in content of SOAP Body"},
   };
   for (const auto& c : cases) {
      // An empty entry sends no such line at all, which differs from the entry of two quotes,
      // where the line is sent with an empty value.
      const std::string soapAction = c.soapAction.empty() ? "" : "SOAPAction: " + c.soapAction + "\r\n";
      const WireResponse response = Send(MakeRequest(
         MakeEnvelope(c.header, MakeCall("Sign", "<name>x</name>", c.ns)), soapAction + c.httpHeaders));
      EXPECT_EQ(response.status, 500);
      EXPECT_NE(response.body.find(c.answer), std::string::npos)
         << c.soapAction << " " << c.header << " " << c.ns << "\n"
         << response.body;
   }
}

// New clients that wait for their host's upgrade ask again and again.
TEST_F(SoapAdapterTest, LogsOneLineForAVersionThatItDoesNotServe) {
   const CapturedLog log;
   const auto ask = [&](const std::string& ns, const std::string& uri) {
      Send(MakeRequest(MakeEnvelope("", MakeCall("Run", "", ns)), "SOAPAction: " + uri + "\r\n"));
   };
   ask("urn:annex", "urn:annex/9");
   ask("urn:depot", "urn:depot/3.0");
   ask("urn:shed", "\"\"");
   // ElementsAre allows no further lines, so three refused requests leave exactly three.
   EXPECT_THAT(log.GetLines(),
               testing::ElementsAre("4 : Unsupported version URI \"urn:annex/9\"",
                                    "4 : Disabled version URI \"urn:depot/3.0\"",
                                    "4 : Unsupported namespace \"urn:shed\" in content of SOAP "
                                    "body"));
}

TEST_F(SoapAdapterTest, TakesAVersionOnce) {
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   // Caught by hand because the message counts too: it names the namespace that is taken.
   try {
      _adapter->AddVersion(Tavor::FindVersionByQadelName("depot.version.version1"), SoapAdapter::ENABLED,
                           logger);
      FAIL();
   } catch (const Lumarin::AlreadyExistsException& e) {
      EXPECT_EQ(e.GetMessage(), "Already exists: urn:depot");
   }
   // A null version is reported as one that was not found.
   EXPECT_THROW(_adapter->AddVersion(nullptr, SoapAdapter::ENABLED, logger), Lumarin::NotFoundException);
}

TEST_F(SoapAdapterTest, HoldsRequestsToTheirLimits) {
   const std::string nested = "<a>" + MakeCall("Echo", "<text>x</text>") + "</a>";
   // The elements are Envelope, Header, Body, Echo, _this and text; the deepest way is Envelope,
   // Body, Echo, text.
   const std::string echo = MakeEnvelope("", MakeCall("Echo", "<text>x</text>"));  // 6 elements, 4 deep
   const struct {
      const char* setting;
      int accepted;
      std::string refusal;
   } cases[] = {
      {"maxDocSize", static_cast<int>(echo.size()),
       "length of HTTP request body exceeds configured maximum " + std::to_string(echo.size() - 1)},
      {"maxElements", 6, ""},
      {"maxDepth", 4, ""},
   };
   Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   for (const auto& c : cases) {
      for (const bool isAccepted : {true, false}) {
         _adapter->Stop();
         // Sets the limit to exactly what the request needs, which must pass, and then to one
         // less, which must not. For maxDepth these are 4 and 3.
         settings->SetInt(std::string("tavor/soapRequest/") + c.setting, c.accepted - (isAccepted ? 0 : 1));
         Listen();
         const WireResponse response = Send(MakeRequest(echo));
         EXPECT_EQ(response.status, isAccepted ? 200 : 500) << c.setting << response.body;
         if (!isAccepted) {
            // An empty `refusal` compares nothing with nothing, so for these limits the status
            // alone counts.
            EXPECT_EQ(GetFaultText(response).substr(0, c.refusal.size()), c.refusal);
         }
      }
      // Takes the limit away again, so that the next case is held to its own alone.
      settings->Remove("tavor/soapRequest");
   }
}

TEST_F(SoapAdapterTest, ArgumentsCountForTheMemoryThatTheyTake) {
   Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   _adapter->Stop();
   settings->SetString("lumarin/http/maxUnfinishedMegabytes", "16");
   Listen();
   // The adapter has its limit since Listen, so the setting can go at once and doesn't reach the
   // tests that follow.
   settings->Remove("lumarin/http");
   std::string crates;
   // 20000 tags of 9 characters are 180 kB of text, so all six requests together stay near 1 MB,
   // far below the 16 allowed. Requests are dropped only if the objects made from the tags are
   // counted.
   for (int i = 0; i < 20000; i++)
      crates += "<crates/>";
   const std::string request = MakeRequest(
      MakeEnvelope("", MakeCall("Hand", "<to type=\"Desk\">desk</to><parcel>" + crates + "</parcel>")));
   const CapturedLog log;
   std::vector<std::unique_ptr<RawClient>> clients;
   for (int i = 0; i < 6; i++) {
      clients.push_back(std::make_unique<RawClient>(_socket->GetPort()));
      // Holds back the last character, so that the requests stay unfinished and their arguments
      // stay in memory side by side.
      clients.back()->Send(request.substr(0, request.size() - 1));
   }
   const auto countDropped = [&] {
      const std::vector<std::string> lines = log.GetLines();
      return std::count_if(lines.begin(), lines.end(), [](const std::string& line) {
         return line.find("its client is gone") != std::string::npos;
      });
   };
   // Two of the six requests fit, so at least four must be dropped. The log is asked again and
   // again, since this happens in the server's own time.
   EXPECT_TRUE(Eventually([&] { return countDropped() >= 4; })) << "two fit";
}

// A client that ends its side early still listens. It gets one answer to what it sent, or none to less than
// a request's head; never a result.
TEST_F(SoapAdapterTest, RequestsCutAnywhereGetOneAnswer) {
   // The length of the head with the blank line that ends it. From here on the server knows that
   // it has a request and owes an answer.
   const std::size_t head = ECHO.find("\r\n\r\n") + 4;
   // Tries every length from one character to one less than the whole, so no request in this loop
   // is complete.
   for (std::size_t length = 1; length < ECHO.size(); length++) {
      RawClient client(_socket->GetPort());
      client.Send(ECHO.substr(0, length));
      // Ends the sending side alone. The server learns that nothing more will come, and the client
      // can still read.
      client.EndSending();
      const std::string answer = client.ReceiveRest();
      EXPECT_EQ(answer.find("EchoResponse"), std::string::npos) << length;
      // The search begins at 1 to pass over the first status line, so a hit would be a second
      // answer.
      EXPECT_EQ(answer.find("HTTP/1.1", 1), std::string::npos) << length;
      if (length >= head) {
         EXPECT_EQ(answer.compare(0, 13, "HTTP/1.1 500 "), 0) << length << answer;
      }
   }
   // The whole request still works after all the cut ones.
   EXPECT_EQ(GetBody(Send(ECHO)), ECHO_REPLY);
}

TEST_F(SoapAdapterTest, SlowSendersHoldNobodyUp) {
   std::vector<std::thread> senders;
   std::atomic<int> answered{0};
   for (int i = 0; i < 20; i++) {
      senders.emplace_back([&] {
         RawClient client(_socket->GetPort());
         for (char c : ECHO) {
            // One character at a time, so the server has to put the request together from very
            // many small pieces.
            client.Send(std::string(1, c));
            std::this_thread::sleep_for(std::chrono::microseconds(200));
         }
         client.EndSending();  // a closed half is no reason to give up
         // Counts a sender when it got the right answer and the server then closed the connection.
         answered += GetBody(client.Receive()) == ECHO_REPLY && client.IsClosed();
      });
   }
   // These run while the senders are still dripping, and must not have to wait for them.
   for (int i = 0; i < 20; i++)
      EXPECT_EQ(GetBody(Send(ECHO)), ECHO_REPLY);
   // The threads use locals of this test, so they must end before it does, and before the count is
   // read.
   for (std::thread& sender : senders)
      sender.join();
   EXPECT_EQ(answered, 20);
}

TEST_F(SoapAdapterTest, ServesBesideManyIdleConnections) {
   // Both ends of a connection lie in this process, so 1000 clients take 2000 descriptors.
   const FileLimit all(RLIM_INFINITY);
   std::vector<std::unique_ptr<RawClient>> idle;
   for (int i = 0; i < 1000; i++) {
      idle.push_back(std::make_unique<RawClient>(_socket->GetPort()));
      // Even clients send nothing and odd ones the first 100 characters, so the server holds both
      // untouched connections and begun requests.
      idle.back()->Send(ECHO.substr(0, i % 2 * 100));
   }
   EXPECT_EQ(GetBody(Send(ECHO)), ECHO_REPLY);
   idle[0]->Send(ECHO);
   EXPECT_EQ(GetBody(idle[0]->Receive()), ECHO_REPLY);
   // Client 1 sent its first 100 characters before, so the rest makes the request whole. Client 0
   // had sent nothing and sends all of it.
   idle[1]->Send(ECHO.substr(100));
   EXPECT_EQ(GetBody(idle[1]->Receive()), ECHO_REPLY);
}

TEST_F(SoapAdapterTest, GoesOnWhenTheClientLeavesDuringTheCall) {
   Event began, goOn, ended;
   _desk->run = [&] {
      began.Report();
      goOn.Wait();
      ended.Report();
   };
   {
      RawClient client(_socket->GetPort());
      client.Send(MakeRequest(MakeEnvelope("", MakeCall("Run"))));
      // The client may leave only once the method runs; otherwise the test could end up with a
      // request that was never begun.
      ASSERT_TRUE(began.Wait());
   }
   // The block has closed the connection by now, so the method ends with nobody left to answer.
   goOn.Report();
   ASSERT_TRUE(ended.Wait());
   EXPECT_EQ(GetBody(Send(ECHO)), ECHO_REPLY);
}

TEST_F(SoapAdapterTest, AnswersCallsUnderWayAfterItsStop) {
   Event began, goOn;
   _desk->run = [&] {
      began.Report();
      goOn.Wait();
   };
   RawClient client(_socket->GetPort());
   client.Send(MakeRequest(MakeEnvelope("", MakeCall("Run"))));
   ASSERT_TRUE(began.Wait());
   // Called while the method still waits, so the response has to go out on a connection that
   // outlives the stop.
   _adapter->Stop();
   goOn.Report();
   EXPECT_EQ(client.Receive().status, 200);
}

// The text of a request is kept for the check of its signature, and only then.
TEST_F(SoapAdapterTest, KeepsTheTextOfSignedRequests) {
   const std::string security =
      "<s:Security "
      "xmlns:s=\"http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-secext-1.0.xsd\"/>";
   // An XML comment makes the request some 20000 characters longer without changing what it calls.
   const std::string filling = "<!--" + std::string(20000, '.') + "-->";
   for (const std::string& header : {security, std::string()}) {
      for (const std::string& extra : {std::string(), filling}) {
         std::string text;
         // Copies the text, as it is compared after the call has ended. The pointer is followed in
         // unsigned requests too, so it must lead to an empty text there.
         _desk->run = [&] { text = *Tavor::GetCurrentActivation()->_requestText; };
         const std::string envelope = MakeEnvelope(header + extra, MakeCall("Run", extra));
         EXPECT_EQ(Send(MakeRequest(envelope)).status, 200);
         // A signed request must be kept character for character, with the comments in its header
         // and its body, as a signature covers the text as it was sent.
         EXPECT_EQ(text, header.empty() ? "" : envelope);
      }
   }
}

}  // namespace
