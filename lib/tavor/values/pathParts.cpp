/*
 * Looks up what a path component can mean in a type, and finds where two paths part. Property
 * lookup and key forms need only the type, no value; the comparison works on plain characters, in
 * steps of 32, then 8, then 1.
 */
#include "pathParts.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include <qadel/core/propertyCollector.h>
#include <tavor/managedType.h>

namespace Tavor {

void RefusePath(const PropertyPath& path) {
   Lumarin::Ref<Core::InvalidProperty> fault = new Core::InvalidProperty(path);
   throw Core::InvalidProperty::Exception(fault);
}

DataField* FindProperty(Type* type, const std::string& name) {
   if (DataObjectType* dataType = dynamic_cast<DataObjectType*>(type))
      return dataType->GetProperty(name);
   if (ManagedObjectType* managedType = dynamic_cast<ManagedObjectType*>(type))
      return managedType->GetProperty(name);
   return nullptr;
}

KeyForm GetKeyForm(Type* itemType) {
   DataField* key = itemType->GetKind() == Type::KIND_DATA_OBJECT ? FindProperty(itemType, "key") : nullptr;
   // A data object without a property "key" is judged by its own kind, and gets None.
   switch ((key ? key->GetType() : itemType)->GetKind()) {
      case Type::KIND_INT: return KeyForm::Int;
      case Type::KIND_STRING:
      case Type::KIND_MANAGED_OBJECT: return KeyForm::Text;
      default: return KeyForm::None;
   }
}

std::size_t CountCommonStart(std::string_view a, std::string_view b) {
   const std::size_t most = std::min(a.size(), b.size());
   std::size_t count = 0;
   while (count + 32 <= most && std::memcmp(&a[count], &b[count], 32) == 0)
      count += 32;
   for (std::uint64_t inA, inB; count + 8 <= most; count += 8) {
      std::memcpy(&inA, &a[count], 8);
      std::memcpy(&inB, &b[count], 8);
      // If the first difference is in character 3, the lowest set bit is one of 24 to 31, and
      // dividing by 8 gives 3.
      if (inA != inB)
         return count + __builtin_ctzll(inA ^ inB) / 8;  // the first character is in the lowest bits
   }
   while (count < most && a[count] == b[count])
      count++;
   return count;
}

}  // namespace Tavor
