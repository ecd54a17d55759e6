#pragma once

// What requests and responses have in common: an envelope with a body, and perhaps a header before it.

#include "contextHandler.h"

namespace Tavor {
namespace SoapParse {

// The root of a message. The derived class reads what the envelope holds, and says in `AbortContext` which
// message it was.
class MessageContextHandler : public ContextHandler {
public:
   ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                        std::string& error) override;
   bool EndContext(std::string& error) override;

protected:
   // Null for a message that may have none.
   virtual ContextHandler* GetHeaderHandler() { return nullptr; }
   virtual ContextHandler* GetBodyHandler() = 0;

private:
   class EnvelopeHandler : public ContextHandler {
   public:
      explicit EnvelopeHandler(MessageContextHandler& message) : _message(message) {}

      ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                           std::string& error) override;
      bool EndContext(std::string& error) override;
      void AbortContext(std::string& error) override;

   private:
      MessageContextHandler& _message;
      bool _hasHeader = false;
      bool _hasBody = false;
   };

   EnvelopeHandler _envelopeHandler{*this};
   bool _hasEnvelope = false;
};

}  // namespace SoapParse
}  // namespace Tavor
