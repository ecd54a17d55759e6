// Clients that wait over HTTP and vanish leave nothing.
//
// A long run (support/longRun.h) has a thousand, and the time limits that hold outside tests. Only sessions
// end sooner.

#include <deque>
#include <filesystem>

#include <malloc.h>

#include <tavor/soapAdapter.h>

#include "fixture.h"
#include "support/fileLimit.h"
#include "support/longRun.h"
#include "support/rawClient.h"

using namespace Test;
using testing::HasSubstr;

namespace {

const bool IS_LONG = GetTestLength() > 1;
// A short run has so few clients that it can stay among the ordinary tests. Both ends of a
// connection live in this process, so a client costs two descriptors: 10 here, 2000 in a long run.
const int CLIENTS = IS_LONG ? 1000 : 5;

std::string MakeRequest(const std::string& cookie, const std::string& method, const std::string& arguments) {
   // The body is put together first because Content-Length has to state its exact size. Arguments
   // go in as they are, so callers must pass well-formed XML.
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
   // Keeps the name and value of the cookie and cuts its attributes. Without a semicolon, find
   // gives npos and the whole text is kept.
   const std::string cookie = given.substr(0, given.find(';'));
   client.Send(MakeRequest(cookie, "WaitForUpdates", ""));
   EXPECT_THAT(client.Receive().body, HasSubstr(">enter<"));
   // Nothing receives an answer to this one. The first wait has already taken the news about d1,
   // and d1 doesn't change again, so the request stays pending on the server.
   client.Send(MakeRequest(cookie, "WaitForUpdates", "<version>1</version>"));
}

// Reading the folder may itself open a descriptor that is counted too. That happens in each count
// alike, so it cancels out when two counts are compared.
int CountEntries(const char* folder) {
   return std::distance(std::filesystem::directory_iterator(folder), {});
}

void Note(const char* when) {
   if (IS_LONG)
      std::printf("%s: %d files, %d threads, %zu KB\n", when, CountEntries("/proc/self/fd"),
                  CountEntries("/proc/self/task"), mallinfo2().uordblks / 1024);
}

typedef CollectorTest VanishTest;

TEST_F(VanishTest, WhoVanishesLeavesNothing) {
   const FileLimit all(RLIM_INFINITY);
   if (!IS_LONG)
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
   // Taken once the adapter runs, so that its own references to the server are part of the number
   // to which the count must return.
   const int holders = _server->GetRefCount();
   Note("Before");

   std::deque<RawClient> clients;
   for (int i = 0; i < CLIENTS; i++) {
      BeginToWait(clients.emplace_back(socket->GetPort()));
      if (!IS_LONG)
         clients.back().HurryToVanish();
   }
   Note("While they wait");
   const int files = CountEntries("/proc/self/fd");
   Lumarin::Http::SetSessionIdleTimeForTests(300000);
   clients.clear();  // what the system does for a process that is killed
   // With 5 clients the count must fall by at least 10, one descriptor at either end of each
   // connection.
   EXPECT_TRUE(Eventually([&] { return CountEntries("/proc/self/fd") <= files - 2 * CLIENTS; },
                          std::chrono::seconds(IS_LONG ? 180 : 60)));
   // Closed sockets alone don't prove that sessions are gone. What they hold of the server has to
   // be released too, which may happen a little later on another thread.
   EXPECT_TRUE(Eventually([&] { return _server->GetRefCount() == holders; }));
   Note("When they are gone");
   if (IS_LONG)
      std::this_thread::sleep_for(std::chrono::seconds(35));
   Note("When idle threads have ended");
   Lumarin::Http::SetSessionIdleTimeForTests(0);
   adapter->Stop();
}

}  // namespace
