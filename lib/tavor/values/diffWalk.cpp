// The difference of two values by one walk over both. What was modified and deleted comes in the order of the
// old value, what was added in that of the new one.

#include <algorithm>
#include <map>
#include <string_view>
#include <utility>

#include "diffInternal.h"
#include "differ.h"
#include "itemKeys.h"
#include "tavor/types/kinds.h"

namespace Tavor {
namespace {

const int NONE = -1;

bool HaveSameType(Any* a, Any* b) {
   return a != nullptr && b != nullptr && a->_GetType() == b->_GetType();
}

bool IsDataObject(Any* value) {
   return value != nullptr && value->_GetType()->GetKind() == Type::KIND_DATA_OBJECT;
}

bool AreEqual(Any* a, Any* b, unsigned flags) {
   bool areLinks = (flags & F_LINK) && Lumarin::NarrowOrNull<DataObject>(a) != nullptr;
   return areLinks ? Differ::AreLinksEqual(a, b) : Differ(false).DiffAnyObjects(a, b, flags & F_LINK);
}

// A quick look, since deep values get one for each level above them. Items that it finds different may still
// be equal: the walk goes through those next.
bool AreSurelyEqual(Any* a, Any* b, unsigned flags) {
   return flags & F_LINK ? AreEqual(a, b, flags) : AreEqualAnysInt(a, b, 0, false);
}

// The items that have one key in the old and in the new array. Where a key stands twice, the last item has
// it.
struct Match {
   int oldIndex = NONE;
   int newIndex = NONE;
   std::vector<PropertyPath> added;  // the item, or what is new within it
};

// The matches of all keys whose items came, went or may have changed, in no order. Most items stand where
// they stood, counted from the front or from the back, and are as they were: those never get into the table.
// `standsTwice` tells whether one of the keys does, in either array.
std::vector<Match> MatchItems(const ItemKeys& oldItems, const ItemKeys& newItems, unsigned itemFlags,
                              bool& standsTwice) {
   const int oldCount = oldItems.GetCount();
   const int newCount = newItems.GetCount();
   const int common = std::min(oldCount, newCount);
   int front = 0;
   while (front < common && oldItems.GetKey(front) == newItems.GetKey(front))
      front++;
   int back = 0;
   while (front + back < common &&
          oldItems.GetKey(oldCount - 1 - back) == newItems.GetKey(newCount - 1 - back))
      back++;
   const auto findInPlace = [=](int i) {
      return i < front ? i : i >= oldCount - back ? i + newCount - oldCount : NONE;
   };

   std::map<std::string_view, Match> table;  // ordered, not hashed: the keys come from outside
   for (int i = front; i < newCount - back; i++)
      standsTwice |= std::exchange(table[newItems.GetKey(i)].newIndex, i) != NONE;
   for (int i = 0; i < oldCount; i++)
      if (findInPlace(i) == NONE ||
          !AreSurelyEqual(oldItems.GetItem(i), newItems.GetItem(findInPlace(i)), itemFlags))
         table.try_emplace(oldItems.GetKey(i));
   // An item that stayed as it was may have one of these keys too.
   for (int i = 0; i < oldCount && !table.empty(); i++)
      if (const auto found = table.find(oldItems.GetKey(i)); found != table.end()) {
         Match& match = found->second;
         standsTwice |= match.oldIndex != NONE || (match.newIndex != NONE && findInPlace(i) != NONE);
         match.oldIndex = i;
         match.newIndex = std::max(match.newIndex, findInPlace(i));
      }

   std::vector<Match> matches;
   for (const auto& entry : table)
      matches.push_back(entry.second);
   return matches;
}

class DiffWalk {
public:
   DiffWalk(const std::string& prefix, bool wantsUsableKeys, PropertyDiffSet& diffSet)
      : _path(prefix), _wantsUsableKeys(wantsUsableKeys), _diffSet(diffSet) {}

   // What was added goes to `added`, all else to the set.
   void Diff(Any* oldValue, Any* newValue, unsigned flags, std::vector<PropertyPath>& added) {
      if (oldValue == newValue)
         return;
      const bool haveSameType = HaveSameType(oldValue, newValue);
      const bool hasProperties = !(flags & F_LINK) && IsDataObject(newValue);
      if (haveSameType && hasProperties) {
         DiffProperties(static_cast<DataObject*>(oldValue), static_cast<DataObject*>(newValue), added);
         return;
      }
      ItemKeys oldItems(oldValue, flags), newItems(newValue, flags);
      if (_wantsUsableKeys) {
         oldItems.KeepOnlyIfReadable();
         newItems.KeepOnlyIfReadable();
      }
      bool haveKeys = oldItems.Exist() && newItems.Exist();
      if (haveKeys || !haveSameType)
         haveKeys &= DiffItems(oldItems, newItems, flags & ~F_ARRAY, added);
      if (hasProperties)
         FindAdditions(Lumarin::NarrowOrNull<DataObject>(oldValue), static_cast<DataObject*>(newValue),
                       added);
      // Where an array is declared, its items say it all. A field for any value may have got or lost the
      // array.
      const bool itemsSayAll = haveKeys && (haveSameType || (flags & F_ARRAY));
      if (!itemsSayAll && !_isInNewObject && !AreEqual(oldValue, newValue, flags))
         Record(_diffSet.modified);
   }

private:
   // Adds to the path while it lives.
   class PathScope {
   public:
      PathScope(std::string& path, const std::string& item) : _path(path), _length(path.size()) {
         _path += item;
      }
      PathScope(std::string& path, DataProperty* property) : _path(path), _length(path.size()) {
         _path += '.';
         _path += property->GetName();
      }
      ~PathScope() { _path.resize(_length); }

