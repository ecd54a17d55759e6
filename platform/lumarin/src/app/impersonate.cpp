#include <lumarin/impersonate.h>

#include "installed.h"

namespace Lumarin {
namespace Impersonate {
namespace {

Installed<ImpersonateManager>& Manager() {
   static auto* manager = new Installed<ImpersonateManager>;
   return *manager;
}

}  // namespace

bool IsImpersonating() {
   return GetImpersonateManager() != nullptr;
}

ImpersonateManager* GetImpersonateManager() {
   return Manager().Get();
}

void SetImpersonateManager(ImpersonateManager* manager) {
   Manager().Set(manager);
}

}  // namespace Impersonate
}  // namespace Lumarin
