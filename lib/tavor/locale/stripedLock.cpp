/*
 * Gives each reading thread one stripe, by its number, and has a writer take them all.
 */
#include "stripedLock.h"

#include <atomic>

namespace Tavor {

namespace {

unsigned GetThreadNumber() {
   static std::atomic<unsigned> count(0);
   // Fixed for the thread's life, so that unlock_shared finds the stripe that lock_shared took.
   static thread_local const unsigned number = count.fetch_add(1, std::memory_order_relaxed);
   return number;
}

}  // namespace

StripedLock::Stripe& StripedLock::GetOwnStripe() {
   return _stripes[GetThreadNumber() % STRIPES];
}

void StripedLock::lock() {
   // Every writer goes in the same order, so two of them cannot block each other halfway.
   for (Stripe& stripe : _stripes)
      stripe.WriteLock();
}

void StripedLock::unlock() {
   for (Stripe& stripe : _stripes)
      stripe.Unlock();
}

}  // namespace Tavor
