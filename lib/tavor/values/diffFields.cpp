// The field-wise difference: each value class answers for its fields, and comes back here for those that hold
// other values.

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include <lumarin/log.h>
#include <lumarin/panic.h>

#include <tavor/array.h>
#include <tavor/field.h>
#include <tavor/managedType.h>
#include "diffInternal.h"
#include "itemKeys.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/values/diffFields";

// The values pass on no more than paths, so what `DiffByFields` was asked for stands here.
thread_local bool wantsUsable = false;

struct UsableKeysScope {
   explicit UsableKeysScope(bool wanted) : before(std::exchange(wantsUsable, wanted)) {}
   ~UsableKeysScope() { wantsUsable = before; }
   const bool before;
};

bool HasUsableKeys(const Any* value, unsigned flags) {
   ItemKeys keys(value, flags);
   keys.KeepOnlyIfReadable();
   std::set<std::string_view> seen;  // ordered, not hashed: the keys come from outside
   for (int i = 0; i < keys.GetCount(); i++)
      if (!seen.insert(keys.GetKey(i)).second)
         return false;
   return keys.Exist();
}

// The items of an array by the ends of their paths. A later item replaces an earlier one with the same key.
std::map<std::string, Any*> MapItems(const ItemKeys& keys, const std::string& prefix,
                                     const char* duplicateMessage) {
   std::map<std::string, Any*> items;
   for (int i = 0; i < keys.GetCount(); i++) {
      const std::string part = keys.GetPathPart(i);
      if (items.count(part) != 0)
         LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Lumarin::Service::Logger::Verbose,
                     duplicateMessage, prefix + part, static_cast<unsigned>(items.size()));
      items[part] = keys.GetItem(i);
   }
   return items;
}

// String links are a set of texts: each distinct one was added, deleted or is on both sides.
std::vector<const std::string*> SortTexts(const Array<std::string>* array) {
   std::vector<const std::string*> texts;
   if (array != nullptr)
      for (const std::string& text : array->GetItems())
         texts.push_back(&text);
   std::sort(texts.begin(), texts.end(), [](const std::string* a, const std::string* b) { return *a < *b; });
   texts.erase(std::unique(texts.begin(), texts.end(),
                           [](const std::string* a, const std::string* b) { return *a == *b; }),
               texts.end());
   return texts;
}

void DiffStringLinkArrays(Any* oldValue, Any* newValue, const std::string& prefix, PropertyDiffSet& diffSet) {
   const Array<std::string>* oldArray = dynamic_cast<const Array<std::string>*>(oldValue);
   const Array<std::string>* newArray = dynamic_cast<const Array<std::string>*>(newValue);
   LUMARIN_ASSERT(!oldValue == !oldArray, "!oldObj == !oldArray", SOURCE);
   LUMARIN_ASSERT(!newValue == !newArray, "!newObj == !newArray", SOURCE);

   const std::vector<const std::string*> oldTexts = SortTexts(oldArray);
   const std::vector<const std::string*> newTexts = SortTexts(newArray);
   auto oldText = oldTexts.begin();
   auto newText = newTexts.begin();
   while (oldText != oldTexts.end() || newText != newTexts.end()) {
      int order = oldText == oldTexts.end()   ? 1
                  : newText == newTexts.end() ? -1
                                              : (*oldText)->compare(**newText);
      if (order < 0)
         diffSet.deleted.push_back(prefix + QuoteKey(**oldText));
      if (order > 0)
         diffSet.added.push_back(prefix + QuoteKey(**newText));
      if (order <= 0)
         ++oldText;
      if (order >= 0)
         ++newText;
   }
}

}  // namespace

void DiffByFields(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags,
                  bool wantsUsableKeys, PropertyDiffSet& diffSet) {
   const UsableKeysScope scope(wantsUsableKeys);
   DiffAnyPropertiesInt(oldValue, newValue, prefix, flags, diffSet);
}

void DiffAnyPropertiesInt(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags,
                          PropertyDiffSet& diffSet) {
   if (oldValue == newValue)
      return;
   // Where an array is declared, none is an empty one.
   const bool isOneMissing = oldValue == nullptr || newValue == nullptr;
   if (isOneMissing ? !(flags & F_ARRAY) : oldValue->_GetType() != newValue->_GetType()) {
      diffSet.modified.push_back(prefix);
      return;
   }
   const bool isArray = (flags & F_ARRAY) || oldValue->_GetType()->GetKind() == Type::KIND_ARRAY;
   if (!isArray && !(flags & F_LINK)) {
      oldValue->_DiffProperties(newValue, prefix, diffSet);
      return;
   }
   if (isArray && wantsUsable && !(HasUsableKeys(oldValue, flags) && HasUsableKeys(newValue, flags))) {
      if (!AreEqualAnysInt(oldValue, newValue, flags, false))
         diffSet.modified.push_back(prefix);
      return;
   }

   const DataArrayBase* oldArray = dynamic_cast<const DataArrayBase*>(oldValue);
   const DataArrayBase* newArray = dynamic_cast<const DataArrayBase*>(newValue);
   if (oldArray != nullptr || newArray != nullptr) {
      LUMARIN_ASSERT(newArray != nullptr || newValue == nullptr, "newArray", SOURCE);
      LUMARIN_ASSERT(oldArray != nullptr || oldValue == nullptr, "!newArray", SOURCE);
      DiffArrayPropertiesInt(oldArray, newArray, prefix, flags, diffSet);
   } else if (flags & F_STRING_LINK) {
      DiffStringLinkArrays(oldValue, newValue, prefix, diffSet);
   } else if (!AreEqualAnysInt(oldValue, newValue, flags, false)) {
      diffSet.modified.push_back(prefix);
   }
}

void DiffArrayPropertiesInt(const DataArrayBase* oldArray, const DataArrayBase* newArray,
                            const std::string& prefix, unsigned flags, PropertyDiffSet& diffSet) {
   const ItemKeys oldKeys(oldArray, flags), newKeys(newArray, flags);
   if (!oldKeys.Exist() || !newKeys.Exist()) {
      if (!AreEqualArraysInt(oldArray, newArray, flags, false))
         diffSet.modified.push_back(prefix);
      return;
   }
   auto oldItems =
      MapItems(oldKeys, prefix, "[DiffArrayPropertiesInt] Duplicate in old map. Key: %1, map-size: %2");
   auto newItems =
      MapItems(newKeys, prefix, "[DiffArrayPropertiesInt] Duplicate in new map. Key: %1, map-size: %2");
   for (const auto& [part, oldItem] : oldItems) {
      const std::string path = prefix + part;
      auto found = newItems.find(part);
      if (found == newItems.end()) {
         diffSet.deleted.push_back(path);
         continue;
      }
      DiffAnyPropertiesInt(oldItem, found->second, path, flags & ~F_ARRAY, diffSet);
      newItems.erase(found);
   }
   for (const auto& [part, newItem] : newItems)
      diffSet.added.push_back(prefix + part);
}

void DataArrayBase::_DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const {
   DiffArrayPropertiesInt(this, dynamic_cast<const DataArrayBase*>(other), prefix, 0, diffSet);
}

}  // namespace Tavor
