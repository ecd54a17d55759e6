#pragma once

#include <atomic>
#include <mutex>

#include "soapStubAdapter.h"

namespace Tavor {

// One asynchronous call of a SOAP stub adapter, and its caller's handle. It doesn't keep the adapter alive.
class SoapScheduledItemImpl : public Lumarin::System::ScheduledItemMixin, public Lumarin::ObjectImpl {
public:
   SoapScheduledItemImpl(SoapStubAdapterImpl* adapter, SoapCodec* codec, ManagedMethod* method,
                         const InvokeCompletion& completion);

   // Once. Throws `InvalidStateException` when no call can be made. What else goes wrong reaches the
   // completion, on a pool thread.
   void SendRequest(SoapStubAdapterImpl* adapter, const OutgoingCall& call);
   bool Abandon();  // after that has thrown; false when the completion comes all the same

   bool Cancel() override;

private:
   // Comes once: from the agent, or without a request when the agent never got one.
   void RequestCompletedCb(Lumarin::Exception* error, Lumarin::Http::ClientResponse* response,
                           Lumarin::Http::PendingRequestItem* request);

   const Lumarin::Ref<SoapCodec> _codec;
   const Lumarin::Ref<ManagedMethod> _method;
   Lumarin::Ref<Lumarin::WeakLink> _adapterLink;
   InvokeCompletion _completion;  // until RequestCompletedCb takes it

   std::mutex _lock;
   std::atomic<bool> _hasEnded{false};                        // set under _lock
   Lumarin::Ref<Lumarin::Http::PendingRequestItem> _request;  // guarded by _lock; while it is in flight
};

}  // namespace Tavor
