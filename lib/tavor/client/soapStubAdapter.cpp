/*
 * Runs blocking and asynchronous calls over one HTTP user agent and keeps those in flight in a
 * table, so that a reset or a close can end them together. A call gets the agent, sends its
 * request, is entered by RequestStarted and removed by RequestCompleted; the codec then reads the
 * reply. The table, ping and timers form one state object, guarded by the adapter's lock. To end
 * everything, that object is swapped for an empty one under the lock, and the old one is
 * terminated after it.
 */
#include "soapStubAdapter.h"

#include <limits>

#include <lumarin/setting.h>

#include "pendingCall.h"
#include "soapScheduledItem.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;
using Lumarin::System::ScopedLock;
namespace Http = Lumarin::Http;

const long long SECOND = 1000000;

// Numbers the adapters in their loggers' names, from 0; atomic, as adapters may be created on
// several threads.
std::atomic<unsigned> adapterCount{0};

// The given time, else the configured one, else the default; in microseconds, or -1.
long long ResolveTimeout(const std::string& name, const Lumarin::Optional<long long>& given,
                         long long defaultSeconds) {
   // A given time is in microseconds already, and -1 is a legal value for it.
   if (given.IsSet() && given.Get() < -1)
      throw Lumarin::InvalidArgumentException("negative SoapStubAdapter " + name);
   if (given.IsSet())
      return given.Get();

   // Settings are in seconds. 30 becomes 30000000, while 0 and -1 pass unchanged. Large values are
   // capped at 9223372036854 seconds before the multiplication, which would overflow otherwise.
   const long long seconds =
      Lumarin::Service::GetNumberSetting("tavor/soapStubAdapter/" + name + "Seconds", defaultSeconds, -1);
   return seconds <= 0 ? seconds : std::min(seconds, std::numeric_limits<long long>::max() / SECOND) * SECOND;
}

Ref<Logger> CreateAdapterLogger(Logger* parent) {
   Ref<Logger> logger;
   parent->CreateChildLogger(Lumarin::MessageFormatter::ASPrint("tavor.soapStub[%1]", adapterCount++),
                             logger);
   return logger;
}

// Keeps a blocking call in the adapter's table while its thread waits.
class WaitingCall {
public:
   // If the adapter was closed in the meantime, RequestStarted terminates the item instead of
   // entering it, and the destructor's removal finds nothing.
   WaitingCall(SoapStubAdapterImpl* adapter, Http::PendingRequestItem* item, const OutgoingCall& call)
      : _adapter(adapter), _item(item) {
      adapter->RequestStarted(item, call.method, call.target, false);
   }
   WaitingCall(const WaitingCall&) = delete;
   // Also runs when waiting throws, so that a failed call doesn't stay in the table.
   ~WaitingCall() { _adapter->RequestCompleted(_item); }

private:
   SoapStubAdapterImpl* const _adapter;
   Http::PendingRequestItem* const _item;
};

}  // namespace

// The slot is empty before Cancel runs. A callback that has already begun compares its timer with
// the slot and gives up.
void DropTimer(Ref<Lumarin::System::ScheduledItem>& timer) {
   if (timer != nullptr)
      std::exchange(timer, nullptr)->Cancel();
}

// The logger and the server's name stay where they are, as both sides are built with the same
// ones.
void SoapStubAdapterImplState::Swap(SoapStubAdapterImplState& other) {
   _requests.swap(other._requests);
   std::swap(_pingRequest, other._pingRequest);
   std::swap(_pingTimeoutTimer, other._pingTimeoutTimer);
   std::swap(_pingIntervalTimer, other._pingIntervalTimer);
}

// Meant for a state that has been swapped out. Ending an item can lead to RequestCompleted, which
// erases from the adapter's own table; if that were the one in this loop, the iterator would
// break.
void SoapStubAdapterImplState::Terminate(const Lumarin::Exception* error) {
   for (const auto& [item, call] : _requests) {
      LUMARIN_LOG(_logger, Logger::Warning, "Terminating invocation: server=%1, moref=%2, method=%3", _server,
                  call.moRef, call.method->GetName());
      item->Terminate(error);
   }
   _requests.clear();
   if (_pingRequest != nullptr)
      std::exchange(_pingRequest, nullptr)->Terminate(error);
   DropTimer(_pingTimeoutTimer);
   DropTimer(_pingIntervalTimer);
}

