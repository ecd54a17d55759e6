#pragma once

#include <string>

#include <lumarin/object.h>

// Keys and certificates, as sealed objects: they are made from their stored form, handed on, and used by XML
// signatures and token checks. All are unchangeable, so any thread may use them.

namespace LUMARIN_PUBLIC Lumarin {

namespace Crypto {

class PublicKey : public virtual Object {};

class PrivateKey : public virtual Object {};

class Certificate : public virtual Object {
public:
   virtual void GetPublicKey(Ref<const PublicKey>& out) const = 0;
   virtual std::string GetDescription() const = 0;  // subject and serial number
};

// From DER. Throws InvalidArgumentException when the bytes are not exactly one X.509 certificate.
void CreateCertificate(const unsigned char* bytes, int length, Ref<Certificate>& out);

// From PEM, without a password. Throws InvalidArgumentException for anything but an RSA key.
void CreatePrivateKey(const std::string& pem, Ref<PrivateKey>& out);

}  // namespace Crypto

}  // namespace Lumarin
