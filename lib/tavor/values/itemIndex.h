#pragma once

// Finds items by their keys. An array in which many are looked up is gone through once only. The arrays stay
// as they are while the index lives.

#include <map>
#include <string>
#include <unordered_map>

#include "arrayStep.h"

namespace Tavor {

class ItemIndex {
public:
   int Find(Any* array, const ArrayStep& step);  // as the step does by itself

private:
   struct Places {
      Lumarin::Ref<Any> array;  // held, so that no other gets its address; null while it was asked for once
      std::map<std::string, int> byKey;
   };

   int _questions = 0;
   std::unordered_map<Any*, Places> _arrays;
};

}  // namespace Tavor
