/*
 * Builds SOAP adapters that join an adapter server to a SOAP service over HTTP, CGI or standard
 * input and output. The factory functions differ in how they make the service; the adapter class
 * is the same for all of them. Versions are registered as envelope handlers with one request
 * handler, which `Start` hands to the service. `Stop` lets go of the service and the server, so
 * versions must be added before it, and the adapter can't be started again.
 */
#include <lumarin/exception.h>
#include <lumarin/panic.h>

#include <tavor/soapAdapter.h>
#include "envelopeHandler.h"
#include "soapRequestHandler.h"

namespace Tavor {

using Lumarin::Service::Logger;

namespace {

class SoapAdapterImpl : public virtual SoapAdapter, public Lumarin::ObjectImpl {
public:
   SoapAdapterImpl(Logger* logger, const std::string& serverGuid, AdapterServer* server,
                   Lumarin::Soap::SoapSvc* service)
      : _serverGuid(serverGuid),
        _server(server),
        _service(service),
        _requestHandler(new TavorSoapRequestHandler(logger)) {
      // The members are already built at this point. The throw releases them, and the factories
      // leave `out` as it was.
      if (server == nullptr)
         throw Lumarin::InvalidArgumentException("the adapter server is null");
   }

   // A disabled version gets a registered handler too, made with the flag set. With
   // `DEFAULT_VERSION_URI` the same handler is registered twice: among the ordinary ones and as a
   // default.
   void AddVersion(Version* version, HandlingType type, Logger* logger) override {
      Lumarin::Ref<Lumarin::Soap::BodyHandler> handler;
      CreateQadelSoapBodyHandler(logger, _server, version, _serverGuid, type == DISABLED, handler);
      AddSoapBodyHandler(handler);
      if (type == DEFAULT_VERSION_URI)
         AddDefaultVersionUriBodyHandler(handler);
      std::string ns;
      if (type == DISABLED && handler->GetSupportedNamespace(ns))
         LUMARIN_LOG(logger, Logger::Warning,
                     "Version %1 is disabled, but requests still reach it by its namespace \"%2\"",
                     version->GetName(), ns);
   }

   void AddSoapBodyHandler(Lumarin::Soap::BodyHandler* handler) override {
      _requestHandler->AddEnvelopeHandler(Check(handler));
   }

   void AddDefaultVersionUriBodyHandler(Lumarin::Soap::BodyHandler* handler) override {
      _requestHandler->AddDefaultVersionUriEnvelopeHandler(Check(handler));
   }

   void Start() override {
      if (_service == nullptr)
         throw Lumarin::InvalidStateException();
      // The handler is set first, so that the service has one when the first request arrives.
      _service->SetHandler(_requestHandler);
      _service->Start();
   }

   // A second call finds `_service` null and changes nothing. A later `Start` throws
   // `InvalidStateException`.
   void Stop() override {
      if (_service != nullptr)
         _service->Stop();
      _service = nullptr;
      _server = nullptr;
   }

private:
   // `dynamic_cast` gives null for a null handler as well as for one of another class, so the
   // assertion covers both. Handlers from `CreateQadelSoapBodyHandler` pass.
   static EnvelopeHandlerImpl* Check(Lumarin::Soap::BodyHandler* handler) {
      EnvelopeHandlerImpl* checked = dynamic_cast<EnvelopeHandlerImpl*>(handler);
      LUMARIN_ASSERT(checked != nullptr, "handlerImpl != __null", "lib/tavor/soapAdapterInt");
      return checked;
   }

   const std::string _serverGuid;
   Lumarin::Ref<AdapterServer> _server;  // both null after `Stop`
   Lumarin::Ref<Lumarin::Soap::SoapSvc> _service;
   const Lumarin::Ref<TavorSoapRequestHandler> _requestHandler;
};

}  // namespace

// Stacks the layers from the bottom: HTTP on the socket, SOAP on HTTP under `path`, then the
// adapter.
void CreateSoapAdapter(Logger* logger, const std::string& serverGuid, AdapterServer* server,
                       Lumarin::System::ServerSocket* socket, const std::string& path,
                       Lumarin::Ref<SoapAdapter>& out) {
   Lumarin::Ref<Lumarin::Http::HttpSvc> http;
   Lumarin::Http::CreateHttpSvc(socket, logger, http);
   Lumarin::Ref<Lumarin::Soap::SoapSvc> service;
   Lumarin::Soap::CreateSoapSvcOnHttp(logger, http, path, service);
   out = new SoapAdapterImpl(logger, serverGuid, server, service);
}

void CreateSoapAdapter(Logger* logger, AdapterServer* server, Lumarin::System::ServerSocket* socket,
                       const std::string& path, Lumarin::Ref<SoapAdapter>& out) {
   CreateSoapAdapter(logger, "", server, socket, path, out);
}

void CreateSoapAdapter(Logger* logger, AdapterServer* server, Lumarin::System::ServerSocket* socket,
                       Lumarin::Ref<SoapAdapter>& out) {
   CreateSoapAdapter(logger, "", server, socket, out);
}

// The same layers as with a path, but the SOAP service is created on HTTP without one.
void CreateSoapAdapter(Logger* logger, const std::string& serverGuid, AdapterServer* server,
                       Lumarin::System::ServerSocket* socket, Lumarin::Ref<SoapAdapter>& out) {
   Lumarin::Ref<Lumarin::Http::HttpSvc> http;
   Lumarin::Http::CreateHttpSvc(socket, logger, http);
   Lumarin::Ref<Lumarin::Soap::SoapSvc> service;
   Lumarin::Soap::CreateSoapSvcOnHttp(logger, http, service);
   out = new SoapAdapterImpl(logger, serverGuid, server, service);
}

// No socket is passed in, so there is no HTTP service to make first.
void CreateCgiSoapAdapter(Logger* logger, AdapterServer* server, Lumarin::Ref<SoapAdapter>& out) {
   Lumarin::Ref<Lumarin::Soap::SoapSvc> service;
   Lumarin::Soap::CreateCgiSoapSvc(logger, service);
   out = new SoapAdapterImpl(logger, "", server, service);
}

void CreateStdioSoapAdapter(Logger* logger, AdapterServer* server, Lumarin::Ref<SoapAdapter>& out) {
   Lumarin::Ref<Lumarin::Soap::SoapSvc> service;
   Lumarin::Soap::CreateSoapSvcOnStdio(logger, service);
   out = new SoapAdapterImpl(logger, "", server, service);
}

void CreateQadelSoapBodyHandler(Logger* logger, AdapterServer* server, Version* version,
                                const std::string& serverGuid, bool disabled,
                                Lumarin::Ref<Lumarin::Soap::BodyHandler>& out) {
   // The handler gets a child logger named `SOAP`, not the given logger itself.
   Lumarin::Ref<Logger> child;
   logger->CreateChildLogger("SOAP", child);
   out = new EnvelopeHandlerImpl(version, server, child, serverGuid, disabled);
}

void CreateQadelSoapBodyHandler(Logger* logger, AdapterServer* server, Version* version,
                                const std::string& serverGuid,
                                Lumarin::Ref<Lumarin::Soap::BodyHandler>& out) {
   CreateQadelSoapBodyHandler(logger, server, version, serverGuid, false, out);
}

}  // namespace Tavor
