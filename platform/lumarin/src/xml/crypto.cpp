/*
 * Computes digests, makes and checks RSA signatures, and decides whether a certificate leads to
 * one of a given list, all through OpenSSL. CreateCertificate and CreatePrivateKey turn DER or PEM
 * input into objects that own OpenSSL's structures; the other functions narrow the interfaces they
 * get to these classes and borrow the raw pointer. Certificates already read are shared through a
 * cache behind one lock. What is checked on creation, such as that a private key is RSA, is not
 * checked again when the object is used.
 */
#include <algorithm>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509_vfy.h>

#include <lumarin/date_time.h>
#include <lumarin/exception.h>
#include <lumarin/lasting.h>

#include "crypto_keys.h"

namespace Lumarin {
namespace Crypto {

namespace {

// The function is part of the type, so the deleter holds no data and an Owned needs no function
// pointer beside its own. unique_ptr doesn't call it for null.
template<auto F>
struct FreeWith {
   template<class T>
   void operator()(T* object) const {
      F(object);
   }
};
template<class T, auto F>
using Owned = std::unique_ptr<T, FreeWith<F>>;

typedef Owned<EVP_PKEY, EVP_PKEY_free> OwnedKey;
typedef Owned<X509, X509_free> OwnedCertificate;
typedef Owned<BIO, BIO_free> OwnedBio;
typedef Owned<EVP_MD_CTX, EVP_MD_CTX_free> OwnedDigestContext;

// Takes back the errors that a failed operation leaves in the thread's queue: the host may use OpenSSL too.
class ErrorScope {
public:
   // The mark keeps errors that were queued earlier out of reach of the pop. Declared first in a
   // function, the scope ends last, after the function's other locals are freed, and also when an
   // exception leaves it.
   ErrorScope() { ERR_set_mark(); }
   ErrorScope(const ErrorScope&) = delete;
   ~ErrorScope() { ERR_pop_to_mark(); }
};

class PublicKeyImpl : public PublicKey, public ObjectImpl {
public:
   explicit PublicKeyImpl(OwnedKey key) : _key(std::move(key)) {}
   EVP_PKEY* GetKey() const { return _key.get(); }

private:
   const OwnedKey _key;
};

class PrivateKeyImpl : public PrivateKey, public ObjectImpl {
public:
   explicit PrivateKeyImpl(OwnedKey key) : _key(std::move(key)) {}
   EVP_PKEY* GetKey() const { return _key.get(); }

private:
   const OwnedKey _key;
};

class CertificateImpl : public Certificate, public ObjectImpl {
public:
   // Relies on _certificate being declared before _key: Get() already needs it here.
   // X509_get_pubkey hands over a reference of its own, which OwnedKey gives back.
   explicit CertificateImpl(OwnedCertificate certificate)
      : _certificate(std::move(certificate)), _key(new PublicKeyImpl(OwnedKey(X509_get_pubkey(Get())))) {}
   X509* Get() const { return _certificate.get(); }
   void GetPublicKey(Ref<const PublicKey>& out) const override { out = _key; }
   std::string GetDescription() const override;

private:
   const OwnedCertificate _certificate;
   const Ref<const PublicKey> _key;
};

std::string CertificateImpl::GetDescription() const {
   OwnedBio out(BIO_new(BIO_s_mem()));
   X509_NAME_print_ex(out.get(), X509_get_subject_name(Get()), 0, XN_FLAG_RFC2253);
   BIO_puts(out.get(), ", serial number ");
   i2a_ASN1_INTEGER(out.get(), X509_get0_serialNumber(Get()));
   // The text stays in the BIO's buffer and has no terminating zero, so it is copied by length
   // before the BIO goes. Serial number 10 ends it with "0A".
   char* text;
   long length = BIO_get_mem_data(out.get(), &text);
   return std::string(text, length);
}

// Certificates seen lately, by their bytes. Every signed request brings the same few, and OpenSSL takes
// longer to read one than to check two signatures.
class CertificateCache {
public:
   Ref<Certificate> Find(const std::string& bytes) {
      // The result is copied while the lock is held, so the caller's reference outlasts a clearing
      // of the map by another thread.
      std::lock_guard<std::mutex> guard(_lock);
      auto found = _certificates.find(bytes);
      return found == _certificates.end() ? nullptr : found->second;
   }

