#include "arrayStep.h"

#include <algorithm>

#include <tavor/array.h>
#include <tavor/box.h>

namespace Tavor {
namespace {

template<class T>
int FindPrimitive(Any* array, const T& key) {
   const std::vector<T>& items = Lumarin::NarrowToType<Array<T>>(array)->GetItems();
   const auto found = std::find(items.begin(), items.end(), key);
   return found == items.end() ? -1 : static_cast<int>(found - items.begin());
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
   return _form == KeyForm::Int ? std::to_string(_number) : _text;
}

bool ArrayStep::Matches(Any* item) const {
   if (!_keyField)
      return static_cast<MoRef*>(item)->GetId() == _text;
   DataObject* object = static_cast<DataObject*>(item);
   if (!_keyField->IsSet(object))
      return false;
   if (_form == KeyForm::Int)
      return _keyField->GetInt(object) == _number;
   if (_keyField->GetType()->GetKind() == Type::KIND_STRING)
      return _keyField->GetString(object) == _text;
   Lumarin::Ref<Any> reference;
   _keyField->GetObject(object, reference);
   return reference && Lumarin::NarrowToType<MoRef>(reference)->GetId() == _text;
}

int ArrayStep::Find(Any* array) const {
   DataArrayBase* items = dynamic_cast<DataArrayBase*>(array);
   if (!items)
      return _form == KeyForm::Int ? FindPrimitive(array, _number) : FindPrimitive(array, _text);
   for (int i = 0, length = items->GetLength(); i < length; i++)
      if (Any* item = items->GetAt(i); item && Matches(item))
         return i;
   return -1;
}

Lumarin::Ref<Any> ArrayStep::GetItem(Any* array, int index) const {
   if (DataArrayBase* items = dynamic_cast<DataArrayBase*>(array))
      return items->GetAt(index);
   return _form == KeyForm::Int ? Box(_number) : Box(_text);
}

}  // namespace Tavor
