#pragma once

#include <map>
#include <string>

#include "pathParts.h"

namespace Tavor {

// The component of a path that stands behind an array: "length", or the key of an item.
class ArrayStep {
public:
   // Refuses the path unless the component at `pos` fits an array of `itemType`.
   ArrayStep(const PropertyPath& path, unsigned pos, Type* itemType);

   bool IsLength() const { return _form == KeyForm::None; }
   KeyForm GetForm() const { return _form; }
   DataProperty* GetKeyField() const { return _keyField; }  // null unless the items are data objects
   std::string GetKeyText() const;                          // without quotes

   // The place of the first item with the key, or -1. An item without a key matches none.
   int Find(Any* array) const;
   // The same for all keys of the array, by their texts. Ordered, not hashed: the keys come from outside.
   std::map<std::string, int> FindAll(Any* array) const;
   // The item at a place that was found; an int or a text in a box.
   Lumarin::Ref<Any> GetItem(Any* array, int index) const;

private:
   // The place of the first item for which `matches(place, key)` holds; the key is an int or a text.
   template<class Match>
   int Search(Any* array, const Match& matches) const;

   KeyForm _form = KeyForm::None;
   int _number = 0;
   std::string _text;
   DataProperty* _keyField = nullptr;
};

}  // namespace Tavor
