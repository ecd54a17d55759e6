#include "webService.h"

#include <tavor/version.h>

namespace Tavor {

using Lumarin::Authorize::AuthorizeManager;
using Lumarin::Service::Logger;

WebService::WebService(Logger* logger, Lumarin::System::ServerSocket* socket)
   : RequestHandlerMixin(logger), _logger(logger) {
   Lumarin::Http::CreateHttpSvc(socket, logger, _httpSvc);
}

void WebService::Serve() {
   _httpSvc->SetHandler(this);
   _httpSvc->Start();
}

RootAccessCheck::RootAccessCheck(Logger* logger, const char* failure)
   : _logger(logger), _failure(failure), _authorizeManager(AuthorizeManager::GetInstance()) {
   AuthorizeManager::GetAppModelProvider()->GetRootEntity(_rootEntity);
}

bool RootAccessCheck::operator()(Lumarin::Session* session) const {
   try {
      return _authorizeManager->HasEntityPrivilege(session, _rootEntity, "System.View");
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(_logger, Logger::Verbose, _failure, e);
      return false;
   }
}

WebCall::WebCall(Lumarin::Session* session, Version* version)
   : ActivationScope(
        Lumarin::Ref<Activation>(new Activation(nullptr, nullptr, {}, session, nullptr, nullptr, version))) {}

Lumarin::Ref<MethodFault> WebCall::BecomeUser() {
   try {
      _user.emplace(GetCurrentActivation()->_session, false);
      return nullptr;
   } catch (const MethodFault::Exception& e) {
      return e.GetFault();
   }
}

}  // namespace Tavor
