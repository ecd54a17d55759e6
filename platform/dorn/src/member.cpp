#include "member.h"

#include <random>

namespace Lumarin {
namespace Dorn {
namespace {

// Enough for the largest transaction. Abandoned ones leave numbers unused for ever, so the oldest must go.
const std::size_t MOST_LEASES = 2 * MOST_CHANGES / LEASE_SIZE;

Number MakeKey() {
   std::random_device random;
   return Number{random()} << 32 | random();
}

}  // namespace

Member::Member(const Identity& identity, Quota* quota)
   : identity(identity), quota(quota), key(quota ? MakeKey() : 0), leases(quota) {}

void Leases::Add(Number first) {
   _unused[first].set();
   _quota->entryBytes += WEIGHT;
   if (_unused.size() > MOST_LEASES)
      Drop(_unused.begin());
}

bool Leases::Take(Number number) {
   auto lease = _unused.upper_bound(number);
   if (lease == _unused.begin() || number - (--lease)->first >= LEASE_SIZE)
      return false;
   const std::size_t place = number - lease->first;
   if (!lease->second.test(place))
      return false;
   if (lease->second.reset(place).none())
      Drop(lease);
   return true;
}

void Leases::Clear() {
   while (!_unused.empty())
      Drop(_unused.begin());
}

void Leases::Drop(Map::iterator lease) {
   _unused.erase(lease);
   _quota->entryBytes -= WEIGHT;
}

}  // namespace Dorn
}  // namespace Lumarin
