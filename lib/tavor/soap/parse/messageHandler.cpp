#include "messageHandler.h"

#include "tavor/soap/names.h"

namespace Tavor {
namespace SoapParse {

ContextHandler* MessageContextHandler::SelectContextHandler(const char* name, const char* namespaceUri,
                                                            const char* localName, std::string& error) {
   if (!IsSoapElement(namespaceUri, localName, "Envelope"))
      return UnexpectedTagSeen(name, error);
   _hasEnvelope = true;
   return &_envelopeHandler;
}

bool MessageContextHandler::EndContext(std::string& error) {
   return _hasEnvelope || Refuse(error, "\nSOAP envelope not found");
}

ContextHandler* MessageContextHandler::EnvelopeHandler::SelectContextHandler(const char* name,
                                                                             const char* namespaceUri,
                                                                             const char* localName,
                                                                             std::string& error) {
   if (IsSoapElement(namespaceUri, localName, "Body")) {
      if (_hasBody)
         return Refuse(error, "\nmultiple SOAP body tags found");
      _hasBody = true;
      return _message.GetBodyHandler();
   }
   ContextHandler* header = _message.GetHeaderHandler();
   if (header == nullptr || !IsSoapElement(namespaceUri, localName, "Header"))
      return UnexpectedTagSeen(name, error);
   if (_hasHeader)
      return Refuse(error, "\nmultiple SOAP header tags found");
   if (_hasBody)
      return Refuse(error, "SOAP header should be before SOAP body");
   _hasHeader = true;
   return header;
}

bool MessageContextHandler::EnvelopeHandler::EndContext(std::string& error) {
   return _hasBody || Refuse(error, "\nSOAP body not found");
}

void MessageContextHandler::EnvelopeHandler::AbortContext(std::string& error) {
   error += "\nwhile parsing SOAP envelope";
}

}  // namespace SoapParse
}  // namespace Tavor
