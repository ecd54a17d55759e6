/*
 * Makes RSA identities with X.509 certificates and uses them to build signed SAML assertions as
 * plain strings. GetAssertion writes the unsigned text, GetSignedInfo puts its digest into the
 * part to be signed, and AddSignature signs that part and inserts the result; SignAssertion runs
 * the last two steps. The digest covers the exact characters of the assertion, so a change made
 * after GetSignedInfo breaks the signature.
 */
#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <lumarin/crypto.h>
#include <lumarin/date_time.h>
#include <lumarin/string_util.h>

// Keys, certificates and SAML assertions for tests, made anew in each run.
//
// The assertions are put together and signed as plain text in canonical form, so they do not share the
// mistakes of the code that they test.

namespace TestSupport {

// The encoder takes a vector, so the bytes are copied into one first.
inline std::string ToBase64(const unsigned char* bytes, std::size_t length) {
   return Lumarin::StringUtil::Base64Encode(std::vector<unsigned char>(bytes, bytes + length));
}

// Encodes the raw digest bytes, not their hexadecimal form, as XML signatures want it. SHA256
// gives 32 bytes, which become 44 characters. The algorithm is a name that OpenSSL knows.
inline std::string GetDigest(const std::string& text, const char* algorithm = "SHA256") {
   unsigned char digest[EVP_MAX_MD_SIZE];
   std::size_t length;
   EVP_Q_digest(nullptr, algorithm, nullptr, text.data(), text.size(), digest, &length);
   return ToBase64(digest, length);
}

// A private key in its stored form, encrypted if there is a password.
inline std::string ToPem(EVP_PKEY* key, const char* password = nullptr) {
   // Without a password no cipher is chosen and the key is written in the clear. With one, OpenSSL
   // takes the last argument as a zero-terminated password, because no callback is given; the cast
   // only fits its parameter type.
   std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new(BIO_s_mem()), BIO_free);
   PEM_write_bio_PKCS8PrivateKey(out.get(), key, password ? EVP_aes_128_cbc() : nullptr, nullptr, 0, nullptr,
                                 const_cast<char*>(password));
   char* text;
   // The pointer leads into the BIO's own memory, which has no terminating zero and goes away with
   // `out`. Hence the copy by length.
   long length = BIO_get_mem_data(out.get(), &text);
   return std::string(text, length);
}

// The text with one thing changed. Throws when it is not there: a test must not pass for want of a change.
inline std::string Replace(std::string text, const std::string& from, const std::string& to) {
   // Only the first occurrence is replaced.
   std::size_t position = text.find(from);
   if (position == std::string::npos)
      throw std::logic_error("not found: " + from);
   return text.replace(position, from.size(), to);
}

inline std::string GetTime(int secondsFromNow) {
   // Times are in microseconds and are cut to whole seconds before the offset is added: 5700000
   // with an offset of 60 gives 65000000. The LL suffix keeps the product in 64 bits, since 3600
   // seconds would already overflow an int.
   long long now = Lumarin::System::GetRealTime() / 1000000 * 1000000;
   return Lumarin::System::DateTimeFromUtc(now + secondsFromNow * 1000000LL).ToShortString();
}

