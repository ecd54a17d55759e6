#pragma once

#include <list>
#include <string>
#include <vector>

#include <lumarin/crypto.h>

// What signatures and tokens need done with keys and certificates.

namespace Lumarin {
namespace Crypto {

typedef std::vector<unsigned char> Bytes;

enum class Digest { Sha1, Sha256 };
Bytes ComputeDigest(Digest digest, const std::string& text);

// RSA with SHA-256, PKCS #1 version 1.5. A key of another kind verifies nothing.
Bytes SignRsaSha256(const PrivateKey* key, const std::string& text);
bool VerifyRsaSha256(const PublicKey* key, const std::string& text, const Bytes& signature);

// Whether the certificate is one of the trusted ones or leads to one of them,
// and all on the way are valid now.
bool IsVouchedFor(const Certificate* certificate, const std::list<Ref<const Certificate>>& trusted);

}  // namespace Crypto
}  // namespace Lumarin
