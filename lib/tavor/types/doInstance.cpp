#include <lumarin/exception.h>
#include <lumarin/log.h>

#include <tavor/doInstance.h>
#include <tavor/dynamicType.h>

namespace Tavor {
namespace {

using Lumarin::Service::GetDefaultLogger;
using Lumarin::Service::Logger;

Lumarin::Ref<DataObject> CreateObject(const std::string& typeName) {
   Lumarin::Ref<Any> value;
   CreateAnyInstance(typeName, value);
   return Lumarin::NarrowToType<DataObject>(value);
}

}  // namespace

DoInstance::DoInstance(DataObject* object) : _obj(object), _type(object->_GetDataType()) {}

DoInstance::DoInstance(const std::string& typeName)
   : _obj(CreateObject(typeName)), _type(_obj->_GetDataType()) {}

template<class Access>
bool DoInstance::AccessProperty(const std::string& name, const char* missingMessage, Access access) {
   try {
      if (DataProperty* property = _type->GetProperty(name)) {
         access(property);
         return true;
      }
      LUMARIN_LOG(GetDefaultLogger(), Logger::Error, missingMessage, _obj->ToString(), name);
   } catch (const Lumarin::TypeMismatchException&) {
      LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "%1 is not DataObject / Prop (%2) type mismatch",
                  _obj->ToString(), name);
   }
   return false;
}

bool DoInstance::Get(const std::string& name, std::string& value) {
   return AccessProperty(name, "%1 does not have property %2",
                         [&](DataProperty* property) { value = property->GetString(_obj); });
}

bool DoInstance::Set(const std::string& name, const std::string& value) {
   return AccessProperty(name, "%1 does not have property %2",
                         [&](DataProperty* property) { property->SetString(_obj, value); });
}

bool DoInstance::GetBool(const std::string& name, bool& value) {
   return AccessProperty(name, "%1 does not have property %2",
                         [&](DataProperty* property) { value = property->GetBool(_obj); });
}

bool DoInstance::SetBool(const std::string& name, bool value) {
   return AccessProperty(name, "%1 does not have property %2",
                         [&](DataProperty* property) { property->SetBool(_obj, value); });
}

bool DoInstance::Get(const std::string& name, Lumarin::Ref<Any>& value) {
   return AccessProperty(name, "%1 does not have property %2",
                         [&](DataProperty* property) { property->GetObject(_obj, value); });
}

bool DoInstance::Set(const std::string& name, Any* value) {
   return AccessProperty(name, "%1 do not have property %2",
                         [&](DataProperty* property) { property->SetObject(_obj, value); });
}

void CreateAnyInstance(const std::string& typeName, Lumarin::Ref<Any>& out) {
   LUMARIN_LOG(GetDefaultLogger(), Logger::Trace, "CreateAnyInstance (%1)", typeName);
   CreateValueByKind(GetTypeMap()->GetType(typeName), nullptr, out);
}

void CreateDoArrayInstance(const std::string& typeName, Lumarin::Ref<DataArrayBase>& out) {
   LUMARIN_LOG(GetDefaultLogger(), Logger::Trace, "CreateArrayInstance (%1)", typeName);
   Lumarin::Ref<Any> array;
   Lumarin::NarrowToType<ArrayType>(GetTypeMap()->GetType(typeName))->CreateInstance(array);
   out = Lumarin::NarrowToType<DataArrayBase>(array);
}

}  // namespace Tavor
