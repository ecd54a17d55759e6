// The cycle of a session's collector, and the changes that it may have to put off. Its rules stand in
// sessionCollector.h.

#include <algorithm>
#include <chrono>
#include <deque>
#include <iterator>
#include <memory>
#include <mutex>
#include <new>
#include <thread>

#include <lumarin/lasting.h>

#include <tavor/impersonate.h>

#include "sessionCollector.h"
#include "tavor/server/activationScope.h"
#include "tavor/server/operationId.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

using Lumarin::System::ScopedLock;

const std::size_t CROWD = 8;

// Runs the cycles of all collectors on the pool, but only some at once. Each may have to wait for an object's
// lock or a slow getter. When a crowd watches one such object, threads must be left for all other work, and
// turns for the cycles that don't wait for it.
class CycleRow {
public:
   typedef Lumarin::Functor<void> Cycle;

   // Throws `bad_alloc` when there is no memory to run it, and no cycle is running that it could follow.
   void Add(const Cycle& cycle) {
      const std::lock_guard<std::mutex> lock(_lock);
      _waiting.push_back(cycle);
      if (_running == MOST_RUNNING)
         return;
      try {
         Lumarin::System::GetThreadPool()->QueueWork([this] { Run(); });
         _running++;
      } catch (const std::bad_alloc&) {
         if (_running > 0)
            return;
         _waiting.pop_back();
         throw;
      }
   }

private:
   static const int MOST_RUNNING = 500;  // half of the pool

   void Run() {
      for (Cycle cycle; TakeNext(cycle); cycle.Clear())
         cycle();
   }

   // False when there is none, and the caller's place is free again.
   bool TakeNext(Cycle& next) {
      const std::lock_guard<std::mutex> lock(_lock);
      if (_waiting.empty()) {
         _running--;
         return false;
      }
      next = std::move(_waiting.front());
      _waiting.pop_front();
      return true;
   }

   std::mutex _lock;
   std::deque<Cycle> _waiting;  // guarded by _lock, like the next
   int _running = 0;
};

// False when there is no memory for it.
template<class Step>
bool TryStep(const Step& step) {
   try {
      step();
      return true;
   } catch (const std::bad_alloc&) {
      return false;
   }
}

// With the exception still being handled.
void ReportFailure(GUReq* request, const std::string& reason) {
   LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error,
               "Unexpected exception thrown while processing updates: %1", GetExceptionText());
   request->Fail(new Fault::SystemError(reason));
}

}  // namespace

void PropertyCollectorImpl::Submit(const QueuedOp& op) {
   Aftermath aftermath;
   {
      const ScopedLock lock(_fastLock);
      SubmitNoLock(op, aftermath);
   }
   Finish(aftermath);
}

void PropertyCollectorImpl::SubmitNoLock(const QueuedOp& op, Aftermath& aftermath) {
   if (_readLocked)
      _queuedOps.push_back(op);
   else if (ApplyNoLock(op, aftermath))
      TriggerProcessGUReqs(aftermath);
}

// True when that gives a cycle something to do. An operation that found no memory may be repeated.
bool PropertyCollectorImpl::ApplyNoLock(const QueuedOp& op, Aftermath& aftermath) {
   switch (op.type) {
      case QueuedOp::ADD_FILTER:
         _filters.insert(op.filter);
         _triggeredFilters.insert(op.filter);
         return true;
      case QueuedOp::DESTROY_FILTER: DestroyFilterNoLock(op.filter, op.activation, aftermath); return false;
      case QueuedOp::ADD_REQUEST:
         if (!op.request->_done) {
            _guReqs.push_back(op.request);
            return true;
         }
         aftermath.completed.push_back(op.request);
         return false;
      case QueuedOp::CANCEL_WAIT: CancelWaitForUpdatesNoLock(aftermath); return false;
      case QueuedOp::TIME_OUT:
         if (op.request->_done)
            return false;
         op.request->_wait = false;  // the next cycle ends it, like a check
         return true;
      case QueuedOp::LEAVE:  // its caller has gone, perhaps before it came in
         if (op.request->_done)
            return false;
         op.request->Fail(new Fault::RequestCanceled());
         if (const auto place = std::find(_guReqs.begin(), _guReqs.end(), op.request);
             place != _guReqs.end()) {
            aftermath.completed.push_back(op.request);
            _guReqs.erase(place);
         }
         return false;
      case QueuedOp::DESTROY_COLLECTOR:
         aftermath.ends.reserve(aftermath.ends.size() + 1 + _filters.size());
         CancelWaitForUpdatesNoLock(aftermath);
         aftermath.ends.push_back(op);
         while (!_filters.empty())
            DestroyFilterNoLock(*_filters.begin(), op.activation, aftermath);
         _processTriggered = false;
         return false;
   }
   return false;
}

