#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include <boost/unordered_map.hpp>

#include <tavor/managedType.h>
#include <tavor/version.h>

#include "dataField.h"

namespace Tavor {

// A method of a managed type, or the getter of one of its properties. The type numbers them, and its dispatch
// function runs them by that index.
//
// Like their type, methods and their parameters are not counted.
class ManagedMethodImpl : public virtual ManagedMethod, public Lumarin::Uncounted<> {
public:
   ManagedMethodImpl(ManagedObjectType* moType, const ManagedTypeInfo* owner, const MethodTypeInfo* info,
                     int index);
   ManagedMethodImpl(ManagedProperty* property, const ManagedTypeInfo* owner, const PropertyTypeInfo* info,
                     int index);

   ManagedObjectType* GetMoType() override { return _moType; }
   const std::string& GetName() override { return _name; }
   const std::string& GetFullyQualifiedName() override { return _fullyQualifiedName; }
   const std::string& GetWsdlName() override { return _wsdlName; }
   const std::string& GetPrivilegeId(ManagedObjectType* type) override;
   ManagedProperty* GetManagedProperty() override { return _property; }
   void GetParameters(Lumarin::RefVector<DataField>& out) override;
   DataField* GetResult() override { return _result.get(); }
   void GetFaults(Lumarin::RefVector<DataObjectType>& out) override;
   bool IsTask() override { return _isTask; }
   bool IsInternal() override { return _isInternal; }
   void Invoke(ManagedObject* object, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) override;
   Version* GetVersion() override { return _version; }
   bool IsVisible(Version* version) override;
   Type* GetTaskType() override { return _version->GetTaskType(); }
   void Dispatch(ManagedObject* object, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) override;

private:
   typedef Lumarin::Uncounted<DataFieldImpl> Parameter;

   ManagedObjectType* const _moType;
   ManagedProperty* const _property;  // holds this getter; null for a declared method
   const ManagedTypeInfo* const _owner;
   const int _index;
   const std::string _name;
   const std::string _wsdlName;
   const std::string _fullyQualifiedName;
   const std::string _privilegeId;
   boost::unordered_map<std::string, std::string> _privilegeIdsByType;
   const bool _isTask;
   const bool _isInternal;
   Version* const _version;
   std::vector<std::unique_ptr<Parameter>> _parameters;
   std::unique_ptr<Parameter> _result;
   std::mutex _faultLock;  // taken to fill the list of faults
   Lumarin::RefVector<DataObjectType> _faults;
   std::atomic<const TypeInfo* const*> _pendingFaults;  // null when `_faults` is complete
};

class ManagedPropertyImpl : public virtual ManagedProperty, public DataFieldImpl {
public:
   // `getterIndex` is the number of the property's getter among the type's methods.
   ManagedPropertyImpl(ManagedObjectType* moType, const ManagedTypeInfo* owner, const PropertyTypeInfo* info,
                       int getterIndex);

   ManagedObjectType* GetMoType() override { return _moType; }
   ManagedMethod* GetAccessor() override { return &_accessor; }
   ManagedMethod* GetMutator() override { return nullptr; }

private:
   ManagedObjectType* const _moType;
   ManagedMethodImpl _accessor;
};

}  // namespace Tavor
