#pragma once

#include <optional>
#include <string>

#include <lumarin/functor.h>
#include <lumarin/log.h>
#include <lumarin/soap.h>
#include <boost/shared_ptr.hpp>

#include "envelopeHandler.h"
#include "soapActivationResponse.h"
#include "tavor/soap/parse/requestHandlers.h"
#include "tavor/soap/parse/saxLiteParser.h"

namespace Tavor {

// What requests are held to. 0 or less is no limit.
struct RequestLimits {
   long long maxDocSize = 20000000;  // bytes
   int maxElements = 500000;
   int maxDepth = 100;
   long long clockTolerance = 300;  // of token checks, in seconds; always set
};

// Carries one request from its first byte to the adapter server, and answers it when that fails.
//
// The request is parsed while it arrives. It is kept as a text only for the check of a signature. One read is
// under way at a time, and it keeps the dispatcher alive; so no two threads are ever in here.
class RequestDispatcher : public Lumarin::ObjectImpl {
public:
   // Finds the handler of a request, by the version URI in its header, if there is one, and the namespace of
   // the call. On failure it appends the reason.
   typedef Lumarin::Functor<bool, const Lumarin::Optional<std::string>&, const std::string&,
                            Lumarin::Soap::SoapRequest*, EnvelopeHandlerImpl*&, std::string&>
      VersionSelector;

   // The logger, the selector and what it finds are borrowed from the handler of the request, which the SOAP
   // service keeps alive while a read is under way.
   RequestDispatcher(Lumarin::Soap::SoapRequest* request, Lumarin::Soap::Reply* reply,
                     Lumarin::Session* session, Lumarin::Service::Logger* logger,
                     const RequestLimits& limits);

   // Returns at once.
   void Start(VersionSelector selectVersion);

private:
   void StartNextRead();
   void ReadDone(Lumarin::Soap::SoapRequest* request, Lumarin::Exception* error, int count);
   bool ParseChunk(int count, bool isLast);
   bool CountObjects();
   bool SelectVersion();
   void InvokeManagedMethod();
   void AbortRequest(const std::string& reason);
   void InvalidClientRequest();
   void SendError(MethodFault* fault);
   std::string GetPeerName() const;

   Lumarin::Ref<Lumarin::Soap::SoapRequest> _request;
   const Lumarin::Ref<Lumarin::Soap::Reply> _reply;
   const Lumarin::Ref<Lumarin::Session> _session;
   Lumarin::Service::Logger* const _logger;
   const RequestLimits _limits;
   VersionSelector _selectVersion;
   EnvelopeHandlerImpl* _envelopeHandler = nullptr;     // both null
   Lumarin::Ref<SoapActivationResponseImpl> _response;  // until the version is known
   const boost::shared_ptr<std::string> _requestText;   // only of requests with a security header
   SoapParse::ParsedRequest _parsed;
   SoapParse::RequestContextHandler _contextHandler;
   std::optional<SoapParse::SAXLiteParser> _parser;  // gone when the request is parsed
   char* _nextBuffer = nullptr;                      // the parser's
   long long _bytesRead = 0;
   long long _countedSize = 0;  // of the objects
   std::string _error;
   bool _isErrorLogged = false;
};

}  // namespace Tavor
