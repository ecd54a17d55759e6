/*
 * Switches the thread between the server's own identity and a session's user for the length of a
 * scope. ImpersonateOnStack takes on the user for a call; ForceRootOnStack goes back to the
 * server's identity in the midst of it, and takes the user on again at its end. In both, _session
 * is set only while there is something to undo. The last two functions make and check ids that are
 * private to a session.
 */
#include <lumarin/app.h>
#include <lumarin/impersonate.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <qadel/core/faults.h>
#include <tavor/impersonate.h>
#include <tavor/server.h>

namespace Tavor {
namespace {

using Lumarin::Impersonate::GetImpersonateManager;
using Lumarin::Service::Logger;

const char* const SOURCE = "lib/tavor/server";

const std::string PRIVATE_ID_START = "session[";

void Impersonate(Lumarin::Session* session) {
   if (!GetImpersonateManager()->Impersonate(session))
      throw Fault::SecurityError::Exception(new Fault::SecurityError());
}

// Undoes a scope at its end. The thread may serve another caller next: it can't go on as somebody else.
template<class Undo>
void UndoOrStop(const char* failure, Undo undo) {
   try {
      undo();
   } catch (...) {
      LUMARIN_LOG(Lumarin::Service::GetApp()->GetLogger(), Logger::Error, "%1", failure);
      Lumarin::PanicExit(failure);
   }
}

}  // namespace

ImpersonateOnStack::ImpersonateOnStack(Lumarin::Session* session, bool skip) {
   if (skip || !Lumarin::Impersonate::IsImpersonating())
      return;
   Impersonate(session);
   _session = session;
}

ImpersonateOnStack::~ImpersonateOnStack() {
   RevertToSelf();
}

// Clears _session at its end, so the destructor does nothing after an explicit call. A false from
// the manager is treated as an exception is: the process ends.
void ImpersonateOnStack::RevertToSelf() {
   if (_session == nullptr)
      return;
   UndoOrStop("Failed to undo impersonation and revert to self for session", [this] {
      if (!GetImpersonateManager()->RevertToSelf(_session))
         throw Lumarin::InvalidStateException();
   });
   _session = nullptr;
}

ForceRootOnStack::ForceRootOnStack() {
   Activation* activation = GetCurrentActivation();
   if (activation == nullptr || !Lumarin::Impersonate::IsImpersonating())
      return;
   Lumarin::Session* session = activation->_session;
   LUMARIN_ASSERT(session != nullptr, "session != __null", SOURCE);
   // Inside another ForceRootOnStack the thread has left the session already. This scope then
   // keeps no session and undoes nothing, and the outer one brings the user back.
   if (!GetImpersonateManager()->IsImpersonatingSession(session) ||
       !GetImpersonateManager()->RevertToSelf(session))
      return;
   activation->_rootForced = true;
   _session = session;
}

ForceRootOnStack::~ForceRootOnStack() {
   UndoOrStop("Failed to undo forcing root and impersonate a user", [this] { UnforceRoot(); });
}

void ForceRootOnStack::UnforceRoot() {
   if (_session == nullptr)
      return;
   const Lumarin::Ref<Lumarin::Session> session = std::move(_session);  // a refusal leaves nothing to undo
   Impersonate(session);
   Activation* activation = GetCurrentActivation();
   LUMARIN_ASSERT(activation != nullptr, "actv != __null", SOURCE);
   // Cleared only once the user is back, so the flag holds for as long as root is in force.
   activation->_rootForced = false;
}

std::string MakeSessionPrivateMoId(Lumarin::Session* session) {
   LUMARIN_ASSERT(session != nullptr, "session != __null", SOURCE);
   return PRIVATE_ID_START + session->GetId() + "]" + Lumarin::StringUtil::GenerateUuid();
}

bool IsMoIdAllowedForSession(const std::string& id, Lumarin::Session* session, bool& isPrivate) {
   LUMARIN_ASSERT(session != nullptr, "session != __null", SOURCE);
   isPrivate = false;
   std::size_t start = id.find(PRIVATE_ID_START);
   if (start == std::string::npos)
      return true;
   // For the session `abc`, an id begins with `session[abc]`: `start` moves to 8 and `end` is 11,
   // so `abc` is compared. The mark counts wherever it stands in the id. An id without it, or
   // without a closing bracket, is not private and is allowed to every session.
   start += PRIVATE_ID_START.size();
   std::size_t end = id.find(']', start);
   if (end == std::string::npos)
      return true;
   isPrivate = true;
   return id.compare(start, end - start, session->GetId()) == 0;
}

}  // namespace Tavor
