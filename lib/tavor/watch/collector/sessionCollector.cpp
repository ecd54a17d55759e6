// The calls that a session's collector takes. What they set going is in cycle.cpp.

#include "sessionCollector.h"

#include <lumarin/insist.h>

#include <tavor/generatedManaged.h>

#include "config.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

using Lumarin::System::ScopedLock;

std::string GetUserName(Lumarin::Session* session) {
   Lumarin::Ref<Lumarin::SessionAuthData> login;
   session->GetAuthData(login);
   return login == nullptr ? "" : login->GetUser();
}

int GetOption(const Lumarin::Optional<int>& option, int least, const char* name) {
   if (!option.IsSet())
      return UNLIMITED;
   if (option.Get() < least)
      ThrowInvalidArgument(name);
   return option.Get();
}

}  // namespace

PropertyCollectorImpl::PropertyCollectorImpl(AdapterServer* adapterServer)
   : ManagedObjectImpl(MakeSessionPrivateMoId(GetCaller()->_session)),
     _adapterServer(adapterServer),
     _sessionId(GetCaller()->_session->GetId()),
     _userName(GetUserName(GetCaller()->_session)),
     _fastLock(new Lumarin::System::LockableObjectImpl()) {
   InitConfig();
}

// Unanswered calls are left only if a host has dropped a collector of its own that had no filters.
PropertyCollectorImpl::~PropertyCollectorImpl() {
   try {
      Aftermath aftermath;
      CancelWaitForUpdatesNoLock(aftermath);
      Finish(aftermath);
   } catch (const std::bad_alloc&) {  // their callers hear that no answer will come
   }
}

// The filters as they will be when the queued operations are applied.
void PropertyCollectorImpl::GetFilter(Lumarin::Ref<DataArray<MoRef>>& out) {
   FilterSet filters;
   {
      const ScopedLock lock(_fastLock);
      filters = _filters;
      for (const QueuedOp& op : _queuedOps)
         if (op.type == QueuedOp::ADD_FILTER)
            filters.insert(op.filter);
         else if (op.type == QueuedOp::DESTROY_FILTER)
            filters.erase(op.filter);
   }
   out = new DataArray<MoRef>();
   for (const Lumarin::Ref<FilterImpl>& filter : filters)
      out->Append(filter->_GetRef());
}

// The filter is registered before the collector has it, since from then on another thread may end it.
void PropertyCollectorImpl::CreateFilter(FilterSpec* spec, bool partialUpdates, Lumarin::Ref<MoRef>& out) {
   if (spec == nullptr)
      ThrowInvalidArgument("spec");
   const FilterSettings settings = ReadFilterSettings();
   const Lumarin::Ref<AdapterServer> server = GetServer(_adapterServer);
   ValidateRootsIfNeeded(server, spec);
   const Lumarin::Ref<FilterImpl> filter(
      new FilterImpl(this, server, spec, partialUpdates, settings.historySize));
   const Lumarin::Ref<AdapterServer> installed = GetServer();
   installed->RegisterManagedObject(filter);

   Aftermath aftermath;
   bool isLate, isTooMany;
   {
      const ScopedLock lock(_fastLock);
      isLate = _isDestroyed;
      isTooMany = settings.maxFilterCount >= 0 && _filters.size() > unsigned(settings.maxFilterCount);
      if (!isLate && !isTooMany)
         SubmitNoLock({QueuedOp::ADD_FILTER, filter}, aftermath);
   }
   if (isLate || isTooMany)
      installed->UnregisterManagedObject(filter);
   if (isLate)
      ThrowRequestCanceled();
   if (isTooMany) {
      LUMARIN_LOG(GetPropCollectorLogger(), Logger::Error,
                  "Session %1 failed to create filter, limit reached (%2)", GetCaller()->_session->GetId(),
                  settings.maxFilterCount);
      ThrowSystemError("Session filter limit exceeded");
   }
   Finish(aftermath);
   out = filter->_GetRef();
}

void PropertyCollectorImpl::DestroyFilter(FilterImpl* filter) {
   Submit({QueuedOp::DESTROY_FILTER, filter});
}

void PropertyCollectorImpl::CheckForUpdates(const Lumarin::Optional<std::string>& version,
                                            Lumarin::Ref<UpdateSet>&) {
   CheckOrWaitForUpdates(UpdateVersion::Parse(version), 0, UNLIMITED);
}

void PropertyCollectorImpl::WaitForUpdates(const Lumarin::Optional<std::string>& version,
                                           Lumarin::Ref<UpdateSet>&) {
   CheckOrWaitForUpdates(UpdateVersion::Parse(version), UNLIMITED, UNLIMITED);
}

void PropertyCollectorImpl::WaitForUpdatesEx(const Lumarin::Optional<std::string>& version,
                                             WaitOptions* options, Lumarin::Ref<UpdateSet>&) {
   const UpdateVersion from = UpdateVersion::Parse(version);
   int maxWaitSeconds = UNLIMITED;
   int maxUpdates = UNLIMITED;
   if (options != nullptr) {
      maxWaitSeconds = GetOption(options->GetMaxWaitSeconds(), 0, "options.maxWaitSeconds");
      maxUpdates = GetOption(options->GetMaxObjectUpdates(), 1, "options.maxObjectUpdates");
   }
   CheckOrWaitForUpdates(from, LimitWaitSeconds(maxWaitSeconds), LimitObjects(maxUpdates));
}

