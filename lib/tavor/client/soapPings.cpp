// How a SOAP stub adapter learns that its server is gone.
//
//    idle --first call--> interval --over, or a second call--> ping --answered--> interval --over--> ping ...
//
// Without calls, the end of an interval or of a ping leads back to idle. So does a ping that fails, by a
// reset that ends all calls.

#include <lumarin/panic.h>

#include "soapStubAdapter.h"

namespace Tavor {
namespace {

using Lumarin::MakeFunctor;
using Lumarin::Ref;
using Lumarin::Service::Logger;
using Lumarin::System::GetThreadPool;
using Lumarin::System::ScheduledItem;
namespace Http = Lumarin::Http;

const char* const SOURCE = "lib/tavor/soapStubAdapter";
const char* const PING_FAILED = "service state request failed: %1";

// Stands for a ping that could not be sent, until its failure has come through the pool.
class TerminatableItem : public Lumarin::System::CancellableItem, public virtual Http::PendingRequestItem {
public:
   // There is nothing to stop, so both ways to cancel answer false. The failure timer set in
   // StartPingRequest ends this item.
   TerminatableItem() : CancellableItem([] { return false; }) {}
   bool Terminate(const Lumarin::Exception*) override { return false; }
};

}  // namespace

// The rules that tie the ping fields to each other and to the table of calls. A change to one of
// these fields has to leave all of them true. The order of the branches counts: closed or disabled
// comes first, then an adapter without calls, then a running interval, then a ping.
void SoapStubAdapterImpl::AssertConsistency() const {
   const Http::PendingRequestItem* ping = _state._pingRequest;
   const bool hasPing = ping != nullptr;
   const bool hasTimeout = _state._pingTimeoutTimer != nullptr;
   const bool hasInterval = _state._pingIntervalTimer != nullptr;
   // The dereferenced pointer yields the dynamic type, which tells a ping that was never sent from
   // a real one. The former has no timeout timer, as StartPingRequest drops it on failure.
   const bool isUnsent = hasPing && typeid(*ping) == typeid(TerminatableItem);

   if (_pingTimeout == -1 || isUnsent)
      LUMARIN_ASSERT(!hasTimeout, "_state._pingTimeoutTimer == __null", SOURCE);
   else
      LUMARIN_ASSERT(hasTimeout == hasPing,
                     "(_state._pingTimeoutTimer == __null) == (_state._pingRequest == __null)", SOURCE);
   // PingAnswered sets the mode and the id together, and Terminate clears both.
   LUMARIN_ASSERT((_ping == Ping::active) == !_instanceId.empty(),
                  "(Ping::active == _ping) == !_instanceId.empty()", SOURCE);

   if (IsClosed() || _ping == Ping::disabled) {
      LUMARIN_ASSERT(!hasInterval, "_state._pingIntervalTimer == __null", SOURCE);
      LUMARIN_ASSERT(!hasPing, "_state._pingRequest == __null", SOURCE);
      // Disabled pings don't stop calls, so only a closed adapter must have an empty table.
      LUMARIN_ASSERT(!IsClosed() || _state._requests.empty(), "_state._requests.empty()", SOURCE);
      LUMARIN_ASSERT(_pingAgent == nullptr, "_pingAgent == __null", SOURCE);
   } else if (_state._requests.empty()) {
      // A ping may outlast the calls it was sent for, but not within a first interval, which ends
      // when a ping starts.
      LUMARIN_ASSERT(!_pingFirstInterval || !hasPing, "_state._pingRequest == __null", SOURCE);
      LUMARIN_ASSERT(!hasInterval || !hasPing,
                     "(_state._pingIntervalTimer == __null) || (_state._pingRequest == __null)", SOURCE);
   } else if (hasInterval) {
      // In the first interval a second call in the table would have replaced the timer by a ping.
      LUMARIN_ASSERT(!_pingFirstInterval || _state._requests.size() <= 1, "_state._requests.size() <= 1",
                     SOURCE);
      LUMARIN_ASSERT(!hasPing, "_state._pingRequest == __null", SOURCE);
   } else if (hasPing) {
      LUMARIN_ASSERT(isUnsent || _pingAgent != nullptr, "_pingAgent != __null", SOURCE);
      LUMARIN_ASSERT(!_pingFirstInterval, "!_pingFirstInterval", SOURCE);
   }
}

// A call was recorded.
void SoapStubAdapterImpl::WatchServer() {
   // A ping in flight already watches the server, and its answer starts the next interval.
   if (_ping == Ping::disabled || _state._pingRequest != nullptr)
      return;
   // The first call after idle starts an interval, and another one within it brings the ping
   // forward. With an interval of 30 seconds and calls at 0 and 5 seconds, the ping goes out at 5.
   // In later intervals a new call leaves the timer alone.
   if (_state._pingIntervalTimer == nullptr) {
      StartIntervalTimer();
   } else if (_pingFirstInterval) {
      DropTimer(_state._pingIntervalTimer);
      StartPingRequest();
   }
}

void SoapStubAdapterImpl::StartIntervalTimer() {
   GetThreadPool()->ScheduleTimer(MakeFunctor(this, &SoapStubAdapterImpl::IntervalCb), _pingInterval,
                                  _state._pingIntervalTimer);
}

void SoapStubAdapterImpl::IntervalCb(ScheduledItem* timer) {
   const StateChange change(this);
   // The callback of a dropped timer may already be waiting for the lock. Its timer no longer
   // matches then, and it must not touch the state that followed.
   if (timer != _state._pingIntervalTimer)
      return;
   _state._pingIntervalTimer = nullptr;
   // Nobody waits for the server, so no timer is set and the next call begins a first interval.
   if (_state._requests.empty())
      _pingFirstInterval = true;
   else
      StartPingRequest();
}

// Pings carry the calls' session, and can't change it. Each has a connection of its own: an idle one may be
// closed by the server as the next ping goes out, which would look like the server's end.
void SoapStubAdapterImpl::CreatePingAgent() {
   Ref<Http::HttpConnectionPool> pool;
   Http::CreateHttpConnectionPool(1, 0, 0, pool);
   const Ref<Http::CookieStore> cookies(new Http::CookieStoreReadOnlyProxy(_userAgent->GetCookieStore()));
   Http::CreateHttpUserAgent(_userAgent->GetConnectionSpec(), cookies, pool, _pingAgent);
}

// Sending comes last, so that a failure here always means that nothing is in flight.
void SoapStubAdapterImpl::StartPingRequest() {
   // Stays outside the try block, because the unsent item counts as a ping too and the assertions
   // allow none in a first interval.
   _pingFirstInterval = false;
   try {
      if (_pingAgent == nullptr)
         CreatePingAgent();
      if (_pingTimeout != -1)
         GetThreadPool()->ScheduleTimer(MakeFunctor(this, &SoapStubAdapterImpl::PingTimeout), _pingTimeout,
                                        _state._pingTimeoutTimer);
      Ref<Http::PendingRequestItem> sent;
      // The answer may arrive before `sent` is stored. Both callers hold the lock, so a completion
      // on another thread waits in its StateChange until `_pingRequest` can match.
      _pingAgent->SendRequest(_codec->MakePingRequest(),
                              MakeFunctor(this, &SoapStubAdapterImpl::PingRequestComplete), sent);
      _state._pingRequest = sent;
      LUMARIN_LOG(_logger, Logger::Trace, "service state request started");
   } catch (const std::exception& e) {
      LUMARIN_LOG(_logger, Logger::Error, "service state request failed to start: %1", e.what());
      DropTimer(_state._pingTimeoutTimer);
      // The callers hold the lock, so the reset is left to a pool thread. Meanwhile `unsent` takes
      // the place of the ping: it keeps WatchServer from starting another and gives
      // PingRequestError an item to match. The functor owns references to the adapter and the
      // item, and its own exception, since `e` ends with this block.
      const Ref<Http::PendingRequestItem> unsent(new TerminatableItem());
      Ref<ScheduledItem> failure;
      GetThreadPool()->ScheduleTimer(
         [self = Ref<SoapStubAdapterImpl>(this), unsent,
          error = Lumarin::Exception(e.what())](ScheduledItem*) { self->PingRequestError(&error, unsent); },
         0, failure);
      _state._pingRequest = unsent;
   }
}

void SoapStubAdapterImpl::PingRequestComplete(Lumarin::Exception* error, Http::ClientResponse* response,
                                              Http::PendingRequestItem* item) {
   if (error != nullptr)
      return PingRequestError(error, item);
   try {
      const Http::ResponseCode::Info status = response->GetResponseCode();
      // A bad status is kept apart from errors, since it need not mean a reset.
      if (status.code != Http::ResponseCode::Ok)
         return PingBadResponseCode(status, item);
      // An answer without an id counts as a failure, because an active adapter must have one.
      const std::string instanceId = _codec->ParseServiceStateDocument(response);
      if (instanceId.empty())
         throw Lumarin::Exception("empty instanceId in service state document");
      PingAnswered(instanceId, item);
   } catch (const Lumarin::Exception& e) {
      PingRequestError(&e, item);
   }
}

// Needs the lock. Answer, error and timeout compete to end a ping, and only the first finds it
// still current; the others get false and must leave the state alone.
bool SoapStubAdapterImpl::EndPing(Http::PendingRequestItem* item) {
   if (item != _state._pingRequest)
      return false;
   _state._pingRequest = nullptr;
   DropTimer(_state._pingTimeoutTimer);
   return true;
}

// A new id needs no reset: the connections to the old server broke when it went.
void SoapStubAdapterImpl::PingAnswered(const std::string& instanceId, Http::PendingRequestItem* item) {
   const StateChange change(this);
   if (!EndPing(item))
      return;
   if (_ping == Ping::initial)
      LUMARIN_LOG(_logger, Logger::Trace, "service state setting instance id to %1", instanceId);
   else if (instanceId != _instanceId)
      LUMARIN_LOG(_logger, Logger::Trace, "service state instance id changed from '%1' to '%2'", _instanceId,
                  instanceId);
   _instanceId = instanceId;
   _ping = Ping::active;
   // Without calls the adapter goes idle. Otherwise the interval starts with `_pingFirstInterval`
   // false, so that new calls don't hasten the next ping.
   if (_state._requests.empty())
      _pingFirstInterval = true;
   else
      StartIntervalTimer();
}

void SoapStubAdapterImpl::PingBadResponseCode(const Http::ResponseCode::Info& status,
                                              Http::PendingRequestItem* item) {
   using Http::ResponseCode;
   // Declared before `change` and so destroyed after it: the calls that a reset swaps in here are
   // let go outside the lock.
   SoapStubAdapterImplState old(_logger, _server);
   const StateChange change(this);
   if (!EndPing(item))
      return;
   // The same 404 has two meanings. From a server that has answered pings before, it resets the
   // adapter and its calls; as the first answer, it only turns pings off and leaves the calls
   // running.
   if (_ping == Ping::active)
      return ResetAndSwapState(old, Logger::Error, PING_FAILED, ResponseCode::Formatter(status));
   const bool knowsNoPings =
      status.code == ResponseCode::NotFound || status.code == ResponseCode::NotImplemented;
   LUMARIN_LOG(_logger, knowsNoPings ? Logger::Verbose : Logger::Error,
               "initial service state request failed, disabling pings. error=%1",
               ResponseCode::Formatter(status));
   _ping = Ping::disabled;
   // A disabled adapter must have no ping agent. EndPing has cleared the ping and its timeout, and
   // no interval runs beside a ping while there are calls or none.
   std::exchange(_pingAgent, nullptr)->Reset();
}

// Unlike a bad status, an error resets the adapter even before the first answered ping.
void SoapStubAdapterImpl::PingRequestError(const Lumarin::Exception* error, Http::PendingRequestItem* item) {
   SoapStubAdapterImplState old(_logger, _server);
   const StateChange change(this);
   if (EndPing(item))
      ResetAndSwapState(old, Logger::Error, PING_FAILED, error);
}

void SoapStubAdapterImpl::PingTimeout(ScheduledItem* timer) {
   SoapStubAdapterImplState old(_logger, _server);
   const StateChange change(this);
   // A timer dropped by EndPing no longer matches. If it does match, the reset swaps the ping out
   // as well, so that a late answer to it fails in EndPing.
   if (timer == _state._pingTimeoutTimer)
      ResetAndSwapState(old, Logger::Error, "service state request timed out after %1 seconds",
                        _pingTimeout / 1000000);
}

}  // namespace Tavor
