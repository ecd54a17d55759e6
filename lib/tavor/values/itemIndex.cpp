#include "itemIndex.h"

namespace Tavor {
namespace {

const int FEW_KEYS = 8;  // for which an index doesn't pay

}  // namespace

int ItemIndex::Find(Any* array, const ArrayStep& step) {
   if (++_questions <= FEW_KEYS)
      return step.Find(array);
   const auto [entry, isNew] = _arrays.try_emplace(array);
   if (isNew)
      return step.Find(array);
   std::unique_ptr<Places>& places = entry->second;
   if (places == nullptr) {
      places = std::make_unique<Places>(array);
      for (int i = 0; i < places->keys.GetCount(); i++)
         places->byKey.try_emplace(places->keys.GetKey(i), i);
   }
   if (!places->keys.Exist())
      return step.Find(array);
   const auto found = places->byKey.find(step.GetKeyText());
   return found == places->byKey.end() ? -1 : found->second;
}

}  // namespace Tavor
