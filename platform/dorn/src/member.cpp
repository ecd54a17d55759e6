#include "member.h"

#include <random>

namespace Lumarin {
namespace Dorn {
namespace {

// Enough for two of the largest transactions that take turns. Abandoned ones leave numbers unused for ever,
// so the oldest must go.
const std::size_t MOST_RANGES = MOST_CHANGES;

Number MakeKey() {
   std::random_device random;
   return Number{random()} << 32 | random();
}

}  // namespace

Member::Member(const Identity& identity, Quota* quota)
   : identity(identity), quota(quota), key(quota ? MakeKey() : 0), leases(quota) {}

void Leases::Add(Number first) {
   while (_unused.size() >= MOST_RANGES)
      Drop(_unused.begin());
   AddRange(first, first + LEASE_SIZE);
}

bool Leases::Take(Number number) {
   auto range = _unused.upper_bound(number);
   if (range == _unused.begin() || number >= (--range)->second)
      return false;
   if (number + 1 < range->second)
      AddRange(number + 1, range->second);  // first, since memory may run out
   range->second = number;
   if (range->first == number)
      Drop(range);
   return true;
}

void Leases::Clear() {
   while (!_unused.empty())
      Drop(_unused.begin());
}

void Leases::AddRange(Number first, Number end) {
   _unused[first] = end;
   _quota->entryBytes += WEIGHT;
}

void Leases::Drop(Ranges::iterator range) {
   _unused.erase(range);
   _quota->entryBytes -= WEIGHT;
}

}  // namespace Dorn
}  // namespace Lumarin
