#include "differ.h"

#include <lumarin/exception.h>
#include <lumarin/panic.h>

#include <qadel/core/faults.h>
#include "tavor/types/kinds.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/values/differ";

}  // namespace

Lumarin::Ref<Any> GetReferredValue(DataProperty* property, DataObject* object) {
   Lumarin::Ref<Any> value;
   if (property->IsSet(object))
      property->GetObject(object, value);
   bool isEmptyArray =
      value != nullptr && property->IsArray() && Lumarin::NarrowToType<Collection>(value)->IsEmpty();
   return isEmptyArray ? nullptr : value;
}

bool Differ::DiffAnyObjects(Any* a, Any* b, bool byKey) const {
   if (a == b)
      return true;
   if (a == nullptr || b == nullptr || a->_GetType() != b->_GetType())
      return false;
   Type* type = a->_GetType();
   switch (type->GetKind()) {
      case Type::KIND_DATA_OBJECT:
      case Type::KIND_FAULT:
         return byKey ? GetKey(a) == GetKey(b)
                      : DiffDataObjects(static_cast<DataObject*>(a), static_cast<DataObject*>(b));
      case Type::KIND_ARRAY:
         return DiffArrayObjects(Lumarin::NarrowToType<ArrayType>(type)->GetItemType(), a, b, byKey);
      case Type::KIND_ANY: Lumarin::PanicNotReached(SOURCE, __LINE__);  // every value has a type of its own
      default: return a->_IsEqual(b, _partial);  // boxed primitives and references compare what they hold
   }
}

bool Differ::DiffDataObjects(DataObject* a, DataObject* b) const {
   if (_asksValues)  // once, at the top: else what is deep would be compared on each level
      return a->_IsEqual(b, false) || Differ(_partial, false).DiffDataObjects(a, b);
   for (DataProperty* property : a->_GetDataType()->GetProperties())
      if (!DiffProperty(property, a, b))
         return false;
   return true;
}

bool Differ::DiffProperty(DataProperty* property, DataObject* a, DataObject* b) const {
   const bool ignoresUnset = _partial && property->IsOptional();
   const Type::Kind kind = property->GetType()->GetKind();
   if (IsPrimitiveKind(kind)) {
      const bool isSetA = property->IsSet(a);
      const bool isSetB = property->IsSet(b);
      if (!isSetA || !isSetB)
         return isSetA == isSetB || (ignoresUnset && !isSetB);
      if (kind == Type::KIND_ENUM)
         return property->GetEnum(a) == property->GetEnum(b);
      return VisitPrimitiveKind(
         kind, [&](auto row) { return ArePrimitivesEqual(row.Get(property, a), row.Get(property, b)); });
   }

   const Lumarin::Ref<Any> valueA = GetReferredValue(property, a);
   const Lumarin::Ref<Any> valueB = GetReferredValue(property, b);
   if (valueB == nullptr && ignoresUnset)
      return true;
   if (kind == Type::KIND_DATA_OBJECT && property->IsLink())
      return AreLinksEqual(valueA, valueB);
   return DiffAnyObjects(valueA, valueB, property->IsLink());
}

bool Differ::DiffArrayObjects(Type* itemType, Any* a, Any* b, bool byKey) const {
   Type::Kind kind = itemType->GetKind();
   if (IsPrimitiveKind(kind))
      return a->_IsEqual(b, _partial);
   if (kind == Type::KIND_ARRAY)
      Lumarin::PanicNotReached(SOURCE, __LINE__);

   const DataArrayBase* arrayA = Lumarin::NarrowToType<DataArrayBase>(a);
   const DataArrayBase* arrayB = Lumarin::NarrowToType<DataArrayBase>(b);
   if (arrayA->GetLength() != arrayB->GetLength())
      return false;
   bool areLinks = byKey && kind == Type::KIND_DATA_OBJECT;
   for (int i = 0; i < arrayA->GetLength(); i++) {
      Any* itemA = arrayA->GetAt(i);
      Any* itemB = arrayB->GetAt(i);
      if (!(areLinks ? AreLinksEqual(itemA, itemB) : DiffAnyObjects(itemA, itemB, byKey)))
         return false;
   }
   return true;
}

bool Differ::AreLinksEqual(Any* a, Any* b) {
   return a == b || (a != nullptr && b != nullptr && GetKey(a) == GetKey(b));
}

std::string Differ::GetKey(Any* object) {
   DataObject* dataObject = Lumarin::NarrowToType<DataObject>(object);
   if (dataObject == nullptr)
      throw Lumarin::TypeMismatchException();
   DataObjectType* type = dataObject->_GetDataType();
   DataProperty* property = type->GetProperty("key");
   if (property == nullptr) {
      Lumarin::Ref<Fault::InvalidType> fault =
         new Fault::InvalidType(Lumarin::Optional<PropertyPath>(type->GetName()));
      throw Fault::InvalidType::Exception(fault);
   }
   std::string key = property->GetString(dataObject);
   if (key.empty())
      throw Lumarin::NotInitializedException(type->GetName(), "key");
   return key;
}

}  // namespace Tavor
