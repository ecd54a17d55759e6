/*
 * Gathers the keys of an array's items when the object is made, so that paths can name the items.
 * The constructor picks the source: AddKeys for an array of objects, the texts themselves for
 * string links. As soon as one item yields no key, the whole array counts as having none.
 * GetPathPart then puts a key in brackets, and KeepOnlyIfReadable must run before it where the
 * paths will be read back.
 */
#include "itemKeys.h"

#include <algorithm>

namespace Tavor {

ItemKeys::ItemKeys(const Any* value, unsigned flags)
   : _array(Lumarin::NarrowOrNull<const DataArrayBase>(value)) {
   const bool mayBeLinks = (flags & F_ARRAY) && (flags & F_STRING_LINK);
   if (_array != nullptr)
      _exist = AddKeys();
   else if (auto links = mayBeLinks ? Lumarin::NarrowOrNull<const Array<std::string>>(value) : nullptr)
      _keys.assign(links->GetItems().begin(), links->GetItems().end());
   else
      _exist = value == nullptr;
   // AddKeys may stop halfway, and the keys gathered before that must not be counted.
   if (!_exist)
      _keys.clear();
}

bool ItemKeys::AddKeys() {
   Type* itemType = _array->_GetItemType();
   DataProperty* keyProperty = itemType->GetKind() == Type::KIND_DATA_OBJECT
                                  ? Lumarin::NarrowToType<DataObjectType>(itemType)->GetProperty("key")
                                  : nullptr;
   const Type::Kind kind = (keyProperty == nullptr ? itemType : keyProperty->GetType())->GetKind();
   if (kind != Type::KIND_MANAGED_OBJECT && kind != Type::KIND_STRING && kind != Type::KIND_INT)
      return false;
   _areNumbers = kind == Type::KIND_INT;

   const int count = _array->GetLength();
   _keys.reserve(count);
   // Short texts lie inside the string objects, so a vector that grew would leave the views in
   // _keys dangling.
   _texts.reserve(kind == Type::KIND_MANAGED_OBJECT ? 0 : count);
   for (int i = 0; i < count; i++) {
      Any* item = _array->GetAt(i);
      if (item == nullptr)
         return false;
      if (keyProperty == nullptr)
         _keys.push_back(static_cast<MoRef*>(item)->GetId());
      else if (!AddKey(keyProperty, kind, static_cast<DataObject*>(item)))
         return false;
   }
   return true;
}

bool ItemKeys::AddKey(DataProperty* keyProperty, Type::Kind kind, DataObject* item) {
   if (!keyProperty->IsSet(item))
      return false;
   if (kind == Type::KIND_MANAGED_OBJECT) {
      Lumarin::Ref<Any> reference;
      keyProperty->GetObject(item, reference);
      // The view stays good only while something besides this local reference holds the MoRef.
      _keys.push_back(Lumarin::NarrowToType<MoRef>(reference)->GetId());
   } else {
      _texts.push_back(_areNumbers ? std::to_string(keyProperty->GetInt(item))
                                   : keyProperty->GetString(item));
      _keys.push_back(_texts.back());
   }
   return true;
}

void ItemKeys::KeepOnlyIfReadable() {
   const auto needsEscaping = [](std::string_view key) {
      return std::any_of(key.begin(), key.end(), [](char c) { return c == '"' || c == '\\'; });
   };
   if (std::any_of(_keys.begin(), _keys.end(), needsEscaping)) {
      _exist = false;
      _keys.clear();
   }
}

std::string ItemKeys::GetPathPart(int index) const {
   return _areNumbers ? '[' + std::string(_keys[index]) + ']' : QuoteKey(_keys[index]);
}

// Adds no escapes: a key with a quote or a backslash gives a part that GetStringKey reads
// differently.
std::string QuoteKey(std::string_view key) {
   return "[\"" + std::string(key) + "\"]";
}

}  // namespace Tavor