// The codec and the state are built from `_server` and `_logger`. Members are initialized in the
// order of their declaration, so those two must stay declared ahead of them.
SoapStubAdapterImpl::SoapStubAdapterImpl(Http::UserAgent* userAgent, const std::string& path,
                                         Version* version, Logger* logger, ResultFilter* resultFilter,
                                         long long blockingTimeout, long long pingInterval,
                                         long long pingTimeout)
   : _blockingTimeout(blockingTimeout),
     _pingInterval(pingInterval),
     _pingTimeout(pingTimeout),
     _server(userAgent->GetConnectionSpec()->ToString()),
     _logger(CreateAdapterLogger(logger)),
     _codec(new SoapCodec(_server, path, version, _logger, resultFilter)),
     _userAgent(userAgent),
     _state(_logger, _server),
     _ping(pingInterval == -1 ? Ping::disabled : Ping::initial) {}

void SoapStubAdapterImpl::InvokeCommon(const OutgoingCall& call, Ref<Any>& result) {
   const Ref<Http::ClientRequest> request = _codec->WriteSoapRequest(call);
   request->PromiseToWait();
   // The local reference keeps the agent alive during the wait, even if Terminate takes it from
   // the adapter.
   const Ref<Http::UserAgent> agent = GetOpenUserAgent();
   Ref<Http::PendingRequestItem> item;
   // The callback does nothing, because the response is fetched by WaitForResponse below.
   agent->SendRequest(
      request, [](Lumarin::Exception*, Http::ClientResponse*, Http::PendingRequestItem*) {}, item);
   Ref<Http::ClientResponse> response;
   {
      // This scope ends before the reply is read, so the call has left the table by the time the
      // result is parsed and filtered.
      const WaitingCall waiting(this, item, call);
      agent->WaitForResponse(item, _blockingTimeout, response);
   }
   _codec->GetResultFromResponse(response, call.method, SoapCodec::Style::Blocking, this, result);
}

void SoapStubAdapterImpl::StartInvokeCommon(const OutgoingCall& call, const InvokeCompletion& completion,
                                            Ref<Lumarin::System::ScheduledItem>& item) {
   const Ref<SoapStubAdapterImpl> self(this);  // the completion may release the caller's reference meanwhile
   // Called for its exception: a closed adapter refuses the call before anything is created for
   // it.
   GetOpenUserAgent();
   const Ref<SoapScheduledItemImpl> started(new SoapScheduledItemImpl(this, _codec, call.method, completion));
   StartCall(started, item, [&] { started->SendRequest(this, call); });
}

Ref<Http::UserAgent> SoapStubAdapterImpl::GetOpenUserAgent() {
   const ScopedLock lock(this);
   if (IsClosed())
      throw Lumarin::InvalidStateException();
   return _userAgent;
}

// The item is already on its way when this is called, so the adapter may have been closed or the
// call may have ended since. Both are checked under the lock: an ended call isn't entered, and one
// that is too late for an open adapter is terminated.
void SoapStubAdapterImpl::RequestStarted(Http::PendingRequestItem* item, ManagedMethod* method, MoRef* moRef,
                                         const std::atomic<bool>& hasEnded) {
   const Lumarin::Exception* reason = nullptr;
   {
      const StateChange change(this);
      if (hasEnded)
         return;
      try {
         if (!IsClosed()) {
            _state._requests.emplace(item, PendingRequest{item, method, moRef});
            LUMARIN_LOG(_logger, Logger::Trace, "Request started %1", item);
            return WatchServer();
         }
         // Used after the lock is released. Terminate sets the reason once and returns early on a
         // closed adapter, so the pointer stays good.
         reason = _closeReason.get();
      } catch (const std::bad_alloc&) {
         // If setting the timer failed, this call may still be in the table when the next one
         // starts the timer. That makes two calls in an interval, which the assertions forbid for
         // a first one.
         _pingFirstInterval = false;  // the next call may find others without a timer
      }
   }
   // Outside the lock, because the item's completion may come back to RequestCompleted.
   item->Terminate(reason);
}

void SoapStubAdapterImpl::RequestCompleted(Http::PendingRequestItem* item) {
   // Takes the table's entry out whole. As it is declared before `change`, the references in it
   // are dropped after the lock. For an item that isn't in the table it stays empty.
   decltype(_state._requests)::node_type releasedLast;
   const StateChange change(this);
   releasedLast = _state._requests.extract(item);
   if (releasedLast)
      LUMARIN_LOG(_logger, Logger::Trace, "Request completed %1", item);
}

