#pragma once

#include <string>
#include <utility>
#include <vector>

#include <lumarin/session.h>
#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Authorize {
class AuthEntity : public virtual Object {};
class AppModelProvider : public virtual Object {
public:
   virtual void GetRootEntity(Ref<AuthEntity>& out) = 0;
   virtual void GetDefaultEntity(Ref<AuthEntity>& out) = 0;
};

class AuthorizeManager : public virtual Object {
public:
   static AuthorizeManager* GetInstance();
   static AppModelProvider* GetAppModelProvider();
   static void SetInstance(AuthorizeManager* manager, AppModelProvider* provider);  // host
   typedef std::vector<std::pair<Ref<AuthEntity>, std::string>> CheckList;
   virtual bool HasEntityPrivilege(Session* session, AuthEntity* entity, const std::string& privilegeId) = 0;
   virtual bool HasEntityPrivilegeList(Session* session, const CheckList& checks, int& failedIndex) = 0;
   virtual bool HasRootAccess(Session* session) = 0;
};
}  // namespace Authorize

}  // namespace Lumarin
