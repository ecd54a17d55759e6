// The first word of an object with virtual functions leads to a table that stands for both its complete class
// and its place in there. So a cast moves all objects that have this word by the same distance, or fails for
// all of them. Any thread reads the known distances without a lock. What must stay true for that:
//
// - A slot is claimed once, filled, and only then given its `cast`. After that it never changes.
// - When a cast finds no room nearby, it is simply made each time.

#include <tavor/knownCast.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>

namespace Tavor {
namespace Detail {
namespace {

typedef void* (*Cast)(void*);

struct KnownCast {
   std::atomic<Cast> cast;
   const void* virtualTable;
   std::ptrdiff_t distance;
   bool succeeds;
   std::atomic<bool> isClaimed;
};

const int SLOT_BITS = 13;
const std::size_t NEARBY = 8;
std::array<KnownCast, (1 << SLOT_BITS) + NEARBY> knownCasts;

KnownCast* GetFirstSlot(const void* virtualTable, Cast cast) {
   const auto key =
      reinterpret_cast<std::uintptr_t>(virtualTable) + 31 * reinterpret_cast<std::uintptr_t>(cast);
   return &knownCasts[static_cast<std::uint32_t>(key) * 0x9E3779B1u >> (32 - SLOT_BITS)];
}

[[gnu::noinline]] void* CastAndRemember(void* object, const void* virtualTable, Cast cast, KnownCast& slot) {
   void* result = cast(object);
   if (!slot.isClaimed.exchange(true)) {
      slot.virtualTable = virtualTable;
      slot.succeeds = result != nullptr;
      slot.distance = result ? static_cast<char*>(result) - static_cast<char*>(object) : 0;
      slot.cast.store(cast, std::memory_order_release);
   }
   return result;
}

}  // namespace

void* CastLikeBefore(void* object, Cast cast) {
   const void* virtualTable;
   std::memcpy(&virtualTable, object, sizeof(virtualTable));
   KnownCast* const first = GetFirstSlot(virtualTable, cast);
   for (KnownCast* slot = first; slot != first + NEARBY; slot++) {
      const Cast known = slot->cast.load(std::memory_order_acquire);
      if (!known)
         return CastAndRemember(object, virtualTable, cast, *slot);
      if (known == cast && slot->virtualTable == virtualTable)
         return slot->succeeds ? static_cast<char*>(object) + slot->distance : nullptr;
   }
   return cast(object);
}

}  // namespace Detail
}  // namespace Tavor
