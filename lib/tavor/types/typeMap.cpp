#include "typeMap.h"

#include <atomic>
#include <mutex>
#include <vector>

#include <lumarin/exception.h>
#include <lumarin/lasting.h>
#include <lumarin/log.h>
#include <lumarin/panic.h>

#include <tavor/version.h>

#include "dataObjectType.h"
#include "nameTable.h"
#include "version.h"

namespace Tavor {

const char* const sArraySuffix = "[]";

namespace {

// No member of the map, because the built-in types ask for it while the map is still being made.
std::atomic<bool> sStaticTypesFinalized(false);

class TypeMapImpl : public virtual TypeMap, public Lumarin::Uncounted<> {
public:
   TypeMapImpl() {
#define TAVOR_ADD_BUILTIN_TYPE(T, record) AddType(Tavor::GetType<T>());
      TAVOR_BUILTIN_TYPES(TAVOR_ADD_BUILTIN_TYPE)
#undef TAVOR_ADD_BUILTIN_TYPE
   }

   std::string ToString() const override {
      return "TypeMapImpl";
   }

   Type* GetType(const std::string& name) override;
   void AddType(Type* type) override;
   void GetMap(boost::unordered_map<std::string, Type*>& out) override;
   void AddDynamicType(Type* type) override;
   void RemoveDynamicType(Type* type) override;

   Type* FindType(const std::string& name) const;
   void FinalizeStaticTypes();

private:
   std::mutex _lock;  // taken to change the tables, also those of wire names that the versions hold
   NameTable<Type> _staticTypes;
   NameTable<Type> _dynamicTypes;
   std::vector<Type*> _removedTypes;  // they stay for ever, and a search for leaks shall know it
};

Type* TypeMapImpl::GetType(const std::string& name) {
   FinalizeStaticTypes();
   return FindType(name);
}

Type* TypeMapImpl::FindType(const std::string& name) const {
   const std::size_t suffix = name.rfind(sArraySuffix);
   const NameKey key(std::string_view(name).substr(0, suffix));
   Type* type = _staticTypes.Find(key);
   if (type == nullptr)
      type = _dynamicTypes.Find(key);
   if (type == nullptr)
      throw Lumarin::TypeMismatchException(name);
   return suffix == std::string::npos ? type : type->GetArrayType();
}

void TypeMapImpl::FinalizeStaticTypes() {
   if (sStaticTypesFinalized)
      return;
   const std::lock_guard<std::mutex> guard(_lock);
   _staticTypes.ForEach([](const std::string&, Type* type) {
      if (auto dataType = dynamic_cast<DataObjectTypeImpl*>(type))
         dataType->Finalize();
   });
   sStaticTypesFinalized = true;
}

// Static types are added while a program loads, where nobody catches anything: the log must tell what stops
// it.
void TypeMapImpl::AddType(Type* type) {
   const auto tell = [type](const char* reason) {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Lumarin::Service::Logger::Error,
                  "The type %1 can't be registered: %2", type->GetName(), reason);
   };
   if (sStaticTypesFinalized)
      tell("it comes after the first look-up of a type by name");
   const Lumarin::Service::HeldLog heldLog;
   const std::lock_guard<std::mutex> guard(_lock);
   LUMARIN_ASSERT(!sStaticTypesFinalized, "!_readOnly", "lib/tavor/types/typeMap");
   if (_staticTypes.Find(type->GetName()) != nullptr) {
      tell("there is one of this name already");
      throw Lumarin::AlreadyExistsException();
   }
   _staticTypes.Set(type->GetName(), type);
   try {
      GetVersionMap()->AddTypeVersionInfo(type);
   } catch (const Lumarin::AlreadyExistsException&) {
      tell("the wire name of one of its methods is taken in its version");
      throw;
   }
}

void TypeMapImpl::GetMap(boost::unordered_map<std::string, Type*>& out) {
   FinalizeStaticTypes();
   out.clear();
   _staticTypes.ForEach([&out](const std::string& name, Type* type) { out.emplace(name, type); });
}

// All that can fail comes before the first change: the creator may free a type that was refused.
void TypeMapImpl::AddDynamicType(Type* type) {
   const std::string& name = type->GetName();
   const std::lock_guard<std::mutex> guard(_lock);
   if (_staticTypes.Find(name) != nullptr || _dynamicTypes.Find(name) != nullptr)
      throw Lumarin::AlreadyExistsException();
   CheckMethodWireNames(type);
   GetVersionMap()->AddTypeVersionInfo(type);
   _dynamicTypes.Set(name, type);
}

void TypeMapImpl::RemoveDynamicType(Type* type) {
   const std::lock_guard<std::mutex> guard(_lock);
   if (Type* registered = _dynamicTypes.Find(type->GetName())) {
      _dynamicTypes.Set(type->GetName(), nullptr);
      RemoveWireNames(registered);
      _removedTypes.push_back(registered);
   }
}

}  // namespace

Type* FindRegisteredType(const std::string& name) {
   return Lumarin::GetLasting<TypeMapImpl>().FindType(name);
}

bool AreStaticTypesFinalized() {
   return sStaticTypesFinalized;
}

TypeMap* GetTypeMap() {
   return &Lumarin::GetLasting<TypeMapImpl>();
}

void InitializeStaticTypes() {
   Lumarin::GetLasting<TypeMapImpl>().FinalizeStaticTypes();
}

}  // namespace Tavor
