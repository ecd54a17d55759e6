#include <lumarin/authorize.h>

#include "installed.h"

namespace Lumarin {
namespace Authorize {
namespace {

class SingleEntity : public virtual AuthEntity, public ObjectImpl {};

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
   bool HasEntityPrivilegeList(Session*, const CheckList& checks, int& failedIndex) override {
      if (checks.empty())
         return true;
      failedIndex = 0;
      return false;
   }
   bool HasRootAccess(Session*) override { return false; }
};

Installed<AuthorizeManager>& Manager() {
   static auto* manager = new Installed<AuthorizeManager>(new RefusingManager);
   return *manager;
}

Installed<AppModelProvider>& Provider() {
   static auto* provider = new Installed<AppModelProvider>(new SingleEntityProvider);
   return *provider;
}

}  // namespace

AuthorizeManager* AuthorizeManager::GetInstance() {
   return Manager().Get();
}

AppModelProvider* AuthorizeManager::GetAppModelProvider() {
   return Provider().Get();
}

void AuthorizeManager::SetInstance(AuthorizeManager* manager, AppModelProvider* provider) {
   Manager().Set(manager);
   Provider().Set(provider);
}

}  // namespace Authorize
}  // namespace Lumarin
