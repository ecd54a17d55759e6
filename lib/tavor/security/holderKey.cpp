/*
 * Leads from the KeyInfo of a request's signature to the public key that the signature is to be
 * checked with. ResolveKeys is the entry: FindHolderCert reads which assertion the KeyInfo means,
 * climbs to the Security header around the signature, and takes the certificate from the assertion
 * there if its ID is the one named. A missing or mismatched piece ends the search with false and a
 * line in the log, and the caller is left with an empty list of keys.
 */
#include "holderKey.h"

#include <lumarin/string_util.h>

#include "tavor/soap/wsSecurityNames.h"

namespace Tavor {

using Lumarin::NarrowToType;
using Lumarin::Ref;
using Lumarin::Crypto::Certificate;
using Lumarin::Service::Logger;
using Lumarin::Xml::ElementNode;
using Lumarin::Xml::TextNode;

// Returns false so that a failed check can log and give up in one statement.
bool HolderOfKeyResolver::Fail(const char* message) const {
   LUMARIN_LOG(_logger, Logger::Verbose, message);
   return false;
}

// The element must not be null, since the first step already searches it. The description goes
// into the log instead of the child's name, because a bare KeyInfo would not tell which one was
// missing.
const ElementNode* HolderOfKeyResolver::Descend(const ElementNode* element,
                                                std::initializer_list<Step> steps) const {
   for (const Step& step : steps) {
      element = element->FindChild(step.child);
      if (!element) {
         LUMARIN_LOG(_logger, Logger::Verbose, "Failed to find %1", step.description);
         return nullptr;
      }
   }
   return element;
}

void HolderOfKeyResolver::ResolveKeys(const Lumarin::Xml::Security::KeyInfo* keyInfo,
                                      std::list<Ref<const Lumarin::Crypto::PublicKey>>& keys) const {
   // An empty list is the answer when there is no key, so whatever the caller left in it has to go
   // first.
   keys.clear();
   // Key information that holds a key itself is not followed: this resolver gives out keys from
   // assertions and nothing else.
   if (!keyInfo || keyInfo->HasDirectKey())
      return;
   Ref<ElementNode> keyInfoElement;
   keyInfo->GetElement(keyInfoElement);
   Ref<const Certificate> certificate;
   if (!FindHolderCert(keyInfoElement, certificate))
      return;
   LUMARIN_LOG(_logger, Logger::Verbose, "Found confirmation cert: '%1'", certificate->GetDescription());
   // Adds an empty Ref first, which GetPublicKey then fills in place.
   keys.emplace_back();
   certificate->GetPublicKey(keys.back());
}

bool HolderOfKeyResolver::FindHolderCert(const ElementNode* keyInfoElement,
                                         Ref<const Certificate>& cert) const {
   std::string tokenId;
   if (!FindTokenId(keyInfoElement, tokenId))
      return Fail("Failed to find SAML token ID");
   // The way up is fixed: from KeyInfo to Signature to Security. This ties the search to the
   // header that holds the signature, so an assertion elsewhere in the document is not considered.
   auto* signature = NarrowToType<ElementNode>(keyInfoElement->GetParent());
   if (!signature || signature->GetName() != "Signature")
      return Fail("Failed to find Signature element");
   auto* security = NarrowToType<ElementNode>(signature->GetParent());
   if (!security || security->GetName() != "Security")
      return Fail("Failed to find Security element");
   const ElementNode* assertion = security->FindChild(WsSecurity::ASSERTION);
   if (!assertion)
      return Fail("Failed to find SAML token");
   std::string assertionId;
   // If the KeyIdentifier says a1 and the assertion in the header has the ID a2, there is no
   // certificate, even if that assertion holds one.
   if (!assertion->GetAttributeByLocalName("ID", assertionId) || assertionId != tokenId)
      return Fail("Missing or mismatched SAML token ID");
   // Fail gives false, so the right side changes no result; it adds a second line to the one that
   // FindConfirmationCert has logged.
   return FindConfirmationCert(assertion, cert) || Fail("Failed to find confirmation key");
}

bool HolderOfKeyResolver::FindTokenId(const ElementNode* keyInfoElement, std::string& tokenId) const {
   const ElementNode* reference =
      Descend(keyInfoElement, {{"SecurityTokenReference", "SecurityTokenReference"}});
   if (!reference)
      return false;
   std::string type;
   if (!reference->GetAttribute(WsSecurity::TOKEN_TYPE, type) || type != WsSecurity::SAML_TOKEN)
      return Fail("SecurityTokenReference TokenType missing or not SAML 2.0");
   const ElementNode* identifier = Descend(reference, {{"KeyIdentifier", "KeyIdentifier"}});
   if (!identifier)
      return false;
   if (!identifier->GetAttributeByLocalName("ValueType", type) || type != WsSecurity::SAML_ID)
      return Fail("KeyIdentifier ValueType missing or not SAML ID");
   const TextNode* value = NarrowToType<TextNode>(identifier->GetFirstChild());
   if (!value)
      return Fail("KeyIdentifier value missing");
   tokenId = value->GetText();
   return true;
}

bool HolderOfKeyResolver::FindConfirmationCert(const ElementNode* assertion,
                                               Ref<const Certificate>& cert) const {
   const ElementNode* confirmation =
      Descend(assertion, {{"Subject", "Subject"}, {"SubjectConfirmation", "SubjectConfirmation"}});
   if (!confirmation)
      return false;
   std::string method;
   // Holder-of-key is the method by which the sender must prove that it has the key named in the
   // confirmation data.
   if (!confirmation->GetAttributeByLocalName("Method", method) || method != WsSecurity::HOLDER_OF_KEY)
      return Fail("SubjectConfirmation method missing or not SAML holder-of-key");
   const ElementNode* element = Descend(confirmation, {{"SubjectConfirmationData", "SubjectConfirmationData"},
                                                       {"KeyInfo", "SubjectConfirmationData KeyInfo"},
                                                       {"X509Data", "KeyInfo X509Data"},
                                                       {"X509Certificate", "KeyInfo X509Certificate"}});
   if (!element)
      return false;
   const TextNode* value = NarrowToType<TextNode>(element->GetFirstChild());
   if (!value)
      return Fail("X509Certificate value missing");
   std::vector<unsigned char> bytes;
   Lumarin::StringUtil::Base64Decode(value->GetText(), bytes);
   // CreateCertificate fills a Ref to a certificate that is not const, while the caller's Ref is
   // to a const one.
   Ref<Certificate> certificate;
   Lumarin::Crypto::CreateCertificate(bytes.data(), static_cast<int>(bytes.size()), certificate);
   cert = certificate;
   return true;
}

}  // namespace Tavor
