#pragma once

#include <string>

#include <lumarin/object.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Crypto {
class PublicKey : public virtual Object {};
class PrivateKey : public virtual Object {};
class Certificate : public virtual Object {
public:
   virtual void GetPublicKey(Ref<const PublicKey>& out) const = 0;
   virtual std::string GetDescription() const = 0;  // subject and serial number
};

void CreateCertificate(const unsigned char* bytes, int length, Ref<Certificate>& out);  // DER
void CreatePrivateKey(const std::string& pem, Ref<PrivateKey>& out);                    // host
}  // namespace Crypto

}  // namespace Lumarin
