#pragma once

// Types made at run time, in few words:
//
//    const DynamicTypes types("rack.", "rack.version.version1");
//    types.CreateDataType("Port", {types.DescribeProperty("speed", GetType<int>(), F_OPTIONAL)});

#include <string>
#include <vector>

#include <qadel/core/base.h>
#include <tavor/dynamicType.h>

namespace Test {

class DynamicTypes {
public:
   typedef Lumarin::RefVector<Tavor::PropertyTypeInfoWrapper> Properties;

   // What stands before their names, and the version that they come with.
   DynamicTypes(const std::string& prefix, const std::string& version) : _prefix(prefix), _version(version) {}

   static Lumarin::Ref<Tavor::TypeInfoWrapper> Wrap(Tavor::Type* type) {
      Lumarin::Ref<Tavor::TypeInfoWrapper> wrapper;
      Tavor::CreateTypeInfoWrapper(type, wrapper);
      return wrapper;
   }

   Lumarin::Ref<Tavor::TypeInfoWrapper> Describe(Tavor::Type::Kind kind, const std::string& name) const {
      Lumarin::Ref<Tavor::TypeInfoWrapper> wrapper;
      Tavor::CreateTypeInfoWrapper(kind, _prefix + name, name, _version, wrapper);
      return wrapper;
   }

   Lumarin::Ref<Tavor::PropertyTypeInfoWrapper> DescribeProperty(const std::string& name, Tavor::Type* type,
                                                                 int flags = 0) const {
      Lumarin::Ref<Tavor::PropertyTypeInfoWrapper> wrapper;
      Tavor::CreatePropertyTypeInfoWrapper(name, "", "", Wrap(type), flags, _version, wrapper);
      return wrapper;
   }

   // A fault, if its base is one.
   Lumarin::Ref<Tavor::DynamicDataObjectType> CreateDataType(
      const std::string& name, const Properties& properties,
      Tavor::Type* base = Tavor::GetType<Tavor::DynamicData>()) const {
      Lumarin::Ref<Tavor::DataTypeInfoWrapper> wrapper;
      Tavor::CreateDataTypeInfoWrapper(Describe(base->GetKind(), name), Wrap(base), properties, nullptr,
                                       nullptr, nullptr, nullptr, nullptr, nullptr, wrapper);
      Lumarin::Ref<Tavor::DynamicDataObjectType> type;
      Tavor::CreateDynamicDataObjectType(wrapper, type);
      return type;
   }

   Lumarin::Ref<Tavor::DynamicEnumObjectType> CreateEnumeration(const std::string& name,
                                                                const std::vector<std::string>& tags) const {
      Lumarin::Ref<Tavor::EnumTypeInfoWrapper> wrapper;
      Tavor::CreateEnumTypeInfoWrapper(Describe(Tavor::Type::KIND_ENUM, name), tags, wrapper);
      Lumarin::Ref<Tavor::DynamicEnumObjectType> type;
      Tavor::CreateDynamicEnumObjectType(wrapper, type);
      return type;
   }

   Lumarin::Ref<Tavor::DynamicManagedObjectType> CreateManagedType(
      const std::string& name, const Properties& properties,
      const Lumarin::RefVector<Tavor::MethodTypeInfoWrapper>& methods = {},
      Tavor::Type* base = Tavor::GetType<Tavor::ManagedObject>()) const {
      Lumarin::Ref<Tavor::ManagedTypeInfoWrapper> wrapper;
      Tavor::CreateManagedTypeInfoWrapper(Describe(Tavor::Type::KIND_MANAGED_OBJECT, name), Wrap(base),
                                          properties, methods, nullptr, nullptr, wrapper);
      Lumarin::Ref<Tavor::DynamicManagedObjectType> type;
      Tavor::CreateDynamicManagedObjectType(wrapper, type);
      return type;
   }

private:
   const std::string _prefix;
   const std::string _version;
};

}  // namespace Test
