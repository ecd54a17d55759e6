/*
 * Carries the outcome of one activation to its transport, once. An answer comes through SetDone or
 * SetError, or from the destructor when neither came. Take moves the held call out under the lock;
 * the winner then passes the outcome through the server's filters and on to the response that the
 * activation had at first, with no lock held. Exceptions on the way become faults through
 * GetFaultOfException, which the adapter server also uses for what a method throws.
 */
#include "activationResponder.h"

#include <lumarin/app.h>
#include <lumarin/exception.h>

#include <qadel/core/faults.h>

namespace Tavor {
namespace {

using Lumarin::Service::Logger;

Logger* GetLogger() {
   return Lumarin::Service::GetApp()->GetLogger();
}

std::string GetMethodName(Activation* activation) {
   return activation->_method == nullptr ? "Unknown" : activation->_method->GetFullyQualifiedName();
}

void LogFailure(Activation* activation, const std::string& text) {
   LUMARIN_LOG(GetLogger(), Logger::Error, "Method %1 failed: %2", GetMethodName(activation), text);
}

void LogFailureToSend(Activation* activation, const std::exception& e) {
   LUMARIN_LOG(GetLogger(), Logger::Error, "Failed to send response to the client: %1 (method %2)", e.what(),
               GetMethodName(activation));
}

// What the exception says is for the log alone: nobody wrote it for clients.
Lumarin::Ref<MethodFault> ReportUnknownException(Activation* activation, const std::string& text) {
   LUMARIN_LOG(GetLogger(), Logger::Error, "Unknown exception while invoking TAVOR method %1",
               activation->_method->GetName());
   // An exception of unknown type comes with an empty text, and then the line above is all that
   // can be logged.
   if (!text.empty())
      LogFailure(activation, text);
   return new Fault::SystemError("unknown internal error");
}

}  // namespace

ActivationResponder::ActivationResponder(AdapterServer* server, Activation* activation)
   : _call{server, activation, activation->_response} {
   // The flag belongs to the activation, so it changes under the activation's lock, here and in
   // Take, and not under the responder's own.
   const std::lock_guard<std::mutex> lock(activation->_releaseLock);
   activation->_isHeldByResponder = true;
}

// Everybody has let go of the call, but its caller may wait for ever.
ActivationResponder::~ActivationResponder() {
   Call unanswered;
   if (!Take(unanswered))
      return;
   try {
      unanswered.SendFault(
         Lumarin::Ref<MethodFault>(new Fault::SystemError("The call ended without an answer")));
   } catch (...) {  // without memory for a fault, the transport sees that its response is released
   }
}

// A null activation is the mark of a call that is taken: moving the call out under _lock empties
// it, so a second thread finds the mark and gives up.
bool ActivationResponder::Take(Call& out) {
   {
      const std::lock_guard<std::mutex> lock(_lock);
      if (_call.activation == nullptr)
         return false;
      out = std::move(_call);
   }
   // _lock is free again by now, so the two locks are not held together. `out` keeps the
   // activation alive while its flag changes.
   const std::lock_guard<std::mutex> lock(out.activation->_releaseLock);
   out.activation->_isHeldByResponder = false;
   return true;
}

// Hands out a reference of its own, so the response outlives the lock even if another thread takes
// the call meanwhile.
Lumarin::Ref<ActivationResponse> ActivationResponder::GetResponse() {
   const std::lock_guard<std::mutex> lock(_lock);
   return _call.response;
}

void ActivationResponder::WhenGone(const Lumarin::Functor<void>& work) {
   if (const Lumarin::Ref<ActivationResponse> response = GetResponse())
      response->WhenGone(work);
}

bool ActivationResponder::AddHeldBytes(long long bytes) {
   const Lumarin::Ref<ActivationResponse> response = GetResponse();
   return response != nullptr && response->AddHeldBytes(bytes);
}

void ActivationResponder::SetDone(Any* result) {
   const Lumarin::Ref<Any> held(result);  // perhaps the only reference
   Call call;
   if (!Take(call))
      return;
   try {
      // What gets to the handler below is mainly a filter's failure, since SendResult filters
      // before its own try block. The call is taken already, so the fault must go out through
      // `call`; SetError would find nothing.
      call.SendResult(result);
   } catch (...) {
      call.SendFault(GetFaultOfException(call.activation));
   }
}

void ActivationResponder::SetError(MethodFault* fault) {
   const Lumarin::Ref<MethodFault> held(fault);  // perhaps the only reference
   Call call;
   if (Take(call))
      call.SendFault(fault);
}

Lumarin::Ref<Any> ActivationResponder::Call::Filter(Any* outcome) const {
   Lumarin::Ref<Any> filtered(outcome);
   if (server != nullptr)
      server->FilterResponse(activation, outcome, filtered);
   return filtered;
}

void ActivationResponder::Call::SendResult(Any* result) const {
   const Lumarin::Ref<Any> filtered = Filter(result);
   try {
      response->SetDone(filtered);
   } catch (const MethodFault::Exception& e) {
      // The response refused the result with a fault, so the caller gets that fault as the
      // outcome, and it passes the filters in its turn. Other library exceptions are only logged.
      SendFault(e.GetFault());
   } catch (const Lumarin::Exception& e) {
      LogFailureToSend(activation, e);
   }
}

void ActivationResponder::Call::SendFault(MethodFault* fault) const {
   Lumarin::Ref<Any> filtered;
   try {
      filtered = Filter(fault);
   } catch (...) {
      filtered = GetFaultOfException(activation);  // the caller gets that failure instead, past the filters
   }
   try {
      // Filters take and give any value, so what they leave must be narrowed back to a fault.
      response->SetError(Lumarin::NarrowToType<MethodFault>(filtered));
   } catch (const std::exception& e) {
      LogFailureToSend(activation, e);
   }
}

Lumarin::Ref<MethodFault> GetFaultOfException(Activation* activation) {
   try {
      // Throws the exception being handled once more to sort it by type. This works only inside a
      // catch block: with no exception in flight, a bare throw ends the process. The first handler
      // that matches wins, so the narrower types stand before Lumarin::Exception, and that before
      // std::exception.
      throw;
   } catch (const MethodFault::Exception& e) {
      return e.GetFault();
   } catch (const Lumarin::TypeMismatchException& e) {
      LogFailure(activation, e.GetMessage());
      Lumarin::Ref<Fault::InvalidType> fault(new Fault::InvalidType());
      fault->SetArgument(PropertyPath(e.GetMessage()));
      return fault;
   } catch (const Lumarin::Exception& e) {
      LogFailure(activation, e.GetMessage());
      return new Fault::SystemError(e.GetMessage());
   } catch (const std::exception& e) {
      return ReportUnknownException(activation, e.what());
   } catch (const MethodFault& fault) {
      return ReportUnknownException(activation, "it threw the fault " + fault._GetType()->GetName() +
                                                   " itself, in place of calling its Throw()");
   } catch (...) {
      return ReportUnknownException(activation, "");
   }
}

}  // namespace Tavor
