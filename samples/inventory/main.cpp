// Serves a small inventory of devices to this machine.
//
//    inventory [PORT [SOCKET]]
//
// SOAP is served on PORT, 0 for any free one. With the path of a SOCKET, calls also come through the
// database. requests/ holds requests that it answers, and client.cpp is a client; tools/demo shows both.

#include <csignal>
#include <iostream>

#include <lumarin/app.h>
#include <lumarin/string_util.h>
#include <tavor/debugBrowseAdapter.h>
#include <tavor/dornAdapter.h>
#include <tavor/propertyCollector.h>
#include <tavor/soapAdapter.h>

#include "host.h"

using Lumarin::Ref;
using Lumarin::Service::GetDefaultLogger;
using Lumarin::Service::Logger;

namespace {

Ref<Tavor::SoapAdapter> ServeSoap(Tavor::AdapterServer* server, Tavor::Version* version, int port) {
   Ref<Lumarin::System::ServerSocket> socket;
   Lumarin::System::CreateServerSocket("127.0.0.1", port, socket);
   Ref<Tavor::SoapAdapter> adapter;
   Tavor::CreateSoapAdapter(GetDefaultLogger(), server, socket, "/soap", adapter);
   adapter->AddVersion(version, Tavor::SoapAdapter::DEFAULT_VERSION_URI, GetDefaultLogger());
   adapter->Start();
   std::cout << "SOAP:      http://127.0.0.1:" << socket->GetPort() << "/soap\n";
   return adapter;
}

// An HTTP service has one handler, so the browser gets a port of its own.
Ref<Tavor::DebugBrowseAdapter> ServeBrowser(Tavor::AdapterServer* server, Tavor::Version* version,
                                            Tavor::MoRef* home) {
   Ref<Lumarin::System::ServerSocket> socket;
   Lumarin::System::CreateServerSocket("127.0.0.1", 0, socket);
   Ref<Tavor::DebugBrowseAdapter> browser;
   Tavor::CreateDebugBrowseAdapter(GetDefaultLogger(), server, socket, version, "/browse", browser);
   const auto logIn = [](const std::string& user, const std::string& password) {
      return LogIn(user, password, "");
   };
   const auto logOut = [](Lumarin::Session* session) { session->CloseSession(); };
   const auto lookUp = [](const std::string& id, Ref<Tavor::ManagedObject>& out) {
      Lumarin::Service::LookupObject(id, out);
      return true;
   };
   browser->Init({home}, logIn, logOut, lookUp);
   browser->Start();
   std::cout << "Browser:   http://" << USER << ":" << GetPassword() << "@127.0.0.1:" << socket->GetPort()
             << "/browse\n";
   return browser;
}

// Only this process's user may open the socket. It is there as long as `sharing` is held.
Ref<Tavor::DornServerAdapter> ServeDatabase(Tavor::AdapterServer* server, const char* path,
                                            Ref<Lumarin::Object>& sharing) {
   Ref<Lumarin::Dorn::DornSvc> database;
   Lumarin::Dorn::CreateDornSvc("inventory", "", database);
   Ref<Tavor::DornServerAdapter> adapter;
   Tavor::CreateDornServerAdapter(GetDefaultLogger(), server, database, "/inventory/", adapter);
   adapter->Start();
   Lumarin::Dorn::ShareDornTree("inventory", path, sharing);
   std::cout << "Database:  " << path << "\n";
   return adapter;
}

}  // namespace

int main(int argc, char** argv) try {
   sigset_t endSignals;  // blocked in all threads, so that this one can wait for them
   sigemptyset(&endSignals);
   sigaddset(&endSignals, SIGINT);
   sigaddset(&endSignals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);
   GetDefaultLogger()->SetLevelMask(Logger::Dump | Logger::Error | Logger::Warning);

   Ref<Tavor::AdapterServer> server;
   Tavor::CreateDefaultAdapterServer(server);
   Tavor::SetAdapterServer(server);
   GuardServer(server);
   const Ref<Tavor::MoRef> devices = ServeDevices(server);
   Ref<Tavor::Core::PropertyCollector> collector;
   Tavor::CreatePropertyCollector("propertyCollector", server, collector);
   server->RegisterManagedObject(collector);

   Tavor::Version* version = Tavor::FindVersionByQadelName("inventory.version.version1");
   const auto soap = ServeSoap(server, version, argc > 1 ? Lumarin::StringUtil::ParseInt(argv[1]) : 8080);
   const auto browser = ServeBrowser(server, version, devices);
   Ref<Lumarin::Object> sharing;
   const auto database = argc > 2 ? ServeDatabase(server, argv[2], sharing) : nullptr;
   std::cout << "User:      " << USER << "\nPassword:  " << GetPassword() << "\nCtrl+C ends it." << std::endl;

   int received;
   sigwait(&endSignals, &received);
   if (database != nullptr)
      database->Stop();
   browser->Stop();
   soap->Stop();
} catch (const std::exception& error) {
   std::cerr << "inventory [PORT [SOCKET]]: " << error.what() << "\n";
   return 1;
}
