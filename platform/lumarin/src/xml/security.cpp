/*
 * Makes and checks RSA-SHA256 signatures over XML elements that are referred to by Id. To sign,
 * CreateBlankSignature builds a Signature element without values, AddReference and AddTransform
 * fill its SignedInfo, and Sign then writes the digests and the signature value. To check,
 * CreateSignatureFromDom wraps an existing element, and Verify reads it through SignatureReader,
 * asks the resolver for keys and compares the digests. Sign and Verify each build a new IdIndex,
 * so they see changes made to the document in between.
 */
#include <lumarin/xml_security.h>

#include <algorithm>
#include <map>

#include <lumarin/log.h>
#include <lumarin/string_util.h>

#include "signature.h"
#include "tree.h"

namespace Lumarin {
namespace Xml {
namespace Security {

namespace {

const char UTILITY_NAMESPACE[] =
   "http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-utility-1.0.xsd";
const char SAML_NAMESPACE[] = "urn:oasis:names:tc:SAML:2.0:assertion";

bool IsNamed(const xmlChar* name, const xmlNs* declaration, const char* local, const char* ns) {
   auto equal = [](const xmlChar* a, const char* b) {
      return xmlStrEqual(a, reinterpret_cast<const xmlChar*>(b));
   };
   return equal(name, local) && equal(declaration ? declaration->href : nullptr, ns);
}

bool IsId(const xmlAttr* attribute) {
   const xmlNode* element = attribute->parent;
   return IsNamed(attribute->name, attribute->ns, "Id", UTILITY_NAMESPACE) ||
          IsNamed(attribute->name, attribute->ns, "id", reinterpret_cast<const char*>(XML_XML_NAMESPACE)) ||
          (IsNamed(attribute->name, attribute->ns, "ID", nullptr) &&
           IsNamed(element->name, element->ns, "Assertion", SAML_NAMESPACE));
}

// The elements of a document by their Ids.
class IdIndex {
public:
   explicit IdIndex(const ElementNode* root);

   // The element that a reference "#x" leads to; null when there is none, or several.
   const ElementNode* Find(const std::string& uri) const;

private:
   const ElementNode* const _root;
   std::map<std::string, xmlNodePtr> _elements;  // null where several share an Id
};

// Walks the whole document that the root belongs to, not just what is below the root, so that a
// second use of an Id is noticed wherever it stands.
IdIndex::IdIndex(const ElementNode* root) : _root(root) {
   xmlNodePtr document = reinterpret_cast<xmlNodePtr>(GetTreeNode(root)->doc);
   for (xmlNodePtr node = document; node; node = GetNextBelow(document, node)) {
      if (node->type != XML_ELEMENT_NODE)
         continue;
      for (xmlAttrPtr attribute = node->properties; attribute; attribute = attribute->next) {
         if (IsId(attribute)) {
            auto [entry, isNew] = _elements.emplace(GetValue(attribute), node);
            // One element may carry the same value in two Id attributes. With a second element the
            // entry becomes null and stays so: if A, B and C share the Id "x", it goes from A to
            // null, and C differs from null too.
            if (!isNew && entry->second != node)
               entry->second = nullptr;
         }
      }
   }
}

// "#x" looks up "x". A URI without the leading # finds nothing, and neither does an empty one,
// whose first character reads as zero.
const ElementNode* IdIndex::Find(const std::string& uri) const {
   auto found = uri[0] == '#' ? _elements.find(uri.substr(1)) : _elements.end();
   return found == _elements.end() || !found->second ? nullptr : WrapElement(_root, found->second);
}

class KeyInfoImpl : public KeyInfo, public ObjectImpl {
public:
   explicit KeyInfoImpl(ElementNode* element) : _element(element) {}

