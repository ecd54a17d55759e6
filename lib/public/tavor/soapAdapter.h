#pragma once

// Serves the managed objects of an adapter server to SOAP clients.
//
//    Lumarin::Ref<Lumarin::System::ServerSocket> socket;
//    Lumarin::System::CreateServerSocket("127.0.0.1", 8080, socket);
//    Lumarin::Ref<SoapAdapter> adapter;
//    CreateSoapAdapter(logger, server, socket, "/soap", adapter);
//    adapter->AddVersion(FindVersionByQadelName("inventory.version.version1"), SoapAdapter::ENABLED, logger);
//    adapter->Start();
//
// A request names its version by the text of a "versionURI" header element, by its SOAPAction, or else by the
// namespace of the call. Settings limit what a request may cost: "tavor/soapRequest/maxDocSize", "maxDepth"
// and "maxElements". The objects that it makes may take 512 MB of memory, or 256 at 32 bits.

#include <string>

#include <lumarin/http_server.h>
#include <lumarin/log.h>
#include <lumarin/soap.h>

#include <tavor/server.h>
#include <tavor/version.h>

namespace TAVOR_PUBLIC Tavor {

// Versions are added before `Start`; they stay until the adapter goes. An adapter is started and stopped
// once.
class SoapAdapter : public virtual Lumarin::Object {
public:
   enum HandlingType {
      // Requests that name the version by its URI are refused. Those that only use its namespace are served,
      // where the version has no id or is a legacy version.
      DISABLED = 0,
      ENABLED = 1,
      // The version also serves the SOAPActions of its namespace that name no version.
      DEFAULT_VERSION_URI = 2
   };

   // Throws `AlreadyExistsException` when the version's namespace or URI is taken, and
   // `InvalidArgumentException` when it includes no core version: it would have no fault to refuse a request
   // with.
   virtual void AddVersion(Version* version, HandlingType type, Lumarin::Service::Logger* logger) = 0;
   // These take handlers from `CreateQadelSoapBodyHandler`, for a version that another adapter server serves.
   virtual void AddSoapBodyHandler(Lumarin::Soap::BodyHandler* handler) = 0;
   virtual void AddDefaultVersionUriBodyHandler(Lumarin::Soap::BodyHandler* handler) = 0;
   virtual void Start() = 0;
   // Calls under way still end and are answered.
   virtual void Stop() = 0;
};

// All of these throw `InvalidArgumentException` for a null server.

// Over HTTP. `serverGuid` stands on the references in results that carry none of their own; `path` is where
// requests are served, with all paths below it.
void CreateSoapAdapter(Lumarin::Service::Logger* logger, const std::string& serverGuid, AdapterServer* server,
                       Lumarin::System::ServerSocket* socket, const std::string& path,
                       Lumarin::Ref<SoapAdapter>& out);
void CreateSoapAdapter(Lumarin::Service::Logger* logger, AdapterServer* server,
                       Lumarin::System::ServerSocket* socket, const std::string& path,
                       Lumarin::Ref<SoapAdapter>& out);
void CreateSoapAdapter(Lumarin::Service::Logger* logger, AdapterServer* server,
                       Lumarin::System::ServerSocket* socket, Lumarin::Ref<SoapAdapter>& out);
void CreateSoapAdapter(Lumarin::Service::Logger* logger, const std::string& serverGuid, AdapterServer* server,
                       Lumarin::System::ServerSocket* socket, Lumarin::Ref<SoapAdapter>& out);

// For a process that was started to serve one request: as a CGI program, or with the request on standard
// input.
void CreateCgiSoapAdapter(Lumarin::Service::Logger* logger, AdapterServer* server,
                          Lumarin::Ref<SoapAdapter>& out);
void CreateStdioSoapAdapter(Lumarin::Service::Logger* logger, AdapterServer* server,
                            Lumarin::Ref<SoapAdapter>& out);

void CreateQadelSoapBodyHandler(Lumarin::Service::Logger* logger, AdapterServer* server, Version* version,
                                const std::string& serverGuid, bool disabled,
                                Lumarin::Ref<Lumarin::Soap::BodyHandler>& out);
void CreateQadelSoapBodyHandler(Lumarin::Service::Logger* logger, AdapterServer* server, Version* version,
                                const std::string& serverGuid, Lumarin::Ref<Lumarin::Soap::BodyHandler>& out);

}  // namespace Tavor
