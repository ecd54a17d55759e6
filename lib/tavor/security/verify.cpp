/*
 * Takes the text of a signed SOAP request apart and answers two separate questions: which SAML
 * token it carries, and whether its signature fits the key in the assertion and its time is right.
 * The constructor parses the text and finds the body and the security header, on which both
 * methods then work. Missing or repeated elements are thrown as InvalidArgumentException, while a
 * request without an assertion, a signature that does not verify or a time out of range gives
 * false. The STS certificates play a part in FindSamlToken alone.
 */
#include <lumarin/date_time.h>
#include <lumarin/xml_security.h>
#include <quillet/saml_token.h>

#include <tavor/wsSecurity.h>

#include "holderKey.h"
#include "tavor/soap/wsSecurityNames.h"

namespace Tavor {

using Lumarin::InvalidArgumentException;
using Lumarin::Ref;
using Lumarin::Service::Logger;
using Lumarin::Xml::ElementNode;
using Lumarin::Xml::QName;

namespace {

Ref<Lumarin::Xml::Document> Parse(const std::string& text) {
   Ref<Lumarin::Reader> reader;
   Lumarin::CreateStringReader(text, reader);
   Ref<Lumarin::Xml::XMLHandler> handler;
   Lumarin::Xml::CreateXMLDocumentHandler(handler);
   Ref<Lumarin::Xml::XMLParser> parser;
   Lumarin::Xml::CreateXMLParser(handler, parser);
   Ref<Lumarin::Xml::Node> document;
   parser->Parse(reader, document);
   return Lumarin::NarrowToType<Lumarin::Xml::Document>(document);
}

// The only child with the name; `shortName` is what a message calls a missing one.
ElementNode* GetOnlyChild(const ElementNode* parent, const QName& name, const std::string& writtenName,
                          const std::string& shortName) {
   // A second element of the same name is refused, since otherwise one step could check the first
   // while another uses the second.
   ElementNode* child = parent->FindChild(name);
   if (!child)
      throw InvalidArgumentException("Missing " + shortName + " element");
   if (child->FindNext(name))
      throw InvalidArgumentException("Multiple " + writtenName + " elements found");
   return child;
}

ElementNode* GetOnlyChild(const ElementNode* parent, const QName& name, const std::string& writtenName) {
   return GetOnlyChild(parent, name, writtenName, writtenName);
}

std::string GetReference(const ElementNode* element, const char* writtenName) {
   std::string id;
   // The Id body becomes #body, the form in which the references of a signature name an element.
   if (!element->GetAttribute(WsSecurity::ID, id))
      throw InvalidArgumentException(std::string("Missing ") + writtenName + " wsu:Id attribute");
   return "#" + id;
}

// The time, in seconds, that a child of the timestamp holds. A comment in its text would not break the
// signature, so all pieces of the text count.
bool GetTime(const ElementNode* timestamp, const QName& name, long long& out) {
   // Nothing is written to out when the child is missing, so callers must test the result before
   // they use the time.
   const ElementNode* element = timestamp->FindChild(name);
   if (!element)
      return false;
   std::string text;
   for (const Lumarin::Xml::Node* child = element->GetFirstChild(); child; child = child->GetNextSibling())
      if (const auto* piece = dynamic_cast<const Lumarin::Xml::TextNode*>(child))
         text += piece->GetText();
   // Microseconds become whole seconds: 2500000 gives 2.
   out = Lumarin::System::DateTime(text).GetUtcTime() / 1000000;
   return true;
}

}  // namespace

// The document is parsed from the stored copy of the text, and members are set up in the order of
// their declaration, so _requestText must be declared before _document.
WsSecurityHelper::WsSecurityHelper(Logger* logger, const std::string& requestText, long long clockTolerance)
   : _logger(logger),
     _requestText(requestText),
     _clockTolerance(clockTolerance),
     _document(Parse(_requestText)) {
   const ElementNode* envelope = _document->GetRootElement();
   QName name = WsSecurity::ENVELOPE;
   // The namespace and the local name count, not the prefix: an envelope with another prefix than
   // soapenv is accepted if the namespace is right.
   if (envelope->GetQName().ns != name.ns || envelope->GetQName().name != name.name)
      throw InvalidArgumentException("Missing soapenv:Envelope element");
   _body = GetOnlyChild(envelope, WsSecurity::BODY, "soapenv:Body");
   const ElementNode* header = GetOnlyChild(envelope, WsSecurity::HEADER, "soapenv:Header");
   _security = GetOnlyChild(header, WsSecurity::SECURITY, "wsse:Security");
}

bool WsSecurityHelper::FindSamlToken(const Lumarin::RefList<const Lumarin::Crypto::Certificate>& stsCerts,
                                     boost::shared_ptr<const Quillet::SamlToken>& token) {
   // Without an assertion the caller's token stays as it was.
   ElementNode* assertion = _security->FindChild(WsSecurity::ASSERTION);
   if (!assertion) {
      LUMARIN_LOG(_logger, Logger::Verbose, "FindSamlToken: No assertion in request.");
      return false;
   }
   token = Quillet::CreateSamlTokenFromDom(assertion, stsCerts, _clockTolerance);
   return true;
}

// The references lead to this body and this timestamp: a signature counts only if no other element of the
// document has the same Id.
bool WsSecurityHelper::VerifyRequestSignature() {
   const ElementNode* timestamp = GetOnlyChild(_security, WsSecurity::TIMESTAMP, "wsu:Timestamp");
   std::set<std::string> required = {GetReference(timestamp, "soapenv:timestamp"),
                                     GetReference(_body, "soapenv:Body")};
   ElementNode* element = GetOnlyChild(_security, WsSecurity::SIGNATURE, "ds:Signature", "Signature");
   // Called for its exceptions alone. The resolver looks at a single assertion in this header, so
   // there must not be a second one that it could be confused with.
   GetOnlyChild(_security, WsSecurity::ASSERTION, "saml:Assertion", "Assertion");

   Ref<Lumarin::Xml::Security::Signature> signature;
   Lumarin::Xml::Security::CreateSignatureFromDom(_document->GetRootElement(), element, signature);
   Ref<HolderOfKeyResolver> resolver(new HolderOfKeyResolver(Lumarin::Service::GetDefaultLogger()));
   // The times are looked at only after the signature has been verified, since it is the signature
   // that vouches for them.
   return signature->Verify(resolver, required) && IsCurrent(timestamp);
}

// A request that was overheard must not be good for ever.
bool WsSecurityHelper::IsCurrent(const ElementNode* timestamp) const {
   long long now = Lumarin::System::GetRealTime() / 1000000;
   long long created, expires;
   // The sender's clock may run ahead by the whole tolerance. With 300 seconds, a creation time
   // 300 seconds from now passes and one 301 seconds from now does not.
   if (GetTime(timestamp, WsSecurity::CREATED, created) && created - now > _clockTolerance) {
      LUMARIN_LOG(_logger, Logger::Verbose, "The request is not valid yet");
      return false;
   }
   // Here the limit itself is already too late. With 300 seconds, a request passes 299 seconds
   // after it expired and fails at 300.
   if (GetTime(timestamp, WsSecurity::EXPIRES, expires) && now - expires >= _clockTolerance) {
      LUMARIN_LOG(_logger, Logger::Verbose, "The request has expired");
      return false;
   }
   return true;
}

}  // namespace Tavor
