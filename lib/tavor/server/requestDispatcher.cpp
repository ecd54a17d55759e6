#include "requestDispatcher.h"

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/panic.h>
#include <boost/make_shared.hpp>

#include <qadel/core/faults.h>
#include "argumentCheck.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::Service::Logger;

const int CHUNK_SIZE = 8172;

// An element of four bytes may make an object of a thousand. No request gets more for these than half of what
// a host has for all its clients, unless it is set otherwise.
const long long MOST_OBJECT_SIZE = (sizeof(void*) == 4 ? 256LL : 512LL) << 20;

// The objects are counted anew when they take this many bytes more.
const long long SMALL_OBJECT_SIZE = 64 << 10;

}  // namespace

RequestDispatcher::RequestDispatcher(Lumarin::Soap::SoapRequest* request, Lumarin::Soap::Reply* reply,
                                     Lumarin::Session* session, Logger* logger, const RequestLimits& limits)
   : _request(request),
     _reply(reply),
     _session(session),
     _logger(logger),
     _limits(limits),
     _requestText(boost::make_shared<std::string>()),
     _contextHandler(_parsed),
     _parser(std::in_place, CHUNK_SIZE, limits.maxDepth, limits.maxElements) {
   CreateRequestContext(_parsed.requestContext);
   std::string userAgent;
   if (request->GetUserAgent(userAgent))
      _parsed.requestContext->SetUserAgent(userAgent);
}

void RequestDispatcher::Start(VersionSelector selectVersion) {
   _selectVersion = std::move(selectVersion);
   _parsed.selectVersion = [this] { return SelectVersion(); };
   _parser->Start(&_contextHandler);
   StartNextRead();
}

void RequestDispatcher::StartNextRead() {
   _nextBuffer = _parser->GetBuffer();
   LUMARIN_ASSERT(_nextBuffer != nullptr, "_nextBuffer != __null", "lib/tavor/RequestDispatcher");
   try {
      _request->ReadBody(_nextBuffer, CHUNK_SIZE, Lumarin::MakeFunctor(this, &RequestDispatcher::ReadDone));
   } catch (const Lumarin::Exception& e) {
      AbortRequest(MessageFormatter::ASPrint("Failed to read next part of request: %1", e));
   }
}

// A count of 0 or less is the end of the request.
void RequestDispatcher::ReadDone(Lumarin::Soap::SoapRequest* request, Lumarin::Exception* error, int count) {
   if (error != nullptr)
      return AbortRequest(MessageFormatter::ASPrint("Unexpected error reading SOAP request: %1", *error));
   const bool isLast = count <= 0 || request->IsBodyRead();
   if (!ParseChunk(std::max(count, 0), isLast))
      InvalidClientRequest();
   else if (isLast)
      InvokeManagedMethod();
   else
      StartNextRead();
}

bool RequestDispatcher::ParseChunk(int count, bool isLast) {
   _bytesRead += count;
   if (_limits.maxDocSize > 0 && _bytesRead > _limits.maxDocSize) {
      _error += MessageFormatter::ASPrint("length of HTTP request body exceeds configured maximum %1",
                                          _limits.maxDocSize);
      return false;
   }
   // The parser may change its buffer, and only after the header it is known whether the text is needed.
   bool keepsText = _parsed.wssSeen || _response == nullptr;
   if (keepsText)
      _requestText->append(_nextBuffer, count);
   return _parser->ParseBuffer(count, isLast, _error) && CountObjects();
}

bool RequestDispatcher::CountObjects() {
   const long long size = _parsed.notes.objectSize;
   if (size > MOST_OBJECT_SIZE) {
      _error +=
         MessageFormatter::ASPrint("The objects of %1 bytes take %2 bytes of memory", _bytesRead, size);
      return false;
   }
   if (size - _countedSize >= SMALL_OBJECT_SIZE)
      _reply->AddHeldBytes(size - std::exchange(_countedSize, size));
   return true;
}

