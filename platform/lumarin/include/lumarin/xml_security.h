#pragma once

#include <list>
#include <set>
#include <string>

#include <lumarin/crypto.h>
#include <lumarin/visibility.h>
#include <lumarin/xml.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Xml {
namespace Security {
class KeyInfo : public virtual Object {
public:
   virtual int HasDirectKey() const = 0;
   virtual void GetElement(Ref<ElementNode>& out) const = 0;
};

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
   virtual void AddReference(const std::string& uri, const std::string& digestMethod,
                             Ref<Reference>& out) = 0;
   virtual void GetElement(Ref<ElementNode>& out) = 0;
   virtual void AddKeyInfoElement(ElementNode* element) = 0;
   virtual void Sign(const Crypto::PrivateKey* key) = 0;
   virtual bool Verify(KeyInfoResolver* resolver, const std::set<std::string>& requiredUris) = 0;
};

void CreateBlankSignature(ElementNode* root, const std::string& c14nMethod,
                          const std::string& signatureMethod, const std::string& prefix, Ref<Signature>& out);
void CreateSignatureFromDom(ElementNode* root, ElementNode* signature, Ref<Signature>& out);
}  // namespace Security
}  // namespace Xml

}  // namespace Lumarin
