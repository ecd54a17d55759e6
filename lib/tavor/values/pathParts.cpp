#include "pathParts.h"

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
   switch ((key ? key->GetType() : itemType)->GetKind()) {
      case Type::KIND_INT: return KeyForm::Int;
      case Type::KIND_STRING:
      case Type::KIND_MANAGED_OBJECT: return KeyForm::Text;
      default: return KeyForm::None;
   }
}

}  // namespace Tavor
