#pragma once

// Finds items by their keys, for those who look up many: an array that is asked for more than a few is looked
// through once. The arrays stay as they are while the index lives.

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
      Lumarin::Ref<Any> array;  // held, so that no other gets its address
      int questions = 0;
      std::unique_ptr<ItemKeys> keys;                   // null until it pays
      std::unordered_map<std::string_view, int> byKey;  // of two items with one key, the first
   };

   std::unordered_map<Any*, Places> _arrays;
};

}  // namespace Tavor