   // Goes by the first child element alone and by its local name, whatever its namespace. An empty
   // KeyInfo gives 1 as well.
   int HasDirectKey() const override {
      ElementNode* first = GetFirstChildElement(_element);
      return first && first->GetName() == "SecurityTokenReference" ? 0 : 1;
   }
   void GetElement(Ref<ElementNode>& out) const override { out = _element; }

private:
   const Ref<ElementNode> _element;
};

// Appends a new element to a signature or a part of one, with the prefix that the signature has.
Ref<ElementNode> Append(ElementNode* parent, const std::string& prefix, const char* name,
                        const std::string& algorithm = "") {
   Ref<ElementNode> element;
   CreateElementNode(prefix, name, element);
   if (!algorithm.empty())
      element->SetAttribute("Algorithm", algorithm);
   // Only here does the prefix get its namespace, which AppendChild looks up from the parent
   // upwards. The declaration must therefore already stand on the parent or above it, or GetPart
   // would not find the new element.
   parent->AppendChild(element);
   return element;
}

void SetBytes(ElementNode* element, const Crypto::Bytes& bytes) {
   if (!element->GetFirstChild()) {
      Ref<TextNode> text;
      CreateTextNode(text);
      element->AppendChild(text);
   }
   NarrowToType<TextNode>(element->GetFirstChild())->SetText(StringUtil::Base64Encode(bytes));
}

void CheckMethod(const std::string& method, std::initializer_list<const char*> known) {
   if (std::find(known.begin(), known.end(), method) == known.end())
      throw InvalidArgumentException("unknown algorithm \"" + method + "\"");
}

class ReferenceImpl : public Reference, public ObjectImpl {
public:
   ReferenceImpl(ElementNode* signedInfo, const std::string& prefix, const std::string& uri,
                 const std::string& digestMethod);
   void AddTransform(const std::string& uri) override;
   void WriteDigest(const IdIndex& ids);

private:
   const std::string _prefix, _uri;
   const Crypto::Digest _method;
   Ref<ElementNode> _transforms, _digest;
};

// AddReference lets only two digest methods through, so what is not SHA-1 is SHA-256 here. The
// children follow the order of the XML Signature schema, and DigestValue stays empty until
// WriteDigest.
ReferenceImpl::ReferenceImpl(ElementNode* signedInfo, const std::string& prefix, const std::string& uri,
                             const std::string& digestMethod)
   : _prefix(prefix),
     _uri(uri),
     _method(digestMethod == SHA1_DIGEST ? Crypto::Digest::Sha1 : Crypto::Digest::Sha256) {
   Ref<ElementNode> element = Append(signedInfo, prefix, "Reference");
   element->SetAttribute("URI", uri);
   _transforms = Append(element, prefix, "Transforms");
   Append(element, prefix, "DigestMethod", digestMethod);
   _digest = Append(element, prefix, "DigestValue");
}

void ReferenceImpl::AddTransform(const std::string& uri) {
   CheckMethod(uri, {EXCLUSIVE_C14N});
   Append(_transforms, _prefix, "Transform", uri);
}

// The canonical form is taken without a prefix list, which fits the Transform elements that
// AddTransform writes, as they carry none. A reference without a Transform fails here already,
// since ReadReference would refuse it later.
void ReferenceImpl::WriteDigest(const IdIndex& ids) {
   const ElementNode* element = ids.Find(_uri);
   if (!element || !_transforms->GetFirstChild())
      throw InvalidArgumentException("the reference \"" + _uri + "\" must have a transform and one element");
   SetBytes(_digest, Crypto::ComputeDigest(_method, GetCanonicalForm(element, {})));
}

class SignatureImpl : public Signature, public ObjectImpl {
public:
   SignatureImpl(ElementNode* root, ElementNode* element, const std::string& prefix)
      : _root(root), _element(element), _prefix(prefix) {}
   void AddReference(const std::string& uri, const std::string& digestMethod, Ref<Reference>& out) override;
   void GetElement(Ref<ElementNode>& out) override { out = _element; }
   void AddKeyInfoElement(ElementNode* element) override;
   void Sign(const Crypto::PrivateKey* key) override;
   bool Verify(KeyInfoResolver* resolver, const std::set<std::string>& requiredUris) override;

private:
   ElementNode* GetPart(const char* name) const {
      return _element->FindChild(QName(SIGNATURE_NAMESPACE, name));
   }
   void Check(KeyInfoResolver* resolver, const std::set<std::string>& requiredUris) const;

