#pragma once

#include <atomic>
#include <list>

#include <tavor/managedType.h>
#include <tavor/typeImpl.h>

#include "managedMethod.h"

namespace Tavor {

// A type of managed objects that is described by a static record. Its base is found by name, when it is first
// asked for.
class ManagedObjectTypeImpl : public virtual ManagedObjectType, public TypeImpl {
public:
   explicit ManagedObjectTypeImpl(const ManagedTypeInfo* info);

   ManagedObjectType* GetBaseType() override;
   ManagedProperty* GetProperty(const std::string& name) override;
   ManagedMethod* GetMethod(const std::string& name) override;
   ManagedMethod* GetWsdlMethod(const std::string& wsdlName) override;
   void GetProperties(Lumarin::RefVector<ManagedProperty>& out) override;
   void GetMethods(Lumarin::RefVector<ManagedMethod>& out, bool includeBase) override;
   bool IsA(ManagedObjectType* other) override;
   void CreateStub(const std::string& moId, StubAdapter* adapter, Lumarin::Ref<Stub>& out) override;
   void CreateStub(const std::string& moId, StubAdapter* adapter, RequestContext* context,
                   Lumarin::Ref<Stub>& out) override;

private:
   const ManagedTypeInfo* const _info;
   std::atomic<ManagedObjectType*> _baseType{nullptr};  // found when first asked for
   std::list<ManagedMethodImpl> _methods;
   Lumarin::RefVector<ManagedProperty> _properties;
};

}  // namespace Tavor
