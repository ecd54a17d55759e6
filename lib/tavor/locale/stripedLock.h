#pragma once

#include <lumarin/lock.h>

namespace Tavor {

// A reader/writer lock for data that all threads read all the time and that rarely changes.
//
// Readers of an ordinary lock count themselves in one place, and on many processors wait for that place
// rather than for each other. Here each thread has a stripe of its own, as long as there are enough, and a
// writer takes all of them. Use it with std::shared_lock and std::unique_lock.
class StripedLock {
public:
   void lock_shared() { GetOwnStripe().ReadLock(); }
   void unlock_shared() { GetOwnStripe().Unlock(); }
   void lock();
   void unlock();

private:
   struct alignas(128) Stripe : Lumarin::System::RWLockableObjectImpl {};

   static constexpr int STRIPES = 16;

   Stripe& GetOwnStripe();

   Stripe _stripes[STRIPES];
};

}  // namespace Tavor
