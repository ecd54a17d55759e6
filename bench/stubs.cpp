// Calls of an empty method through stubs: over the loopback address against a bare Beast client that sends
// and gets the same bytes, signed, and in the same process.

#include <deque>

#include <tavor/localMoAdapter.h>

#include "client/clients.h"
#include "compare.h"
#include "httpPeers.h"
#include "support/signedRequest.h"

using Lumarin::Ref;

namespace {

// Both the scripted server that captures the request and the plain server of the measurements give
// this answer, so stubs and bare clients read the same body.
const char ANSWER[] =
   "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
   "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
   " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
   " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n<soapenv:Body>\n"
   "<RunResponse xmlns=\"urn:rack\"></RunResponse>\n</soapenv:Body>\n</soapenv:Envelope>";

// What a stub sends for `run`.
PlainClient::Request CaptureRequest() {
   // Lets a real stub make one call to a server that keeps the raw request, then parses that text
   // into a Beast message for the bare clients to send. The text is declared outside the block
   // because it is needed after the server is gone.
   std::string text;
   {
      const ScriptedServer server(ScriptedServer::Answering([&](const std::string& request) {
         text = request;
         return MakeResponse(ANSWER);
      }));
      MakeStub(Client().Connect(server.GetPort()))->Run();
   }
   http::request_parser<http::string_body> parser;
   // Without this, Beast's parser stops after the header, and the released request would lack its
   // body.
   parser.eager(true);
   beast::error_code error;
   parser.put(boost::asio::buffer(text), error);
   return parser.release();
}

// The bare clients of one measurement.
struct PlainClients {
   PlainClients(int count, int port, const PlainClient::Request& request) {
      for (int i = 0; i < count; i++)
         clients.emplace_back(context, port, request);
   }

   // Declared before the clients, which are built on it, so it is destroyed after them. A deque
   // leaves its elements in place as it grows, so clients need not be movable.
   boost::asio::io_context context{1};
   std::deque<PlainClient> clients;
};

// Keeps this many calls in flight: each that ends starts the next.
class CallChains {
public:
   // Starts the chains and returns only when each has reported its end, so the callbacks never
   // outlive the object they point to and a temporary is enough. With 16 chains and 10,000 calls,
   // StartNext runs 10,016 times: 10,000 times it starts a call, 16 times it ends a chain.
   CallChains(Rack::DeviceStub* device, int chains, int calls) : _device(device), _callsLeft(calls) {
      for (int i = 0; i < chains; i++)
         StartNext();
      if (!_ended.Wait(chains))
         Fail("the calls don't end");
   }

private:
   void StartNext() {
      // Test and decrement are one atomic step on the old value, so chains on different threads
      // can't take the same call. The count goes below zero at the end, by one for each chain but
      // the first to find it used up.
      if (_callsLeft-- <= 0)
         return _ended.Report();
      Ref<Lumarin::System::ScheduledItem> item;
      _device->Run(
         [this](auto*, Lumarin::Exception* error, auto*) { error ? Fail(error->what()) : StartNext(); },
         item);
   }

   Rack::DeviceStub* const _device;
   std::atomic<int> _callsLeft;
   Event _ended;
};

// All threads share one stub, while each has a bare client of its own, picked by the thread's
// number.
void CompareBlocking(int port, const PlainClient::Request& request, int threads) {
   const Ref<Rack::DeviceStub> device = MakeStub(Client().Connect(port));
   PlainClients plain(threads, port, request);
   const int calls = threads == 1 ? 1920 : 9600;
   // The joined title is a temporary that lives until Compare returns, so the pointer to its text
   // holds throughout the call.
   Compare(("Blocking calls, " + std::to_string(threads) + " threads").c_str(),
           [&] { return MeasureRate(threads, calls, [&](int) { device->Run(); }); }, "bare Beast",
           [&] { return MeasureRate(threads, calls, [&](int thread) { plain.clients[thread].Ask(); }); });
}

void CompareAsynchronous(int port, const PlainClient::Request& request, int inFlight) {
   const Ref<Rack::DeviceStub> device = MakeStub(Client().Connect(port));
   PlainClients plain(inFlight, port, request);
   const int calls = 10000;
   const auto askPlainly = [&](int) {
      int callsLeft = calls;
      for (PlainClient& client : plain.clients)
         client.StartAsking(callsLeft);
      // A context that has run out of work stays stopped, and run would return at once in any
      // later round without this.
      plain.context.restart();
      plain.context.run();
   };
   // The rate is that of whole batches, so it is multiplied by the calls in one: a batch that
   // takes half a second gives 2 * 10,000 = 20,000 calls a second.
   Compare(("Asynchronous calls, " + std::to_string(inFlight) + " in flight").c_str(),
           [&] { return calls * MeasureRate(1, 1, [&](int) { CallChains(device, inFlight, calls); }); },
           "bare Beast", [&] { return calls * MeasureRate(1, 1, askPlainly); });
}

// No bare client here: the same signing stub is used by eight threads and by one, which shows how
// far signing gains from more threads.
void CompareSigned(int port) {
   const TestSupport::Identity service("sts"), holder("admin", nullptr, -3600, 3600, 2048);
   const Ref<Rack::DeviceStub> device = MakeStub(Client().Connect(port));
   device->_SetRequestContext(TestSupport::MakeSigningContext(service, holder));
   const auto call = [&](int) { device->Run(); };
   Compare(
      "Signed calls, 8 threads", [&] { return MeasureRate(8, 640, call); }, "one thread",
      [&] { return MeasureRate(1, 80, call); });
}

void CompareInProcess() {
   // Declared first, so that the server outlives the adapter and the stub that lead to it.
   const Host host;
   Ref<Tavor::StubAdapter> adapter;
   Tavor::CreateLocalMoAdapter(nullptr, host.server, nullptr, false, adapter);
   const Ref<Rack::DeviceStub> device = MakeStub(adapter);
   const auto queueAndWait = [&](int) {
      Event ended;
      Ref<Lumarin::System::ScheduledItem> item;
      device->Run([&](auto*, auto*, auto*) { ended.Report(); }, item);
      // The callback refers to `ended` on this stack frame, so the round must not finish before it
      // has reported.
      ended.Wait();
   };
   Compare(
      "Blocking calls in the process", [&] { return MeasureRate(1, 50000, [&](int) { device->Run(); }); },
      "queued and waited for", [&] { return MeasureRate(1, 3000, queueAndWait); });
}

}  // namespace

int main() {
   AllowAllFiles();
   // Captured once, before any measurement, since all the bare clients send this same request.
   const PlainClient::Request request = CaptureRequest();
   const PlainServer server(ANSWER);
   for (int threads : {1, 16, 64})
      CompareBlocking(server.GetPort(), request, threads);
   CompareAsynchronous(server.GetPort(), request, 16);
   CompareAsynchronous(server.GetPort(), request, 1000);
   CompareSigned(server.GetPort());
   CompareInProcess();
}