void PropertyCollectorImpl::DestroyFilterNoLock(FilterImpl* filter, Activation* activation,
                                                Aftermath& aftermath) {
   if (filter->IsDroppedNoLock())
      return;
   aftermath.ends.push_back({QueuedOp::DESTROY_FILTER, filter, nullptr, activation});
   _filters.erase(filter);
   _triggeredFilters.erase(filter);
   _computer.Forget(filter);
   filter->DropNoLock();
}

void PropertyCollectorImpl::CancelWaitForUpdatesNoLock(Aftermath& aftermath) {
   for (GUReq* request : _guReqs)
      if (!request->_done)
         request->Fail(new Fault::RequestCanceled());
   aftermath.completed.insert(aftermath.completed.end(), _guReqs.begin(), _guReqs.end());
   _guReqs.clear();
}

// With the lock held. Without a request nothing is computed: the first pass of the next one sees all.
void PropertyCollectorImpl::TriggerProcessGUReqs(Aftermath& aftermath) {
   if (_guReqs.empty() || std::exchange(_processTriggered, true) || _readLocked)
      return;
   aftermath.cycleAskedBy = "TriggerProcessGUReqs";
}

// One wake-up for each object is enough, however often it changes before a cycle looks.
bool PropertyCollectorImpl::NoteTriggeredNoLock(FilterImpl* filter, bool isNewObject) {
   const bool isNewFilter = _triggeredFilters.insert(filter).second;
   return (isNewFilter || isNewObject) && !_guReqs.empty() && !_processTriggered;
}

// A crowd of sleepers is woken from the pool, so that the writer can go on.
void PropertyCollectorImpl::WakeWhenUnlocked() {
   typedef Lumarin::RefVector<PropertyCollectorImpl> Sleepers;
   static thread_local std::weak_ptr<Sleepers> waiting;  // for this thread's locks; the call below owns them
   try {
      if (const auto others = waiting.lock())
         return others->push_back(this);
      const auto sleepers = std::make_shared<Sleepers>(1, this);
      waiting = sleepers;
      Lumarin::System::CallWhenUnlocked([sleepers] {
         waiting.reset();
         const auto wakeAll = [sleepers] {
            for (PropertyCollectorImpl* sleeper : *sleepers)
               sleeper->Wake();
         };
         const auto sendForIt = [&wakeAll] { Lumarin::System::GetThreadPool()->QueueWork(wakeAll); };
         if (sleepers->size() < CROWD || !TryStep(sendForIt))
            wakeAll();
      });
   } catch (const std::bad_alloc&) {
      Wake();  // too early is better than never
   }
}

void PropertyCollectorImpl::Wake() {
   Aftermath aftermath;
   {
      const ScopedLock lock(_fastLock);
      if (!_triggeredFilters.empty())
         TriggerProcessGUReqs(aftermath);
   }
   Finish(aftermath);
}

