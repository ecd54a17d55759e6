#include "valueAtPath.h"

#include <tavor/array.h>
#include <tavor/server.h>
#include "tavor/values/arrayStep.h"

namespace Tavor {
namespace {

using Lumarin::Ref;

const unsigned NO_POS = PropertyPath::NO_POS;

// The field that the component at `pos` names; refuses the path when `type` has none.
DataProperty* GetField(DataObjectType* type, const PropertyPath& path, unsigned pos) {
   DataProperty* field = type && path[pos - 1] == '.' ? type->GetProperty(path.GetIdentifier(pos)) : nullptr;
   if (!field)
      RefusePath(path);
   return field;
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
      const int index = step.Find(current);
      if (index < 0)
         return false;
      current = step.GetItem(current, index);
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
         if (version && step.GetKeyField() && !step.GetKeyField()->IsVisible(version))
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
