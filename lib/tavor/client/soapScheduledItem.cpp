/*
 * Carries one asynchronous call from the request to its completion. SendRequest writes and sends
 * it, then enters it in the adapter's table; RequestCompletedCb takes it out, has the codec read
 * the reply and calls the completion. The two may overlap on different threads, so `_hasEnded` and
 * `_request`, set under `_lock`, tell the sender when the call is already over.
 */
#include "soapScheduledItem.h"

namespace Tavor {

using Lumarin::Ref;
namespace Http = Lumarin::Http;

SoapScheduledItemImpl::SoapScheduledItemImpl(SoapStubAdapterImpl* adapter, SoapCodec* codec,
                                             ManagedMethod* method, const InvokeCompletion& completion)
   : _codec(codec), _method(method), _completion(completion) {
   adapter->AttachWeakRef(_adapterLink);
}

void SoapScheduledItemImpl::SendRequest(SoapStubAdapterImpl* adapter, const OutgoingCall& call) {
   const Ref<MoRef> target(call.target);  // the stub's, which the completion may release
   Ref<Http::PendingRequestItem> sent;
   try {
      const Ref<Http::ClientRequest> request = _codec->WriteSoapRequest(call);
      adapter->GetOpenUserAgent()->SendRequest(
         request, Lumarin::MakeFunctor(this, &SoapScheduledItemImpl::RequestCompletedCb), sent);
   } catch (const Lumarin::InvalidStateException&) {
      throw;  // there is no adapter any more, or no thread pool: the process was forked
   } catch (const Lumarin::Exception& e) {
      // The completion has to come from a pool thread, not from within the caller's own call. It
      // gets a clone, since `e` ends here, and a null request, which matches nothing in the
      // adapter's table.
      return Lumarin::System::GetThreadPool()->PostCompletion(
         e.Clone(), 0, [self = Ref<SoapScheduledItemImpl>(this)](Lumarin::Exception* error, int) {
            self->RequestCompletedCb(error, nullptr, nullptr);
         });
   }
   {
      const std::lock_guard<std::mutex> lock(_lock);
      // The reply may have been handled before this point. Storing the request then would keep it
      // although nothing is in flight.
      if (!_hasEnded)
         _request = sent;
   }
   // `_hasEnded` goes by reference and is read under the adapter's lock. RequestCompletedCb sets
   // it before it calls RequestCompleted, so a call that has ended is either not entered or is
   // removed afterwards.
   adapter->RequestStarted(sent, _method, target, _hasEnded);
}

bool SoapScheduledItemImpl::Abandon() {
   const std::lock_guard<std::mutex> lock(_lock);
   // True if the agent gave no request and no completion has run, as when GetOpenUserAgent throws.
   return _request == nullptr && !_hasEnded;
}

bool SoapScheduledItemImpl::Cancel() {
   std::unique_lock<std::mutex> lock(_lock);
   const Ref<Http::PendingRequestItem> request = _request;
   // RequestCompletedCb takes this mutex, so it would deadlock if Terminate led to it on this
   // thread.
   lock.unlock();
   return request != nullptr && request->Terminate(nullptr);
}

void SoapScheduledItemImpl::RequestCompletedCb(Lumarin::Exception* error, Http::ClientResponse* response,
                                               Http::PendingRequestItem* request) {
   {
      const std::lock_guard<std::mutex> lock(_lock);
      _hasEnded = true;
      _request = nullptr;
   }
   // Moved to a local, so that the functor is freed on return even if the caller keeps this
   // handle.
   const InvokeCompletion completion = std::move(_completion);
   Ref<Lumarin::Object> linked;
   _adapterLink->GetTarget(linked);
   SoapStubAdapterImpl* adapter = Lumarin::NarrowToType<SoapStubAdapterImpl>(linked);
   if (adapter != nullptr)
      adapter->RequestCompleted(request);

   // A failure is passed on where it is caught: there may be no memory for a copy.
   const auto complete = [&](Lumarin::Exception* failure, Any* result) {
      // Lets go of the adapter first, so that this call doesn't keep it alive while the completion
      // runs. `adapter` must not be used afterwards.
      linked = nullptr;
      if (completion.IsSet())
         completion(this, failure, result);
   };
   Ref<Any> result;
   try {
      if (error == nullptr)
         _codec->GetResultFromResponse(response, _method, SoapCodec::Style::Asynchronous, adapter, result);
   } catch (Lumarin::Exception& e) {
      return complete(&e, nullptr);
   } catch (const std::exception& e) {
      Lumarin::InternalErrorException failure(e.what());  // a filter's, or no memory for the result
      return complete(&failure, nullptr);
   } catch (...) {
      Lumarin::InternalErrorException failure("unknown exception");
      return complete(&failure, nullptr);
   }
   complete(error, result);
}

}  // namespace Tavor
