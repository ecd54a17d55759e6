/*
 * Takes a ds:Signature element apart into values that a caller can check. The SignatureReader
 * constructor does the reading: it limits the size of SignedInfo, accepts a fixed set of
 * algorithms and keeps the references, the canonical text of SignedInfo and the signature value.
 * IsMadeWith then tries a key on that text, and CheckDigest compares an element that the caller
 * has found with one reference. The reader keeps plain pointers to nodes, so the document has to
 * outlive it.
 */
#include "signature.h"

#include <sstream>

#include <lumarin/string_util.h>

#include "tree.h"

namespace Lumarin {
namespace Xml {
namespace Security {

const char EXCLUSIVE_C14N[] = "http://www.w3.org/2001/10/xml-exc-c14n#";
const char ENVELOPED_SIGNATURE[] = "http://www.w3.org/2000/09/xmldsig#enveloped-signature";
const char RSA_SHA256[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";
const char SHA1_DIGEST[] = "http://www.w3.org/2000/09/xmldsig#sha1";
const char SHA256_DIGEST[] = "http://www.w3.org/2001/04/xmlenc#sha256";
const char SIGNATURE_NAMESPACE[] = "http://www.w3.org/2000/09/xmldsig#";

namespace {

// SignedInfo is put into its canonical form before we know whether a trusted key has signed it. The limits
// are far beyond real signatures.
const int MAX_NAMES = 10000;
const std::size_t MAX_PREFIXES = 100;

// Each may cover the whole document, which is then put into canonical form once more.
const std::size_t MAX_REFERENCES = 30;

// Each node counts as one and each attribute as one more: an element with two attributes and a
// text makes four. The walk ends soon after the limit is passed, so a huge SignedInfo is not read
// to its end.
void CheckLength(const ElementNode* info) {
   int names = 0;
   xmlNodePtr top = GetTreeNode(info);
   for (xmlNodePtr node = top; node && names <= MAX_NAMES; node = GetNextBelow(top, node)) {
      ++names;
      for (xmlAttrPtr attribute = node->type == XML_ELEMENT_NODE ? node->properties : nullptr; attribute;
           attribute = attribute->next)
         ++names;
   }
   if (names > MAX_NAMES)
      throw SignatureRefusedException("SignedInfo is too long");
}

QName GetName(const char* local) {
   return QName(SIGNATURE_NAMESPACE, local);
}

ElementNode* GetOnlyChild(const ElementNode* parent, const char* name) {
   ElementNode* child = parent->FindChild(GetName(name));
   if (!child || child->FindNext(GetName(name)))
      throw SignatureRefusedException(parent->GetName() + " must have exactly one " + name);
   return child;
}

// A missing attribute gives an empty string, which equals none of the accepted algorithms, so
// callers need no check of their own for it.
std::string GetAlgorithm(const ElementNode* element) {
   std::string algorithm;
   element->GetAttribute(QName("", "Algorithm"), algorithm);
   return algorithm;
}

void CheckAlgorithm(const ElementNode* element, const char* expected) {
   std::string algorithm = GetAlgorithm(element);
   if (algorithm != expected)
      throw SignatureRefusedException(element->GetName() + " \"" + algorithm + "\" is not accepted");
}

// The prefix list that an exclusive canonical form may come with.
Prefixes GetPrefixes(const ElementNode* method) {
   Prefixes prefixes;
   std::string list;
   const ElementNode* inclusive = method->FindChild(QName(EXCLUSIVE_C14N, "InclusiveNamespaces"));
   if (inclusive && inclusive->GetAttribute(QName("", "PrefixList"), list)) {
      std::istringstream words(list);
      for (std::string word; words >> word;)
         prefixes.push_back(word);
   }
   if (prefixes.size() > MAX_PREFIXES)
      throw SignatureRefusedException("PrefixList is too long");
   return prefixes;
}

// The transforms may be an exclusive canonical form alone, or the enveloped signature followed by
// one. The reverse order is refused, because the canonical form then has a sibling after it, and
// so is an enveloped signature alone, because nothing follows it.
SignedReference ReadReference(const ElementNode* element) {
   SignedReference reference;
   element->GetAttribute(QName("", "URI"), reference.uri);
   ElementNode* transform = GetFirstChildElement(GetOnlyChild(element, "Transforms"));
   reference.isEnveloped = transform && GetAlgorithm(transform) == ENVELOPED_SIGNATURE;
   if (reference.isEnveloped)
      transform = GetNextSiblingElement(transform);
   if (!transform || GetNextSiblingElement(transform))
      throw SignatureRefusedException("Reference \"" + reference.uri + "\" must end in one canonical form");
   CheckAlgorithm(transform, EXCLUSIVE_C14N);
   reference.prefixes = GetPrefixes(transform);
   ElementNode* method = GetOnlyChild(element, "DigestMethod");
   reference.digestMethod = GetAlgorithm(method);
   // Anything but the two known digests is refused here, which lets CheckDigest take whatever is
   // not SHA-1 for SHA-256.
   if (reference.digestMethod != SHA1_DIGEST)
      CheckAlgorithm(method, SHA256_DIGEST);
   reference.digest = GetBytes(GetOnlyChild(element, "DigestValue"));
   return reference;
}

}  // namespace

// An element without children, or whose first child is not a text, is decoded like an empty
// string.
Crypto::Bytes GetBytes(const ElementNode* element) {
   const auto* text = dynamic_cast<const TextNode*>(element->GetFirstChild());
   Crypto::Bytes bytes;
   try {
      StringUtil::Base64Decode(text ? text->GetText() : "", bytes);
   } catch (const InvalidArgumentException&) {
      throw SignatureRefusedException(element->GetName() + " is not in Base64");
   }
   return bytes;
}

SignatureReader::SignatureReader(const ElementNode* signature)
   : _signature(signature),
     _info(GetOnlyChild(signature, "SignedInfo")),
     _keyInfo(signature->FindChild(GetName("KeyInfo"))) {
   // This has to come before the references are read and the canonical form is made, as it limits
   // the work that both can cause.
   CheckLength(_info);
   ElementNode* canonicalization = GetOnlyChild(_info, "CanonicalizationMethod");
   CheckAlgorithm(canonicalization, EXCLUSIVE_C14N);
   CheckAlgorithm(GetOnlyChild(_info, "SignatureMethod"), RSA_SHA256);
   for (ElementNode* reference = _info->FindChild(GetName("Reference")); reference;
        reference = reference->FindNext(GetName("Reference"))) {
      // The check comes before the push, so 30 references are accepted and the 31st throws.
      if (_references.size() == MAX_REFERENCES)
         throw SignatureRefusedException("Too many elements are signed");
      _references.push_back(ReadReference(reference));
   }
   _infoPrefixes = GetPrefixes(canonicalization);
   // Made once and kept, so that trying several keys with IsMadeWith does not repeat the canonical
   // form.
   _signedText = GetCanonicalForm(_info, _infoPrefixes);
   _value = GetBytes(GetOnlyChild(signature, "SignatureValue"));
}

bool SignatureReader::IsMadeWith(const Crypto::PublicKey* key) const {
   return Crypto::VerifyRsaSha256(key, _signedText, _value);
}

void SignatureReader::CheckDigest(const SignedReference& reference, const ElementNode* element) const {
   Crypto::Digest method =
      reference.digestMethod == SHA1_DIGEST ? Crypto::Digest::Sha1 : Crypto::Digest::Sha256;
   std::string text =
      GetCanonicalForm(element, reference.prefixes, reference.isEnveloped ? _signature : nullptr);
   if (Crypto::ComputeDigest(method, text) != reference.digest) {
      throw SignatureRefusedException("The element \"" + reference.uri +
                                      "\" was changed after it was signed");
   }
}

// Unlike in CheckDigest, the signature stays in the text. SignedInfo brings its own prefix list
// along, so that its canonical form can be made again from the text alone. The signature must
// stand inside the element.
std::string SignatureReader::GetText(const SignedReference& reference, const ElementNode* element) const {
   return GetCanonicalForm(element, reference.prefixes, _info, &_infoPrefixes);
}

}  // namespace Security
}  // namespace Xml
}  // namespace Lumarin
