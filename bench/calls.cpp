// Calls a second of an empty method over the loopback address, against a plain Beast server that answers the
// same bytes in the same run. On a busy machine, go by processor time and context switches.

#include <lumarin/log.h>
#include <tavor/soapAdapter.h>

#include "httpPeers.h"
#include "server/desk.h"

using Lumarin::Ref;

namespace {

const char CALL[] =
   "<soapenv:Envelope xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\">"
   "<soapenv:Body><Run xmlns=\"urn:depot\"><_this type=\"Desk\">desk</_this></Run></soapenv:Body>"
   "</soapenv:Envelope>";

// As long as that of an ordinary client.
const std::string REQUEST = CALL + std::string(700 - sizeof CALL + 1, ' ');

const int ROUNDS = 11;

// Measures both in turns, and prints the round whose ratio is the median.
void CompareServers(int port, int plainPort, const std::string& answer, int clients, bool keepsCookie,
                    const char* goal) {
   std::vector<std::pair<Answering, Answering>> rounds;
   for (int i = 0; i < ROUNDS; ++i)
      rounds.emplace_back(MeasureAnswering(port, clients, REQUEST, answer, keepsCookie),
                          MeasureAnswering(plainPort, clients, REQUEST, answer));
   std::sort(rounds.begin(), rounds.end(), [](const auto& a, const auto& b) {
      return a.first.rate / a.second.rate < b.first.rate / b.second.rate;
   });
   const auto& [ours, plain] = rounds[ROUNDS / 2];
   std::printf(
      "%2d clients%s: %.2f of the plain server (goal: %s). Calls a second %.0f / %.0f; "
      "for each, the server's microseconds %.1f / %.1f, its context switches %.2f / %.2f\n",
      clients, keepsCookie ? "" : " without cookie", ours.rate / plain.rate, goal, ours.rate, plain.rate,
      ours.microseconds, plain.microseconds, ours.switches, plain.switches);
}

}  // namespace

int main() {
   Ref<Tavor::AdapterServer> server;
   Tavor::CreateDefaultAdapterServer(server);
   server->RegisterManagedObject(new Desk());
   Ref<Lumarin::System::ServerSocket> socket;
   Lumarin::System::CreateServerSocket("127.0.0.1", 0, socket);
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   Ref<Tavor::SoapAdapter> adapter;
   Tavor::CreateSoapAdapter(logger, server, socket, "/soap", adapter);
   adapter->AddVersion(Tavor::FindVersionByQadelName("depot.version.version1"), Tavor::SoapAdapter::ENABLED,
                       logger);
   adapter->Start();

   const std::string answer = HttpClient(socket->GetPort(), CALL).Ask();
   if (answer.find("<RunResponse") == std::string::npos)
      Fail("the call failed");
   PlainServer plain(answer);
   CompareServers(socket->GetPort(), plain.GetPort(), answer, 1, true, "0.85");
   CompareServers(socket->GetPort(), plain.GetPort(), answer, 16, true, "0.80");
   CompareServers(socket->GetPort(), plain.GetPort(), answer, 64, true, "0.80");
   CompareServers(socket->GetPort(), plain.GetPort(), answer, 16, false, "none");
   adapter->Stop();
}
