#include <tavor/version.h>

#include <atomic>
#include <mutex>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include <lumarin/exception.h>
#include <lumarin/lasting.h>
#include <boost/unordered_set.hpp>

#include <tavor/managedType.h>
#include <tavor/type.h>

#include "nameTable.h"
#include "version.h"

namespace Tavor {

const char* const QADEL_BASE_VERSION_NAME = "qadel.version.version0";
const char* const QADEL_BASE_SERVICE_NAMESPACE = "kuv25";
const char* const sInternalPrefix = "internal";

namespace {

struct VersionAttributes {
   std::string name;
   std::string wsdlNamespace;
   std::string versionId;
   bool isLegacy;
   std::string taskType;
   bool hasTwoOperationsForTaskMethods;
   std::string serviceNamespace;
};

class InternalVersionImpl;

class VersionImpl : public virtual Version, public Lumarin::Uncounted<> {
public:
   explicit VersionImpl(const VersionAttributes& info);

   std::string ToString() const override { return _info.name; }
   const std::string& GetName() override { return _info.name; }
   bool IsCompatible(Version* other) override { return _compatibleVersions.count(other) != 0; }
   void GetParentVersions(Lumarin::RefVector<Version>& out) override {
      out.assign(_parentVersions.begin(), _parentVersions.end());
   }
   const std::string& GetWsdlNamespace() override { return _info.wsdlNamespace; }
   const std::string& GetVersionId() override { return _info.versionId; }
   bool IsLegacy() override { return _info.isLegacy; }
   Type* GetWsdlType(const std::string& wsdlName) override;
   ManagedMethod* GetWsdlMethod(const std::string& wsdlName) override;
   Type* GetTaskType() override;
   bool HasTwoOperationsForTaskMethods() override { return _info.hasTwoOperationsForTaskMethods; }
   bool IsInternal() override { return false; }
   const std::string& GetServiceNamespace() override { return _info.serviceNamespace; }

   InternalVersionImpl* GetTwin() const { return _twin.get(); }
   const std::vector<VersionImpl*>& GetParents() const { return _parentVersions; }
   void AddParent(VersionImpl* parent);

   // What this very version introduced, by wire name. Guarded by the type map's lock against other writers.
   NameTable<Type> wsdlTypes;
   NameTable<ManagedMethod> wsdlMethods;

private:
   const VersionAttributes _info;
   const std::unique_ptr<InternalVersionImpl> _twin;
   // The same versions twice: to ask for one, and in the order in which they were declared.
   boost::unordered_set<Version*> _compatibleVersions;
   std::vector<VersionImpl*> _parentVersions;
   std::atomic<Type*> _taskType{nullptr};  // found when first asked for
};

// What callers see that reach a version through an internal namespace.
class InternalVersionImpl : public virtual Version, public Lumarin::Uncounted<> {
public:
   InternalVersionImpl(VersionImpl* publicTwin, const VersionAttributes& info)
      : _public(publicTwin),
        _wsdlNamespace(info.wsdlNamespace.empty() ? "" : sInternalPrefix + info.wsdlNamespace),
        _serviceNamespace(sInternalPrefix + info.serviceNamespace) {}

   std::string ToString() const override { return _public->ToString(); }
   const std::string& GetName() override { return _public->GetName(); }
   bool IsCompatible(Version* other) override;
   void GetParentVersions(Lumarin::RefVector<Version>& out) override;
   const std::string& GetWsdlNamespace() override { return _wsdlNamespace; }
   const std::string& GetVersionId() override { return _public->GetVersionId(); }
   bool IsLegacy() override { return _public->IsLegacy(); }
   Type* GetWsdlType(const std::string& wsdlName) override { return _public->GetWsdlType(wsdlName); }
   ManagedMethod* GetWsdlMethod(const std::string& wsdlName) override {
      return _public->GetWsdlMethod(wsdlName);
   }
   Type* GetTaskType() override { return _public->GetTaskType(); }
   bool HasTwoOperationsForTaskMethods() override { return _public->HasTwoOperationsForTaskMethods(); }
   bool IsInternal() override { return true; }
   const std::string& GetServiceNamespace() override { return _serviceNamespace; }

private:
   VersionImpl* const _public;
   const std::string _wsdlNamespace;
   const std::string _serviceNamespace;
};

VersionImpl::VersionImpl(const VersionAttributes& info)
   : _info(info), _twin(new InternalVersionImpl(this, info)) {}

void VersionImpl::AddParent(VersionImpl* parent) {
   if (_compatibleVersions.insert(parent).second)
      _parentVersions.push_back(parent);
}

Type* VersionImpl::GetWsdlType(const std::string& wsdlName) {
   const std::string_view arrayPrefix(sWsdlArrayPrefix, sWsdlArrayPrefixLen);
   std::string_view itemName = wsdlName;
   const bool isArray = itemName.substr(0, arrayPrefix.size()) == arrayPrefix;
   if (isArray)
      itemName.remove_prefix(arrayPrefix.size());
   const NameKey key(itemName);
   for (VersionImpl* version : _parentVersions)
      if (Type* type = version->wsdlTypes.Find(key))
         return isArray ? type->GetArrayType() : type;
   throw Lumarin::NotFoundException("GetWsdlType: wsdlName = " + wsdlName);
}

ManagedMethod* VersionImpl::GetWsdlMethod(const std::string& wsdlName) {
   const NameKey key(wsdlName);
   for (VersionImpl* version : _parentVersions)
      if (ManagedMethod* method = version->wsdlMethods.Find(key))
         return method;
   throw Lumarin::NotFoundException("GetWsdlMethod: wsdlName = " + wsdlName);
}

Type* VersionImpl::GetTaskType() {
   if (!_info.taskType.empty() && _taskType == nullptr)
      _taskType = GetTypeMap()->GetType(_info.taskType);
   return _taskType;
}

bool InternalVersionImpl::IsCompatible(Version* other) {
   if (other != nullptr && other->IsInternal())
      if (auto twin = dynamic_cast<InternalVersionImpl*>(other))
         other = twin->_public;
   return _public->IsCompatible(other);
}

void InternalVersionImpl::GetParentVersions(Lumarin::RefVector<Version>& out) {
   for (const VersionImpl* parent : _public->GetParents())
      out.push_back(parent->GetTwin());
}

class VersionMapImpl : public virtual VersionMap, public Lumarin::Uncounted<> {
public:
   VersionMapImpl();

