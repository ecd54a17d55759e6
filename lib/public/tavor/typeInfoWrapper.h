#pragma once

// Type records that are made while the program runs.
//
// Each wrapper holds one record with all that it refers to, so a record lives as long as its wrapper. What
// the wrappers are given is taken as it is; a mistake shows when a type is made from it (`dynamicType.h`).
//
//    Lumarin::Ref<TypeInfoWrapper> text, device;
//    CreateTypeInfoWrapper(GetType<std::string>(), text);
//    Lumarin::Ref<PropertyTypeInfoWrapper> name;
//    CreatePropertyTypeInfoWrapper("name", "", "", text, 0, "acme.version.version1", name);
//
// One thread makes a wrapper; then any thread may read it.

#include <string>
#include <vector>

#include <tavor/typeInfo.h>

namespace TAVOR_PUBLIC Tavor {

class TypeInfoWrapper : public virtual Lumarin::Object {
public:
   virtual TypeInfo* GetTypeInfo() = 0;  // may be null: see `CreateTypeInfoWrapper`
};

class PropertyTypeInfoWrapper : public virtual Lumarin::Object {
public:
   virtual PropertyTypeInfo* GetPropertyTypeInfo() = 0;
};

class ParamTypeInfoWrapper : public virtual Lumarin::Object {
public:
   virtual ParamTypeInfo* GetParamTypeInfo() = 0;
};

class MethodTypeInfoWrapper : public virtual Lumarin::Object {
public:
   virtual MethodTypeInfo* GetMethodTypeInfo() = 0;
};

class DataTypeInfoWrapper : public virtual Lumarin::Object {
public:
   virtual DataTypeInfo* GetDataTypeInfo() = 0;
   virtual std::string GetPropertyName(int index) const = 0;  // "" for any other index
   virtual int GetNumProperties() const = 0;  // with the end of the list: one more than there are
};

class ManagedTypeInfoWrapper : public virtual Lumarin::Object {
public:
   virtual ManagedTypeInfo* GetManagedTypeInfo() = 0;
};

class EnumTypeInfoWrapper : public virtual Lumarin::Object {
public:
   virtual EnumTypeInfo* GetEnumTypeInfo() = 0;
};

void CreateTypeInfoWrapper(Type::Kind kind, const std::string& name, const std::string& wsdlName,
                           const std::string& version, Lumarin::Ref<TypeInfoWrapper>& out);
// Null stands for no type: as the base of another, or as the result of a method that returns nothing.
void CreateTypeInfoWrapper(Type* type, Lumarin::Ref<TypeInfoWrapper>& out);

// `flags` are those of `FieldFlag`. The type of an array is that of its items.
void CreatePropertyTypeInfoWrapper(const std::string& name, const std::string& privilegeId,
                                   const std::string& msgIdFormat, const Lumarin::Ref<TypeInfoWrapper>& type,
                                   int flags, const std::string& version,
                                   Lumarin::Ref<PropertyTypeInfoWrapper>& out);
void CreateParamTypeInfoWrapper(const std::string& name, const std::string& privilegeId,
                                const Lumarin::Ref<TypeInfoWrapper>& type, int flags,
                                const std::string& version, Lumarin::Ref<ParamTypeInfoWrapper>& out);
void CreateMethodTypeInfoWrapper(const std::string& name, const std::string& wsdlName,
                                 const std::string& privilegeId,
                                 const Lumarin::Ref<ParamTypeInfoWrapper>& result,
                                 const Lumarin::RefVector<ParamTypeInfoWrapper>& params,
                                 const Lumarin::RefVector<TypeInfoWrapper>& faults, bool isTask,
                                 bool isInternal, const std::string& version,
                                 Lumarin::Ref<MethodTypeInfoWrapper>& out);

// A null `base` is none. A dynamic type puts functions of its own in place of those given here.
void CreateDataTypeInfoWrapper(const Lumarin::Ref<TypeInfoWrapper>& type,
                               const Lumarin::Ref<TypeInfoWrapper>& base,
                               const Lumarin::RefVector<PropertyTypeInfoWrapper>& properties,
                               decltype(DataTypeInfo::get) get, decltype(DataTypeInfo::set) set,
                               decltype(DataTypeInfo::isSet) isSet, decltype(DataTypeInfo::unset) unset,
                               decltype(DataTypeInfo::create) create,
                               decltype(DataTypeInfo::createArray) createArray,
                               Lumarin::Ref<DataTypeInfoWrapper>& out);
void CreateManagedTypeInfoWrapper(const Lumarin::Ref<TypeInfoWrapper>& type,
                                  const Lumarin::Ref<TypeInfoWrapper>& base,
                                  const Lumarin::RefVector<PropertyTypeInfoWrapper>& properties,
                                  const Lumarin::RefVector<MethodTypeInfoWrapper>& methods,
                                  decltype(ManagedTypeInfo::dispatch) dispatch,
                                  decltype(ManagedTypeInfo::createStub) createStub,
                                  Lumarin::Ref<ManagedTypeInfoWrapper>& out);
void CreateEnumTypeInfoWrapper(const Lumarin::Ref<TypeInfoWrapper>& type,
                               const std::vector<std::string>& tags, Lumarin::Ref<EnumTypeInfoWrapper>& out);

}  // namespace Tavor
