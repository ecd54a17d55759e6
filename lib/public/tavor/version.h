#pragma once

// API versions, and what callers of each version can see.
//
// Every type, field and method names the version that introduced it. It exists for a request when the
// request's version is compatible with that one, that is when it declared it as a parent: a version declares
// itself and every ancestor. Each version has an internal twin with the same name, whose namespaces begin
// with "internal", and which sees internal twins too.
//
// Versions are never removed; plain pointers to them stay valid. They are declared while the library and its
// host load; after that any thread may use them.

#include <string>

#include <lumarin/object.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedMethod;
class Type;

class Version : public virtual Lumarin::Object {  // ToString: the name
public:
   virtual const std::string& GetName() = 0;
   // Whether callers of this version see what `other` introduced; false for null.
   virtual bool IsCompatible(Version* other) = 0;
   // In the order in which they were declared. A public version replaces `out`, an internal one appends.
   virtual void GetParentVersions(Lumarin::RefVector<Version>& out) = 0;
   virtual const std::string& GetWsdlNamespace() = 0;
   virtual const std::string& GetVersionId() = 0;
   virtual bool IsLegacy() = 0;
   // The visible type or method with that name on the wire; `NotFoundException` when there is none.
   virtual Type* GetWsdlType(const std::string& wsdlName) = 0;
   virtual ManagedMethod* GetWsdlMethod(const std::string& wsdlName) = 0;
   // The type that task methods return; null when the version has none.
   virtual Type* GetTaskType() = 0;
   virtual bool HasTwoOperationsForTaskMethods() = 0;
   virtual bool IsInternal() = 0;
   virtual const std::string& GetServiceNamespace() = 0;
};

class VersionMap : public virtual Lumarin::Object {
public:
   // A name that is there already keeps its first registration.
   virtual void AddVersion(const std::string& name, const std::string& wsdlNamespace,
                           const std::string& versionId, bool isLegacy, const std::string& taskType,
                           bool hasTwoOperationsForTaskMethods, const std::string& serviceNamespace) = 0;
   virtual void AddVersionParent(const std::string& versionName, const std::string& versionParentName) = 0;
   // Both throw `NotFoundException` for an unknown name. The twin goes by the public version's name.
   virtual Version* GetVersion(const std::string& versionName) = 0;
   virtual Version* GetInternalVersion(const std::string& versionName) = 0;
   // Both give null when nothing matches. A namespace that begins with "internal" finds the twin.
   virtual Version* FindVersionByWsdlNamespace(const std::string& wsdlNamespace) = 0;
   virtual Version* FindVersion(const std::string& wsdlNamespace, const std::string& versionId) = 0;
   // Files the wire names of a type and its methods. Called by the type map, under its lock.
   virtual void AddTypeVersionInfo(Type* type) = 0;
};

VersionMap* GetVersionMap();

// The same look-ups on the process-wide map.
Version* FindVersion(const std::string& wsdlNamespace, const std::string& versionId);
Version* FindVersionByWsdlNamespace(const std::string& wsdlNamespace);
Version* FindVersionByQadelName(const std::string& name);          // throws for an unknown name
Version* FindInternalVersionByQadelName(const std::string& name);  // throws for an unknown name

// The wire namespace, or the service namespace when the version has none of its own.
const std::string& GetEffectiveNamespace(Version* version);

extern const char* const QADEL_BASE_VERSION_NAME;       // "qadel.version.version0"
extern const char* const QADEL_BASE_SERVICE_NAMESPACE;  // "kuv25"
extern const char* const sInternalPrefix;               // "internal"

}  // namespace Tavor