   void AddVersion(const std::string& name, const std::string& wsdlNamespace, const std::string& versionId,
                   bool isLegacy, const std::string& taskType, bool hasTwoOperationsForTaskMethods,
                   const std::string& serviceNamespace) override;
   void AddVersionParent(const std::string& versionName, const std::string& versionParentName) override;
   Version* GetVersion(const std::string& versionName) override;
   Version* GetInternalVersion(const std::string& versionName) override;
   Version* FindVersionByWsdlNamespace(const std::string& wsdlNamespace) override;
   Version* FindVersion(const std::string& wsdlNamespace, const std::string& versionId) override;
   void AddTypeVersionInfo(Type* type) override;

private:
   void FileVersionIdNoLock(VersionImpl* version);
   void FileNamespaceNoLock(VersionImpl* version);

   std::mutex _lock;  // taken to change the tables and the versions' parents
   NameTable<VersionImpl> _versions;
   NameTable<Version> _namespaces;  // each with its "internal" form, which leads to the twin
   NameTable<Version> _versionIds;  // "namespace/version id", and the same for the twin
};

VersionMapImpl::VersionMapImpl() {
   AddVersion(QADEL_BASE_VERSION_NAME, "", "", false, "", false, QADEL_BASE_SERVICE_NAMESPACE);
   AddVersionParent(QADEL_BASE_VERSION_NAME, QADEL_BASE_VERSION_NAME);
}

void VersionMapImpl::AddVersion(const std::string& name, const std::string& wsdlNamespace,
                                const std::string& versionId, bool isLegacy, const std::string& taskType,
                                bool hasTwoOperationsForTaskMethods, const std::string& serviceNamespace) {
   const std::lock_guard<std::mutex> guard(_lock);
   if (_versions.Find(name) != nullptr)
      return;
   auto version = new VersionImpl(
      {name, wsdlNamespace, versionId, isLegacy, taskType, hasTwoOperationsForTaskMethods, serviceNamespace});
   _versions.Set(name, version);
   if (!versionId.empty())
      FileVersionIdNoLock(version);
   if (versionId.empty() || isLegacy)
      FileNamespaceNoLock(version);
}

// Versions are declared while a program loads, where nobody catches anything: the text must tell what stops
// it.
[[noreturn]] void ThrowTaken(const std::string& what, Version* version, Version* owner) {
   throw Lumarin::AlreadyExistsException(what + " of the version " + version->GetName() + " is that of " +
                                         owner->GetName());
}

void VersionMapImpl::FileVersionIdNoLock(VersionImpl* version) {
   const std::string key = GetEffectiveNamespace(version) + "/" + version->GetVersionId();
   const std::pair<std::string, Version*> entries[] = {{key, version},
                                                       {sInternalPrefix + key, version->GetTwin()}};
   for (const auto& [name, owner] : entries) {
      if (Version* first = _versionIds.Find(name))
         ThrowTaken("the id " + name, version, first);
      _versionIds.Set(name, owner);
   }
}

// A bare namespace belongs to the first version that claims it, until a legacy one takes it over.
void VersionMapImpl::FileNamespaceNoLock(VersionImpl* version) {
   const std::string& name = GetEffectiveNamespace(version);
   const std::string internalName = sInternalPrefix + name;
   Version* owner = _namespaces.Find(name);
   Version* ownerTwin = _namespaces.Find(internalName);
   // One of the two names may be the other form of a third one: "x", "internalx", "internalinternalx".
   const bool isPair = owner == nullptr ? ownerTwin == nullptr : !owner->IsInternal();
   if (!isPair || (owner != nullptr && owner->IsLegacy() && version->IsLegacy()))
      ThrowTaken("the namespace " + name, version, owner != nullptr ? owner : ownerTwin);
   if (owner != nullptr && !version->IsLegacy())
      return;
   _namespaces.Set(name, version);
   _namespaces.Set(internalName, version->GetTwin());
}

void VersionMapImpl::AddVersionParent(const std::string& versionName, const std::string& versionParentName) {
   const std::lock_guard<std::mutex> guard(_lock);
   VersionImpl* version = _versions.Find(versionName);
   VersionImpl* parent = _versions.Find(versionParentName);
   if (version == nullptr || parent == nullptr)
      throw Lumarin::NotFoundException("AddVersionParent: versionName = " + versionName +
                                       "; versionParentName = " + versionParentName);
   version->AddParent(parent);
}

Version* VersionMapImpl::GetVersion(const std::string& versionName) {
   if (VersionImpl* version = _versions.Find(versionName))
      return version;
   throw Lumarin::NotFoundException("GetVersion: versionName = " + versionName);
}

Version* VersionMapImpl::GetInternalVersion(const std::string& versionName) {
   if (VersionImpl* version = _versions.Find(versionName))
      return version->GetTwin();
   throw Lumarin::NotFoundException("GetInternalVersion: versionName = " + versionName);
}

Version* VersionMapImpl::FindVersionByWsdlNamespace(const std::string& wsdlNamespace) {
   return _namespaces.Find(wsdlNamespace);
}

Version* VersionMapImpl::FindVersion(const std::string& wsdlNamespace, const std::string& versionId) {
   return _versionIds.Find(wsdlNamespace + "/" + versionId);
}

// Types and methods are filed with public versions only.
VersionImpl* GetPublicVersion(Version* version, const std::string& owner) {
   auto publicVersion = dynamic_cast<VersionImpl*>(version);
   if (publicVersion == nullptr)
      throw Lumarin::InvalidArgumentException(owner + " has no public version");
   return publicVersion;
}

Lumarin::RefVector<ManagedMethod> GetDeclaredMethods(Type* type) {
   Lumarin::RefVector<ManagedMethod> methods;
   if (auto moType = dynamic_cast<ManagedObjectType*>(type))
      moType->GetMethods(methods, false);
   return methods;
}

void VersionMapImpl::AddTypeVersionInfo(Type* type) {
   const std::string& wsdlName = type->GetWsdlName();
   VersionImpl* version = GetPublicVersion(type->GetVersion(), type->GetName());
   if (version->wsdlTypes.Find(wsdlName) == nullptr) {
      version->wsdlTypes.Set(wsdlName, type);
      version->wsdlTypes.Set(CapitalizeSymbol(wsdlName), type);  // as it stands in the names of arrays
   }
   for (ManagedMethod* method : GetDeclaredMethods(type)) {
      auto& methods = GetPublicVersion(method->GetVersion(), method->GetFullyQualifiedName())->wsdlMethods;
      if (methods.Find(method->GetWsdlName()) != nullptr)
         throw Lumarin::AlreadyExistsException();
      methods.Set(method->GetWsdlName(), method);
   }
}

}  // namespace

void CheckMethodWireNames(Type* type) {
   GetPublicVersion(type->GetVersion(), type->GetName());
   std::set<std::pair<VersionImpl*, std::string>> own;
   for (ManagedMethod* method : GetDeclaredMethods(type)) {
      VersionImpl* version = GetPublicVersion(method->GetVersion(), method->GetFullyQualifiedName());
      const std::string& wsdlName = method->GetWsdlName();
      if (version->wsdlMethods.Find(wsdlName) != nullptr || !own.emplace(version, wsdlName).second)
         throw Lumarin::AlreadyExistsException();
   }
}

void RemoveWireNames(Type* type) {
   auto& types = GetPublicVersion(type->GetVersion(), type->GetName())->wsdlTypes;
   for (const std::string& name : {type->GetWsdlName(), CapitalizeSymbol(type->GetWsdlName())})
      if (types.Find(name) == type)
         types.Set(name, nullptr);
   for (ManagedMethod* method : GetDeclaredMethods(type))
      GetPublicVersion(method->GetVersion(), method->GetFullyQualifiedName())
         ->wsdlMethods.Set(method->GetWsdlName(), nullptr);
}

VersionMap* GetVersionMap() {
   return &Lumarin::GetLasting<VersionMapImpl>();
}

Version* FindVersion(const std::string& wsdlNamespace, const std::string& versionId) {
   return GetVersionMap()->FindVersion(wsdlNamespace, versionId);
}

Version* FindVersionByWsdlNamespace(const std::string& wsdlNamespace) {
   return GetVersionMap()->FindVersionByWsdlNamespace(wsdlNamespace);
}

Version* FindVersionByQadelName(const std::string& name) {
   return GetVersionMap()->GetVersion(name);
}

Version* FindInternalVersionByQadelName(const std::string& name) {
   return GetVersionMap()->GetInternalVersion(name);
}

const std::string& GetEffectiveNamespace(Version* version) {
   const std::string& wsdlNamespace = version->GetWsdlNamespace();
   return wsdlNamespace.empty() ? version->GetServiceNamespace() : wsdlNamespace;
}

}  // namespace Tavor