   void Add(const std::string& bytes, const Ref<Certificate>& certificate) {
      if (bytes.size() > MAX_LENGTH)
         return;
      Certificates dropped;  // released after the lock
      std::lock_guard<std::mutex> guard(_lock);
      // No order of use is kept: at 256 entries the whole map goes and filling starts again. With
      // the limit on length, the keys take at most 1 MiB.
      if (_certificates.size() == MAX_COUNT)
         dropped.swap(_certificates);
      _certificates.emplace(bytes, certificate);
   }

private:
   typedef std::map<std::string, Ref<Certificate>> Certificates;
   static const std::size_t MAX_COUNT = 256;
   static const std::size_t MAX_LENGTH = 4096;

   std::mutex _lock;
   Certificates _certificates;  // guarded by _lock
};

const EVP_MD* GetAlgorithm(Digest digest) {
   // Looked up once: every look-up by OpenSSL itself takes longer than digesting a kilobyte.
   static const EVP_MD* const sha1 = EVP_MD_fetch(nullptr, "SHA1", nullptr);
   static const EVP_MD* const sha256 = EVP_MD_fetch(nullptr, "SHA256", nullptr);
   return digest == Digest::Sha1 ? sha1 : sha256;
}

const unsigned char* GetBytes(const std::string& text) {
   return reinterpret_cast<const unsigned char*>(text.data());
}

// OpenSSL's own check of validity times uses time_t, which ends in 2038 in a 32-bit program.
class ValidityCheck {
public:
   ValidityCheck() : _now(ASN1_TIME_new()) {
      System::DateTime now = System::GetUtcDateTime();
      char text[64];
      // Century and year together give four digits, so 19 January 2038, 03:14:07 becomes
      // "20380119031407Z".
      std::snprintf(text, sizeof text, "%02d%02d%02d%02d%02d%02d%02dZ", now.century, now.yearOfCentury,
                    now.month, now.day, now.hour, now.minute, now.second);
      ASN1_TIME_set_string(_now.get(), text);
   }

