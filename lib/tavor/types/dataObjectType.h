#pragma once

#include <atomic>

#include <tavor/field.h>
#include <tavor/typeImpl.h>

namespace Tavor {

// A data or fault type that is described by a static record.
//
// Its base and the properties that it inherits are found by name, so they are only linked when all types can
// be there: by the first operation that asks for them, or by the type map for all types at once.
class DataObjectTypeImpl : public virtual DataObjectType, public TypeImpl {
public:
   explicit DataObjectTypeImpl(const DataTypeInfo* info);

   // Links the type and its bases. Throws `TypeMismatchException` when a base is not registered; a later call
   // tries again.
   void Finalize();

   DataObjectType* GetBaseType() override;
   DataProperty* GetProperty(const std::string& name) override;
   void GetProperties(Lumarin::RefVector<DataProperty>& out) override;
   const Lumarin::RefVector<DataProperty>& GetProperties() override;
   void GetDeclaredProperties(Lumarin::RefVector<DataProperty>& out) override;
   void CreateInstance(Lumarin::Ref<Any>& out) override;
   void CreateArrayInstance(Lumarin::Ref<DataArrayBase>& out) override;
   bool IsA(DataObjectType* other) override;

private:
   const DataTypeInfo* const _info;
   Lumarin::RefVector<DataProperty> _declaredProperties;
   // Written once, before `_finalized` is set.
   DataObjectTypeImpl* _baseType = nullptr;
   Lumarin::RefVector<DataProperty> _properties;  // the base's, then the declared ones
   std::atomic<bool> _finalized{false};
};

}  // namespace Tavor