// Called by the parser when it comes to the call.
bool RequestDispatcher::SelectVersion() {
   Lumarin::Optional<std::string> versionUri;
   auto found = _parsed.versionUris.find(_parsed.bodyNamespace);
   if (found != _parsed.versionUris.end())
      versionUri.Set(found->second);
   if (!_selectVersion(versionUri, _parsed.bodyNamespace, _request, _envelopeHandler, _error)) {
      // One line, before the parser adds where it was: new clients that wait for this host's upgrade ask
      // again and again.
      LUMARIN_LOG(_logger, Logger::Error, "%1", _error);
      _isErrorLogged = true;
      return false;
   }
   _parsed.version = _envelopeHandler->GetVersion();
   _response = new SoapActivationResponseImpl(_parsed.version, _reply, _logger, _session,
                                              _parsed.requestContext, _envelopeHandler->GetServerGuid());
   if (!_parsed.wssSeen)
      std::string().swap(*_requestText);
   return true;
}

void RequestDispatcher::InvokeManagedMethod() {
   _parser.reset();
   _request = nullptr;
   ManagedMethod* method = _parsed.method;
   LUMARIN_LOG(_logger, Logger::Trace, "Received soap request from [%1]: %2", GetPeerName(),
               method->GetName());
   try {
      _response->SetMethod(method, _parsed.plainName);
      if (_parsed.notes.links.HasLinks())
         CheckArguments(method, _parsed.arguments, _parsed.version);
      Lumarin::Ref<Activation> activation(new Activation(_parsed.moRef, method, _parsed.arguments, _session,
                                                         _parsed.requestContext, _response, _parsed.version,
                                                         _requestText, _limits.clockTolerance));
      AdapterServer* server = _envelopeHandler->GetServer();
      bool isAdmitted = true;
      if (method->IsTask() && _parsed.plainName)
         server->Invoke(activation);
      else if (DirectAdapterServer* directServer = _envelopeHandler->GetDirectServer())
         isAdmitted = directServer->InvokeHere(activation);
      else
         server->Invoke_Task(activation);
      // Else no host will ever open a circle among them, and anybody could fill the memory with refused
      // calls.
      if (isAdmitted)
         _parsed.notes.links.Keep();
   } catch (const MethodFault::Exception& e) {
      SendError(e.GetFault());
   } catch (const std::exception& e) {
      Lumarin::Ref<Fault::SystemError> fault(new Fault::SystemError("Internal error"));
      fault->SetMsg(e.what());
      SendError(fault);
   }
}

void RequestDispatcher::AbortRequest(const std::string& reason) {
   _error += reason;
   _parser->Abort(_error);
   InvalidClientRequest();
}

void RequestDispatcher::InvalidClientRequest() {
   if (!_isErrorLogged)
      LUMARIN_LOG(_logger, Logger::Error, "%1", _error);
   if (_response != nullptr) {
      Lumarin::Ref<Fault::InvalidRequest> fault(new Fault::InvalidRequest());
      fault->SetMsg(_error);
      SendError(fault);
      return;
   }
   try {
      _reply->SendFault(0, _error, "", nullptr);
   } catch (...) {
      // The client has gone.
   }
}

void RequestDispatcher::SendError(MethodFault* fault) {
   try {
      _response->SetError(fault);
   } catch (const std::exception& e) {
      LUMARIN_LOG(_logger, Logger::Error, "Failed to send response to the client: %1", e.what());
   }
}

std::string RequestDispatcher::GetPeerName() const {
   const std::string user = _session->GetUserBinding();
   if (!user.empty())
      return user;
   Lumarin::Ref<Lumarin::System::BindingInfo> peer, own;
   _session->GetBindingInfo(typeid(Lumarin::System::TCPBindingInfo), peer, own);
   return peer == nullptr ? std::string() : peer->ToString();
}

}  // namespace Tavor
