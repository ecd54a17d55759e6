/*
 * Sets up a running HTTP service for a test and lets plain functions act as its handlers. The
 * fixture's constructor opens a socket on a free local port and makes a service for it; Configure
 * can replace that service by one with other settings; Serve then wraps the test's function in a
 * handler and starts the service. Ask sends raw request text over a new connection and returns the
 * parsed answer. The fixture's destructor stops the service.
 */
#pragma once

#include <functional>
#include <map>
#include <string>

#include <gtest/gtest.h>
#include <lumarin/app.h>
#include <lumarin/http_server.h>
#include <lumarin/session.h>

#include "support/event.h"
#include "support/rawClient.h"

namespace Lumarin {
namespace Http {

const char GET_REQUEST[] = "GET / HTTP/1.1\r\nHost: x\r\n\r\n";

typedef std::function<void(Request*, Response*)> Handler;

// Serves every method with one function.
class FunctionHandler : public virtual RequestHandler, public ObjectImpl {
public:
   explicit FunctionHandler(const Handler& handle) : _handle(handle) {}
   void HandleDelete(Request* request, Response* response) override { _handle(request, response); }
   void HandlePost(Request* request, Response* response) override { _handle(request, response); }
   void HandleHead(Request* request, Response* response) override { _handle(request, response); }
   void HandleGet(Request* request, Response* response) override { _handle(request, response); }
   void HandlePut(Request* request, Response* response) override { _handle(request, response); }
   void RegisterURIHandler(const std::string&, const UriHandler&) override {}
   void UnregisterURIHandler(const std::string&) override {}
   bool GetURIHandler(const std::string&, UriHandler&) override { return false; }

private:
   const Handler _handle;
};

// Tells when its session ends.
class Watch : public virtual SessionObject, public ObjectImpl {
public:
   void SessionClosed() override { closed.Report(); }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

   Event closed;
};

class HttpServerTest : public testing::Test {
protected:
   HttpServerTest() {
      // Port 0 lets the system choose a free port; GetPort gives the number it chose.
      System::CreateServerSocket("127.0.0.1", 0, _socket);
      CreateHttpSvc(_socket, Service::GetDefaultLogger(), _service);
   }
   ~HttpServerTest() override { _service->Stop(); }

   // Makes the service anew, with these settings of "lumarin/http".
   void Configure(const std::map<std::string, std::string>& values) {
      Ref<Service::Config::View> settings;
      Service::GetApp()->GetConfig()->GetView(settings);
      for (const auto& [key, value] : values)
         settings->SetString("lumarin/http/" + key, value);
      // The service reads its settings while it is made, so they are in place before this call and
      // removed after it, which keeps them from later tests. The socket stays the same, and so
      // does the port.
      CreateHttpSvc(_socket, Service::GetDefaultLogger(), _service);
      settings->Remove("lumarin/http");
   }

   void Serve(const Handler& handler) {
      _service->SetHandler(Ref<FunctionHandler>(new FunctionHandler(handler)));
      // Also called on a service that is already running, when a test replaces its handler.
      _service->Start();
   }
   int GetPort() { return _socket->GetPort(); }

   // One request on a connection of its own.
   WireResponse Ask(const std::string& request, bool toHead = false) {
      RawClient client(GetPort());
      client.Send(request);
      return client.Receive(toHead);
   }

   Ref<System::ServerSocket> _socket;
   Ref<HttpSvc> _service;
};

inline void WriteText(Writer* writer, const std::string& text) {
   writer->Write(text.data(), text.size());
}

}  // namespace Http
}  // namespace Lumarin