// Without news the answer is null. `WaitForUpdates`, which must have a result, never ends without.
void PropertyCollectorImpl::CheckOrWaitForUpdates(const UpdateVersion& from, int maxWaitSeconds,
                                                  int maxUpdates) {
   Activation* activation = GetCaller();
   const Lumarin::Ref<GUReq> request(new GUReq(activation, from, maxWaitSeconds != 0, maxUpdates));
   if (maxWaitSeconds != 0)
      activation->_response->WhenGone([self = Lumarin::Ref<PropertyCollectorImpl>(this), request] {
         self->Submit({QueuedOp::LEAVE, nullptr, request});
      });
   Aftermath aftermath;
   {
      const ScopedLock lock(_fastLock);
      if (_isDestroyed)
         ThrowRequestCanceled();
      activation->_completedLater = true;
      if (maxWaitSeconds > 0)
         Lumarin::System::GetThreadPool()->ScheduleTimer(
            [self = Lumarin::Ref<PropertyCollectorImpl>(this), request](Lumarin::System::ScheduledItem*) {
               self->Submit({QueuedOp::TIME_OUT, nullptr, request});
            },
            GetWaitDuration(maxWaitSeconds), request->_timer);
      SubmitNoLock({QueuedOp::ADD_REQUEST, nullptr, request}, aftermath);
   }
   Finish(aftermath);
}

void PropertyCollectorImpl::CancelWaitForUpdates() {
   Submit({QueuedOp::CANCEL_WAIT});
}

void PropertyCollectorImpl::RetrieveContents(DataArray<FilterSpec>* specSet,
                                             Lumarin::Ref<DataArray<ObjectContent>>& out) {
   RetrieveAll(_adapterServer, specSet, out);
}

void PropertyCollectorImpl::RetrievePropertiesEx(DataArray<FilterSpec>* specSet, RetrieveOptions* options,
                                                 Lumarin::Ref<RetrieveResult>& out) {
   _retrievals.Begin(_adapterServer, specSet, options, out);
}

void PropertyCollectorImpl::ContinueRetrievePropertiesEx(const std::string& token,
                                                         Lumarin::Ref<RetrieveResult>& out) {
   _retrievals.Continue(token, out);
}

void PropertyCollectorImpl::CancelRetrievePropertiesEx(const std::string& token) {
   _retrievals.Cancel(token);
}

void PropertyCollectorImpl::CreatePropertyCollector(Lumarin::Ref<MoRef>& out) {
   CreateExtraPropertyCollector(_adapterServer, out);
}

void PropertyCollectorImpl::Destroy() {
   const Lumarin::Ref<PropertyCollectorImpl> alive(this);
   Aftermath aftermath;
   {
      const ScopedLock lock(_fastLock);
      if (!_isDestroyed)
         SubmitNoLock({QueuedOp::DESTROY_COLLECTOR}, aftermath);
      _isDestroyed = true;
   }
   _retrievals.Close();
   Finish(aftermath);
   if (Activation* caller = GetCurrentActivation(); caller != nullptr && caller->_session != nullptr)
      caller->_session->RemoveObject(_GetRef()->GetId());
}

// Nobody else ends it.
void PropertyCollectorImpl::SessionClosed() {
   Lumarin::Insist([this] { Destroy(); });
}

void PropertyCollectorImpl::GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) {
   std::vector<std::pair<const char*, long long>> values;
   {
      const ScopedLock lock(_fastLock);
      long long objects = 0;
      long long dropped = 0;
      for (const Lumarin::Ref<FilterImpl>& filter : _filters) {
         objects += filter->GetObjectCount();
         dropped += filter->IsDroppedNoLock();
      }
      values = {{"FilterCount", _filters.size()},
                {"TotalObjectCount", objects},
                {"NullCollectorCount", dropped},
                {"TriggeredFiltersCount", _triggeredFilters.size()},
                {"QueuedOpsCount", _queuedOps.size()},
                {"IncrementalScans", _computer.GetIncrementalScans()},
                {"FullScans", _computer.GetFullScans()},
                {"TriggeredProcessGUReqs", _processTriggered},
                {"ReadLocked", _readLocked},
                {"LastVersionNum", _computer.GetVersion()}};
   }
   builder.BeginGroup("PropertyCollector");
   for (const auto& [name, value] : values)
      builder.Add(name, value);
   builder.EndGroup();
}

void PropertyCollectorImpl::PublishCounters() {
   _meters.Publish(_sessionId, _userName);
}

// A session that is closing refuses it. The caller still gets the reference, as if it had come just in time.
void CreateExtraPropertyCollector(AdapterServer* adapterServer, Lumarin::Ref<MoRef>& out) {
   const Lumarin::Ref<PropertyCollectorImpl> collector(new PropertyCollectorImpl(adapterServer));
   GetServer()->RegisterManagedObject(collector);
   out = collector->_GetRef();
   try {
      GetCaller()->_session->SetObject(out->GetId(), collector);
   } catch (const Lumarin::InvalidStateException&) {
      collector->Destroy();
   }
}

}  // namespace PropertyCollectorInt

void CreatePropertyCollector(AdapterServer* server, Lumarin::Ref<Core::PropertyCollector>& out) {
   out = new PropertyCollectorInt::PropertyCollectorImpl(server);
}

}  // namespace Tavor
