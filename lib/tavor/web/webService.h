#pragma once

// What the browser and the query service have in common.

#include <optional>

#include <lumarin/authorize.h>
#include <lumarin/http_server.h>

#include <tavor/impersonate.h>
#include "tavor/server/activationScope.h"

namespace Tavor {

// The one handler of an HTTP service of its own, which holds it from `Serve` to `StopServing`.
class WebService : public Lumarin::Http::RequestHandlerMixin {
public:
   void RegisterURIHandler(const std::string&, const Lumarin::Http::UriHandler&) override {}
   void UnregisterURIHandler(const std::string&) override {}
   bool GetURIHandler(const std::string&, Lumarin::Http::UriHandler&) override { return false; }

protected:
   WebService(Lumarin::Service::Logger* logger, Lumarin::System::ServerSocket* socket);

   void Serve();
   void StopServing() { _httpSvc->Stop(); }

   const Lumarin::Ref<Lumarin::Service::Logger> _logger;

private:
   Lumarin::Ref<Lumarin::Http::HttpSvc> _httpSvc;
};

// Whether a session has "System.View" on the root entity, by the manager that was installed when the check
// was made.
class RootAccessCheck {
public:
   // When the manager throws, the session is refused, and the log gets `failure` with the exception.
   RootAccessCheck(Lumarin::Service::Logger* logger, const char* failure);
   bool operator()(Lumarin::Session* session) const;

private:
   Lumarin::Ref<Lumarin::Service::Logger> _logger;
   const char* _failure;
   Lumarin::Ref<Lumarin::Authorize::AuthorizeManager> _authorizeManager;
   Lumarin::Ref<Lumarin::Authorize::AuthEntity> _rootEntity;
};

// While it lives, the thread works for a session, though no method is called: validators and the host's
// callbacks ask the current activation who is reading.
class WebCall : private ActivationScope {
public:
   WebCall(Lumarin::Session* session, Version* version);

   // In hosts that impersonate, the thread runs as the session's user too from now on: getters may ask who it
   // is. Gives the fault of a user who is refused, and null otherwise.
   Lumarin::Ref<MethodFault> BecomeUser();

private:
   std::optional<ImpersonateOnStack> _user;
};

}  // namespace Tavor
