#pragma once

// The inside of the SOAP stub adapter. Its calls are in soapStubAdapter.cpp and soapScheduledItem.cpp, its
// pings in soapPings.cpp.

#include <atomic>
#include <memory>

#include <lumarin/lock.h>

#include <tavor/managedType.h>
#include <tavor/moRef.h>
#include <tavor/soapStubAdapter.h>
#include "soapCodec.h"

namespace Tavor {

// A call whose request is in flight.
struct PendingRequest {
   Lumarin::Ref<Lumarin::Http::PendingRequestItem> item;
   Lumarin::Ref<ManagedMethod> method;
   Lumarin::Ref<MoRef> moRef;
};

// All that a reset ends. The reset swaps it for an empty one under the adapter's lock; it ends outside, since
// completions take that lock.
struct SoapStubAdapterImplState {
   // Both are the adapter's, which outlives its states.
   SoapStubAdapterImplState(Lumarin::Service::Logger* logger, const std::string& server)
      : _logger(logger), _server(server) {}
   SoapStubAdapterImplState(const SoapStubAdapterImplState&) = delete;
   ~SoapStubAdapterImplState() { Terminate(nullptr); }

   void Swap(SoapStubAdapterImplState& other);
   void Terminate(const Lumarin::Exception* error);

   boost::unordered_map<Lumarin::Http::PendingRequestItem*, PendingRequest> _requests;
   Lumarin::Ref<Lumarin::Http::PendingRequestItem> _pingRequest;
   Lumarin::Ref<Lumarin::System::ScheduledItem> _pingTimeoutTimer;
   Lumarin::Ref<Lumarin::System::ScheduledItem> _pingIntervalTimer;
   Lumarin::Service::Logger* const _logger;
   const std::string& _server;
};

// Calls off the timer, if there is one, and lets go of it.
void DropTimer(Lumarin::Ref<Lumarin::System::ScheduledItem>& timer);

// What must stay true, and what `AssertConsistency` checks of it:
//
// - The lock guards the table of calls and the pings. It is not held while a call is written, sent, waited
//   for, read or completed. So a call is recorded after it was sent, and may have ended by then.
// - Once the agent has taken a request, only the agent ends the call: whoever wants it ended terminates the
//   request.
// - While calls are recorded and pings are on, either the interval timer runs or a ping is in flight, never
//   both; neither only when there was no memory for it. A ping in flight has a time-out timer, if there is a
//   time-out.
// - Timers and pings hold the adapter. Their callbacks may come late, and act only if they are the current
//   ones.
class SoapStubAdapterImpl : public virtual SoapStubAdapter,
                            public Lumarin::WeakLinkableImpl<Lumarin::System::LockableObjectImpl> {
public:
   SoapStubAdapterImpl(Lumarin::Http::UserAgent* userAgent, const std::string& path, Version* version,
                       Lumarin::Service::Logger* logger, ResultFilter* resultFilter,
                       long long blockingTimeout, long long pingInterval, long long pingTimeout);

   void Invoke(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args, RequestContext* context,
               Lumarin::Ref<Any>& result) override {
      InvokeCommon({object, method, args, context, false}, result);
   }
   void Invoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                    RequestContext* context, Lumarin::Ref<Any>& result) override {
      InvokeCommon({object, method, args, context, true}, result);
   }
   void StartInvoke(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                    RequestContext* context, const InvokeCompletion& completion,
                    Lumarin::Ref<Lumarin::System::ScheduledItem>& item) override {
      StartInvokeCommon({object, method, args, context, false}, completion, item);
   }
   void StartInvoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                         RequestContext* context, const InvokeCompletion& completion,
                         Lumarin::Ref<Lumarin::System::ScheduledItem>& item) override {
      StartInvokeCommon({object, method, args, context, true}, completion, item);
   }
   void Terminate(const Lumarin::Exception* reason) override;
   void Close() override { Terminate(nullptr); }
   void GetBindingInfo(const std::type_info& kind, Lumarin::Ref<Lumarin::System::BindingInfo>& first,
                       Lumarin::Ref<Lumarin::System::BindingInfo>& second) override;
   void GetUserAgent(Lumarin::Ref<Lumarin::Http::UserAgent>& out) override;

   // Throws `InvalidStateException` once the adapter is closed.
   Lumarin::Ref<Lumarin::Http::UserAgent> GetOpenUserAgent();

   // Records a call that was sent, unless it has ended. Ends it when the adapter was closed meanwhile, or
   // when there is no memory to watch it: nothing else might end it then. `hasEnded` is set before
   // `RequestCompleted` is called.
   void RequestStarted(Lumarin::Http::PendingRequestItem* item, ManagedMethod* method, MoRef* moRef,
                       const std::atomic<bool>& hasEnded);
   void RequestCompleted(Lumarin::Http::PendingRequestItem* item);

