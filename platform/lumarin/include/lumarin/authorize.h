#pragma once

#include <string>
#include <utility>
#include <vector>

#include <lumarin/session.h>
#include <lumarin/visibility.h>

// Who may do what. The host decides: it installs a manager that knows its users, its roles and the entities
// that rights are granted on. Until then everything is refused.
namespace LUMARIN_PUBLIC Lumarin {

namespace Authorize {
// Something that rights are granted on. What it is, only the host's manager knows.
class AuthEntity : public virtual Object {};

class AppModelProvider : public virtual Object {
public:
   // The entity above all others.
   virtual void GetRootEntity(Ref<AuthEntity>& out) = 0;

   // The entity that counts for objects without one of their own.
   virtual void GetDefaultEntity(Ref<AuthEntity>& out) = 0;
};

// Answers may be asked for by many threads at once, and an operation may throw a Lumarin::Exception.
class AuthorizeManager : public virtual Object {
public:
   // The installed manager and its provider, or the built-in ones that refuse. Never null, and valid until
   // the process ends.
   static AuthorizeManager* GetInstance();
   static AppModelProvider* GetAppModelProvider();

   // Installs the host's own, before the adapters are made: they keep what the getters gave them. Null brings
   // a built-in one back.
   static void SetInstance(AuthorizeManager* manager, AppModelProvider* provider);

   // Entities with the privilege that is needed on each.
   typedef std::vector<std::pair<Ref<AuthEntity>, std::string>> CheckList;

   // A null entity is refused.
   virtual bool HasEntityPrivilege(Session* session, AuthEntity* entity, const std::string& privilegeId) = 0;

   // Whether all checks pass; an empty list does. `failedIndex` tells the place of a refused one.
   virtual bool HasEntityPrivilegeList(Session* session, const CheckList& checks, int& failedIndex) = 0;

   virtual bool HasRootAccess(Session* session) = 0;
};
}  // namespace Authorize

}  // namespace Lumarin