   const Ref<ElementNode> _root, _element;
   const std::string _prefix;
   RefVector<ReferenceImpl> _references;  // those to sign
};

// Writes the Reference element without its digest. The signed element is looked up only in Sign,
// so it may still change or be added until then.
void SignatureImpl::AddReference(const std::string& uri, const std::string& digestMethod,
                                 Ref<Reference>& out) {
   CheckMethod(digestMethod, {SHA1_DIGEST, SHA256_DIGEST});
   _references.push_back(new ReferenceImpl(GetPart("SignedInfo"), _prefix, uri, digestMethod));
   out = _references.back();
}

// KeyInfo is made on the first call and lands behind SignatureValue, as the schema wants it. The
// element must be a new one, since AppendChild refuses nodes that already have a parent.
void SignatureImpl::AddKeyInfoElement(ElementNode* element) {
   if (!GetPart("KeyInfo"))
      Append(_element, _prefix, "KeyInfo");
   GetPart("KeyInfo")->AppendChild(element);
}

// The digests come first because they are part of SignedInfo, over which the signature value is
// computed. After a later change to a signed element, Sign has to run again.
void SignatureImpl::Sign(const Crypto::PrivateKey* key) {
   IdIndex ids(_root);
   for (const Ref<ReferenceImpl>& reference : _references)
      reference->WriteDigest(ids);
   SetBytes(GetPart("SignatureValue"),
            Crypto::SignRsaSha256(key, GetCanonicalForm(GetPart("SignedInfo"), {})));
}

// Only a refusal becomes false; other exceptions reach the caller. The member _references plays no
// part here, as the references are read from the element.
bool SignatureImpl::Verify(KeyInfoResolver* resolver, const std::set<std::string>& requiredUris) {
   try {
      Check(resolver, requiredUris);
      return true;
   } catch (const SignatureRefusedException& e) {
      LUMARIN_LOG(Service::GetDefaultLogger(), Service::Logger::Verbose, "Signature refused: %1", e);
      return false;
   }
}

// The key is checked before the digests, so that only accepted signers can make us digest much.
void SignatureImpl::Check(KeyInfoResolver* resolver, const std::set<std::string>& requiredUris) const {
   SignatureReader reader(_element);
   // If "#a" and "#b" are required and only "#a" is signed, "#b" is left over and the signature is
   // refused. Even without requirements there must be at least one reference.
   std::set<std::string> missing = requiredUris;
   for (const SignedReference& reference : reader.GetReferences()) {
      missing.erase(reference.uri);
      if (reference.isEnveloped)
         throw SignatureRefusedException("It leaves itself out of \"" + reference.uri + "\"");
   }
   if (!missing.empty() || reader.GetReferences().empty()) {
      throw SignatureRefusedException("It does not cover \"" + (missing.empty() ? "" : *missing.begin()) +
                                      "\"");
   }

   // The resolver gets null when there is no KeyInfo. It may return several keys, of which one has
   // to fit; with an empty list none_of is true and the signature is refused.
   Ref<KeyInfo> keyInfo = reader.GetKeyInfo() ? new KeyInfoImpl(reader.GetKeyInfo()) : nullptr;
   std::list<Ref<const Crypto::PublicKey>> keys;
   resolver->ResolveKeys(keyInfo, keys);
   if (std::none_of(keys.begin(), keys.end(), [&](const auto& key) { return reader.IsMadeWith(key); }))
      throw SignatureRefusedException("No accepted key made it");

   IdIndex ids(_root);
   for (const SignedReference& reference : reader.GetReferences()) {
      const ElementNode* element = ids.Find(reference.uri);
      if (!element)
         throw SignatureRefusedException("\"" + reference.uri + "\" does not lead to exactly one element");
      reader.CheckDigest(reference, element);
   }
}

}  // namespace

void CreateBlankSignature(ElementNode* root, const std::string& c14nMethod,
                          const std::string& signatureMethod, const std::string& prefix,
                          Ref<Signature>& out) {
   CheckMethod(c14nMethod, {EXCLUSIVE_C14N});
   CheckMethod(signatureMethod, {RSA_SHA256});
   Ref<ElementNode> element;
   CreateElementNode(prefix, "Signature", element);
   // The declaration has to be there before the parts are appended, because each Append resolves
   // the prefix through it.
   element->SetAttribute(prefix.empty() ? "xmlns" : "xmlns:" + prefix, SIGNATURE_NAMESPACE);
   Ref<ElementNode> info = Append(element, prefix, "SignedInfo");
   Append(info, prefix, "CanonicalizationMethod", c14nMethod);
   Append(info, prefix, "SignatureMethod", signatureMethod);
   Append(element, prefix, "SignatureValue");
   out = new SignatureImpl(root, element, prefix);
}

// Nothing is read or checked before Verify. The prefix only serves to append parts, so verifying
// does without it.
void CreateSignatureFromDom(ElementNode* root, ElementNode* signature, Ref<Signature>& out) {
   out = new SignatureImpl(root, signature, "");
}

}  // namespace Security
}  // namespace Xml
}  // namespace Lumarin
