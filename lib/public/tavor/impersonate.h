#pragma once

// Scopes that switch the identity under which the calling thread runs, in processes that run calls as their
// users. In others they do nothing.
//
// No code runs under the wrong identity: a switch that is refused throws, and when the way back fails, the
// process stops.

#include <lumarin/object.h>
#include <lumarin/session.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

// Runs the thread as the session's user. The adapter server does so for every call.
class ImpersonateOnStack {
public:
   // With `skip` it does nothing. Throws the `SecurityError` fault when the user is refused.
   ImpersonateOnStack(Lumarin::Session* session, bool skip);
   ImpersonateOnStack(const ImpersonateOnStack&) = delete;
   ~ImpersonateOnStack();

   void RevertToSelf();

private:
   Lumarin::Ref<Lumarin::Session> _session;  // null while there is nothing to undo
};

// Lets an operation that runs as its caller's user do something as the process itself.
class ForceRootOnStack {
public:
   ForceRootOnStack();
   ForceRootOnStack(const ForceRootOnStack&) = delete;
   ~ForceRootOnStack();

   // Throws the `SecurityError` fault when the user is refused now: the operation must end. When the
   // destructor meets that refusal first, the process stops.
   void UnforceRoot();

private:
   Lumarin::Ref<Lumarin::Session> _session;  // null while there is nothing to undo
};

}  // namespace Tavor
