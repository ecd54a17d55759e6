#include <lumarin/impersonate.h>

#include <lumarin/lasting.h>

#include "installed.h"

namespace Lumarin {
namespace Impersonate {

bool IsImpersonating() {
   return GetImpersonateManager() != nullptr;
}

ImpersonateManager* GetImpersonateManager() {
   return GetLasting<Installed<ImpersonateManager>>().Get();
}

void SetImpersonateManager(ImpersonateManager* manager) {
   GetLasting<Installed<ImpersonateManager>>().Set(manager);
}

}  // namespace Impersonate
}  // namespace Lumarin
