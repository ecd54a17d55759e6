// Calls a second of an empty method over the loopback address, against a plain Beast server that answers the
// same bytes in the same run.

#include <lumarin/log.h>
#include <tavor/soapAdapter.h>

#include "compare.h"
#include "httpPeers.h"
#include "server/desk.h"

using Lumarin::Ref;

namespace {

const char CALL[] =
   "<soapenv:Envelope xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\">"
   "<soapenv:Body><Run xmlns=\"urn:depot\"><_this type=\"Desk\">desk</_this></Run></soapenv:Body>"
   "</soapenv:Envelope>";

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
   for (int clients : {1, 16, 64}) {
      const std::string what = "Calls from " + std::to_string(clients) + " clients";
      Compare(
         what.c_str(), [&] { return MeasureAnswers(socket->GetPort(), clients, CALL, answer); },
         "plain Beast", [&] { return MeasureAnswers(plain.GetPort(), clients, CALL, answer); });
   }
   adapter->Stop();
}
