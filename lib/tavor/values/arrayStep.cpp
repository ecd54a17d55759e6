#include "arrayStep.h"

#include <type_traits>

#include <tavor/array.h>
#include <tavor/box.h>

namespace Tavor {
namespace {

template<class T, class Match>
int SearchPrimitives(Any* array, const Match& matches) {
   const std::vector<T>& items = Lumarin::NarrowToType<Array<T>>(array)->GetItems();
   for (std::size_t i = 0; i < items.size(); i++)
      if (matches(static_cast<int>(i), items[i]))
         return static_cast<int>(i);
   return -1;
}

std::string ToText(int key) {
   return std::to_string(key);
}

const std::string& ToText(const std::string& key) {
   return key;
}

}  // namespace

ArrayStep::ArrayStep(const PropertyPath& path, unsigned pos, Type* itemType) {
   if (path[pos - 1] == '.') {
      if (path.GetIdentifier(pos) != "length")
         RefusePath(path);
      return;
   }
   _form = path[pos] == '"' ? KeyForm::Text : KeyForm::Int;
   if (_form != GetKeyForm(itemType))
      RefusePath(path);
   if (_form == KeyForm::Text)
      _text = path.GetStringKey(pos);
   else
      _number = path.GetIntKey(pos);
   if (itemType->GetKind() == Type::KIND_DATA_OBJECT)
      _keyField = Lumarin::NarrowToType<DataObjectType>(itemType)->GetProperty("key");
}

std::string ArrayStep::GetKeyText() const {
   return _form == KeyForm::Int ? ToText(_number) : _text;
}

template<class Match>
int ArrayStep::Search(Any* array, const Match& matches) const {
   DataArrayBase* items = dynamic_cast<DataArrayBase*>(array);
   if (!items)
      return _form == KeyForm::Int ? SearchPrimitives<int>(array, matches)
                                   : SearchPrimitives<std::string>(array, matches);
   const auto hasMatch = [&](int place, Any* item) {
      if (!_keyField)
         return matches(place, static_cast<MoRef*>(item)->GetId());
      DataObject* object = static_cast<DataObject*>(item);
      if (!_keyField->IsSet(object))
         return false;
      if (_form == KeyForm::Int)
         return matches(place, _keyField->GetInt(object));
      if (_keyField->GetType()->GetKind() == Type::KIND_STRING)
         return matches(place, _keyField->GetString(object));
      Lumarin::Ref<Any> reference;
      _keyField->GetObject(object, reference);
      return reference && matches(place, Lumarin::NarrowToType<MoRef>(reference)->GetId());
   };
   for (int i = 0, length = items->GetLength(); i < length; i++)
      if (Any* item = items->GetAt(i); item && hasMatch(i, item))
         return i;
   return -1;
}

int ArrayStep::Find(Any* array) const {
   return Search(array, [this](int, const auto& key) {
      if constexpr (std::is_same_v<decltype(key), const int&>)
         return key == _number;
      else
         return key == _text;
   });
}

std::map<std::string, int> ArrayStep::FindAll(Any* array) const {
   std::map<std::string, int> places;
   Search(array, [&](int place, const auto& key) {
      places.try_emplace(ToText(key), place);
      return false;
   });
   return places;
}

Lumarin::Ref<Any> ArrayStep::GetItem(Any* array, int index) const {
   if (DataArrayBase* items = dynamic_cast<DataArrayBase*>(array))
      return items->GetAt(index);
   return _form == KeyForm::Int ? Box(_number) : Box(_text);
}

}  // namespace Tavor
