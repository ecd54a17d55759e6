#pragma once

// Checks that callers have the privileges that a call needs: on the object called, and on the objects that
// the arguments refer to. The host's `AuthorizeManager` (lumarin/authorize.h) says who has which.
//
//    server->AddActivationValidator(new PrivilegeChecker(new InventoryResolver(), true));
//
// A method, property or parameter without `requires` in its description needs "System.Read": a role that
// lacks it is refused nearly everything. The log says at level 32 which privilege was missing.
//
// Only callers with root access learn that an object doesn't exist. To others it looks like one that they may
// not see. So watchers may be told either of an object that is just being removed, before it leaves.
//
// Links are followed, wherever they lead. Not checked are references to objects for which `GetAuthEntity`
// gives false, and references in arrays within data objects, in faults and in values of any type: a method
// that follows one of those checks it itself (`CheckEntityPrivilege`).

#include <string>
#include <vector>

#include <lumarin/authorize.h>

#include <tavor/array.h>
#include <tavor/server.h>

namespace TAVOR_PUBLIC Tavor {

// What the host knows of its objects. Any thread may call it, several at once. For an object that does not
// exist the first two throw `NotFoundException`.
class AuthEntityResolver : public virtual Lumarin::Object {
public:
   // False when the object has no authorization entity of its own.
   virtual bool GetAuthEntity(MoRef* object, Lumarin::Ref<Lumarin::Authorize::AuthEntity>& out) = 0;
   virtual ManagedObjectType* GetRealType(MoRef* object) = 0;  // never null
   // The fault for a caller who lacks the privilege on the object.
   virtual void CreateAccessFault(MoRef* object, const std::string& privilegeId, bool hasRootAccess,
                                  Lumarin::Ref<MethodFault>& out) = 0;
};

class AccessChecker : public virtual Lumarin::Object {
public:
   virtual bool CheckEntityPrivilege(MoRef* object, Lumarin::Session* session,
                                     const std::string& privilegeId) = 0;
};

class PrivilegeChecker : public virtual ActivationValidator,
                         public virtual AccessChecker,
                         public Lumarin::ObjectImpl {
public:
   // A checker that is not enabled accepts everything.
   PrivilegeChecker(AuthEntityResolver* resolver, bool enabled);

   bool Validate(Activation* activation) override;
   bool CheckEntityPrivilege(MoRef* object, Lumarin::Session* session,
                             const std::string& privilegeId) override;

private:
   // An object, and the privilege needed on it.
   struct Check {
      Lumarin::Ref<MoRef> object;
      std::string privilegeId;
      Lumarin::Ref<Lumarin::Authorize::AuthEntity> entity;  // of the object, once it was looked up
   };
   struct Objects;

   static void GetArgumentEntityChecks(ManagedMethod* method, const Lumarin::RefVector<Any>& arguments,
                                       std::vector<Check>& out);
   static void AddChecks(Any* value, Type* type, const std::string& privilegeId, bool isArgument,
                         Objects& objects, std::vector<Check>& out);
   static void AddDOReadChecks(DataObject* object, Objects& objects, std::vector<Check>& out);
   void KeepThoseWithEntities(std::vector<Check>& checks);
   bool RefuseMissingTarget(Activation* activation);

   const Lumarin::Ref<AuthEntityResolver> _resolver;
   Lumarin::Authorize::AuthorizeManager* const _authorizeManager;
   Lumarin::Authorize::AppModelProvider* const _appModelProvider;
   const bool _enabled;
};

}  // namespace Tavor
