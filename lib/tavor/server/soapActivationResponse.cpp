/*
 * Writes the outcome of one call to a SOAP reply, as a result or as a fault. `SetMethod` must come
 * before `SetDone`, which serializes by the method; `SetError` also works without one. A fault is
 * judged by the nearest type that the client's version knows, and is replaced by `SystemError` if
 * it may not be sent. A result that can't be written is thrown as a fault, which the caller may
 * then pass to `SetError`. When the request was cancelled, the reply is left unfinished without an
 * error.
 */
#include "soapActivationResponse.h"

#include <qadel/core/faults.h>
#include <tavor/soapSerialize.h>
#include <tavor/type.h>
#include <tavor/version.h>
#include "ownText.h"
#include "tavor/soap/binding.h"

namespace Tavor {

SoapActivationResponseImpl::SoapActivationResponseImpl(Version* version, Lumarin::Soap::Reply* reply,
                                                       Lumarin::Service::Logger* logger,
                                                       Lumarin::Session* session,
                                                       RequestContext* requestContext,
                                                       const std::string& serverGuid)
   : _reply(reply),
     _logger(logger),
     _version(version),
     _session(session),
     _requestContext(requestContext),
     _serverGuid(serverGuid) {}

void SoapActivationResponseImpl::SetMethod(ManagedMethod* method, bool plainForm) {
   _method = method;
   _plainForm = plainForm;
}

bool SoapActivationResponseImpl::AddHeldBytes(long long bytes) {
   _heldBytes += bytes;
   return _reply->AddHeldBytes(bytes);
}

// The text takes about as much as the objects that it tells of, and counts in their place.
void SoapActivationResponseImpl::SetDone(Any* result) {
   // Just the difference is reported, and the own count is set to 0 in the same step. With 300000
   // bytes held and a text of 200000 the reply is told -100000, which leaves the text's 200000.
   if (const long long size = GetOwnTextSize(result) - _heldBytes.exchange(0))
      _reply->AddHeldBytes(size);
   try {
      SoapBinding(_version, _logger, "", _serverGuid).SerializeResponse(_reply, _method, result, _plainForm);
   } catch (const MethodFault::Exception&) {
      throw;
   } catch (const Lumarin::CanceledException&) {
      return;  // nobody waits for it any more
   } catch (const Lumarin::Exception& e) {
      ReportUnwritable(e)->Throw();
   }
   _reply->EndReply();
}

void SoapActivationResponseImpl::SetError(MethodFault* thrown) {
   Lumarin::Ref<MethodFault> fault(thrown);  // perhaps the only reference
   DataObjectType* type = GetVisibleType(fault);
   if (!MaySend(type)) {
      LUMARIN_LOG(_logger, Lumarin::Service::Logger::Error, "Method %1 threw undeclared fault of type %2",
                  GetMethodName(), type->GetName());
      // The name must be taken before `fault` is replaced: afterwards it would be that of
      // `SystemError`, and the old fault may be gone.
      const std::string thrownType = fault->_GetType()->GetName();
      fault = new Fault::SystemError("Invalid fault");
      fault->SetMsg(thrownType);
   }
   try {
      WriteFault(fault);
   } catch (const Lumarin::CanceledException&) {
      return;
   } catch (const Lumarin::Exception& e) {
      // This starts the fault reply afresh. A second failure isn't caught here and goes up to the
      // caller.
      WriteFault(ReportUnwritable(e));
   }
   _reply->EndFaultReply();
}

// The host has made a value that can't be sent, mostly one with a required field unset. The caller is not to
// blame.
Lumarin::Ref<MethodFault> SoapActivationResponseImpl::ReportUnwritable(const Lumarin::Exception& e) const {
   LUMARIN_LOG(_logger, Lumarin::Service::Logger::Error, "The answer of method %1 can't be written: %2",
               GetMethodName(), e);
   // An unset field gets a fixed reason; the exact message is in the fault either way.
   const bool isMissing = dynamic_cast<const Lumarin::NotInitializedException*>(&e) != nullptr;
   Lumarin::Ref<MethodFault> fault(new Fault::SystemError(isMissing ? MISSING_FIELD : e.GetMessage()));
   fault->SetMsg(e.GetMessage());
   return fault;
}

std::string SoapActivationResponseImpl::GetMethodName() const {
   return _method == nullptr ? "Unknown" : _method->GetFullyQualifiedName();
}

// In the place of all that was written before.
void SoapActivationResponseImpl::WriteFault(MethodFault* fault) {
   _reply->BeginFaultReply();
   Lumarin::Soap::WriteFaultStart(_reply, fault->GetMsg());
   Lumarin::Ref<SerializationVisitor> visitor;
   // The element is named after the visible type: one with the WSDL name `NotFound` gives
   // `NotFoundFault`.
   CreateSoapSerializationVisitor(_reply, _version, _serverGuid.c_str(),
                                  (GetVisibleType(fault)->GetWsdlName() + "Fault").c_str(), 0, visitor);
   SerializeObj(fault, visitor, 0);
   Lumarin::Soap::WriteFaultEnd(_reply);
}

// The fault's type, or its nearest base that the client knows.
DataObjectType* SoapActivationResponseImpl::GetVisibleType(MethodFault* fault) const {
   return Lumarin::NarrowToType<DataObjectType>(GetCompatibleType(fault->_GetDataType(), _version));
}

bool SoapActivationResponseImpl::MaySend(DataObjectType* faultType) const {
   if (faultType->IsA(GetDoType<RuntimeFault>()))
      return true;
   Lumarin::RefVector<DataObjectType> declared;
   if (_method != nullptr)
      _method->GetFaults(declared);
   // A type derived from a declared one passes too. Without a method the list is empty, and just
   // runtime faults get through.
   for (const Lumarin::Ref<DataObjectType>& type : declared)
      if (faultType->IsA(type))
         return true;
   return false;
}

}  // namespace Tavor
