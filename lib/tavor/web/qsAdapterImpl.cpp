#include "qsAdapterImpl.h"

#include <lumarin/string_util.h>

namespace Tavor {

using Lumarin::Http::Request;
using Lumarin::Http::Response;
using Lumarin::Http::ResponseCode;
using Lumarin::Service::Logger;

QsAdapterImpl::QsAdapterImpl(Logger* logger, Version* version, Lumarin::System::ServerSocket* socket,
                             const std::string& path, const std::string& serverGuid,
                             const LookupObject& lookupObject, const LookupAuthEntity& lookupAuthEntity,
                             const GetFeed& getFeed)
   : WebService(logger, socket),
     _version(version),
     _hasRootAccess(logger, "QsAdapterImpl::HasRootAccess threw exception %1"),
     _serverGuid(serverGuid),
     _basePath("/" + path + "/N2R?"),
     _objectPrefix(_basePath + "urn:tavor:"),
     _feedPath("/" + path + "/atom"),
     _lookupObject(lookupObject),
     _lookupAuthEntity(lookupAuthEntity),
     _getFeed(getFeed) {
   if (version == nullptr)
      throw Lumarin::InvalidArgumentException("the query service needs a version");
}

void QsAdapterImpl::HandlePost(Request*, Response* response) {
   response->SendStatus(ResponseCode::MethodNotAllowed);
}

// The service calls it on a pool thread, and answers what is left unanswered with 500.
void QsAdapterImpl::HandleGet(Request* request, Response* response) {
   try {
      HandleGetInt(request, response);
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(_logger, Logger::Error, "Error while handling the request at path %1: %2",
                  request->GetUri(), e);
   }
}

void QsAdapterImpl::HandleGetInt(Request* request, Response* response) {
   Lumarin::Ref<Lumarin::Session> session;
   const int outcome = Lumarin::Http::ResolveSession(request, "halden_soap_session", response, session);
   if (outcome == Lumarin::Http::SessionOutcome::NoRoom)
      return response->SendStatus(ResponseCode::ServiceUnavailable);
   if (outcome == Lumarin::Http::SessionOutcome::MustAuthenticate || !_hasRootAccess(session))
      return response->SendStatus(ResponseCode::Unauthorized);

   WebCall call(session, _version);
   if (call.BecomeUser() != nullptr)
      return response->SendStatus(ResponseCode::Unauthorized);
   if (request->GetUri() == _feedPath)
      HandleGetFeed(request, response);
   else if (Lumarin::StringUtil::StartsWith(request->GetUri(), _objectPrefix))
      HandleGetObject(request, response);
   else
      response->SendStatus(ResponseCode::BadRequest);
}

void CreateQsAdapter(Logger* logger, Lumarin::System::ServerSocket* socket, Version* version,
                     const std::string& serverGuid, const std::string& path,
                     const QsAdapter::LookupObject& lookupObject,
                     const QsAdapter::LookupAuthEntity& lookupAuthEntity, const QsAdapter::GetFeed& getFeed,
                     Lumarin::Ref<QsAdapter>& out) {
   out =
      new QsAdapterImpl(logger, version, socket, path, serverGuid, lookupObject, lookupAuthEntity, getFeed);
}

std::string CreateQsURI(MoRef* reference, std::string serverGuid) {
   if (reference->GetServerGuid().IsSet())
      serverGuid = reference->GetServerGuid().Get();
   return "urn:tavor:" + reference->GetMoType()->GetWsdlName() + ':' + reference->GetId() + ':' + serverGuid;
}

}  // namespace Tavor
