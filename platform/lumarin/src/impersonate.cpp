#include <lumarin/impersonate.h>

#include <atomic>

namespace Lumarin {
namespace Impersonate {
namespace {

// A replaced manager keeps its reference: another thread may be calling it.
std::atomic<ImpersonateManager*> installedManager{nullptr};

}  // namespace

bool IsImpersonating() {
   return GetImpersonateManager() != nullptr;
}

ImpersonateManager* GetImpersonateManager() {
   return installedManager.load(std::memory_order_acquire);
}

void SetImpersonateManager(ImpersonateManager* manager) {
   if (manager)
      manager->IncRef();
   installedManager.store(manager, std::memory_order_release);
}

}  // namespace Impersonate
}  // namespace Lumarin