// Needs the lock, an open adapter and an empty `fresh`, which leaves with the old calls, ping and
// timers for the caller to end after the lock. The adapter stays usable: with an empty table and a
// new first interval it is idle again.
void SoapStubAdapterImpl::ResetAndSwapState(SoapStubAdapterImplState& fresh, Logger::LogLevel level,
                                            const char* reason, const Lumarin::PrintFormatter& argument) {
   LUMARIN_LOG(_logger, level, "Resetting stub adapter for server %1 : %2", _server,
               Lumarin::MessageFormatter::ASPrint(reason, argument));
   _userAgent->Reset();
   if (_pingAgent != nullptr)
      _pingAgent->Reset();
   _state.Swap(fresh);
   _pingFirstInterval = true;
}

void SoapStubAdapterImpl::Terminate(const Lumarin::Exception* reason) {
   // Ending the calls can release the last outside reference to the adapter, while this method
   // still runs.
   const Ref<SoapStubAdapterImpl> self(this);
   Ref<Http::UserAgent> userAgent, pingAgent;  // released after the lock
   SoapStubAdapterImplState old(_logger, _server);
   {
      const StateChange change(this);
      if (IsClosed())
         return;
      // The caller's exception may be gone when a late call needs the reason, so a clone is kept.
      _closeReason.reset(reason == nullptr ? nullptr : reason->Clone());
      ResetAndSwapState(old, Logger::Info, "Closed");
      // Follows the reset, which still uses both agents. Moving them to the locals puts their
      // release after the lock.
      userAgent = std::move(_userAgent);
      pingAgent = std::move(_pingAgent);
      _ping = Ping::disabled;
      // Only an active adapter may have an instance id.
      _instanceId.clear();
   }
   // Without the lock, as this reaches the completions of calls, which may use the adapter.
   old.Terminate(reason);
}

void SoapStubAdapterImpl::GetBindingInfo(const std::type_info& kind, Ref<Lumarin::System::BindingInfo>& first,
                                         Ref<Lumarin::System::BindingInfo>& second) {
   Ref<Http::UserAgent> agent;
   GetUserAgent(agent);
   // For a closed adapter both outputs stay as they were.
   if (agent != nullptr)
      agent->GetBindingInfo(kind, first, second);
}

void SoapStubAdapterImpl::GetUserAgent(Ref<Http::UserAgent>& out) {
   // Dropping the old agent may run its destructor, which shouldn't happen under the lock. After a
   // close the caller gets null.
   out = nullptr;  // what it held goes before the lock
   const ScopedLock lock(this);
   out = _userAgent;
}

void CreateSoapStubAdapter(Http::UserAgent* userAgent, const std::string& path, Version* version,
                           Logger* logger, ResultFilter* resultFilter,
                           Lumarin::Optional<long long> blockingTimeout,
                           Lumarin::Optional<long long> pingInterval,
                           Lumarin::Optional<long long> pingTimeout, Ref<StubAdapter>& out) {
   // The defaults are in seconds: half an hour for a blocking call, a ping every 30 seconds and
   // two minutes for its answer. A bad timeout is reported ahead of a null argument.
   const long long blocking = ResolveTimeout("blockingTimeout", blockingTimeout, 1800);
   const long long interval = ResolveTimeout("pingInterval", pingInterval, 30);
   const long long patience = ResolveTimeout("pingTimeout", pingTimeout, 120);
   // Has to precede the constructor, which dereferences all three. The filter may be null, and
   // results then go out unfiltered.
   if (userAgent == nullptr || version == nullptr || logger == nullptr)
      throw Lumarin::InvalidArgumentException(!userAgent ? "userAgent" : !version ? "version" : "logger");
   out =
      new SoapStubAdapterImpl(userAgent, path, version, logger, resultFilter, blocking, interval, patience);
}

// Builds an agent with a cookie store of its own, so adapters made this way share no session. They
// use the default logger, no filter and the configured timeouts.
void CreateSoapStubAdapter(const std::string& host, int port, const std::string& path, Version* version,
                           Ref<StubAdapter>& out) {
   Ref<Http::ConnectionSpec> server;
   Http::CreateTcpConnectionSpec(host, port, server);
   Ref<Http::CookieStore> cookies;
   Http::CreateCookieStore(cookies);
   Ref<Http::UserAgent> agent;
   Http::CreateHttpUserAgent(server, cookies, nullptr, agent);
   CreateSoapStubAdapter(agent, path, version, Lumarin::Service::GetDefaultLogger(), nullptr, {}, {}, {},
                         out);
}

}  // namespace Tavor
