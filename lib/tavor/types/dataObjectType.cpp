#include "dataObjectType.h"

#include <memory>
#include <mutex>

#include <lumarin/exception.h>

#include <tavor/array.h>

#include "dataProperty.h"
#include "typeMap.h"

namespace Tavor {

namespace {

std::mutex sLinkLock;  // guards what types link of their bases

}  // namespace

DataObjectTypeImpl::DataObjectTypeImpl(const DataTypeInfo* info) : TypeImpl(info->type), _info(info) {
   for (int i = 0; info->properties[i].name != nullptr; i++)
      _declaredProperties.push_back(new DataPropertyImpl(&info->properties[i], info, i));
}

void DataObjectTypeImpl::Finalize() {
   if (_finalized.load(std::memory_order_acquire))
      return;
   DataObjectTypeImpl* baseType = nullptr;
   if (_info->base != nullptr) {
      baseType = Lumarin::NarrowToType<DataObjectTypeImpl>(FindRegisteredType(_info->base->name));
      baseType->Finalize();
   }
   const std::lock_guard<std::mutex> guard(sLinkLock);
   if (_finalized)
      return;
   _baseType = baseType;
   if (baseType != nullptr)
      _properties = baseType->_properties;
   _properties.insert(_properties.end(), _declaredProperties.begin(), _declaredProperties.end());
   _finalized.store(true, std::memory_order_release);
}

DataObjectType* DataObjectTypeImpl::GetBaseType() {
   Finalize();
   return _baseType;
}

DataProperty* DataObjectTypeImpl::GetProperty(const std::string& name) {
   Finalize();
   for (auto property = _properties.rbegin(); property != _properties.rend(); ++property)
      if ((*property)->GetName() == name)
         return *property;
   return nullptr;
}

void DataObjectTypeImpl::GetProperties(Lumarin::RefVector<DataProperty>& out) {
   Finalize();
   out.insert(out.end(), _properties.begin(), _properties.end());
}

const Lumarin::RefVector<DataProperty>& DataObjectTypeImpl::GetProperties() {
   Finalize();
   return _properties;
}

void DataObjectTypeImpl::GetDeclaredProperties(Lumarin::RefVector<DataProperty>& out) {
   out.insert(out.end(), _declaredProperties.begin(), _declaredProperties.end());
}

void DataObjectTypeImpl::CreateInstance(Lumarin::Ref<Any>& out) {
   if (_info->create == nullptr)
      throw Lumarin::TypeMismatchException(GetName());
   out = _info->create();
}

void DataObjectTypeImpl::CreateArrayInstance(Lumarin::Ref<DataArrayBase>& out) {
   if (_info->createArray == nullptr)
      throw Lumarin::TypeMismatchException(GetName());
   out = _info->createArray();
}

bool DataObjectTypeImpl::IsA(DataObjectType* other) {
   DataObjectType* type = this;
   while (type != nullptr && type != other)
      type = type->GetBaseType();
   return type == other;
}

DataObjectType* CreateDataObjectType(const DataTypeInfo* info) {
   auto type = std::make_unique<DataObjectTypeImpl>(info);
   if (AreStaticTypesFinalized())
      type->Finalize();
   return type.release();
}

}  // namespace Tavor
