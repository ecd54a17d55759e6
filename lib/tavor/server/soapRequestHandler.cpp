#include "soapRequestHandler.h"

#include <lumarin/app.h>
#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/setting.h>

#include "tavor/soap/text.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::Service::Logger;
typedef Lumarin::Service::Config::View View;

void Add(Lumarin::RefMap<std::string, EnvelopeHandlerImpl>& handlers, const std::string& key,
         EnvelopeHandlerImpl* handler) {
   if (!handlers.emplace(key, handler).second)
      throw Lumarin::AlreadyExistsException(key);
}

// The version URI that the client names in its SOAPAction; "" for none.
std::string GetActionUri(Lumarin::Soap::SoapRequest* request) {
   std::string action;
   if (!request->GetSoapAction(action))
      return action;
   // One client library sends this action to every service.
   std::string userAgent;
   if (action == "\"urn:kuv25/uber\"" && request->GetUserAgent(userAgent) &&
       userAgent.find("libwww-perl") != std::string::npos)
      return std::string();
   bool isQuoted = action.size() >= 2 && action.front() == '"' && action.back() == '"';
   return isQuoted ? action.substr(1, action.size() - 2) : action;
}

}  // namespace

TavorSoapRequestHandler::TavorSoapRequestHandler(Logger* logger) : _logger(logger) {
   using Lumarin::Service::ReadNumberSetting;
   Lumarin::Ref<View> settings, own;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   const bool hasOwn = settings->GetSection("tavor/soapRequest", own);
   const std::string section = hasOwn ? "tavor/soapRequest/" : "lumarin/xml/doc/";
   ReadNumberSetting(section + (hasOwn ? "maxDocSize" : "maxChars"), _limits.maxDocSize);
   ReadNumberSetting(section + "maxDepth", _limits.maxDepth);
   ReadNumberSetting(section + (hasOwn ? "maxElements" : "maxNodes"), _limits.maxElements);
   ReadClockTolerance(settings);
}

void TavorSoapRequestHandler::ReadClockTolerance(View* settings) {
   long long tolerance = _limits.clockTolerance;
   try {
      settings->GetLong("tavor/sso/clockTolerance", tolerance);
   } catch (const Lumarin::NumberFormatException&) {
      LUMARIN_LOG(_logger, Logger::Warning, "Invalid tavor/sso/clockTolerance (must be integer valie)");
      return;
   }
   if (tolerance > 0)
      _limits.clockTolerance = tolerance;
   else
      LUMARIN_LOG(_logger, Logger::Warning, "Invalid tavor/sso/clockTolerance (should be positive integer)");
}

void TavorSoapRequestHandler::AddEnvelopeHandler(EnvelopeHandlerImpl* handler) {
   std::string key;
   if (handler->GetSupportedNamespace(key))
      Add(_handlersByNamespace, key, handler);
   if (handler->GetSupportedVersionUri(key))
      Add(_handlersByVersionUri, key, handler);
}

void TavorSoapRequestHandler::AddDefaultVersionUriEnvelopeHandler(EnvelopeHandlerImpl* handler) {
   std::string ns;
   handler->GetSupportedNamespace(ns);
   Add(_defaultHandlers, ns, handler);
}

void TavorSoapRequestHandler::HandleRequest(Lumarin::Soap::SoapRequest* request, Lumarin::Soap::Reply* reply,
                                            Lumarin::Session* session) {
   Lumarin::Ref<RequestDispatcher> dispatcher(
      new RequestDispatcher(request, reply, session, _logger, _limits));
   dispatcher->Start([this](auto&&... arguments) { return SelectVersion(arguments...); });
}

bool TavorSoapRequestHandler::SelectVersion(const Lumarin::Optional<std::string>& explicitVersionUri,
                                            const std::string& bodyNamespace,
                                            Lumarin::Soap::SoapRequest* request,
                                            EnvelopeHandlerImpl*& handler, std::string& error) {
   bool isExplicit = explicitVersionUri.IsSet();
   const std::string uri = isExplicit ? explicitVersionUri.Get() : GetActionUri(request);
   if (!uri.empty())
      return SelectByUri(uri, isExplicit, bodyNamespace, handler, error);
   if (bodyNamespace.empty()) {
      error += "Unspecified namespace in content of SOAP Body";
      return false;
   }
   auto found = _handlersByNamespace.find(bodyNamespace);
   if (found == _handlersByNamespace.end()) {
      error += MessageFormatter::ASPrint("Unsupported namespace \"%1\" in content of SOAP body",
                                         Excerpt(bodyNamespace));
      return false;
   }
   handler = found->second;
   LUMARIN_LOG(_logger, Logger::Trace, "Using SOAP envelope handler for namespace \"%1\"", bodyNamespace);
   return true;
}

bool TavorSoapRequestHandler::SelectByUri(const std::string& uri, bool isExplicit,
                                          const std::string& bodyNamespace, EnvelopeHandlerImpl*& handler,
                                          std::string& error) {
   LUMARIN_LOG(_logger, Logger::Trace, "Received version URI \"%1\"", Excerpt(uri));
   const char* refusal = nullptr;
   auto found = _handlersByVersionUri.find(uri);
   if (found != _handlersByVersionUri.end()) {
      handler = found->second;
      if (handler->IsDisabled())
         refusal = "Disabled version URI \"%1\"";
      else
         LUMARIN_LOG(_logger, Logger::Trace, "Using SOAP envelope handler for version URI \"%1\"",
                     Excerpt(uri));
   } else {
      found = _defaultHandlers.find(bodyNamespace);
      if (isExplicit || found == _defaultHandlers.end()) {
         refusal = "Unsupported version URI \"%1\"";
      } else {
         handler = found->second;
         std::string ownUri;
         if (handler->GetSupportedVersionUri(ownUri))
            LUMARIN_LOG(_logger, Logger::Verbose,
                        "Unrecognized version URI \"%1\"; using default handler for \"%2\"", Excerpt(uri),
                        ownUri);
         else
            LUMARIN_LOG(_logger, Logger::Verbose, "Unrecognized version URI \"%1\"; using default handler",
                        Excerpt(uri));
      }
   }
   if (refusal == nullptr)
      return true;
   error += MessageFormatter::ASPrint(refusal, Excerpt(uri));
   return false;
}

}  // namespace Tavor
