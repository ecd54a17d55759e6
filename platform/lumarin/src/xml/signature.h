#pragma once

#include <string>
#include <vector>

#include <lumarin/xml.h>

#include "crypto_keys.h"

// Takes signatures apart. The code that uses this decides what a signature must look like.

namespace Lumarin {
namespace Xml {
namespace Security {

extern const char EXCLUSIVE_C14N[];
extern const char ENVELOPED_SIGNATURE[];
extern const char RSA_SHA256[];
extern const char SHA1_DIGEST[];
extern const char SHA256_DIGEST[];
extern const char SIGNATURE_NAMESPACE[];

// Why a signature does not count.
class SignatureRefusedException : public Exception {
public:
   explicit SignatureRefusedException(const std::string& reason) : Exception(reason) {}
   LUMARIN_EXCEPTION(SignatureRefusedException)
};

typedef std::vector<std::string> Prefixes;

// The exclusive canonical form of an element in its document, without comments. The prefixes are declared
// even where nothing uses them. `part` is an element below it, or null. It has a list of prefixes of its own;
// if that is null, the part is left out. With the part, the text may stand in another document, also below a
// default namespace.
std::string GetCanonicalForm(const ElementNode* element, const Prefixes& prefixes,
                             const ElementNode* part = nullptr, const Prefixes* partPrefixes = nullptr);

// What an element holds as Base64. Throws SignatureRefusedException when it is not.
Crypto::Bytes GetBytes(const ElementNode* element);

// One element as the signer saw it.
struct SignedReference {
   std::string uri;
   bool isEnveloped;  // the signature stands inside the element and is left out
   Prefixes prefixes;
   std::string digestMethod;
   Crypto::Bytes digest;
};

// Reads a ds:Signature element and throws SignatureRefusedException when it uses an unknown algorithm or is
// malformed. Until IsMadeWith has answered true, all of it may be forged.
class SignatureReader {
public:
   explicit SignatureReader(const ElementNode* signature);
   const std::vector<SignedReference>& GetReferences() const { return _references; }
   ElementNode* GetKeyInfo() const { return _keyInfo; }  // null when there is none
   bool IsMadeWith(const Crypto::PublicKey* key) const;

   // Throws SignatureRefusedException unless the element is what the reference's digest was made of.
   void CheckDigest(const SignedReference& reference, const ElementNode* element) const;

   // The element as a text that can be verified wherever it stands. It declares what the signer did, and no
   // more.
   std::string GetText(const SignedReference& reference, const ElementNode* element) const;

private:
   const ElementNode* _signature;
   const ElementNode* _info;
   Prefixes _infoPrefixes;
   ElementNode* _keyInfo;
   std::vector<SignedReference> _references;
   std::string _signedText;
   Crypto::Bytes _value;
};

}  // namespace Security
}  // namespace Xml
}  // namespace Lumarin
