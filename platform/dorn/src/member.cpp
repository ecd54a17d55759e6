#include "member.h"

#include <random>

namespace Lumarin {
namespace Dorn {
namespace {

// Enough for two of the largest transactions that take turns. Abandoned transactions never use their numbers,
// so the oldest ranges must go.
const std::size_t MOST_RANGES = MOST_CHANGES;

Number MakeKey() {
   std::random_device random;
   return Number{random()} << 32 | random();
}

}  // namespace

void Buffers::Add(Channel& guest) {
   const std::lock_guard<std::mutex> lock(_lock);
   _parts.try_emplace(&guest);
}

void Buffers::SetOwner(Channel& guest, Member& owner) {
   const std::lock_guard<std::mutex> lock(_lock);
   const auto part = _parts.find(&guest);
   if (part == _parts.end())
      return;
   part->second.owner = &owner;
   owner.bufferBytes += part->second.bytes;
}

void Buffers::Remove(Channel& guest) {
   const std::lock_guard<std::mutex> lock(_lock);
   if (const auto part = _parts.find(&guest); part != _parts.end())
      DropNoLock(part);
}

bool Buffers::Charge(Channel& guest, long long bytes, long long total) {
   const std::lock_guard<std::mutex> lock(_lock);
   const auto own = _parts.find(&guest);
   if (own == _parts.end())
      return false;
   ChargeNoLock(own->second, bytes);
   while (bytes > 0 && !_bytes.Allows(0, total)) {
      const auto next = ChooseNoLock(own);
      const bool isOwn = next == own;
      next->first->HangUp();
      DropNoLock(next);
      if (isOwn)
         return false;
   }
   return true;
}

void Buffers::ChargeNoLock(Part& part, long long bytes) {
   part.bytes += bytes;
   if (part.owner)
      part.owner->bufferBytes += bytes;
   _bytes += bytes;
}

void Buffers::DropNoLock(Parts::iterator part) {
   ChargeNoLock(part->second, -part->second.bytes);
   _parts.erase(part);
}

// Where the growing guest's own process holds most, the growing guest goes. The one that holds most there may
// be the connection, and all other calls would end with it.
Buffers::Parts::iterator Buffers::ChooseNoLock(Parts::iterator growing) {
   const auto rank = [](const Part& part) {
      return std::pair(part.owner ? part.owner->bufferBytes : part.bytes, part.bytes);
   };
   auto chosen = growing;
   for (auto part = _parts.begin(); part != _parts.end(); ++part) {
      if (part->first->IsStuck())
         return part;
      if (rank(part->second) > rank(chosen->second))
         chosen = part;
   }
   return chosen->second.owner == growing->second.owner ? growing : chosen;
}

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
