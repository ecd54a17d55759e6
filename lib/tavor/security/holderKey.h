#pragma once

#include <string>

#include <lumarin/log.h>
#include <lumarin/xml_security.h>

namespace Tavor {

// Finds the key that a request must be signed with: that of the certificate which the SAML assertion in the
// same security header gives to its holder. When a piece is missing or wrong there is no key, and the log
// says why at level 32.
class HolderOfKeyResolver : public Lumarin::Xml::Security::KeyInfoResolver, public Lumarin::ObjectImpl {
public:
   explicit HolderOfKeyResolver(Lumarin::Service::Logger* logger) : _logger(logger) {}

   void ResolveKeys(const Lumarin::Xml::Security::KeyInfo* keyInfo,
                    std::list<Lumarin::Ref<const Lumarin::Crypto::PublicKey>>& keys) const override;

   // The ID of the assertion that the key information refers to.
   bool FindTokenId(const Lumarin::Xml::ElementNode* keyInfoElement, std::string& tokenId) const;

   bool FindConfirmationCert(const Lumarin::Xml::ElementNode* assertion,
                             Lumarin::Ref<const Lumarin::Crypto::Certificate>& cert) const;

private:
   // The certificate in the assertion that the key information refers to.
   bool FindHolderCert(const Lumarin::Xml::ElementNode* keyInfoElement,
                       Lumarin::Ref<const Lumarin::Crypto::Certificate>& cert) const;

   struct Step {
      const char* child;
      const char* description;
   };
   // Goes down from one element to the next. Null, with a line in the log, where a child is missing.
   const Lumarin::Xml::ElementNode* Descend(const Lumarin::Xml::ElementNode* element,
                                            std::initializer_list<Step> steps) const;
   bool Fail(const char* message) const;

   const Lumarin::Ref<Lumarin::Service::Logger> _logger;
};

}  // namespace Tavor
