/*
 * Keeps together what belongs to one method call: target, arguments, session, responder and
 * request text. The constructor checks the arguments against the method, DecRef undoes the circle
 * between the call and its responder, and FindSamlToken searches the request text for a security
 * token when asked.
 */
#include <lumarin/panic.h>
#include <quillet/saml_token.h>

#include <tavor/server.h>
#include <tavor/version.h>
#include <tavor/wsSecurity.h>

namespace Tavor {

using Lumarin::Service::Logger;

const char* const Activation::OP_ID = "opID";

Activation::Activation(MoRef* target, ManagedMethod* method, const Lumarin::RefVector<Any>& arguments,
                       Lumarin::Session* session, RequestContext* requestContext,
                       ActivationResponse* response, Version* version,
                       const boost::shared_ptr<std::string>& requestText, long long clockTolerance)
   : _target(target),
     _method(method),
     _arguments(arguments),
     _session(session),
     _requestContext(requestContext),
     _response(response),
     _completedLater(false),
     _rootForced(false),
     _version(version),
     _requestText(requestText),
     _clockTolerance(clockTolerance) {
   // A call without a method skips the check. Otherwise the counts must agree, as arguments and
   // parameters belong together by position.
   if (method) {
      Lumarin::RefVector<DataField> parameters;
      method->GetParameters(parameters);
      LUMARIN_ASSERT(parameters.size() == _arguments.size(), "parameters.size() == _arguments.size()",
                     "lib/tavor/server");
   }
}

// An unanswered call and its responder hold each other. When nobody else holds the call, it lets go of the
// responder: that one lives on, with the call, only if somebody has kept it.
void Activation::DecRef() const {
   Lumarin::Ref<ActivationResponse> response;  // released after the lock
   {
      const std::lock_guard<std::mutex> lock(_releaseLock);
      // Of two references one is the responder's and the other is the one being given up now, so
      // nobody else is left.
      if (_isHeldByResponder && GetRefCount() == 2)
         response = std::move(const_cast<Activation*>(this)->_response);
      // The count drops to 1 under the lock. Then the lock goes, and last `response`; if that
      // frees the responder, its own reference comes back through this method, which would block
      // on a lock still held.
      if (GetRefCount() > 1)
         return ObjectImpl::DecRef();
   }
   // The last reference is given up outside the block, because the lock is a member and must be
   // released before the object goes.
   ObjectImpl::DecRef();
}

bool Activation::FindSamlToken(const Lumarin::RefList<const Lumarin::Crypto::Certificate>& trusted,
                               boost::shared_ptr<const Quillet::SamlToken>& token) {
   Logger* logger = Lumarin::Service::GetDefaultLogger();
   // Cleared first and filled only on success, so a caller never keeps an old token after false.
   token.reset();
   if (!_requestText || _requestText->empty()) {
      LUMARIN_LOG(logger, Logger::Verbose, "FindSamlToken: request message is NULL or empty");
      return false;
   }
   try {
      WsSecurityHelper request(logger, *_requestText, _clockTolerance);
      boost::shared_ptr<const Quillet::SamlToken> found;
      if (!request.FindSamlToken(trusted, found)) {
         LUMARIN_LOG(logger, Logger::Verbose, "No security token found in request message");
         return false;
      }
      // The signature of the request is verified only for confirmation type 1; for other types the
      // token found is enough.
      if (found->GetConfirmationType() == 1 && !request.VerifyRequestSignature()) {
         LUMARIN_LOG(logger, Logger::Error, "Request signature verification failed");
         return false;
      }
      LUMARIN_LOG(logger, Logger::Verbose, "Found security token in request message");
      token = found;
      return true;
   } catch (const Lumarin::Exception& e) {
      // A library exception, such as one from unreadable request text, counts as no token found
      // and does not reach the caller.
      LUMARIN_LOG(logger, Logger::Info, "Failed to find and verify security token: %1", e);
      return false;
   }
}

}  // namespace Tavor