// A name with an RSA key and a certificate, which is signed by the issuer, or by itself without one. It is
// valid between the two times, in seconds from now.
class Identity {
public:
   // The issuer is used only in here and not kept, so it need not outlive the new identity. Chains
   // are built from the top: first the root, then what it signs.
   explicit Identity(const std::string& name, const Identity* issuer = nullptr, int begin = -3600,
                     int end = 3600, int bits = 1024)
      : _key(EVP_RSA_gen(bits), EVP_PKEY_free), _certificate(X509_new(), X509_free) {
      X509* certificate = _certificate.get();
      X509_set_version(certificate, X509_VERSION_3);
      // Every certificate gets the same serial number. Two from one issuer therefore differ in
      // name and key, but not in issuer and serial.
      ASN1_INTEGER_set(X509_get_serialNumber(certificate), 0x1234);
      // The offsets count from the present, so the default of -3600 makes the certificate valid
      // since an hour ago. A negative `end` makes one that has expired.
      X509_gmtime_adj(X509_getm_notBefore(certificate), begin);
      X509_gmtime_adj(X509_getm_notAfter(certificate), end);
      // The length of -1 lets OpenSSL measure the name up to its terminating zero; the last two
      // arguments append the entry as a new one.
      X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_UTF8,
                                 reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
      // Without an issuer the signer is this object, whose key is already made. Its subject name
      // must be set by now, or the issuer name copied from it would be empty.
      const Identity& signer = issuer ? *issuer : *this;
      X509_set_issuer_name(certificate, X509_get_subject_name(signer._certificate.get()));
      X509_set_pubkey(certificate, _key.get());
      // Each identity is marked as an authority, so any of them can be passed as the issuer of
      // another.
      X509_EXTENSION* mayIssue = X509V3_EXT_conf_nid(nullptr, nullptr, NID_basic_constraints, "CA:TRUE");
      X509_add_ext(certificate, mayIssue, -1);
      // X509_add_ext stores a copy, so the extension made here is still ours to free.
      X509_EXTENSION_free(mayIssue);
      // Signing comes last because the signature covers all the fields set above.
      X509_sign(certificate, signer._key.get(), EVP_sha256());
   }

   std::vector<unsigned char> GetDer() const {
      // The first call only measures the encoding, and the second writes it.
      std::vector<unsigned char> der(i2d_X509(_certificate.get(), nullptr));
      // i2d_X509 moves the pointer it is given past the bytes written, so it gets a copy of the
      // address.
      unsigned char* end = der.data();
      i2d_X509(_certificate.get(), &end);
      return der;
   }

   // Builds a new object from the DER form at each call, so the result does not depend on the life
   // of this identity.
   Lumarin::Ref<const Lumarin::Crypto::Certificate> GetCertificate() const {
      std::vector<unsigned char> der = GetDer();
      Lumarin::Ref<Lumarin::Crypto::Certificate> certificate;
      Lumarin::Crypto::CreateCertificate(der.data(), static_cast<int>(der.size()), certificate);
      return certificate;
   }

   std::string GetKeyPem() const { return ToPem(_key.get()); }

   // The key passes through its unencrypted PEM form into a new object, as the certificate does
   // through DER.
   Lumarin::Ref<Lumarin::Crypto::PrivateKey> GetKey() const {
      Lumarin::Ref<Lumarin::Crypto::PrivateKey> key;
      Lumarin::Crypto::CreatePrivateKey(GetKeyPem(), key);
      return key;
   }

   // RSA with SHA-256, in Base64.
   std::string Sign(const std::string& text) const {
      std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
      EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, _key.get());
      // Room for an RSA key of up to 8192 bits. EVP_DigestSign reads `length` as the space
      // available and sets it to the size used, which is 128 bytes for the default key of 1024
      // bits.
      unsigned char signature[1024];
      std::size_t length = sizeof signature;
      EVP_DigestSign(context.get(), signature, &length, reinterpret_cast<const unsigned char*>(text.data()),
                     text.size());
      return ToBase64(signature, length);
   }

   // The identity still owns the key: a caller must not free it, nor use it after the identity is
   // gone.
   EVP_PKEY* GetOpenSslKey() const { return _key.get(); }

private:
   std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> _key;
   std::unique_ptr<X509, decltype(&X509_free)> _certificate;
};

