#pragma once

// The keys by which the items of an array go into paths: `["id"]` for a reference, `["text"]` for a string
// link, `["key"]` or `[3]` for a data object whose property "key" is a text, a reference or an int.
//
// Other arrays have no keys, nor has one in which an item lacks its: such an array is one value. The keys are
// borrowed from the array, which stays unchanged meanwhile.

#include <string>
#include <string_view>
#include <vector>

#include <tavor/array.h>
#include <tavor/field.h>

namespace Tavor {

class ItemKeys {
public:
   // `flags` are those of the field. Null counts as an array with keys and no items; what is no array has
   // none.
   ItemKeys(const Any* value, unsigned flags);
   ItemKeys(const ItemKeys&) = delete;

   bool Exist() const { return _exist; }
   // Keys go into paths unescaped, and whoever reads the path finds the item only if nothing needed escaping.
   // After this, they exist only if that holds for all.
   void KeepOnlyIfReadable();

   int GetCount() const { return static_cast<int>(_keys.size()); }  // 0 when they don't exist
   bool AreNumbers() const { return _areNumbers; }
   std::string_view GetKey(int index) const { return _keys[index]; }  // without quotes and brackets
   std::string GetPathPart(int index) const;
   Any* GetItem(int index) const { return _array == nullptr ? nullptr : _array->GetAt(index); }

private:
   bool AddKeys();
   bool AddKey(DataProperty* keyProperty, Type::Kind kind, DataObject* item);

   const DataArrayBase* const _array;  // null for string links, whose items are nothing but their keys
   bool _exist = true;
   bool _areNumbers = false;
   std::vector<std::string_view> _keys;
   std::vector<std::string> _texts;  // the keys that can't be borrowed; reserved at once, so they never move
};

// `["key"]`
std::string QuoteKey(std::string_view key);

}  // namespace Tavor
