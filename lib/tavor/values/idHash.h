#pragma once

#include <cstddef>
#include <cstdint>
#include <random>
#include <string_view>

namespace Tavor {

// For tables of ids that come from clients or from other hosts. With the standard hash, whoever chooses the
// ids could make them collide, and then a few MB of them cost minutes. Nobody can foresee this one.
struct IdHash {
   // The value of a polynomial at a random point, modulo a prime: two texts share it only by chance.
   std::size_t operator()(std::string_view id) const {
      const std::uint64_t prime = (1u << 31) - 1;
      static const std::uint64_t point = std::random_device()() % prime;
      std::uint64_t hash = id.size();
      for (const unsigned char c : id) {
         hash = hash * point + c;
         hash = (hash & prime) + (hash >> 31);
         hash -= hash < prime ? 0 : prime;  // or the next product may not fit
      }
      return hash;
   }
};

}  // namespace Tavor
