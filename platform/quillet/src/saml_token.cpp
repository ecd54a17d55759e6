/*
 * Turns an assertion element into a token, or throws at the first check that fails. The shape of
 * the assertion and of its signature is checked first, then the signer, then the digest of the
 * assertion, and last the times. Conditions and the subject's confirmation are read only once the
 * digest has shown that they are what was signed. The token's text comes from the signature
 * reader, not from the element, and the token keeps just that text and a number.
 */
#include <quillet/saml_token.h>

#include <algorithm>
#include <set>

#include <boost/make_shared.hpp>

#include <lumarin/date_time.h>

#include "xml/signature.h"
#include "xml/tree.h"

namespace Quillet {

using Lumarin::Exception;
using Lumarin::Ref;
using Lumarin::Crypto::Certificate;
using Lumarin::Xml::ElementNode;
using Lumarin::Xml::QName;
using Lumarin::Xml::Security::SignatureReader;
using Lumarin::Xml::Security::SignedReference;

namespace {

typedef std::list<Ref<const Certificate>> Certificates;

const char HOLDER_OF_KEY[] = "urn:oasis:names:tc:SAML:2.0:cm:holder-of-key";

// FindSignature also passes an empty local name, just to get at the namespace.
QName GetSamlName(const char* local) {
   return QName("urn:oasis:names:tc:SAML:2.0:assertion", local);
}

QName GetSignatureName(const char* local) {
   return QName(Lumarin::Xml::Security::SIGNATURE_NAMESPACE, local);
}

// An attribute of an element. Either may be missing.
std::string GetAttribute(const ElementNode* element, const char* name) {
   // Stays empty when the element is null, so CheckTimes sees no limit in an element that is
   // missing.
   std::string value;
   if (element)
      element->GetAttribute(QName("", name), value);
   return value;
}

// Passes null on, so that a chain of lookups needs only one test, at its end.
ElementNode* FindChild(const ElementNode* element, const QName& name) {
   return element ? element->FindChild(name) : nullptr;
}

class AssertionToken : public SamlToken {
public:
   AssertionToken(const std::string& xml, int confirmationType)
      : _xml(xml), _confirmationType(confirmationType) {}
   std::string GetXml() const override { return _xml; }
   int GetConfirmationType() const override { return _confirmationType; }

private:
   // Nothing writes the fields after construction, so threads can read them without a lock.
   const std::string _xml;
   const int _confirmationType;
};

// Whether the element and all below it are parts of signatures. There may be many, so they get no wrappers.
bool IsOfSignatures(const ElementNode* element) {
   const auto* ns = reinterpret_cast<const xmlChar*>(Lumarin::Xml::Security::SIGNATURE_NAMESPACE);
   const xmlNodePtr top = GetTreeNode(element);
   // An element without any namespace counts as foreign too. Nodes that are not elements are
   // passed over.
   for (xmlNodePtr node = top; node; node = Lumarin::Xml::GetNextBelow(top, node))
      if (node->type == XML_ELEMENT_NODE && !(node->ns && xmlStrEqual(node->ns->href, ns)))
         return false;
   return true;
}

// Of a signature only SignedInfo is signed. Whoever holds the token can write into the rest, so no part of an
// assertion may stand there.
void CheckUnsignedParts(const ElementNode* signature) {
   // Each name is erased when it is met, so a second KeyInfo fails just as an unknown part does.
   // What SignedInfo holds is not looked at here, because the signature itself covers it.
   std::set<std::string> allowed = {"SignedInfo", "SignatureValue", "KeyInfo"};
   for (auto* part = GetFirstChildElement(signature); part; part = GetNextSiblingElement(part)) {
      const QName name = part->GetQName();
      const bool isKnown = name.ns == Lumarin::Xml::Security::SIGNATURE_NAMESPACE && allowed.erase(name.name);
      if (!isKnown || (name.name == "SignatureValue" && GetFirstChildElement(part)) ||
          (name.name == "KeyInfo" && !IsOfSignatures(part)))
         throw Exception("The signature of the SAML assertion holds what nobody has signed");
   }
}

ElementNode* FindSignature(const ElementNode* assertion) {
   ElementNode* signature = assertion->FindChild(GetSignatureName("Signature"));
   // The ID must not be empty, since CheckSignature compares the signed reference with it.
   if (assertion->GetQName().ns != GetSamlName("").ns || assertion->GetName() != "Assertion" ||
       GetAttribute(assertion, "Version") != "2.0" || GetAttribute(assertion, "ID").empty())
      throw Exception("The security token is no SAML 2.0 assertion");
   if (!signature || signature->FindNext(GetSignatureName("Signature")))
      throw Exception("The SAML assertion must have exactly one signature");
   CheckUnsignedParts(signature);
   return signature;
}

// The certificates that may have made the signature: the one that it names, or else any trusted one.
Certificates GetCandidates(const SignatureReader& signature, const Certificates& trusted) {
   ElementNode* data = FindChild(signature.GetKeyInfo(), GetSignatureName("X509Data"));
   ElementNode* named = FindChild(data, GetSignatureName("X509Certificate"));
   // A named certificate comes from the unsigned part of the signature, so it is no more than a
   // candidate until CheckSigner has tested it against the trusted ones.
   if (!named)
      return trusted;
   Lumarin::Crypto::Bytes bytes = Lumarin::Xml::Security::GetBytes(named);
   Ref<Certificate> certificate;
   Lumarin::Crypto::CreateCertificate(bytes.data(), static_cast<int>(bytes.size()), certificate);
   return {certificate};
}

// One and the same certificate must pass both tests. With an empty list and no named certificate
// the loop has nothing to try, and the exception follows.
void CheckSigner(const SignatureReader& signature, const Certificates& trusted) {
   for (const Ref<const Certificate>& certificate : GetCandidates(signature, trusted)) {
      Ref<const Lumarin::Crypto::PublicKey> key;
      certificate->GetPublicKey(key);
      if (Lumarin::Crypto::IsVouchedFor(certificate, trusted) && signature.IsMadeWith(key))
         return;
   }
   throw Exception("The SAML assertion is not signed by a trusted certificate that is valid now");
}

const SignedReference& CheckSignature(const SignatureReader& signature, const ElementNode* assertion) {
   // An assertion with the ID "_token" needs the single reference "#_token". The size is tested
   // first, so that references[0] exists when it is read. The result refers to what the reader
   // holds, so the reader must outlive it.
   const auto& references = signature.GetReferences();
   if (references.size() != 1 || references[0].uri != "#" + GetAttribute(assertion, "ID") ||
       !references[0].isEnveloped || references[0].digestMethod != Lumarin::Xml::Security::SHA256_DIGEST)
      throw Exception("The signature of the SAML assertion must cover the whole assertion, with SHA-256");
   signature.CheckDigest(references[0], assertion);
   return references[0];
}

// Checks the times that the element limits the assertion to, as far as it does.
void CheckTimes(const ElementNode* limits, long long clockTolerance) {
   // The times are in microseconds: a tolerance of 60 becomes 60000000. A negative tolerance
   // counts as 0, and the upper bound keeps the product near 3.2e15, far from overflow.
   const long long hundredYears = 3155760000;
   long long tolerance = std::clamp(clockTolerance, 0LL, hundredYears) * 1000000;
   long long now = Lumarin::System::GetRealTime();
   std::string begin = GetAttribute(limits, "NotBefore");
   std::string end = GetAttribute(limits, "NotOnOrAfter");
   // With a tolerance of 60, a NotBefore of 12:00:00 lets the assertion in from 11:59:00 on, and a
   // NotOnOrAfter of 12:00:00 shuts it out from 12:01:00 on.
   if (!begin.empty() && now + tolerance < Lumarin::System::DateTime(begin).GetUtcTime())
      throw Exception("The SAML assertion is not valid before " + begin);
   if (!end.empty() && now - tolerance >= Lumarin::System::DateTime(end).GetUtcTime())
      throw Exception("The SAML assertion was valid until " + end);
}

}  // namespace

boost::shared_ptr<const SamlToken> CreateSamlTokenFromDom(ElementNode* assertion, const Certificates& trusted,
                                                          long long clockTolerance) {
   SignatureReader signature(FindSignature(assertion));
   // The signer comes before the digest, because the expected digest stands in SignedInfo and
   // means nothing until a trusted key is known to have signed it.
   CheckSigner(signature, trusted);
   const SignedReference& reference = CheckSignature(signature, assertion);

   ElementNode* conditions = assertion->FindChild(GetSamlName("Conditions"));
   // Only this end is required. A missing NotBefore, or confirmation data that is absent or has no
   // times, sets no limit.
   if (GetAttribute(conditions, "NotOnOrAfter").empty())
      throw Exception("The SAML assertion has no end of validity");
   CheckTimes(conditions, clockTolerance);
   ElementNode* subject = assertion->FindChild(GetSamlName("Subject"));
   ElementNode* confirmation = FindChild(subject, GetSamlName("SubjectConfirmation"));
   CheckTimes(FindChild(confirmation, GetSamlName("SubjectConfirmationData")), clockTolerance);

   // The method must match exactly; any other one, or no confirmation at all, gives 0.
   return boost::make_shared<AssertionToken>(signature.GetText(reference, assertion),
                                             GetAttribute(confirmation, "Method") == HOLDER_OF_KEY ? 1 : 0);
}

}  // namespace Quillet
