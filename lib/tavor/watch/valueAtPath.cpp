#include "valueAtPath.h"

#include <algorithm>

#include <tavor/array.h>
#include <tavor/server.h>
#include "tavor/values/pathParts.h"

namespace Tavor {
namespace {

using Lumarin::Ref;

const unsigned NO_POS = PropertyPath::NO_POS;

// One component behind an array: "length" or a key.
struct ArrayStep {
   // Refuses the path unless the component at `pos` fits an array of `itemType`.
   ArrayStep(const PropertyPath& path, unsigned pos, Type* itemType) {
      if (path[pos - 1] == '.') {
         if (path.GetIdentifier(pos) != "length")
            RefusePath(path);
         return;
      }
      form = path[pos] == '"' ? KeyForm::Text : KeyForm::Int;
      if (form != GetKeyForm(itemType))
         RefusePath(path);
      if (form == KeyForm::Text)
         text = path.GetStringKey(pos);
      else
         number = path.GetIntKey(pos);
      if (itemType->GetKind() == Type::KIND_DATA_OBJECT)
         keyField = Lumarin::NarrowToType<DataObjectType>(itemType)->GetProperty("key");
   }

   bool IsLength() const { return form == KeyForm::None; }

   KeyForm form = KeyForm::None;
   int number = 0;
   std::string text;
   DataProperty* keyField = nullptr;  // where the items are data objects
};

// The field that the component at `pos` names; refuses the path when `type` has none.
DataProperty* GetField(DataObjectType* type, const PropertyPath& path, unsigned pos) {
   DataProperty* field = type && path[pos - 1] == '.' ? type->GetProperty(path.GetIdentifier(pos)) : nullptr;
   if (!field)
      RefusePath(path);
   return field;
}

bool HasKey(DataObject* item, const ArrayStep& step) {
   if (!step.keyField->IsSet(item))
      return false;
   if (step.form == KeyForm::Int)
      return step.keyField->GetInt(item) == step.number;
   if (step.keyField->GetType()->GetKind() == Type::KIND_STRING)
      return step.keyField->GetString(item) == step.text;
   Ref<Any> reference;
   step.keyField->GetObject(item, reference);
   return reference && Lumarin::NarrowToType<MoRef>(reference)->GetId() == step.text;
}

template<class T>
Ref<Any> FindPrimitive(Any* array, const T& key) {
   const std::vector<T>& items = Lumarin::NarrowToType<Array<T>>(array)->GetItems();
   return std::find(items.begin(), items.end(), key) == items.end() ? nullptr : new Primitive<T>(key);
}

// The first item with the key; null when there is none.
Ref<Any> FindItem(Any* array, const ArrayStep& step) {
   DataArrayBase* items = dynamic_cast<DataArrayBase*>(array);
   if (!items)
      return step.form == KeyForm::Int ? FindPrimitive(array, step.number) : FindPrimitive(array, step.text);
   for (int i = 0, length = items->GetLength(); i < length; i++) {
      Any* item = items->GetAt(i);
      if (item && (step.keyField ? HasKey(static_cast<DataObject*>(item), step)
                                 : static_cast<MoRef*>(item)->GetId() == step.text))
         return item;
   }
   return nullptr;
}

std::string DemandLinkKey(Any* target, const PropertyPath& path) {
   std::string key;
   if (!GetLinkKey(target, key))
      RefusePath(path);
   return key;
}

// The key of a link's target, or the keys of an array of them.
Ref<Any> ReadLinks(Any* value, const PropertyPath& path) {
   DataArrayBase* targets = dynamic_cast<DataArrayBase*>(value);
   if (!targets)
      return new Primitive<std::string>(DemandLinkKey(value, path));
   Ref<Array<std::string>> keys = new Array<std::string>();
   keys->Reserve(targets->GetLength());
   for (int i = 0; i < targets->GetLength(); i++)
      keys->Append(DemandLinkKey(targets->GetAt(i), path));
   return keys;
}

}  // namespace

bool ExtractValueAtPropertyPath(Any* value, ManagedProperty* property, const PropertyPath& path,
                                Ref<Any>& result) {
   return ExtractVisibleValueAtPropertyPathInt(value, property, path, nullptr, result, false);
}

bool ExtractVisibleValueAtPropertyPath(Any* value, ManagedProperty* property, const PropertyPath& path,
                                       Version* version, Ref<Any>& result) {
   return ExtractVisibleValueAtPropertyPathInt(value, property, path, version, result, false);
}

bool ExtractVisibleValueAtPropertyPathInt(Any* value, ManagedProperty* property, const PropertyPath& path,
                                          Version* version, Ref<Any>& result, bool pathOnly) {
   Ref<Any> current = value;
   DataField* field = property;  // the last one passed; only its value can be unset
   bool isLink = field->IsLink();
   unsigned pos = path.NextPos(0);
   for (; pos != NO_POS && current; pos = path.NextPos(pos)) {
      if (DataObject* object = dynamic_cast<DataObject*>(current.Get())) {
         DataProperty* next = GetField(object->_GetDataType(), path, pos);
         if (version && !next->IsVisible(version))
            throw InvisiblePropertyException(path);
         const Ref<Any> holder = current;
         next->GetAny(object, current);
         field = next;
         isLink = field->IsLink();
         continue;
      }
      ArrayType* arrayType = dynamic_cast<ArrayType*>(current->_GetType());
      if (!arrayType)
         RefusePath(path);
      const ArrayStep step(path, pos, arrayType->GetItemType());
      if (step.IsLength()) {
         current = new Primitive<int>(Lumarin::NarrowToType<Collection>(current)->GetLength());
         isLink = false;
         continue;
      }
      if (pathOnly && path.NextPos(pos) == NO_POS)
         return false;
      current = FindItem(current, step);
      if (!current)
         return false;
   }
   if (pathOnly)
      return false;

   if (!current && field->GetType()->GetKind() == Type::KIND_ARRAY)
      Lumarin::NarrowToType<ArrayType>(field->GetType())->CreateInstance(current);
   if (isLink && current)
      current = ReadLinks(current, path);
   if (value && current && current != value)
      if (Activation* activation = GetCurrentActivation())
         activation->_keptAlive.insert(value);
   result = std::move(current);
   return pos == NO_POS;
}

Type* GetTypeAtPropertyPath(ManagedProperty* property, const PropertyPath& path, Version* version,
                            bool& isLink) {
   if (!property)
      RefusePath(path);
   isLink = property->IsLink();
   Type* type = property->GetType();
   for (unsigned pos = 0; !version || type->IsVisible(version);) {
      pos = path.NextPos(pos);
      if (pos == NO_POS)
         return type;
      if (isLink)
         RefusePath(path);
      if (ArrayType* arrayType = dynamic_cast<ArrayType*>(type)) {
         const ArrayStep step(path, pos, arrayType->GetItemType());
         if (version && step.keyField && !step.keyField->IsVisible(version))
            break;
         type = step.IsLength() ? GetType<int>() : arrayType->GetItemType();
      } else {
         DataProperty* field = GetField(dynamic_cast<DataObjectType*>(type), path, pos);
         isLink = field->IsLink();
         type = field->GetType();
      }
   }
   return nullptr;
}

bool GetLinkKey(Any* value, std::string& key) {
   DataObject* object = dynamic_cast<DataObject*>(value);
   DataProperty* field = object ? object->_GetDataType()->GetProperty("key") : nullptr;
   if (field)
      key = field->GetString(object);
   return field != nullptr;
}

}  // namespace Tavor
