#include <mutex>
#include <optional>
#include <set>
#include <unordered_set>

#include <lumarin/lock.h>
#include <lumarin/setting.h>

#include <qadel/core/faults.h>
#include <tavor/dornAdapter.h>
#include "caller.h"
#include "commands.h"
#include "tavor/client/pendingCall.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::RefVector;
using Lumarin::Dorn::DornCallbackRegistry;
using Lumarin::Service::GetDefaultLogger;
using Lumarin::Service::Logger;
using Lumarin::System::ScheduledItem;
using Lumarin::System::ScopedLock;

const char* const SOURCE = "lib/tavor/database/stubAdapter";

const unsigned int BLOCKING_TIMEOUT_MS = 30 * 60 * 1000;

[[noreturn]] void RefusePlainForm(const char* operation) {
   LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "DornStubAdapterImpl::%1 is not supported", operation);
   throw Fault::NotSupported::Exception(new Fault::NotSupported());
}

[[noreturn]] void ThrowDornToTavorException(const DornError& error) {
   GetFaultOfDornError(error)->Throw();
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

// No lock is held while a call writes, waits or reads. Until the adapter is terminated:
//
// - Each call raises the count once and lowers it once.
// - There is a keep-alive timer exactly while the count is above 0.
class DornStubAdapterImpl : public virtual StubAdapter, public Lumarin::System::LockableObjectImpl {
public:
   explicit DornStubAdapterImpl(DornCaller* caller) : _caller(caller) {}
   // Not in the constructor, since a notice may come at once.
   void WatchConnections();

   void Invoke(MoRef*, ManagedMethod*, RefVector<Any>&, RequestContext*, Ref<Any>&) override {
      RefusePlainForm("Invoke");
   }
   void StartInvoke(MoRef*, ManagedMethod*, RefVector<Any>&, RequestContext*, const InvokeCompletion&,
                    Ref<ScheduledItem>&) override {
      RefusePlainForm("StartInvoke");
   }
   void Invoke_Task(MoRef* target, ManagedMethod* method, RefVector<Any>& args, RequestContext*,
                    Ref<Any>& result) override;
   void StartInvoke_Task(MoRef* target, ManagedMethod* method, RefVector<Any>& args, RequestContext*,
                         const InvokeCompletion& completion, Ref<ScheduledItem>& item) override;
   void Terminate(const Lumarin::Exception*) override;
   void Close() override { Terminate(nullptr); }
   void GetBindingInfo(const std::type_info& kind, Ref<Lumarin::System::BindingInfo>& first,
                       Ref<Lumarin::System::BindingInfo>& second) override;

private:
   class PendingInvoke;
   class ScheduledItemImpl;

   Ref<DornCaller> FindCaller();  // null once terminated
   Ref<DornCaller> GetCaller();   // throws then
   void Track(ScheduledItemImpl* call);
   void IncPendingInvokeCount();
   void DecPendingInvokeCount(ScheduledItem* call);  // null for a blocking one
   void ScheduleKeepAliveNoLock();
   void KeepAlive(ScheduledItem* timer);
   void DornConnectionCb(DornUpdateInfo* records);
   bool HasLostConnections();
   std::set<std::string> TakeLostConnections();

   const long long _keepAliveInterval =
      Lumarin::Service::GetPositiveSetting("tavor/dornStubAdapter/keepAliveMS", 30000) * 1000LL;
   std::mutex _lossLock;  // held by the one thread that ends the calls of all lost connections

   // Guarded by the adapter's lock.
   Ref<DornCaller> _caller;
   int _pendingInvokeCount = 0;
   Ref<ScheduledItem> _keepAliveTimer;
   std::unordered_set<ScheduledItem*> _calls;  // the asynchronous ones; each leaves before it is released
   std::set<std::string> _lostConnections;     // whose calls are still to be ended
};

// Counts a call while it lives.
class DornStubAdapterImpl::PendingInvoke {
public:
   explicit PendingInvoke(DornStubAdapterImpl* adapter, ScheduledItem* call = nullptr)
      : _adapter(adapter), _call(call) {
      _adapter->IncPendingInvokeCount();
   }
   PendingInvoke(const PendingInvoke&) = delete;
   ~PendingInvoke() { _adapter->DecPendingInvokeCount(_call); }

private:
   const Ref<DornStubAdapterImpl> _adapter;
   ScheduledItem* const _call;
};

// One asynchronous call. It ends with its status, or when its start fails. Until then the registered callback
// keeps it alive.
class DornStubAdapterImpl::ScheduledItemImpl : public PendingCall {
public:
   ScheduledItemImpl(DornStubAdapterImpl* adapter, DornCaller* caller, ManagedMethod* method,
                     const InvokeCompletion& completion)
      : PendingCall(completion), _caller(caller), _method(method), _pending(std::in_place, adapter, this) {}

   void RegisterForCompletion(const std::string& entry) {
      _entry = entry;
      _caller->registry->RegisterCallback(entry + "status/", DornCallbackRegistry::ONE_PATH,
                                          Lumarin::MakeFunctor(this, &ScheduledItemImpl::DornStatusCb));
   }

private:
   void DornStatusCb(DornUpdateInfo* record) {
      if (!Claim())
         return;
      const std::string entry = Unregister();  // or the end of the entry would be another notice
      Ref<Any> result;
      Ref<MethodFault> fault;
      try {
         DornError::Check(record->result);
         CallWire wire(_caller->svc);
         _caller->CompleteInvoke(wire, entry, _method, result, fault);
      } catch (const DornError& error) {
         fault = GetFaultOfDornError(error);
      } catch (const MethodFault::Exception& e) {
         fault = e.GetFault();
      } catch (const std::exception& e) {
         LUMARIN_LOG(_caller->logger, Logger::Error, "Unexpected exception: %1", e.what());
         fault = MakeInternalError();
      }
      Complete(fault, fault != nullptr ? nullptr : result);
   }

   void LetGo() override {
      Unregister();
      _pending.reset();
      _caller = nullptr;
   }

   std::string Unregister() {
      if (!_entry.empty())
         _caller->registry->UnregisterCallback(_entry + "status/");
      return std::exchange(_entry, "");
   }

   Ref<DornCaller> _caller;
   const Ref<ManagedMethod> _method;
   std::optional<PendingInvoke> _pending;
   std::string _entry;
};

void DornStubAdapterImpl::WatchConnections() {
   GetCaller()->registry->RegisterCallback(
      CONNECTION_ERRORS, DornCallbackRegistry::PATTERN,
      Lumarin::MakeFunctor(this, &DornStubAdapterImpl::DornConnectionCb));
}

void DornStubAdapterImpl::Invoke_Task(MoRef* target, ManagedMethod* method, RefVector<Any>& args,
                                      RequestContext*, Ref<Any>& result) {
   const Ref<DornCaller> caller = GetCaller();
   Ref<MethodFault> fault;
   try {
      const PendingInvoke pending(this);
      CallWire wire(caller->svc);
      DornTransaction transaction(wire);
      const std::string entry = caller->StartInvokeInt(wire, target, method, args);
      transaction.CommitAndWait(entry + "status/", BLOCKING_TIMEOUT_MS);
      caller->CompleteInvoke(wire, entry, method, result, fault);
   } catch (const DornError& error) {
      LUMARIN_LOG(GetDefaultLogger(), Logger::Warning, "Got dorn error %1 (%2) when invoking [%3] on [%4]",
                  error.GetCode(), error.GetMsg(), method->GetName(), target);
      ThrowDornToTavorException(error);
   }
   if (fault == nullptr)
      return;
   DumpFailedCall(target, method, args, fault);
   fault->Throw();
}

void DornStubAdapterImpl::StartInvoke_Task(MoRef* target, ManagedMethod* method, RefVector<Any>& args,
                                           RequestContext*, const InvokeCompletion& completion,
                                           Ref<ScheduledItem>& item) {
   const Ref<DornStubAdapterImpl> self(this);
   const Ref<DornCaller> caller = GetCaller();
   const Ref<ScheduledItemImpl> call(new ScheduledItemImpl(this, caller, method, completion));
   StartCall(call, item, [&] {
      try {
         CallWire wire(caller->svc);
         DornTransaction transaction(wire);
         call->RegisterForCompletion(caller->StartInvokeInt(wire, target, method, args));
         transaction.Commit();
      } catch (const DornError& error) {
         LUMARIN_LOG(GetDefaultLogger(), Logger::Verbose, "StartInvoke: dorn error %1 (%2), [%3] on [%4]",
                     error.GetCode(), error.GetMsg(), method->GetName(), target);
         ThrowDornToTavorException(error);
      }
   });
   Track(call);
}

// Only now may Terminate cancel the call: before, it had no callback to unregister.
void DornStubAdapterImpl::Track(ScheduledItemImpl* call) {
   const ScopedLock lock(this);
   if (_caller == nullptr)
      call->Cancel();
   else if (!call->IsClaimed())
      _calls.insert(call);
}

void DornStubAdapterImpl::Terminate(const Lumarin::Exception*) {
   const Ref<DornStubAdapterImpl> self(this);  // the callback may be all that holds it
   Ref<DornCaller> caller;                     // released after the lock
   const ScopedLock lock(this);
   std::swap(caller, _caller);
   if (caller == nullptr)
      return;
   caller->registry->UnregisterCallback(CONNECTION_ERRORS);
   _pendingInvokeCount = 0;
   if (_keepAliveTimer != nullptr)
      std::exchange(_keepAliveTimer, nullptr)->Cancel();
   for (ScheduledItem* call : _calls)
      call->Cancel();
}

void DornStubAdapterImpl::GetBindingInfo(const std::type_info& kind, Ref<Lumarin::System::BindingInfo>& first,
                                         Ref<Lumarin::System::BindingInfo>& second) {
   first = second = nullptr;
   if (const Ref<DornCaller> caller = FindCaller())
      caller->svc->GetBindingInfo(caller->path, kind, first, second);
}

Ref<DornCaller> DornStubAdapterImpl::FindCaller() {
   const ScopedLock lock(this);
   return _caller;
}

Ref<DornCaller> DornStubAdapterImpl::GetCaller() {
   Ref<DornCaller> caller = FindCaller();
   if (caller == nullptr)
      throw Fault::HostNotReachable::Exception(new Fault::HostNotReachable());
   return caller;
}

void DornStubAdapterImpl::IncPendingInvokeCount() {
   const ScopedLock lock(this);
   if (_caller != nullptr && _pendingInvokeCount++ == 0)
      ScheduleKeepAliveNoLock();
}

void DornStubAdapterImpl::DecPendingInvokeCount(ScheduledItem* call) {
   const ScopedLock lock(this);
   _calls.erase(call);
   if (_caller != nullptr && --_pendingInvokeCount == 0)
      std::exchange(_keepAliveTimer, nullptr)->Cancel();
}

void DornStubAdapterImpl::ScheduleKeepAliveNoLock() {
   Lumarin::System::GetThreadPool()->ScheduleTimer(
      Lumarin::MakeFunctor(this, &DornStubAdapterImpl::KeepAlive), _keepAliveInterval, _keepAliveTimer);
}

// The write may wait for another process, so it is made without the lock: no call must wait for it.
void DornStubAdapterImpl::KeepAlive(ScheduledItem* timer) {
   Ref<DornCaller> caller;
   {
      const ScopedLock lock(this);
      if (_keepAliveTimer != timer)
         return;  // cancelled too late
      caller = _caller;
   }
   caller->KeepAlive();
   const ScopedLock lock(this);
   if (_keepAliveTimer == timer)
      ScheduleKeepAliveNoLock();
}

// Connections may be lost faster than one thread can look through all calls. Others don't wait for that
// thread, but leave their connections to it.
void DornStubAdapterImpl::DornConnectionCb(DornUpdateInfo* records) {
   const Ref<DornCaller> caller = FindCaller();
   if (caller == nullptr)
      return;
   ForEachLostConnection(caller->svc, records, [this](const std::string& connection) {
      const ScopedLock lock(this);
      _lostConnections.insert(connection);
   });
   while (HasLostConnections()) {
      const std::unique_lock<std::mutex> turn(_lossLock, std::try_to_lock);
      if (!turn)
         return;  // the thread that holds it looks once more afterwards
      caller->EndCallsOf(TakeLostConnections());
   }
}

bool DornStubAdapterImpl::HasLostConnections() {
   const ScopedLock lock(this);
   return !_lostConnections.empty();
}

std::set<std::string> DornStubAdapterImpl::TakeLostConnections() {
   const ScopedLock lock(this);
   return std::exchange(_lostConnections, {});
}

}  // namespace

void CreateDornStubAdapter(Logger* logger, Lumarin::Dorn::DornSvc* svc, const std::string& path,
                           Ref<StubAdapter>& out) {
   LUMARIN_ASSERT(svc != nullptr, "svc != __null", SOURCE);
   CheckAdapterPath(path);
   const Ref<DornStubAdapterImpl> adapter(new DornStubAdapterImpl(new DornCaller(logger, svc, path)));
   adapter->WatchConnections();
   out = adapter;
}

}  // namespace Tavor
