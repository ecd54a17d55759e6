/*
 * Keeps the authorization manager and the entity model that are in force, and starts with defaults
 * that refuse privileges and root access. SetInstance puts others in their place, and the two
 * getters give what is installed at the time of the call.
 */
#include <lumarin/authorize.h>

#include <lumarin/lasting.h>

#include "installed.h"

namespace Lumarin {
namespace Authorize {
namespace {

class SingleEntity : public virtual AuthEntity, public ObjectImpl {};

// Root and default entity are the same object here, so code that compares them finds them equal.
class SingleEntityProvider : public virtual AppModelProvider, public ObjectImpl {
public:
   SingleEntityProvider() : _entity(new SingleEntity) {}
   void GetRootEntity(Ref<AuthEntity>& out) override { out = _entity; }
   void GetDefaultEntity(Ref<AuthEntity>& out) override { out = _entity; }

private:
   const Ref<AuthEntity> _entity;
};

class RefusingManager : public virtual AuthorizeManager, public ObjectImpl {
public:
   bool HasEntityPrivilege(Session*, AuthEntity*, const std::string&) override { return false; }
   // An empty list asks for nothing and passes, with failedIndex left alone. Otherwise the first
   // check already fails, hence index 0.
   bool HasEntityPrivilegeList(Session*, const CheckList& checks, int& failedIndex) override {
      if (checks.empty())
         return true;
      failedIndex = 0;
      return false;
   }
   bool HasRootAccess(Session*) override { return false; }
};

struct Installation {
   Installed<AuthorizeManager> manager{new RefusingManager};
   Installed<AppModelProvider> provider{new SingleEntityProvider};
};

}  // namespace

AuthorizeManager* AuthorizeManager::GetInstance() {
   return GetLasting<Installation>().manager.Get();
}

AppModelProvider* AuthorizeManager::GetAppModelProvider() {
   return GetLasting<Installation>().provider.Get();
}

void AuthorizeManager::SetInstance(AuthorizeManager* manager, AppModelProvider* provider) {
   auto& installation = GetLasting<Installation>();
   installation.manager.Set(manager);
   installation.provider.Set(provider);
}

}  // namespace Authorize
}  // namespace Lumarin
