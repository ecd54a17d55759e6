// Calls a second of an empty method over the loopback address, against a plain Beast server that answers the
// same bytes in the same run. The servers have a process of their own; the clients are written with Beast.

#include <sys/mman.h>

#include <deque>
#include <optional>

#include <lumarin/log.h>
#include <tavor/soapAdapter.h>

#include "child.h"
#include "compare.h"
#include "server/desk.h"

using Lumarin::Ref;

namespace {

const char CALL[] =
   "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
   "<soapenv:Envelope xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\">"
   "<soapenv:Body><Run xmlns=\"urn:depot\"><_this type=\"Desk\">desk</_this></Run></soapenv:Body>"
   "</soapenv:Envelope>";
const std::size_t CALL_SIZE = 700;  // that of an ordinary client

// Odd, so that one round is in the middle: index 5, with five on either side.
const int ROUNDS = 11;

struct Ports {
   int ours, plain;
};

struct Servers {
   explicit Servers(Ports& ports) {
      Ref<Tavor::AdapterServer> server;
      Tavor::CreateDefaultAdapterServer(server);
      server->RegisterManagedObject(new Desk());
      Ref<Lumarin::System::ServerSocket> socket;
      Lumarin::System::CreateServerSocket("127.0.0.1", 0, socket);
      Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
      Tavor::CreateSoapAdapter(logger, server, socket, "/soap", adapter);
      adapter->AddVersion(Tavor::FindVersionByQadelName("depot.version.version1"),
                          Tavor::SoapAdapter::ENABLED, logger);
      adapter->Start();
      // The plain server repeats an answer that the adapter itself has given, so the adapter must
      // be started first.
      plain.emplace(HttpClient(socket->GetPort(), CALL).Ask());
      ports = {socket->GetPort(), plain->GetPort()};
   }

   Ref<Tavor::SoapAdapter> adapter;
   std::optional<PlainServer> plain;
};

class Caller {
public:
   Caller(int port, bool keepsCookie) : _client(_context, port, _request), _keepsCookie(keepsCookie) {
      _request.set(http::field::host, "127.0.0.1");
      _request.set(http::field::content_type, "text/xml; charset=utf-8");
      _request.set("SOAPAction", "\"\"");
      _request.body() = CALL;
      // Spaces after the root element are still well-formed XML, so they bring the body to 700
      // bytes without changing the call. prepare_payload() derives the Content-Length from the
      // body and so has to come after this.
      _request.body().resize(CALL_SIZE, ' ');
      _request.prepare_payload();
   }

   void Call() {
      const auto& response = _client.Ask();
      if (response.body().find("<RunResponse") == std::string::npos)
         Fail("the call failed");
      // Only the part before the first semicolon goes back: "a=b; Path=/" is sent as "a=b".
      // Without a semicolon find() gives npos, and substr() takes it all.
      const beast::string_view cookie = response[http::field::set_cookie];
      if (_keepsCookie && !cookie.empty())
         _request.set(http::field::cookie, cookie.substr(0, cookie.find(';')));
   }

private:
   boost::asio::io_context _context;
   PlainClient::Request _request{http::verb::post, "/soap", 11};
   // Built from the two members above it. Members are initialized in the order of their
   // declaration, so this order has to stay.
   PlainClient _client;
   const bool _keepsCookie;
};

struct Round {
   double rate;          // calls a second
   double microseconds;  // of the server's processor time, for each
};

Round Measure(const Child& servers, int port, int clients, bool keepsCookie) {
   // A deque builds each Caller in place and doesn't move it when it grows; an io_context can't be
   // moved.
   std::deque<Caller> callers;
   for (int i = 0; i < clients; ++i)
      callers.emplace_back(port, keepsCookie);
   // Both numbers divide evenly by the clients, as MeasureRate gives each thread calls / clients:
   // 2,000 for each of 64.
   const int calls = clients == 1 ? 6400 : 128000;
   const double before = servers.GetProcessorTime();
   const double rate = MeasureRate(clients, calls, [&](int thread) { callers[thread].Call(); });
   return {rate, (servers.GetProcessorTime() - before) / calls};
}

// Measures both in turns, and prints the round whose ratio is the median.
void CompareServers(const Child& servers, const Ports& ports, int clients, bool keepsCookie) {
   std::vector<std::pair<Round, Round>> rounds;
   for (int i = 0; i < ROUNDS; ++i)
      rounds.emplace_back(Measure(servers, ports.ours, clients, keepsCookie),
                          Measure(servers, ports.plain, clients, keepsCookie));
   // Sorting by the ratio keeps the two halves of a round together, so a slow spell of the machine
   // that lasts for the round weighs on both.
   std::sort(rounds.begin(), rounds.end(), [](const auto& a, const auto& b) {
      return a.first.rate / a.second.rate < b.first.rate / b.second.rate;
   });
   const auto& [ours, plain] = rounds[ROUNDS / 2];
   std::printf(
      "%2d clients%s: %.2f of the plain server. Calls a second %.0f / %.0f; "
      "the server's microseconds for each %.1f / %.1f\n",
      clients, keepsCookie ? "" : " without cookie", ours.rate / plain.rate, ours.rate, plain.rate,
      ours.microseconds, plain.microseconds);
}

}  // namespace

int main() {
   // The mapping must be made before the fork: MAP_SHARED keeps it common to both processes, where
   // an ordinary variable would be copied.
   Ports& ports = *static_cast<Ports*>(
      mmap(nullptr, sizeof(Ports), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
   Child servers([&] { return std::make_shared<Servers>(ports); });
   // Returns when the servers are up and have written their ports, so these can be read only after
   // it.
   servers.Run();
   CompareServers(servers, ports, 1, true);
   CompareServers(servers, ports, 16, true);
   CompareServers(servers, ports, 64, true);
   CompareServers(servers, ports, 16, false);
}
