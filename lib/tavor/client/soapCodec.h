#pragma once

// Calls as HTTP requests, and what comes back for calls and pings. The server's ends are in
// server/requestDispatcher.cpp and in the platform's SOAP service; tests/client/ runs both together.

#include <string>

#include <lumarin/http_client.h>
#include <lumarin/log.h>

#include <tavor/serializeVisitor.h>
#include <tavor/stub.h>
#include <tavor/version.h>
#include <tavor/wsSecurity.h>

namespace Tavor {

// What a caller asks for. All of it is the caller's, until the operation that got it returns.
struct OutgoingCall {
   MoRef* target;
   ManagedMethod* method;
   const Lumarin::RefVector<Any>& args;
   RequestContext* context;  // may be null
   bool taskForm;            // a task method goes by its full name
};

// How one adapter speaks to its server. It never changes, and calls may outlive the adapter with it.
class SoapCodec : public Lumarin::ObjectImpl {
public:
   enum class Style { Blocking, Asynchronous };

   SoapCodec(const std::string& server, const std::string& path, Version* version,
             Lumarin::Service::Logger* logger, ResultFilter* resultFilter);

   // Signed, if the context has a key. Throws the `InvalidRequest` fault for a call that can't be written.
   Lumarin::Ref<Lumarin::Http::ClientRequest> WriteSoapRequest(const OutgoingCall& call) const;

   // Gives the filtered result, or throws the server's fault or what is wrong with the reply. `adapter` is
   // for the filter; null when it is gone. Closes the response.
   void GetResultFromResponse(Lumarin::Http::ClientResponse* response, ManagedMethod* method, Style style,
                              StubAdapter* adapter, Lumarin::Ref<Any>& result) const;

   Lumarin::Ref<Lumarin::Http::ClientRequest> MakePingRequest() const;

   // The instance id in the answer to a ping; "" when it has none.
   std::string ParseServiceStateDocument(Lumarin::Reader* body) const;

private:
   void WriteEnvelope(const OutgoingCall& call, Lumarin::Writer* out) const;
   void ReadResult(Lumarin::Reader* body, ManagedMethod* method, Style style, StubAdapter* adapter,
                   Lumarin::Ref<Any>& result) const;

   const std::string _server;
   const std::string _path;
   Version* const _version;
   const std::string _soapAction;
   const Lumarin::Ref<Lumarin::Service::Logger> _logger;
   const Lumarin::Ref<ResultFilter> _resultFilter;
   const Lumarin::Ref<RequestSigner> _requestSigner;
};

// For a status that is neither that of a result nor that of a fault.
[[noreturn]] void ThrowInvalidResponseCode(int code, const std::string& reason);

}  // namespace Tavor
