// The difference of two values by one walk over both. Only leaves are compared, so the cost grows with the
// size of the values, however deep they are nested.

#include <string_view>

#include <lumarin/panic.h>
#include <boost/unordered_map.hpp>

#include <tavor/array.h>
#include <tavor/field.h>
#include "diffInternal.h"
#include "differ.h"
#include "tavor/types/kinds.h"

namespace Tavor {
namespace {

// The items of an array by their keys. No array has no items. An array without keys, or one that holds an
// item without a key, is one value; so is everything that is no array.
class KeyedItems {
public:
   KeyedItems(Any* value, unsigned flags, bool wantsReadableKeys)
      : _array(dynamic_cast<DataArrayBase*>(value)), _hasKeys(value == nullptr) {
      if (_array != nullptr) {
         _hasKeys = GetItemKeys(_array, _keys);
      } else if (value != nullptr && (flags & F_ARRAY) && (flags & F_STRING_LINK)) {
         const Array<std::string>* links = dynamic_cast<const Array<std::string>*>(value);
         LUMARIN_ASSERT(links != nullptr, "linkArray", "lib/tavor/diffWalk");
         for (const std::string& link : links->GetItems())
            _keys.push_back("[\"" + link + "\"]");
         _hasKeys = true;
      }
      if (wantsReadableKeys)
         for (const std::string& key : _keys)
            _hasKeys = _hasKeys && IsReadable(key);
      if (!_hasKeys)
         _keys.clear();
      for (std::size_t i = 0; i < _keys.size(); i++)
         _lastIndexes[_keys[i]] = static_cast<int>(i);
   }

   bool HasKeys() const { return _hasKeys; }

   // Calls `visit` with each key and its item. Where a key stands twice, the last item has it.
   template<class Visit>
   void ForEach(Visit visit) const {
      for (std::size_t i = 0; i < _keys.size(); i++)
         if (_lastIndexes.at(_keys[i]) == static_cast<int>(i))
            visit(_keys[i], GetItem(static_cast<int>(i)));
   }

   bool Find(const std::string& key, Any*& item) const {
      auto found = _lastIndexes.find(key);
      if (found == _lastIndexes.end())
         return false;
      item = GetItem(found->second);
      return true;
   }

private:
   // Keys go into paths unescaped. Whoever reads the path finds the item only if nothing needed escaping.
   static bool IsReadable(const std::string& key) {
      return key[1] != '"' || key.find_first_of("\"\\", 2) == key.size() - 2;
   }

   Any* GetItem(int index) const { return _array == nullptr ? nullptr : _array->GetAt(index); }

   DataArrayBase* const _array;  // null for string links, whose items are nothing but their keys
   bool _hasKeys;
   std::vector<std::string> _keys;
   boost::unordered_map<std::string_view, int> _lastIndexes;
};

class DiffWalk {
public:
   DiffWalk(const std::string& prefix, bool wantsReadableKeys, PropertyDiffSet& diffSet)
      : _path(prefix), _wantsReadableKeys(wantsReadableKeys), _diffSet(diffSet) {}

   // What was modified and deleted, in the order of the old value.
   void FindChanges(Any* oldValue, Any* newValue, unsigned flags) {
      if (oldValue == newValue)
         return;
      const bool haveSameType = HaveSameType(oldValue, newValue);
      if (haveSameType && !(flags & F_LINK) && oldValue->_GetType()->GetKind() == Type::KIND_DATA_OBJECT) {
         FindPropertyChanges(static_cast<DataObject*>(oldValue), static_cast<DataObject*>(newValue));
         return;
      }
      const KeyedItems oldItems(oldValue, flags, _wantsReadableKeys);
      const KeyedItems newItems(newValue, flags, _wantsReadableKeys);
      const bool haveKeys = oldItems.HasKeys() && newItems.HasKeys();
      if (haveKeys || !haveSameType)
         oldItems.ForEach([&](const std::string& key, Any* oldItem) {
            PathScope scope(_path, key);
            Any* newItem;
            if (newItems.Find(key, newItem))
               FindChanges(oldItem, newItem, flags & ~F_ARRAY);
            else
               _diffSet.deleted.push_back(_path);
         });
      // Where an array is declared, its items say it all. A field for any value may have got or lost the
      // array.
      const bool itemsSayAll = haveKeys && (haveSameType || (flags & F_ARRAY));
      if (!itemsSayAll && !AreEqual(oldValue, newValue, flags))
         _diffSet.modified.push_back(_path);
   }

   // What was added, in the order of the new value.
   void FindAdditions(Any* oldValue, Any* newValue, unsigned flags) {
      if (oldValue == newValue || newValue == nullptr || (flags & F_LINK && !(flags & F_ARRAY)))
         return;
      if (newValue->_GetType()->GetKind() == Type::KIND_DATA_OBJECT) {
         FindPropertyAdditions(dynamic_cast<DataObject*>(oldValue), static_cast<DataObject*>(newValue));
         return;
      }
      const KeyedItems newItems(newValue, flags, _wantsReadableKeys);
      if (!newItems.HasKeys())
         return;
      const KeyedItems oldItems(oldValue, flags, _wantsReadableKeys);
      if (!oldItems.HasKeys() && HaveSameType(oldValue, newValue))
         return;  // compared whole
      newItems.ForEach([&](const std::string& key, Any* newItem) {
         PathScope scope(_path, key);
         Any* oldItem;
         if (oldItems.Find(key, oldItem))
            FindAdditions(oldItem, newItem, flags & ~F_ARRAY);
         else
            _diffSet.added.push_back(_path);
      });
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

   static bool HaveSameType(Any* a, Any* b) {
      return a != nullptr && b != nullptr && a->_GetType() == b->_GetType();
   }

   static bool AreEqual(Any* a, Any* b, unsigned flags) {
      bool areLinks = (flags & F_LINK) && dynamic_cast<DataObject*>(a) != nullptr;
      return areLinks ? Differ::AreLinksEqual(a, b) : Differ(false).DiffAnyObjects(a, b, flags & F_LINK);
   }

   void FindPropertyChanges(DataObject* oldObject, DataObject* newObject) {
      for (DataProperty* property : newObject->_GetDataType()->GetProperties()) {
         PathScope scope(_path, property);
         if (IsPrimitiveKind(property->GetType()->GetKind())) {
            if (!Differ(false).DiffProperty(property, oldObject, newObject))
               _diffSet.modified.push_back(_path);
            continue;
         }
         FindChanges(GetReferredValue(property, oldObject), GetReferredValue(property, newObject),
                     GetFieldFlags(property));
      }
   }

   // `oldObject` may be null.
   void FindPropertyAdditions(DataObject* oldObject, DataObject* newObject) {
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
         FindAdditions(oldValue, GetReferredValue(property, newObject), GetFieldFlags(property));
      }
   }

   std::string _path;  // of the values under comparison
   const bool _wantsReadableKeys;
   PropertyDiffSet& _diffSet;
};

}  // namespace

void DiffByWalk(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags,
                bool wantsReadableKeys, PropertyDiffSet& diffSet) {
   DiffWalk walk(prefix, wantsReadableKeys, diffSet);
   walk.FindChanges(oldValue, newValue, flags);
   walk.FindAdditions(oldValue, newValue, flags);
}

}  // namespace Tavor
