#pragma once

// The collector of one session: its filters, its pending requests and its unfinished retrievals.
//
// Requests are answered by cycles, which run on the pool: a cycle computes every pending request and answers
// those that are done. It holds no lock while it computes, so nobody waits for it; instead the collector is
// "read-locked", and whatever would change its filters or requests is queued until the computing is over.
// What must stay true:
//
// - `_fastLock` guards the fields below it, and those of the filters. It is never held while anything
//   computes, answers, logs, registers, unregisters or destroys a filter: that is left in an `Aftermath`.
// - While `_readLocked` is set, `_filters` and `_guReqs` don't change, and the requests and `_computer` are
//   the cycle's. Otherwise `_queuedOps` is empty.
// - `_processTriggered` says that a cycle is to come: it is on the pool, or the one that computes puts it
//   there. So one computes at a time, though it may begin while the last one still answers.
// - Every request is in `_guReqs`, in `_queuedOps`, or in the `Aftermath` that answers it.
// - Once `_isDestroyed` is set, no filter and no request comes in.
//
// Any thread may call everything.

#include <list>
#include <string>
#include <vector>

#include <lumarin/session.h>

#include "filter.h"
#include "request.h"
#include "retrievals.h"
#include "updateComputer.h"

namespace Tavor {
namespace PropertyCollectorInt {

class PropertyCollectorImpl : public virtual Core::PropertyCollector,
                              public virtual Lumarin::SessionObject,
                              public ManagedObjectImpl {
public:
   // For the session of the current call. A null server is the process-wide one.
   explicit PropertyCollectorImpl(AdapterServer* adapterServer);
   ~PropertyCollectorImpl() override;

   void GetFilter(Lumarin::Ref<DataArray<MoRef>>& out) override;
   void CreateFilter(FilterSpec* spec, bool partialUpdates, Lumarin::Ref<MoRef>& out) override;
   void RetrieveContents(DataArray<FilterSpec>* specSet,
                         Lumarin::Ref<DataArray<ObjectContent>>& out) override;
   // These three answer later, through the activation.
   void CheckForUpdates(const Lumarin::Optional<std::string>& version, Lumarin::Ref<UpdateSet>&) override;
   void WaitForUpdates(const Lumarin::Optional<std::string>& version, Lumarin::Ref<UpdateSet>&) override;
   void WaitForUpdatesEx(const Lumarin::Optional<std::string>& version, WaitOptions* options,
                         Lumarin::Ref<UpdateSet>&) override;
   void CancelWaitForUpdates() override;
   void RetrievePropertiesEx(DataArray<FilterSpec>* specSet, RetrieveOptions* options,
                             Lumarin::Ref<RetrieveResult>& out) override;
   void ContinueRetrievePropertiesEx(const std::string& token, Lumarin::Ref<RetrieveResult>& out) override;
   void CancelRetrievePropertiesEx(const std::string& token) override;
   void CreatePropertyCollector(Lumarin::Ref<MoRef>& out) override;
   void Destroy() override;

   void SessionClosed() override;
   void GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) override;
   void PublishCounters();

   // For its filters.
   Lumarin::System::LockableObject* GetFastLock() const { return _fastLock; }
   void DestroyFilter(FilterImpl* filter);
   // The filter was told of a change, perhaps one more of an object that it has noted already. True when the
   // caller has to call the next, after it has released the lock.
   bool NoteTriggeredNoLock(FilterImpl* filter, bool isNewObject);
   // Asks for a cycle once this thread has left the objects that it changes. If it asked earlier, the cycles
   // of all collectors that watch them would each keep a thread waiting for their locks.
   void WakeWhenUnlocked();

private:
   // A change of the filters or the requests, with the call that asked for it.
   struct QueuedOp {
      enum Type { ADD_FILTER, DESTROY_FILTER, ADD_REQUEST, CANCEL_WAIT, TIME_OUT, LEAVE, DESTROY_COLLECTOR };

      Type type;
      Lumarin::Ref<FilterImpl> filter = nullptr;
      Lumarin::Ref<GUReq> request = nullptr;
      Lumarin::Ref<Activation> activation = GetCurrentActivation();
   };

   // What is left to do when `_fastLock` has been released.
   struct Aftermath {
      const char* cycleAskedBy = nullptr;  // for the log; null when no cycle is to be put on the pool
      std::vector<QueuedOp> ends;          // of filters and of the collector
      Lumarin::RefVector<GUReq> completed;
   };

   void CheckOrWaitForUpdates(const UpdateVersion& from, int maxWaitSeconds, int maxUpdates);

   // The cycle, and the changes that it may have to put off: cycle.cpp.
   void Submit(const QueuedOp& op);
   void SubmitNoLock(const QueuedOp& op, Aftermath& aftermath);
   bool ApplyNoLock(const QueuedOp& op, Aftermath& aftermath);
   void DestroyFilterNoLock(FilterImpl* filter, Activation* activation, Aftermath& aftermath);
   void CancelWaitForUpdatesNoLock(Aftermath& aftermath);
   void TriggerProcessGUReqs(Aftermath& aftermath);
   void Wake();
   void ProcessGUReqs();
   void ComputeGUReq(GUReq* request, const FilterSet& triggered);
   void ApplyQueuedOps(Aftermath& aftermath);
   int Finish(const Aftermath& aftermath);
   void DropRequests();
   void End(const QueuedOp& op);

   const Lumarin::Ref<AdapterServer> _adapterServer;
   const std::string _sessionId;
   const std::string _userName;
   Meters _meters;
   Retrievals _retrievals;

   const Lumarin::Ref<Lumarin::System::LockableObject> _fastLock;
   bool _readLocked = false;
   bool _processTriggered = false;
   bool _isDestroyed = false;
   FilterSet _filters;
   FilterSet _triggeredFilters;        // told of a change since the last cycle began
   Lumarin::RefVector<GUReq> _guReqs;  // in the order of arrival, like the next
   std::list<QueuedOp> _queuedOps;
   UpdateComputer _computer;
};

// A further collector for the session of the current call, registered and kept in the session.
void CreateExtraPropertyCollector(AdapterServer* adapterServer, Lumarin::Ref<MoRef>& out);

}  // namespace PropertyCollectorInt
}  // namespace Tavor
