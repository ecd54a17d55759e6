#pragma once

#include <atomic>
#include <string>

#include <lumarin/log.h>
#include <lumarin/soap.h>

#include <tavor/server.h>

namespace Tavor {

// Sends the outcome of a call as its SOAP reply.
//
// Clients get only faults that the method declares, or that any method may raise; others become
// `SystemError`.
class SoapActivationResponseImpl : public virtual ActivationResponse, public Lumarin::ObjectImpl {
public:
   // `serverGuid` stands on references that carry none of their own.
   SoapActivationResponseImpl(Version* version, Lumarin::Soap::Reply* reply, Lumarin::Service::Logger* logger,
                              Lumarin::Session* session, RequestContext* requestContext,
                              const std::string& serverGuid);

   // Before the call. `plainForm` tells that a task method was called without its "_Task".
   void SetMethod(ManagedMethod* method, bool plainForm);

   // When a result can't be written this throws, and `SetError` may still be called.
   void SetDone(Any* result) override;
   void SetError(MethodFault* fault) override;
   void WhenGone(const Lumarin::Functor<void>& work) override { _reply->WhenGone(work); }
   bool AddHeldBytes(long long bytes) override;

private:
   void WriteFault(MethodFault* fault);
   Lumarin::Ref<MethodFault> ReportUnwritable(const Lumarin::Exception& e) const;
   std::string GetMethodName() const;
   DataObjectType* GetVisibleType(MethodFault* fault) const;
   bool MaySend(DataObjectType* faultType) const;

   const Lumarin::Ref<Lumarin::Soap::Reply> _reply;
   const Lumarin::Ref<Lumarin::Service::Logger> _logger;
   ManagedMethod* _method = nullptr;  // null when the request failed before it was known
   bool _plainForm = false;
   std::atomic<long long> _heldBytes{0};  // counted by whoever makes the answer, until it is written
   const Lumarin::Ref<Version> _version;
   // Held for as long as the response may come.
   const Lumarin::Ref<Lumarin::Session> _session;
   const Lumarin::Ref<RequestContext> _requestContext;
   const std::string _serverGuid;
};

}  // namespace Tavor