// An assertion before it is signed. It says that whoever has the holder's key is "admin", for five minutes.
inline std::string GetAssertion(const Identity& holder, const std::string& id = "_token") {
   // The text must stay in canonical form, because GetDigest runs over it as it stands: no
   // empty-element tags, namespaces before attributes, attributes in sorted order. The conditions
   // begin one second ago, so the assertion is already valid when it is used at once.
   std::vector<unsigned char> der = holder.GetDer();
   return "<saml:Assertion xmlns:saml=\"urn:oasis:names:tc:SAML:2.0:assertion\""
          " xmlns:xs=\"http://www.w3.org/2001/XMLSchema\" ID=\"" +
          id + "\" IssueInstant=\"" + GetTime(0) +
          "\" Version=\"2.0\"><saml:Issuer>sts</saml:Issuer><saml:Subject><saml:NameID>admin</saml:NameID>"
          "<saml:SubjectConfirmation Method=\"urn:oasis:names:tc:SAML:2.0:cm:holder-of-key\">"
          "<saml:SubjectConfirmationData NotOnOrAfter=\"" +
          GetTime(300) +
          "\"><ds:KeyInfo xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"><ds:X509Data><ds:X509Certificate>" +
          ToBase64(der.data(), der.size()) +
          "</ds:X509Certificate></ds:X509Data></ds:KeyInfo></saml:SubjectConfirmationData>"
          "</saml:SubjectConfirmation></saml:Subject><saml:Conditions NotBefore=\"" +
          GetTime(-1) + "\" NotOnOrAfter=\"" + GetTime(300) +
          "\"></saml:Conditions><saml:AttributeStatement><saml:Attribute Name=\"group\"><saml:AttributeValue"
          " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" xsi:type=\"xs:string\">users"
          "</saml:AttributeValue></saml:Attribute></saml:AttributeStatement></saml:Assertion>";
}

// What the signature of such an assertion signs.
inline std::string GetSignedInfo(const std::string& assertion, const std::string& id = "_token") {
   // `id` must equal the ID in the assertion, or the reference points at nothing. The digest is
   // taken before the signature goes in; a verifier gets the same text back through the
   // enveloped-signature transform. The prefix "xs" is listed because it occurs only inside an
   // attribute value, where exclusive canonicalization would not see it and would drop its
   // declaration.
   return "<ds:SignedInfo xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"><ds:CanonicalizationMethod"
          " Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"></ds:CanonicalizationMethod>"
          "<ds:SignatureMethod Algorithm=\"http://www.w3.org/2001/04/xmldsig-more#rsa-sha256\">"
          "</ds:SignatureMethod><ds:Reference URI=\"#" +
          id +
          "\"><ds:Transforms>"
          "<ds:Transform Algorithm=\"http://www.w3.org/2000/09/xmldsig#enveloped-signature\"></ds:Transform>"
          "<ds:Transform Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"><ec:InclusiveNamespaces"
          " xmlns:ec=\"http://www.w3.org/2001/10/xml-exc-c14n#\" PrefixList=\"xs\"></ec:InclusiveNamespaces>"
          "</ds:Transform></ds:Transforms><ds:DigestMethod"
          " Algorithm=\"http://www.w3.org/2001/04/xmlenc#sha256\"></ds:DigestMethod><ds:DigestValue>" +
          GetDigest(assertion) + "</ds:DigestValue></ds:Reference></ds:SignedInfo>";
}

// The assertion with its signature, which names the signer's certificate.
inline std::string AddSignature(const std::string& assertion, const std::string& signedInfo,
                                const Identity& signer) {
   // The signed text declares the ds namespace on SignedInfo itself, as canonicalization of that
   // element alone does. In the document the Signature element around it declares it, so the inner
   // Replace takes it out, and throws if it was absent. Nothing compares `signedInfo` with the
   // assertion, so a caller can pass a pair that does not match.
   std::vector<unsigned char> der = signer.GetDer();
   return Replace(assertion, "</saml:Issuer>",
                  "</saml:Issuer><ds:Signature xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\">" +
                     Replace(signedInfo, " xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"", "") +
                     "<ds:SignatureValue>" + signer.Sign(signedInfo) +
                     "</ds:SignatureValue><ds:KeyInfo><ds:X509Data><ds:X509Certificate>" +
                     ToBase64(der.data(), der.size()) +
                     "</ds:X509Certificate></ds:X509Data></ds:KeyInfo></ds:Signature>");
}

// Fits only an assertion with the default ID. For another, call GetSignedInfo with that ID and
// pass the result to AddSignature.
inline std::string SignAssertion(const std::string& assertion, const Identity& signer) {
   return AddSignature(assertion, GetSignedInfo(assertion), signer);
}

}  // namespace TestSupport
