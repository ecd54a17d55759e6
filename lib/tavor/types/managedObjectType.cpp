#include "managedObjectType.h"

#include <algorithm>

#include <lumarin/exception.h>

#include <tavor/stub.h>
#include <tavor/typeImpl.h>
#include <tavor/version.h>

#include "typeMap.h"

namespace Tavor {

ManagedObjectTypeImpl::ManagedObjectTypeImpl(const ManagedTypeInfo* info)
   : TypeImpl(info->type), _info(info) {
   for (const MethodTypeInfo* method = info->methods; method->name != nullptr; method++)
      _methods.emplace_back(this, info, method, static_cast<int>(_methods.size()));
   for (const PropertyTypeInfo* property = info->properties; property->name != nullptr; property++)
      _properties.push_back(new ManagedPropertyImpl(this, info, property,
                                                    static_cast<int>(_methods.size() + _properties.size())));
   if (info->methodObjects == nullptr)
      return;
   ManagedMethod** slot = info->methodObjects;
   for (ManagedMethod& method : _methods)
      *slot++ = &method;
   for (ManagedProperty* property : _properties)
      *slot++ = property->GetAccessor();
}

ManagedObjectType* ManagedObjectTypeImpl::GetBaseType() {
   if (_baseType == nullptr && _info->base != nullptr)
      _baseType = Lumarin::NarrowToType<ManagedObjectType>(FindRegisteredType(_info->base->name));
   return _baseType;
}

ManagedProperty* ManagedObjectTypeImpl::GetProperty(const std::string& name) {
   for (ManagedProperty* property : _properties)
      if (property->GetName() == name)
         return property;
   ManagedObjectType* baseType = GetBaseType();
   return baseType == nullptr ? nullptr : baseType->GetProperty(name);
}

ManagedMethod* ManagedObjectTypeImpl::GetMethod(const std::string& name) {
   for (ManagedMethod& method : _methods)
      if (method.GetName() == name)
         return &method;
   for (ManagedProperty* property : _properties)
      if (property->GetAccessor()->GetName() == name)
         return property->GetAccessor();
   ManagedObjectType* baseType = GetBaseType();
   return baseType == nullptr ? nullptr : baseType->GetMethod(name);
}

// In versions that have two operations for a task method, "Reboot" finds "Reboot_Task" too.
ManagedMethod* ManagedObjectTypeImpl::GetWsdlMethod(const std::string& wsdlName) {
   const std::string taskName = wsdlName + "_Task";
   const bool findsTasks = GetVersion()->HasTwoOperationsForTaskMethods();
   for (ManagedMethod& method : _methods)
      if (method.GetWsdlName() == wsdlName || (findsTasks && method.GetWsdlName() == taskName))
         return &method;
   ManagedObjectType* baseType = GetBaseType();
   return baseType == nullptr ? nullptr : baseType->GetWsdlMethod(wsdlName);
}

// A property that is declared again stands where the inherited one stood.
void ManagedObjectTypeImpl::GetProperties(Lumarin::RefVector<ManagedProperty>& out) {
   out.clear();
   if (ManagedObjectType* baseType = GetBaseType())
      baseType->GetProperties(out);
   for (ManagedProperty* property : _properties) {
      auto sameName = std::find_if(out.begin(), out.end(), [&](ManagedProperty* inherited) {
         return inherited->GetName() == property->GetName();
      });
      if (sameName == out.end())
         out.push_back(property);
      else
         *sameName = property;
   }
}

void ManagedObjectTypeImpl::GetMethods(Lumarin::RefVector<ManagedMethod>& out, bool includeBase) {
   out.clear();
   ManagedObjectType* baseType = includeBase ? GetBaseType() : nullptr;
   if (baseType != nullptr)
      baseType->GetMethods(out, true);
   for (ManagedMethod& method : _methods)
      out.push_back(&method);
}

bool ManagedObjectTypeImpl::IsA(ManagedObjectType* other) {
   ManagedObjectType* type = this;
   while (type != nullptr && type != other)
      type = type->GetBaseType();
   return type == other;
}

void ManagedObjectTypeImpl::CreateStub(const std::string& moId, StubAdapter* adapter,
                                       Lumarin::Ref<Stub>& out) {
   CreateStub(moId, adapter, nullptr, out);
}

void ManagedObjectTypeImpl::CreateStub(const std::string& moId, StubAdapter* adapter, RequestContext* context,
                                       Lumarin::Ref<Stub>& out) {
   if (_info->createStub == nullptr)
      throw Lumarin::NotSupportedException();
   out = _info->createStub(moId, adapter, context);
}

ManagedObjectType* CreateManagedObjectType(const ManagedTypeInfo* info) {
   return new ManagedObjectTypeImpl(info);
}

}  // namespace Tavor
