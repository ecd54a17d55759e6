#include "itemIndex.h"

namespace Tavor {
namespace {

const int FEW_KEYS = 8;

}  // namespace

int ItemIndex::Find(Any* array, const ArrayStep& step) {
   Places& places = _arrays[array];
   places.array = array;
   if (++places.questions == FEW_KEYS) {
      places.keys = std::make_unique<ItemKeys>(array, F_ARRAY | F_STRING_LINK);
      for (int i = 0; i < places.keys->GetCount(); i++)
         places.byKey.try_emplace(places.keys->GetKey(i), i);
   }
   if (places.keys == nullptr || !places.keys->Exist())
      return step.Find(array);
   const auto found = places.byKey.find(step.GetKeyText());
   return found == places.byKey.end() ? -1 : found->second;
}

}  // namespace Tavor
