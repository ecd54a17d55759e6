#include "member.h"

namespace Lumarin {
namespace Dorn {
namespace {

static_assert(LEASE_SIZE == 64, "a lease is one word of bits");

// Enough for the largest transaction. Abandoned ones leave numbers unused for ever, so the oldest must go.
const std::size_t MOST_LEASES = 2 * MOST_CHANGES / LEASE_SIZE;

}  // namespace

void Leases::Add(Number first) {
   _unused[first] = ~std::uint64_t{0};
   if (_unused.size() > MOST_LEASES)
      _unused.erase(_unused.begin());
}

bool Leases::Take(Number number) {
   auto lease = _unused.upper_bound(number);
   if (lease == _unused.begin() || number - (--lease)->first >= LEASE_SIZE)
      return false;
   const std::uint64_t bit = std::uint64_t{1} << (number - lease->first);
   if (!(lease->second & bit))
      return false;
   if ((lease->second &= ~bit) == 0)
      _unused.erase(lease);
   return true;
}

}  // namespace Dorn
}  // namespace Lumarin
