#include "fitsType.h"

#include <tavor/dynamicType.h>

namespace Tavor {
namespace {

// Arrays of run-time data objects name a base of their items' type.
bool FitsArrayType(ArrayType* actual, ArrayType* declared) {
   Type* declaredItem = declared->GetItemType();
   DataObjectType* actualData = dynamic_cast<DataObjectType*>(actual->GetItemType());
   DataObjectType* declaredData = dynamic_cast<DataObjectType*>(declaredItem);
   if (actualData != nullptr && declaredData != nullptr)
      return actualData == GetDoType<DataObject>() || declaredData->IsA(actualData) ||
             actualData->IsA(declaredData);
   return declaredItem->GetKind() != Type::KIND_ANY && FitsType(actual->GetItemType(), declaredItem);
}

}  // namespace

bool FitsType(Type* actual, Type* declared) {
   if (actual == declared || declared->GetKind() == Type::KIND_ANY)
      return true;
   if (declared->GetKind() == Type::KIND_MANAGED_OBJECT)
      return actual == GetType<MoRef>();
   if (dynamic_cast<DynamicEnumObjectType*>(declared) != nullptr)
      return actual == GetType<int>();
   if (declared->GetKind() == Type::KIND_ARRAY)
      return actual->GetKind() == Type::KIND_ARRAY &&
             FitsArrayType(Lumarin::NarrowToType<ArrayType>(actual),
                           Lumarin::NarrowToType<ArrayType>(declared));
   DataObjectType* actualData = dynamic_cast<DataObjectType*>(actual);
   DataObjectType* declaredData = dynamic_cast<DataObjectType*>(declared);
   return actualData != nullptr && declaredData != nullptr && actualData->IsA(declaredData);
}

}  // namespace Tavor