private:
   enum class Ping { initial, active, disabled };  // initial: none was answered yet

   // Holds the lock while the state changes. What is logged waits until the lock is released. It holds the
   // adapter too: a timer that is dropped under the lock may have the last other reference.
   class StateChange {
   public:
      explicit StateChange(SoapStubAdapterImpl* adapter) : _adapter(adapter), _lock(adapter) {
         _adapter->AssertConsistency();
      }
      ~StateChange() { _adapter->AssertConsistency(); }

   private:
      const Lumarin::Service::HeldLog _heldLog;
      const Lumarin::Ref<SoapStubAdapterImpl> _adapter;
      const Lumarin::System::ScopedLock _lock;
   };

   void InvokeCommon(const OutgoingCall& call, Lumarin::Ref<Any>& result);
   void StartInvokeCommon(const OutgoingCall& call, const InvokeCompletion& completion,
                          Lumarin::Ref<Lumarin::System::ScheduledItem>& item);

   // Callbacks of timers and pings.
   void IntervalCb(Lumarin::System::ScheduledItem* timer);
   void PingTimeout(Lumarin::System::ScheduledItem* timer);
   void PingRequestComplete(Lumarin::Exception* error, Lumarin::Http::ClientResponse* response,
                            Lumarin::Http::PendingRequestItem* item);
   void PingAnswered(const std::string& instanceId, Lumarin::Http::PendingRequestItem* item);
   void PingBadResponseCode(const Lumarin::Http::ResponseCode::Info& status,
                            Lumarin::Http::PendingRequestItem* item);
   void PingRequestError(const Lumarin::Exception* error, Lumarin::Http::PendingRequestItem* item);

   // These expect the lock held.
   bool IsClosed() const { return _userAgent == nullptr; }
   void AssertConsistency() const;
   void WatchServer();
   void StartIntervalTimer();
   void StartPingRequest();
   void CreatePingAgent();
   bool EndPing(Lumarin::Http::PendingRequestItem* item);  // false when it is not the current one
   void ResetAndSwapState(SoapStubAdapterImplState& fresh, Lumarin::Service::Logger::LogLevel level,
                          const char* reason, const Lumarin::PrintFormatter& argument = {});

   const long long _blockingTimeout;
   const long long _pingInterval;
   const long long _pingTimeout;
   const std::string _server;
   const Lumarin::Ref<Lumarin::Service::Logger> _logger;
   const Lumarin::Ref<SoapCodec> _codec;

   // Guarded by the lock.
   Lumarin::Ref<Lumarin::Http::UserAgent> _userAgent;  // null once closed
   std::unique_ptr<Lumarin::Exception> _closeReason;   // may be null; never changes once closed
   SoapStubAdapterImplState _state;
   Ping _ping;
   std::string _instanceId;                            // the server's, while pings are active
   Lumarin::Ref<Lumarin::Http::UserAgent> _pingAgent;  // so that a ping never waits behind calls
   bool _pingFirstInterval = true;                     // idle, or in the first interval after that
};

}  // namespace Tavor
