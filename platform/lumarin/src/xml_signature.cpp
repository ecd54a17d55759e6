/*
 * Reads an XML signature and checks it in separate steps. Constructing a SignatureReader walks
 * SignedInfo, refuses algorithms outside a short list, and keeps the references, the canonical
 * text of SignedInfo and the signature value. IsMadeWith then tests that text against a key, and
 * CheckDigest compares one element with the digest in its reference. Neither calls the other, so a
 * caller needs both: the first ties the references to a key, the second ties an element to a
 * reference.
 */
#include "xml_signature.h"

#include <sstream>

#include <lumarin/string_util.h>

namespace Lumarin {
namespace Xml {
namespace Security {

const char kExclusiveC14n[] = "http://www.w3.org/2001/10/xml-exc-c14n#";
const char kEnvelopedSignature[] = "http://www.w3.org/2000/09/xmldsig#enveloped-signature";
const char kRsaSha256[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";
const char kSha1[] = "http://www.w3.org/2000/09/xmldsig#sha1";
const char kSha256[] = "http://www.w3.org/2001/04/xmlenc#sha256";
const char kSignatureNamespace[] = "http://www.w3.org/2000/09/xmldsig#";

namespace {

QName GetName(const char* local) {
   return QName(kSignatureNamespace, local);
}

// A second child of the same name is refused like a missing one, since it would be unclear which
// of the two counts.
ElementNode* GetOnlyChild(const ElementNode* parent, const char* name) {
   ElementNode* child = parent->FindChild(GetName(name));
   if (!child || child->FindNext(GetName(name))) {
      throw SignatureRefusedException(parent->GetName() + " must have exactly one " + name);
   }
   return child;
}

std::string GetAlgorithm(const ElementNode* element) {
   std::string algorithm;
   element->GetAttribute(QName("", "Algorithm"), algorithm);
   return algorithm;
}

void CheckAlgorithm(const ElementNode* element, const char* expected) {
   std::string algorithm = GetAlgorithm(element);
   if (algorithm != expected) {
      throw SignatureRefusedException(element->GetName() + " \"" + algorithm + "\" is not accepted");
   }
}

// The prefix list that an exclusive canonical form may come with.
Prefixes GetPrefixes(const ElementNode* method) {
   Prefixes prefixes;
   std::string list;
   // The child and its attribute are both optional; without them the list stays empty. Words are
   // split at any white space, so "a  b" gives "a" and "b".
   const ElementNode* inclusive = method->FindChild(QName(kExclusiveC14n, "InclusiveNamespaces"));
   if (inclusive && inclusive->GetAttribute(QName("", "PrefixList"), list)) {
      std::istringstream words(list);
      for (std::string word; words >> word;) {
         prefixes.push_back(word);
      }
   }
   return prefixes;
}

// Accepts two shapes of Transforms: the canonical form alone, or the enveloped-signature transform
// followed by the canonical form.
SignedReference ReadReference(const ElementNode* element) {
   SignedReference reference;
   element->GetAttribute(QName("", "URI"), reference.uri);
   ElementNode* transform = GetFirstChildElement(GetOnlyChild(element, "Transforms"));
   reference.isEnveloped = transform && GetAlgorithm(transform) == kEnvelopedSignature;
   if (reference.isEnveloped) {
      transform = GetNextSiblingElement(transform);
   }
   // Null here means that nothing followed the enveloped transform, or that there was no
   // transform; a further sibling means one too many.
   if (!transform || GetNextSiblingElement(transform)) {
      throw SignatureRefusedException("Reference \"" + reference.uri + "\" must end in one canonical form");
   }
   CheckAlgorithm(transform, kExclusiveC14n);
   reference.prefixes = GetPrefixes(transform);
   ElementNode* method = GetOnlyChild(element, "DigestMethod");
   reference.digestMethod = GetAlgorithm(method);
   // Past this check the method is one of two, which lets CheckDigest take whatever is not kSha1
   // as SHA-256.
   if (reference.digestMethod != kSha1) {
      CheckAlgorithm(method, kSha256);
   }
   reference.digest = GetBytes(GetOnlyChild(element, "DigestValue"));
   return reference;
}

}  // namespace

Crypto::Bytes GetBytes(const ElementNode* element) {
   // The cast gives null for an element without children, which is then decoded as empty text.
   const auto* text = dynamic_cast<const TextNode*>(element->GetFirstChild());
   Crypto::Bytes bytes;
   try {
      StringUtil::Base64Decode(text ? text->GetText() : "", bytes);
   } catch (const InvalidArgumentException&) {
      throw SignatureRefusedException(element->GetName() + " is not in Base64");
   }
   return bytes;
}

// KeyInfo may be absent, so _keyInfo can be null, while the other parts are required.
SignatureReader::SignatureReader(const ElementNode* signature)
   : _signature(signature), _keyInfo(signature->FindChild(GetName("KeyInfo"))) {
   ElementNode* info = GetOnlyChild(signature, "SignedInfo");
   ElementNode* canonicalization = GetOnlyChild(info, "CanonicalizationMethod");
   CheckAlgorithm(canonicalization, kExclusiveC14n);
   CheckAlgorithm(GetOnlyChild(info, "SignatureMethod"), kRsaSha256);
   for (ElementNode* reference = info->FindChild(GetName("Reference")); reference;
        reference = reference->FindNext(GetName("Reference"))) {
      _references.push_back(ReadReference(reference));
   }
   // The signature value covers this text, made with the prefixes of CanonicalizationMethod; those
   // of a reference serve only its own element.
   _signedText = GetCanonicalForm(info, GetPrefixes(canonicalization));
   _value = GetBytes(GetOnlyChild(signature, "SignatureValue"));
}

bool SignatureReader::IsMadeWith(const Crypto::PublicKey* key) const {
   return Crypto::VerifyRsaSha256(key, _signedText, _value);
}

// The URI is not resolved here but only named in the message, so the caller must pass the element
// that it stands for.
void SignatureReader::CheckDigest(const SignedReference& reference, const ElementNode* element) const {
   Crypto::Digest method = reference.digestMethod == kSha1 ? Crypto::Digest::Sha1 : Crypto::Digest::Sha256;
   std::string text =
      GetCanonicalForm(element, reference.prefixes, reference.isEnveloped ? _signature : nullptr);
   if (Crypto::ComputeDigest(method, text) != reference.digest) {
      throw SignatureRefusedException("The element \"" + reference.uri +
                                      "\" was changed after it was signed");
   }
}

}  // namespace Security
}  // namespace Xml
}  // namespace Lumarin
