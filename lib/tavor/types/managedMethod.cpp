#include "managedMethod.h"

#include <lumarin/exception.h>

#include <tavor/knownCast.h>
#include <tavor/managedObject.h>
#include <tavor/version.h>

#include "typeMap.h"

namespace Tavor {

namespace {

std::string TextOrEmpty(const char* text) {
   return text == nullptr ? "" : text;
}

std::string GetGetterName(const PropertyTypeInfo* info) {
   return (info->type->kind == Type::KIND_BOOLEAN ? "Is" : "Get") + CapitalizeSymbol(info->name);
}

}  // namespace

ManagedMethodImpl::ManagedMethodImpl(ManagedObjectType* moType, const ManagedTypeInfo* owner,
                                     const MethodTypeInfo* info, int index)
   : _moType(moType),
     _property(nullptr),
     _owner(owner),
     _index(index),
     _name(info->name),
     _wsdlName(info->wsdlName),
     _fullyQualifiedName(moType->GetName() + "." + _name),
     _privilegeId(TextOrEmpty(info->privilegeId)),
     _isTask(info->isTask),
     _isInternal(info->isInternal),
     _version(GetVersionMap()->GetVersion(info->version)),
     _pendingFaults(info->faults) {
   for (const ParamTypeInfo* param = info->params; param->name != nullptr; param++)
      _parameters.push_back(std::make_unique<Parameter>(param));
   if (info->result.type != nullptr)
      _result = std::make_unique<Parameter>(&info->result);
   if (info->typePrivileges != nullptr)
      for (const TypePrivilege* entry = info->typePrivileges; entry->typeName != nullptr; entry++)
         _privilegeIdsByType[entry->typeName] = entry->privilegeId;
}

ManagedMethodImpl::ManagedMethodImpl(ManagedProperty* property, const ManagedTypeInfo* owner,
                                     const PropertyTypeInfo* info, int index)
   : _moType(property->GetMoType()),
     _property(property),
     _owner(owner),
     _index(index),
     _name(GetGetterName(info)),
     _wsdlName(_name),
     _fullyQualifiedName(_moType->GetName() + "." + _name),
     _privilegeId(TextOrEmpty(info->privilegeId)),
     _isTask(false),
     _isInternal(false),
     _version(GetVersionMap()->GetVersion(info->version)),
     _result(std::make_unique<Parameter>(info)),
     _pendingFaults(nullptr) {}

const std::string& ManagedMethodImpl::GetPrivilegeId(ManagedObjectType* type) {
   auto found = _privilegeIdsByType.find(type->GetName());
   return found == _privilegeIdsByType.end() ? _privilegeId : found->second;
}

void ManagedMethodImpl::GetParameters(Lumarin::RefVector<DataField>& out) {
   out.clear();
   out.reserve(_parameters.size());
   for (const std::unique_ptr<Parameter>& parameter : _parameters)
      out.push_back(parameter.get());
}

void ManagedMethodImpl::GetFaults(Lumarin::RefVector<DataObjectType>& out) {
   if (const TypeInfo* const* pending = _pendingFaults) {
      Lumarin::RefVector<DataObjectType> faults;
      for (; *pending != nullptr; pending++)
         faults.push_back(Lumarin::NarrowToType<DataObjectType>(FindRegisteredType((*pending)->name)));
      const std::lock_guard<std::mutex> guard(_faultLock);
      if (_pendingFaults != nullptr) {
         _faults.swap(faults);
         _pendingFaults = nullptr;
      }
   }
   out = _faults;
}

void ManagedMethodImpl::Invoke(ManagedObject* object, Lumarin::RefVector<Any>& args,
                               Lumarin::Ref<Any>& result) {
   if (auto implementation = KnownCast<InvokeMixin>(object))
      implementation->_Invoke(this, args, result);
   else
      Dispatch(object, args, result);
}

void ManagedMethodImpl::Dispatch(ManagedObject* object, Lumarin::RefVector<Any>& args,
                                 Lumarin::Ref<Any>& result) {
   if (_owner->dispatch == nullptr)
      throw Lumarin::NotSupportedException();
   try {
      _owner->dispatch(object, _index, args, result);
   } catch (const Lumarin::TypeMismatchException&) {
      // An object of another type: the cast names classes, which callers don't know.
      auto* type = dynamic_cast<ManagedObjectType*>(object->_GetType());
      if (type == nullptr || type->IsA(_moType))
         throw;
      throw Lumarin::TypeMismatchException("Expected " + _moType->GetWsdlName() + " found " +
                                           type->GetWsdlName());
   }
}

bool ManagedMethodImpl::IsVisible(Version* version) {
   return version == nullptr || version->IsCompatible(_version);
}

// The method takes the property as it is being made: it only keeps the pointer and asks for its type.
ManagedPropertyImpl::ManagedPropertyImpl(ManagedObjectType* moType, const ManagedTypeInfo* owner,
                                         const PropertyTypeInfo* info, int getterIndex)
   : DataFieldImpl(info), _moType(moType), _accessor(this, owner, info, getterIndex) {
   if (!IsReadOnly())
      throw Lumarin::TypeMismatchException("Managed properties must be read-only");
}

void InvokeMixin::_Invoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) {
   method->Dispatch(this, args, result);
}

}  // namespace Tavor