   private:
      std::string& _path;
      const std::size_t _length;
   };

   // Notes the path, unless there are too many already: the difference then counts as one change of the
   // whole.
   template<class Paths>
   void Record(Paths& paths) {
      if (_text > MOST_PATH_TEXT)
         return;
      _text += _path.size();
      paths.push_back(_path);
   }

   void DiffProperties(DataObject* oldObject, DataObject* newObject, std::vector<PropertyPath>& added) {
      for (DataProperty* property : newObject->_GetDataType()->GetProperties()) {
         PathScope scope(_path, property);
         if (!IsPrimitiveKind(property->GetType()->GetKind()))
            Diff(GetReferredValue(property, oldObject), GetReferredValue(property, newObject),
                 GetFieldFlags(property), added);
         else if (!_isInNewObject && !Differ(false).DiffProperty(property, oldObject, newObject))
            Record(_diffSet.modified);
      }
   }

   // False when the keys don't tell the items apart.
   bool DiffItems(const ItemKeys& oldItems, const ItemKeys& newItems, unsigned flags,
                  std::vector<PropertyPath>& added) {
      if (oldItems.AreNumbers() != newItems.AreNumbers() && oldItems.GetCount() > 0 &&
          newItems.GetCount() > 0) {
         const ItemKeys none(nullptr, 0);  // [1] is not ["1"]
         return DiffItems(oldItems, none, flags, added) && DiffItems(none, newItems, flags, added);
      }
      bool standsTwice = false;
      std::vector<Match> matches = MatchItems(oldItems, newItems, flags, standsTwice);
      if (standsTwice && _wantsUsableKeys)
         return false;
      std::sort(matches.begin(), matches.end(),
                [](const Match& a, const Match& b) { return a.oldIndex < b.oldIndex; });
      for (Match& match : matches) {
         const bool isNew = match.oldIndex == NONE;
         PathScope scope(_path,
                         isNew ? newItems.GetPathPart(match.newIndex) : oldItems.GetPathPart(match.oldIndex));
         if (isNew)
            Record(match.added);
         else if (match.newIndex != NONE)
            Diff(oldItems.GetItem(match.oldIndex), newItems.GetItem(match.newIndex), flags, match.added);
         else if (!_isInNewObject)
            Record(_diffSet.deleted);
      }
      std::sort(matches.begin(), matches.end(),
                [](const Match& a, const Match& b) { return a.newIndex < b.newIndex; });
      for (Match& match : matches)
         std::move(match.added.begin(), match.added.end(), std::back_inserter(added));
      return true;
   }

   // An object that stands where none of its type stood is one change; but the items that came with it are
   // added. `oldObject` may be null.
   void FindAdditions(DataObject* oldObject, DataObject* newObject, std::vector<PropertyPath>& added) {
      const bool wasInNewObject = std::exchange(_isInNewObject, true);
      for (DataProperty* property : newObject->_GetDataType()->GetProperties()) {
         if (IsPrimitiveKind(property->GetType()->GetKind()))
            continue;
         PathScope scope(_path, property);
         // An object of another type may have the same items under the same path.
         DataProperty* oldProperty =
            oldObject == nullptr ? nullptr : oldObject->_GetDataType()->GetProperty(property->GetName());
         Lumarin::Ref<Any> oldValue;
         if (oldProperty != nullptr && !IsPrimitiveKind(oldProperty->GetType()->GetKind()))
            oldValue = GetReferredValue(oldProperty, oldObject);
         Diff(oldValue, GetReferredValue(property, newObject), GetFieldFlags(property), added);
      }
      _isInNewObject = wasInNewObject;
   }

   std::string _path;            // of the values under comparison
   bool _isInNewObject = false;  // then only additions count
   const bool _wantsUsableKeys;
   std::size_t _text = 0;  // the length of all paths that were noted
   PropertyDiffSet& _diffSet;
};

}  // namespace

void DiffByWalk(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags, bool wantsUsableKeys,
                PropertyDiffSet& diffSet) {
   std::vector<PropertyPath> added;
   DiffWalk(prefix, wantsUsableKeys, diffSet).Diff(oldValue, newValue, flags, added);
   std::move(added.begin(), added.end(), std::back_inserter(diffSet.added));
}

}  // namespace Tavor
