#pragma once

#include <map>
#include <string>

#include <lumarin/config.h>
#include <lumarin/log.h>
#include <lumarin/soap.h>

#include "envelopeHandler.h"
#include "requestDispatcher.h"

namespace Tavor {

// Receives the requests of a SOAP service and finds the version that each one is for.
//
// Versions are added before the service starts; they are only read afterwards.
class TavorSoapRequestHandler : public virtual Lumarin::Soap::SoapRequestHandler, public Lumarin::ObjectImpl {
public:
   // Takes the limits for requests from the application's settings.
   explicit TavorSoapRequestHandler(Lumarin::Service::Logger* logger);

   // Both throw `AlreadyExistsException` when there is one for the same namespace or version URI.
   void AddEnvelopeHandler(EnvelopeHandlerImpl* handler);
   // For version URIs of its namespace that nobody knows.
   void AddDefaultVersionUriEnvelopeHandler(EnvelopeHandlerImpl* handler);

   void HandleRequest(Lumarin::Soap::SoapRequest* request, Lumarin::Soap::Reply* reply,
                      Lumarin::Session* session) override;

private:
   typedef Lumarin::RefMap<std::string, EnvelopeHandlerImpl> Handlers;

   void ReadClockTolerance(Lumarin::Service::Config::View* settings);
   bool SelectVersion(const Lumarin::Optional<std::string>& explicitVersionUri,
                      const std::string& bodyNamespace, Lumarin::Soap::SoapRequest* request,
                      EnvelopeHandlerImpl*& handler, std::string& error);
   bool SelectByUri(const std::string& uri, bool isExplicit, const std::string& bodyNamespace,
                    EnvelopeHandlerImpl*& handler, std::string& error);

   const Lumarin::Ref<Lumarin::Service::Logger> _logger;
   RequestLimits _limits;
   Handlers _handlersByNamespace;
   Handlers _handlersByVersionUri;
   Handlers _defaultHandlers;  // by namespace
};

}  // namespace Tavor
