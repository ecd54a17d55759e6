/*
 * Keeps one list of certificates behind a mutex. It is copied in and out as a whole, so callers
 * work on their own list and need no lock.
 */
#include <mutex>

#include <lumarin/lasting.h>

#include <tavor/wsSecurity.h>

namespace Tavor {

namespace {

typedef Lumarin::RefList<const Lumarin::Crypto::Certificate> Certificates;

struct TrustedServices {
   std::mutex lock;
   Certificates certificates;  // guarded by lock
};

}  // namespace

void GetStsCertificates(Certificates& out) {
   auto& services = Lumarin::GetLasting<TrustedServices>();
   Certificates current;
   {
      std::lock_guard<std::mutex> guard(services.lock);
      current = services.certificates;
   }
   // The caller's former list is released with current, after the lock is free.
   out.swap(current);
}

void SetStsCertificates(const Certificates& certificates) {
   // Declared before the guard and so destroyed after it: the old certificates, swapped in here,
   // are released outside the lock.
   Certificates replaced(certificates);
   auto& services = Lumarin::GetLasting<TrustedServices>();
   std::lock_guard<std::mutex> guard(services.lock);
   services.certificates.swap(replaced);
}

}  // namespace Tavor
