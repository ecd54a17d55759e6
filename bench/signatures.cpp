// Signing a request of 10 KB, and verifying it with its token as a server does, against the bare RSA
// operations over texts of the same size. The keys have 2048 bits.

#include <cstdlib>

#include <quillet/saml_token.h>
#include <boost/make_shared.hpp>

#include <tavor/server.h>
#include <tavor/version.h>

#include "compare.h"
#include "support/signedRequest.h"

using namespace TestSupport;

namespace {

const int ROUNDS = 200;

// One use of a key by OpenSSL itself.
class BareSignature {
public:
   // The buffer gets the largest size that a signature with this key can have, 256 bytes for RSA
   // with 2048 bits. Members are initialized in the order of their declaration, so _key must stay
   // declared before _signature.
   BareSignature(const Identity& signer, const std::string& text)
      : _key(signer.GetOpenSslKey()), _text(text), _signature(EVP_PKEY_get_size(_key)) {
      // Fills _signature, so that Verify can be called without a Sign before it.
      Sign();
   }

   void Sign() {
      // Goes in as the room in the buffer and comes out as the length written. An RSA signature is
      // always as long as the key, so the buffer needs no shortening afterwards.
      std::size_t length = _signature.size();
      Run(EVP_DigestSignInit, [&](EVP_MD_CTX* context) {
         return EVP_DigestSign(context, _signature.data(), &length, GetBytes(), _text.size());
      });
   }

   void Verify() {
      Run(EVP_DigestVerifyInit, [&](EVP_MD_CTX* context) {
         return EVP_DigestVerify(context, _signature.data(), _signature.size(), GetBytes(), _text.size());
      });
   }

private:
   // The frame that signing and verifying share: a fresh context, SHA-256, one operation over the
   // whole text. OpenSSL reports a signature that doesn't match as 0 and other errors may be
   // negative, so only 1 counts as success; anything else ends the program instead of yielding a
   // time.
   template<class Init, class Operation>
   void Run(Init init, Operation operation) {
      EVP_MD_CTX* context = EVP_MD_CTX_new();
      if (init(context, nullptr, EVP_sha256(), nullptr, _key) != 1 || operation(context) != 1)
         std::abort();
      EVP_MD_CTX_free(context);
   }
   const unsigned char* GetBytes() const { return reinterpret_cast<const unsigned char*>(_text.data()); }

   // Used but never freed here.
   EVP_PKEY* const _key;
   const std::string _text;
   std::vector<unsigned char> _signature;
};

}  // namespace

int main() {
   const Identity service("token service", nullptr, -3600, 3600, 2048);
   const Identity holder("admin", nullptr, -3600, 3600, 2048);
   const std::string assertion = SignAssertion(GetAssertion(holder), service);
   std::string arguments;
   // Adds items until the unsigned request has at least 10,240 bytes. Each is named after the
   // length so far, which keeps the names distinct: disk-0, then disk-49, then disk-99.
   while (GetRequest(assertion, arguments).size() < 10240)
      arguments += "<item><name>disk-" + std::to_string(arguments.size()) + "</name><size>4096</size></item>";
   const std::string request = GetRequest(assertion, arguments, 0, 3600);
   const Lumarin::Ref<Lumarin::Crypto::PrivateKey> key = holder.GetKey();
   const Lumarin::Ref<Tavor::RequestSigner> signer(new Tavor::RequestSigner);
   // Reading uses up the reader, so each round makes its own, and a writer too; their cost is part
   // of the time.
   const auto sign = [&](int) {
      Lumarin::Ref<Lumarin::Reader> reader;
      Lumarin::CreateStringReader(request, reader);
      Lumarin::Ref<Lumarin::StringWriter> writer;
      Lumarin::CreateStringWriter(writer);
      signer->SignRequest(reader, key, writer);
   };

   const Lumarin::RefList<const Lumarin::Crypto::Certificate> trusted = {service.GetCertificate()};
   // The request is signed once, here, so that the rounds of `verify` contain no signing.
   const Lumarin::Ref<Tavor::Activation> activation(
      new Tavor::Activation(nullptr, nullptr, {}, nullptr, nullptr, nullptr, nullptr,
                            boost::make_shared<std::string>(SignRequest(request, holder)), 300));
   const auto verify = [&](int) {
      boost::shared_ptr<const Quillet::SamlToken> token;
      // A refused token might come back sooner than a verified one, so it must not pass for a fast
      // round.
      if (!activation->FindSamlToken(trusted, token)) {
         std::abort();
      }
   };

   // The sender's key signed the request and the service's key the token, so a full verification
   // takes two RSA operations with different keys.
   BareSignature bareRequest(holder, request), bareToken(service, assertion);
   const auto verifyBare = [&](int) {
      bareRequest.Verify();
      bareToken.Verify();
   };
   const std::vector<unsigned char> certificate = holder.GetDer();
   const auto readAndVerifyBare = [&](int) {
      // d2i_X509 moves the pointer past what it has read, so each round starts from a new one; a
      // shared one would point behind the certificate from the second round on.
      const unsigned char* position = certificate.data();
      X509_free(d2i_X509(nullptr, &position, certificate.size()));
      verifyBare(0);
   };
   Compare(
      "Requests signed", [&] { return MeasureRate(1, ROUNDS, sign); }, "RSA alone",
      [&] { return MeasureRate(1, ROUNDS, [&](int) { bareRequest.Sign(); }); });
   Compare(
      "Requests verified", [&] { return MeasureRate(1, ROUNDS, verify); }, "RSA alone, for request and token",
      [&] { return MeasureRate(1, ROUNDS, verifyBare); });
   Compare(
      "Requests verified", [&] { return MeasureRate(1, ROUNDS, verify); },
      "RSA after reading the sender's certificate",
      [&] { return MeasureRate(1, ROUNDS, readAndVerifyBare); });
}