   bool IsValid(const X509* certificate) const {
      // The comparison answers -2 for a malformed time.
      int sinceStart = ASN1_TIME_compare(_now.get(), X509_get0_notBefore(certificate));
      int sinceEnd = ASN1_TIME_compare(_now.get(), X509_get0_notAfter(certificate));
      // Both limits belong to the valid time. Testing sinceEnd <= 0 would let the -2 of a
      // malformed end pass.
      return sinceStart >= 0 && (sinceEnd == 0 || sinceEnd == -1);
   }

private:
   Owned<ASN1_TIME, ASN1_TIME_free> _now;
};

}  // namespace

Bytes ComputeDigest(Digest digest, const std::string& text) {
   Bytes result(EVP_MAX_MD_SIZE);
   unsigned length = 0;
   EVP_Digest(text.data(), text.size(), result.data(), &length, GetAlgorithm(digest), nullptr);
   result.resize(length);
   return result;
}

Bytes SignRsaSha256(const PrivateKey* key, const std::string& text) {
   ErrorScope scope;
   EVP_PKEY* rsa = NarrowToType<const PrivateKeyImpl>(key)->GetKey();
   Bytes signature(EVP_PKEY_get_size(rsa));
   std::size_t length = signature.size();
   OwnedDigestContext context(EVP_MD_CTX_new());
   // The buffer has the key's largest signature size, 256 bytes for 2048 bits; the call sets
   // length to what it wrote.
   if (EVP_DigestSignInit(context.get(), nullptr, GetAlgorithm(Digest::Sha256), nullptr, rsa) != 1 ||
       EVP_DigestSign(context.get(), signature.data(), &length, GetBytes(text), text.size()) != 1)
      throw InternalErrorException("Signing with the private key failed");
   signature.resize(length);
   return signature;
}

bool VerifyRsaSha256(const PublicKey* key, const std::string& text, const Bytes& signature) {
   ErrorScope scope;
   EVP_PKEY* rsa = NarrowToType<const PublicKeyImpl>(key)->GetKey();
   OwnedDigestContext context(EVP_MD_CTX_new());
   // Certificates may carry keys of any kind, and EVP would check those by their own scheme, hence
   // the test of the kind first. A wrong signature gives 0 and other failures may be negative, so
   // only 1 counts.
   return EVP_PKEY_get_base_id(rsa) == EVP_PKEY_RSA &&
          EVP_DigestVerifyInit(context.get(), nullptr, GetAlgorithm(Digest::Sha256), nullptr, rsa) == 1 &&
          EVP_DigestVerify(context.get(), signature.data(), signature.size(), GetBytes(text), text.size()) ==
             1;
}

bool IsVouchedFor(const Certificate* certificate, const std::list<Ref<const Certificate>>& trusted) {
   ErrorScope scope;
   ValidityCheck validity;
   X509* leaf = NarrowToType<const CertificateImpl>(certificate)->Get();
   Owned<X509_STORE, X509_STORE_free> anchors(X509_STORE_new());
   for (const Ref<const Certificate>& trustedOne : trusted) {
      X509* anchor = NarrowToType<const CertificateImpl>(trustedOne)->Get();
      // A listed certificate needs no issuer, just valid times.
      if (X509_cmp(anchor, leaf) == 0)
         return validity.IsValid(leaf);
      X509_STORE_add_cert(anchors.get(), anchor);
   }
   Owned<X509_STORE_CTX, X509_STORE_CTX_free> context(X509_STORE_CTX_new());
   // No intermediates are passed, so each issuer must itself be in the list.
   X509_STORE_CTX_init(context.get(), anchors.get(), leaf, nullptr);
   // A chain may end at a listed certificate that isn't self-signed. Times are left to the loop
   // below, which covers the leaf and the anchor too.
   X509_STORE_CTX_set_flags(context.get(), X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_NO_CHECK_TIME);
   if (X509_verify_cert(context.get()) != 1)
      return false;
   STACK_OF(X509)* chain = X509_STORE_CTX_get0_chain(context.get());
   for (int i = 0; i < sk_X509_num(chain); ++i)
      if (!validity.IsValid(sk_X509_value(chain, i)))
         return false;
   return true;
}

void CreateCertificate(const unsigned char* bytes, int length, Ref<Certificate>& out) {
   auto& cache = GetLasting<CertificateCache>();
   // A negative length would become a huge size here; as an empty key it finds nothing, and
   // d2i_X509 then refuses it.
   std::string key(reinterpret_cast<const char*>(bytes), std::max(length, 0));
   if (Ref<Certificate> known = cache.Find(key)) {
      out = known;
      return;
   }
   ErrorScope scope;
   const unsigned char* end = bytes;
   OwnedCertificate certificate(d2i_X509(nullptr, &end, length));
   // d2i_X509 moves end past what it read, so bytes left over are refused. The key must be
   // readable because CertificateImpl takes it without asking. Only what passes reaches the cache.
   if (!certificate || end != bytes + length || !X509_get0_pubkey(certificate.get()))
      throw InvalidArgumentException("not an X.509 certificate in DER form");
   out = new CertificateImpl(std::move(certificate));
   cache.Add(key, out);
}

void CreatePrivateKey(const std::string& pem, Ref<PrivateKey>& out) {
   ErrorScope scope;
   OwnedBio in(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
   // Without a callback OpenSSL would ask for the password at the terminal; -1 makes an encrypted
   // key fail instead.
   auto refusePassword = [](char*, int, int, void*) { return -1; };
   OwnedKey key(PEM_read_bio_PrivateKey(in.get(), nullptr, refusePassword, nullptr));
   if (!key || EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA)
      throw InvalidArgumentException("not an RSA private key in PEM form, or one with a password");
   out = new PrivateKeyImpl(std::move(key));
}

}  // namespace Crypto
}  // namespace Lumarin
