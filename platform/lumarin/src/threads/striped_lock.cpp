/*
 * Gives each thread a number at its first use and from it a stripe, while lock() takes all
 * stripes.
 */
#include <lumarin/striped_lock.h>

#include <atomic>

namespace Lumarin {
namespace System {

StripedLock::Stripe& StripedLock::GetOwnStripe() {
   static std::atomic<unsigned> threads(0);
   static thread_local const unsigned number = threads++;
   return _stripes[number % _stripes.size()];
}

void StripedLock::lock() {
   // The fixed order keeps two such callers from deadlocking.
   for (Stripe& stripe : _stripes)
      stripe.lock();
}

void StripedLock::unlock() {
   for (Stripe& stripe : _stripes)
      stripe.unlock();
}

}  // namespace System
}  // namespace Lumarin
