#pragma once

#include <array>
#include <mutex>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {
namespace System {

// A reader/writer lock for data that all threads read all the time and that rarely changes. Use it with
// std::shared_lock and std::unique_lock.
//
// Readers of an ordinary lock count themselves in one place, and on many processors wait for that place
// rather than for each other. This one is a row of mutexes: a reader takes one of them, mostly one that no
// other thread uses, and a writer takes all. Readers that share a mutex take turns, so a reader must be brief
// and wait for nothing. A thread that holds the lock may read again, but a reader must not go on to write.
class StripedLock {
public:
   void lock_shared() { GetOwnStripe().lock(); }
   void unlock_shared() { GetOwnStripe().unlock(); }
   void lock();
   void unlock();

private:
   struct alignas(128) Stripe : std::recursive_mutex {};  // processors fetch cache lines in pairs

   Stripe& GetOwnStripe();

   std::array<Stripe, 16> _stripes;
};

}  // namespace System
}  // namespace Lumarin
