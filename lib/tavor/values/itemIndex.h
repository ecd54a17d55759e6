#pragma once

// Finds items by their keys, for those who look up many: then an array is looked through once. The arrays
// stay as they are while the index lives.

#include <memory>
#include <string_view>
#include <unordered_map>

#include "arrayStep.h"
#include "itemKeys.h"

namespace Tavor {

class ItemIndex {
public:
   int Find(Any* array, const ArrayStep& step);  // as the step does by itself

private:
   struct Places {
      explicit Places(Any* items) : array(items), keys(items, F_ARRAY | F_STRING_LINK) {}

      const Lumarin::Ref<Any> array;  // held, so that no other gets its address
      const ItemKeys keys;
      std::unordered_map<std::string_view, int> byKey;  // of two items with one key, the first
   };

   int _questions = 0;
   std::unordered_map<Any*, std::unique_ptr<Places>> _arrays;  // null for one that was asked for once
};

}  // namespace Tavor
