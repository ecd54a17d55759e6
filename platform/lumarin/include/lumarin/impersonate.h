#pragma once

#include <lumarin/session.h>
#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Impersonate {
class ImpersonateManager : public virtual Object {
public:
   virtual bool IsImpersonatingSession(Session* session) = 0;
   virtual bool Impersonate(Session* session) = 0;
   virtual bool RevertToSelf(Session* session) = 0;
};
bool IsImpersonating();
ImpersonateManager* GetImpersonateManager();
void SetImpersonateManager(ImpersonateManager* manager);  // host; null = off
}  // namespace Impersonate

}  // namespace Lumarin
