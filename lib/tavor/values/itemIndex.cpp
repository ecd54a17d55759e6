/*
 * The first 8 questions, and the first one after them about each array, are answered by a plain
 * search; the next one about that array maps all its keys.
 */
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
   Places& places = entry->second;
   if (!places.array)
      places = {array, step.FindAll(array)};
   const auto found = places.byKey.find(step.GetKeyText());
   return found == places.byKey.end() ? -1 : found->second;
}

}  // namespace Tavor