void PropertyCollectorImpl::ProcessGUReqs() {
   const GUThreadMarker marker;
   LUMARIN_LOG(GetPropCollectorLogger(), Logger::Trace, "ProcessGUReqs Start: Session %1", _sessionId);
   FilterSet triggered;
   {
      const ScopedLock lock(_fastLock);
      _readLocked = true;
      _processTriggered = false;
      triggered.swap(_triggeredFilters);
   }
   for (GUReq* request : _guReqs)
      if (_computer.HasNews(request, triggered) && !TryStep([&] { ComputeGUReq(request, triggered); }))
         request->Drop();
   Aftermath aftermath;
   while (!TryStep([&] { ApplyQueuedOps(aftermath); })) {
      for (GUReq* request : _guReqs)
         if (request->_done)
            request->Drop();  // it may hold the memory that is missing
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
   const int filterUpdates = Finish(aftermath);
   LUMARIN_LOG(GetPropCollectorLogger(), Logger::Trace,
               "ProcessGUReqs End: Session %1 (%2 filter updates, %3 GUReqs)", _sessionId, filterUpdates,
               aftermath.completed.size());
}

// As the client, just like a call of its own. Whatever goes wrong ends this request and no other.
void PropertyCollectorImpl::ComputeGUReq(GUReq* request, const FilterSet& triggered) {
   const OperationIdScope operation(request->_opId);
   Activation* activation = request->_activation;
   try {
      const ActivationScope current(activation);
      const ImpersonateOnStack user(activation->_session, request->_rootForced);
      const Lumarin::System::ThreadState state(
         "PC -- " + (activation->_method == nullptr ? "" : activation->_method->GetName()) + " -- " +
         _sessionId + " -- " + _userName);
      const ScopedTimerLogger timer(_meters[Meters::COMPUTE_GU_REQ], "ComputeGUReq");
      _computer.ComputeGUReq(request, _filters, triggered);
      LUMARIN_LOG(GetPropCollectorLogger(), Logger::Trace, "ComputeGUReq: %1", request);
   } catch (const MethodFault::Exception& e) {
      request->Fail(e.GetFault());
   } catch (const Lumarin::Exception& e) {
      ReportFailure(request, e.GetMessage());
   } catch (...) {
      ReportFailure(request, "unknown internal error");  // what it says is for the log alone
   }
   request->_firstTime = false;
}

// Where memory runs out, the collector stays read-locked, and the next call goes on from there.
void PropertyCollectorImpl::ApplyQueuedOps(Aftermath& aftermath) {
   std::list<QueuedOp> applied;  // released after the lock
   const ScopedLock lock(_fastLock);
   for (; !_queuedOps.empty(); applied.splice(applied.end(), _queuedOps, _queuedOps.begin()))
      if (ApplyNoLock(_queuedOps.front(), aftermath))
         _processTriggered = true;
   const auto isDone = [](const Lumarin::Ref<GUReq>& request) { return request->_done; };
   std::copy_if(_guReqs.begin(), _guReqs.end(), std::back_inserter(aftermath.completed), isDone);
   _guReqs.erase(std::remove_if(_guReqs.begin(), _guReqs.end(), isDone), _guReqs.end());
   _readLocked = false;
   if (_guReqs.empty())
      _processTriggered = false;  // it was for those that are done now
   if (_processTriggered)
      aftermath.cycleAskedBy = "ApplyQueuedOps (TriggerProcessGUReqs)";
}

// Answers come last: whoever gets one finds everything done. Returns how many filter updates they had.
int PropertyCollectorImpl::Finish(const Aftermath& aftermath) {
   if (aftermath.cycleAskedBy != nullptr) {
      LUMARIN_LOG(GetPropCollectorLogger(), Logger::Trace, "%1: Session %2", aftermath.cycleAskedBy,
                  _sessionId);
      const auto addCycle = [this] {
         Lumarin::GetLasting<CycleRow>().Add(
            Lumarin::MakeFunctor(this, &PropertyCollectorImpl::ProcessGUReqs));
      };
      if (!TryStep(addCycle))
         DropRequests();
   }
   for (const QueuedOp& op : aftermath.ends)
      TryStep([&] { End(op); });
   int filterUpdates = 0;
   for (GUReq* request : aftermath.completed)
      TryStep([&] { filterUpdates += request->Answer(_meters[Meters::SET_DONE]); });
   return filterUpdates;
}

// There is no memory for the cycle that was to compute them.
void PropertyCollectorImpl::DropRequests() {
   Lumarin::RefVector<GUReq> requests;
   {
      const ScopedLock lock(_fastLock);
      requests.swap(_guReqs);
      _processTriggered = false;
   }
   for (GUReq* request : requests)
      request->Drop();
}

// Unregistering tells those who watch the object, and they take their own locks.
void PropertyCollectorImpl::End(const QueuedOp& op) {
   const ActivationScope current(op.activation);
   try {
      if (op.type == QueuedOp::DESTROY_FILTER)
         op.filter->DestroyInt();
      else
         Unregister(this);
   } catch (...) {
      LUMARIN_LOG(GetPropCollectorLogger(), Logger::Error, "Session %1 failed to unregister an object: %2",
                  _sessionId, GetExceptionText());
   }
}

}  // namespace PropertyCollectorInt
}  // namespace Tavor
