#include "dataField.h"

#include <lumarin/exception.h>
#include <lumarin/panic.h>

#include <tavor/version.h>

#include "kinds.h"
#include "typeMap.h"

namespace Tavor {

DataFieldImpl::DataFieldImpl(const char* name, const char* privilegeId, const char* msgIdFormat,
                             const TypeInfo* type, int flags, const char* version)
   : _name(name),
     _privilegeId(privilegeId == nullptr ? "" : privilegeId),
     _msgIdFormat(msgIdFormat == nullptr ? "" : msgIdFormat),
     _typeInfo(type),
     _flags(flags),
     _version(GetVersionMap()->GetVersion(version)) {}

DataFieldImpl::DataFieldImpl(const PropertyTypeInfo* info)
   : DataFieldImpl(info->name, info->privilegeId, info->msgIdFormat, info->type, info->flags, info->version) {
   if (info->type == nullptr)
      throw Lumarin::InvalidArgumentException("property " + _name + " has no type");
}

DataFieldImpl::DataFieldImpl(const ParamTypeInfo* info)
   : DataFieldImpl(info->name, info->privilegeId, nullptr, info->type, info->flags, info->version) {}

Type* DataFieldImpl::FindType() {
   if (_typeInfo == nullptr)
      return nullptr;
   const auto withShape = [this](Type* type) -> Type* { return IsArray() ? type->GetArrayType() : type; };
   _declaredType = withShape(FindRegisteredType(_typeInfo->name));
   return _type = IsStringLink() ? withShape(Tavor::GetType<std::string>()) : _declaredType.load();
}

Type* DataFieldImpl::GetStringLinkType() {
   LUMARIN_ASSERT(IsStringLink(), "_flags & F_STRING_LINK", "lib/tavor/types/dataField");
   GetType();
   return _declaredType;
}

bool DataFieldImpl::IsPrimitive() {
   return _typeInfo != nullptr && IsPrimitiveKind(_typeInfo->kind);
}

bool DataFieldImpl::IsVisible(Version* version) {
   return version == nullptr || version->IsCompatible(_version);
}

Lumarin::Ref<DataField> CreateDataField(const PropertyTypeInfo* info) {
   LUMARIN_ASSERT(info != nullptr, "propTypeInfo != __null", "lib/tavor/types/dataField");
   return Lumarin::Ref<DataField>(new DataFieldImpl(info));
}

}  // namespace Tavor
