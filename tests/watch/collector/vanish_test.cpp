// Clients that wait over HTTP and vanish leave nothing.
//
// VANISHING_CLIENTS=1000 makes the long run, with the times that hold outside tests but for a session's.

#include <cstdlib>
#include <deque>
#include <filesystem>

#include <malloc.h>

#include <tavor/soapAdapter.h>

#include "fixture.h"
#include "support/rawClient.h"

using namespace Test;
using testing::HasSubstr;

namespace {

const char* const LONG_RUN = std::getenv("VANISHING_CLIENTS");
const int CLIENTS = LONG_RUN ? std::atoi(LONG_RUN) : 5;

std::string MakeRequest(const std::string& cookie, const std::string& method, const std::string& arguments) {
   const std::string body = "<Envelope xmlns='http://schemas.xmlsoap.org/soap/envelope/'><Body><" + method +
                            " xmlns='urn:network'><_this type='PropertyCollector'>propertyCollector</_this>" +
                            arguments + "</" + method + "></Body></Envelope>";
   return "POST /soap HTTP/1.1\r\nSOAPAction: urn:network/2.0\r\nCookie: " + cookie +
          "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Watches d1, and leaves a wait behind that nothing ends.
void BeginToWait(RawClient& client) {
   client.Send(MakeRequest("", "CreateFilter",
                           "<spec><propSet><type>Device</type><pathSet>name</pathSet></propSet>"
                           "<objectSet><obj type='Device'>d1</obj></objectSet></spec>"
                           "<partialUpdates>false</partialUpdates>"));
   const std::string given = client.Receive().headers["set-cookie"];
   const std::string cookie = given.substr(0, given.find(';'));
   client.Send(MakeRequest(cookie, "WaitForUpdates", ""));
   EXPECT_THAT(client.Receive().body, HasSubstr(">enter<"));
   client.Send(MakeRequest(cookie, "WaitForUpdates", "<version>1</version>"));
}

int CountEntries(const char* folder) {
   return std::distance(std::filesystem::directory_iterator(folder), {});
}

void Note(const char* when) {
   if (LONG_RUN)
      std::printf("%s: %d files, %d threads, %zu KB\n", when, CountEntries("/proc/self/fd"),
                  CountEntries("/proc/self/task"), mallinfo2().uordblks / 1024);
}

typedef CollectorTest VanishTest;

TEST_F(VanishTest, WhoVanishesLeavesNothing) {
   if (!LONG_RUN)
      GetSettings()->SetInt("lumarin/http/stallTimeout", 4);  // so that probes come soon
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   Ref<Lumarin::System::ServerSocket> socket;
   Lumarin::System::CreateServerSocket("127.0.0.1", 0, socket);
   Ref<Tavor::SoapAdapter> adapter;
   Tavor::CreateSoapAdapter(logger, _server, socket, "/soap", adapter);
   adapter->AddVersion(Tavor::FindVersionByQadelName("network.version.version2"), Tavor::SoapAdapter::ENABLED,
                       logger);
   adapter->Start();
   GetSettings()->Remove("lumarin/http");
   const int holders = _server->GetRefCount();
   Note("Before");

   std::deque<RawClient> clients;
   for (int i = 0; i < CLIENTS; i++) {
      BeginToWait(clients.emplace_back(socket->GetPort()));
      if (!LONG_RUN)
         clients.back().HurryToVanish();
   }
   Note("While they wait");
   const int files = CountEntries("/proc/self/fd");
   Lumarin::Http::SetSessionIdleTimeForTests(300000);
   clients.clear();  // what the system does for a process that is killed
   EXPECT_TRUE(Eventually([&] { return CountEntries("/proc/self/fd") <= files - 2 * CLIENTS; },
                          std::chrono::seconds(LONG_RUN ? 180 : 60)));
   EXPECT_TRUE(Eventually([&] { return _server->GetRefCount() == holders; }));
   Note("When they are gone");
   if (LONG_RUN)
      std::this_thread::sleep_for(std::chrono::seconds(35));
   Note("When idle threads have ended");
   Lumarin::Http::SetSessionIdleTimeForTests(0);
   adapter->Stop();
}

}  // namespace
