/*
 * Signs a SOAP envelope so that a server can tell whether its timestamp or body was altered.
 * SignRequest parses the envelope, gives both elements an Id, refers to these Ids from a new
 * signature, puts that into the Security header and writes the changed document out. The key
 * information carries no key but names the assertion by its ID, so the envelope must already hold
 * a Security header with a Timestamp and an Assertion.
 */
#include <lumarin/xml_security.h>

#include <tavor/wsSecurity.h>

#include "tavor/soap/wsSecurityNames.h"

namespace Tavor {

using Lumarin::Ref;
using Lumarin::Xml::ElementNode;

namespace {

const char EXCLUSIVE_C14N[] = "http://www.w3.org/2001/10/xml-exc-c14n#";
const char RSA_SHA256[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";
const char SHA1[] = "http://www.w3.org/2000/09/xmldsig#sha1";  // all that older servers know
const char BODY_ID[] = "body";
const char TIMESTAMP_ID[] = "wssu-timestamp";

// Lets the constructor set _pool in its initializer list, although the library hands the pool out
// through a parameter.
Ref<Lumarin::Xml::XMLParserPool> CreatePool() {
   Ref<Lumarin::Xml::XMLParserPool> pool;
   Lumarin::Xml::CreateXMLParserPool(pool);
   return pool;
}

// Throws for a missing child, so callers may use the result without a test.
ElementNode* GetChild(const ElementNode* parent, const std::string& name) {
   ElementNode* child = parent->FindChild(name);
   if (!child)
      throw Lumarin::InvalidArgumentException("Missing " + name + " element");
   return child;
}

// Says where the server finds the key: in the assertion with this ID.
Ref<ElementNode> CreateTokenReference(const std::string& assertionId) {
   Ref<ElementNode> reference, identifier;
   Ref<Lumarin::Xml::TextNode> text;
   Lumarin::Xml::CreateElementNode("wsse", "SecurityTokenReference", reference);
   reference->SetAttribute("wsse11:TokenType", WsSecurity::SAML_TOKEN);
   Lumarin::Xml::CreateElementNode("wsse", "KeyIdentifier", identifier);
   identifier->SetAttribute("ValueType", WsSecurity::SAML_ID);
   Lumarin::Xml::CreateTextNode(text);
   text->SetText(assertionId);
   // HolderOfKeyResolver::FindTokenId reads this same shape: TokenType on the outer element,
   // ValueType on the inner one, and the ID as the inner one's first child. Change both together.
   reference->AppendChild(identifier);
   identifier->AppendChild(text);
   return reference;
}

}  // namespace

RequestSigner::RequestSigner() : _pool(CreatePool()) {}

RequestSigner::RequestSigner(Lumarin::Xml::XMLParserPool* pool) : _pool(pool) {}

void RequestSigner::SignRequest(Lumarin::Reader* envelope, const Lumarin::Crypto::PrivateKey* key,
                                Lumarin::Writer* out) {
   Ref<Lumarin::Xml::XMLParser> parser;
   _pool->GetParser(parser);
   Ref<Lumarin::Xml::Node> node;
   parser->Parse(envelope, node);
   auto* document = Lumarin::NarrowToType<Lumarin::Xml::Document>(node);
   ElementNode* root = document->GetRootElement();
   if (!root || root->GetName() != "Envelope")
      throw Lumarin::InvalidArgumentException("Missing Envelope element");
   const ElementNode* header = GetChild(root, "Header");
   ElementNode* body = GetChild(root, "Body");
   // The prefix must be bound where wsu:Id is used. The body gets a binding of its own; the
   // Timestamp gets none, so the envelope has to bring it.
   body->SetAttribute("xmlns:wsu", WsSecurity::WSU);
   body->SetAttribute("wsu:Id", BODY_ID);
   ElementNode* security = GetChild(header, "Security");
   GetChild(security, "Timestamp")->SetAttribute("wsu:Id", TIMESTAMP_ID);
   std::string assertionId;
   if (!GetChild(security, "Assertion")->GetAttributeByLocalName("ID", assertionId))
      throw Lumarin::InvalidArgumentException("Missing Assertion ID attribute");

   Ref<Lumarin::Xml::Security::Signature> signature;
   Lumarin::Xml::Security::CreateBlankSignature(root, EXCLUSIVE_C14N, RSA_SHA256, "ds", signature);
   // Gives the references #wssu-timestamp and #body, which match the Ids set above.
   for (const char* id : {TIMESTAMP_ID, BODY_ID}) {
      Ref<Lumarin::Xml::Security::Reference> reference;
      signature->AddReference(std::string("#") + id, SHA1, reference);
      reference->AddTransform(EXCLUSIVE_C14N);
   }
   Ref<ElementNode> element;
   signature->GetElement(element);
   security->AppendChild(element);
   signature->AddKeyInfoElement(CreateTokenReference(assertionId));
   // Both Ids must be set by now, because the digests cover them. A change to the body or the
   // timestamp after this would break the signature.
   signature->Sign(key);
   document->Write(out);
}

}  // namespace Tavor
