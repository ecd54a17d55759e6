#pragma once

#include <lumarin/session.h>
#include <lumarin/visibility.h>

// Running calls as the user who made them. None of this is built in: a host that wants it installs a manager
// that switches the identity of the calling thread, and of that thread alone.
namespace LUMARIN_PUBLIC Lumarin {

namespace Impersonate {
// Every operation concerns the calling thread. False means refused: callers must then not run what should
// have run under the other identity. A session without a user is refused.
class ImpersonateManager : public virtual Object {
public:
   virtual bool IsImpersonatingSession(Session* session) = 0;
   virtual bool Impersonate(Session* session) = 0;
   virtual bool RevertToSelf(Session* session) = 0;
};

// Whether this process runs calls as their users at all, that is, whether a manager is installed.
bool IsImpersonating();

// Null when none is installed. Valid until the process ends.
ImpersonateManager* GetImpersonateManager();

// Installs the host's manager; null switches impersonation off.
void SetImpersonateManager(ImpersonateManager* manager);
}  // namespace Impersonate

}  // namespace Lumarin
