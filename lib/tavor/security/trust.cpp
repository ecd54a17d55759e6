#include <mutex>

#include <tavor/wsSecurity.h>

namespace Tavor {

namespace {

typedef Lumarin::RefList<const Lumarin::Crypto::Certificate> Certificates;

struct TrustedServices {
   std::mutex lock;
   Certificates certificates;  // guarded by lock
};

TrustedServices* GetTrustedServices() {
   static TrustedServices* const services = new TrustedServices;
   return services;
}

}  // namespace

void GetStsCertificates(Certificates& out) {
   TrustedServices* services = GetTrustedServices();
   Certificates current;
   {
      std::lock_guard<std::mutex> guard(services->lock);
      current = services->certificates;
   }
   out.swap(current);
}

void SetStsCertificates(const Certificates& certificates) {
   Certificates replaced(certificates);
   TrustedServices* services = GetTrustedServices();
   std::lock_guard<std::mutex> guard(services->lock);
   services->certificates.swap(replaced);
}

}  // namespace Tavor
