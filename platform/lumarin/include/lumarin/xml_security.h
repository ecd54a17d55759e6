#pragma once

#include <list>
#include <set>
#include <string>

#include <lumarin/crypto.h>
#include <lumarin/visibility.h>
#include <lumarin/xml.h>

// XML signatures over elements of one document.
//
// To sign: create a blank signature, add references with their transforms, append the signature's element to
// the document, add key information, and call Sign last: it computes the digests, so all Ids must be set.
//
// To verify: read the signature from the document and say which references it must have. Only what is listed
// here is accepted, and keys inside the document are never used by themselves: the resolver decides which key
// may have signed.
//
//    canonical form, transform  http://www.w3.org/2001/10/xml-exc-c14n#
//    signature                  http://www.w3.org/2001/04/xmldsig-more#rsa-sha256
//    digest                     http://www.w3.org/2000/09/xmldsig#sha1
//                               http://www.w3.org/2001/04/xmlenc#sha256

namespace LUMARIN_PUBLIC Lumarin {

namespace Xml {
namespace Security {

// What a signature says about its key.
class KeyInfo : public virtual Object {
public:
   virtual int HasDirectKey() const = 0;                      // 0 when it refers to a security token instead
   virtual void GetElement(Ref<ElementNode>& out) const = 0;  // in its place in the document
};

// Finds the keys that may have made a signature. The key information is null when the signature has none.
class KeyInfoResolver : public virtual Object {
public:
   virtual void ResolveKeys(const KeyInfo* keyInfo, std::list<Ref<const Crypto::PublicKey>>& keys) const = 0;
};

class Reference : public virtual Object {
public:
   virtual void AddTransform(const std::string& uri) = 0;
};

class Signature : public virtual Object {
public:
   // A reference "#x" is to the element with the Id x. Unknown algorithms throw InvalidArgumentException.
   virtual void AddReference(const std::string& uri, const std::string& digestMethod,
                             Ref<Reference>& out) = 0;
   virtual void GetElement(Ref<ElementNode>& out) = 0;
   virtual void AddKeyInfoElement(ElementNode* element) = 0;

   // Throws InvalidArgumentException when a reference does not name exactly one element.
   virtual void Sign(const Crypto::PrivateKey* key) = 0;

   // True when a key of the resolver made the signature, its references include the required ones, and every
   // one leads to an unchanged element. That element is the only one in the whole document with its Id, be it
   // a wsu:Id, an xml:id or the ID of a SAML assertion. Why a signature was refused is logged at level 32.
   // Exceptions of the resolver pass on.
   virtual bool Verify(KeyInfoResolver* resolver, const std::set<std::string>& requiredUris) = 0;
};

// `root` is the root element of the document that is signed; `prefix` is that of the signature's elements.
void CreateBlankSignature(ElementNode* root, const std::string& c14nMethod,
                          const std::string& signatureMethod, const std::string& prefix, Ref<Signature>& out);
void CreateSignatureFromDom(ElementNode* root, ElementNode* signature, Ref<Signature>& out);

}  // namespace Security
}  // namespace Xml

}  // namespace Lumarin
