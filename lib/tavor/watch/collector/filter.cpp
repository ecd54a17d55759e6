/*
 * Collects change reports cheaply and turns them into updates later. Any thread may report a
 * change: `NoteObjects` puts the object into a set under the collector's lock and wakes the
 * collector if that is news. The cycle's thread then calls `GetUpdates`, which empties the sets
 * into the update checker and lets it compute the answer. A failure there throws the checker away,
 * and the next computation builds a new one. At the end `DropNoLock` must come before
 * `DestroyInt`, which asserts it.
 */
#include "filter.h"

#include <cstdint>

#include "sessionCollector.h"
#include "tavor/values/throwFault.h"
#include "tavor/watch/insistBriefly.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

using Lumarin::System::ScopedLock;

const char* const SOURCE = "lib/tavor/watch/collector/filter";

// Numbers the filters in the order of their making. `FilterImpl::Older` compares nothing else, so
// two filters with one number would count as the same entry in a `FilterSet`.
std::atomic<unsigned long long> sFilterCount{0};

thread_local bool sIsGUThread = false;

}  // namespace

// Markers don't nest: a second one on the same thread fails the assertion, since the inner
// destructor would clear the flag too early.
GUThreadMarker::GUThreadMarker() {
   LUMARIN_ASSERT(!sIsGUThread, "!_guThreadMarker->IsSet()", SOURCE);
   sIsGUThread = true;
}

GUThreadMarker::~GUThreadMarker() {
   sIsGUThread = false;
}

void GUThreadMarker::AssertMarked() {
   LUMARIN_ASSERT(sIsGUThread, "GUThreadMarker::IsMarked()", SOURCE);
}

// Needs a current call with a session, else `GetCaller` throws. The filter takes its own reference
// to the collector's lock, because it still has to lock after `_collector` has become null. The
// rules are built here and not at the first computation, so a bad spec fails the call that makes
// the filter.
FilterImpl::FilterImpl(PropertyCollectorImpl* collector, AdapterServer* server, FilterSpec* spec,
                       bool partialUpdates, int verHistorySize)
   : PropertyProviderMixin(MakeSessionPrivateMoId(GetCaller()->_session)),
     _number(sFilterCount++),
     _adapterServer(server),
     _partialUpdates(partialUpdates),
     _verHistorySize(verHistorySize),
     _fastLock(collector->GetFastLock()),
     _collector(collector),
     _spec(spec) {
   const Lumarin::Ref<DataArray<FilterSpec>> specs(NewDataArray(spec));
   _rules = new PropertyProviderGraph::Rules(GetCaller()->_version, specs, false);
}

FilterImpl::~FilterImpl() = default;

void FilterImpl::GetSpec(Lumarin::Ref<FilterSpec>& out) {
   Lumarin::Ref<FilterSpec> spec;
   {
      const ScopedLock lock(_fastLock);
      spec = _spec;
   }
   // `DestroyInt` has moved the spec away. A filter that is dropped but has not got that far still
   // answers.
   if (spec == nullptr)  // the call found the filter just before its end
      throw Fault::ManagedObjectNotFound::Exception(new Fault::ManagedObjectNotFound(_GetRef()));
   out = spec;
}

// A second call finds no collector and does nothing. The collector is called after the lock is
// released, through a reference that keeps it alive meanwhile.
void FilterImpl::Destroy() {
   const Lumarin::Ref<FilterImpl> alive(this);
   Lumarin::Ref<PropertyCollectorImpl> collector;
   {
      const ScopedLock lock(_fastLock);
      collector = _collector;
   }
   if (collector != nullptr)
      collector->DestroyFilter(this);
}

// The caller holds the lock. From here on `NoteObjects` refuses reports, so the sets that
// `DestroyInt` empties can't fill again.
void FilterImpl::DropNoLock() {
   _collector = nullptr;
}

void FilterImpl::DestroyInt() {
   _updateChecker = nullptr;
   Lumarin::Ref<FilterSpec> spec;  // these three are released after the lock
   ObjectSet changed, destroyed;
   Unregister(this);
   const ScopedLock lock(_fastLock);
   LUMARIN_ASSERT(_collector == nullptr, "_collector == __null", SOURCE);
   spec = std::move(_spec);
   changed.swap(_changedObjects);
   destroyed.swap(_destroyedObjects);
}

// False when the filter was dropped. Whoever changes an object tells only once, so this waits for memory.
template<class Objects>
bool FilterImpl::NoteObjects(ObjectSet& set, const Objects& objects) {
   Lumarin::Ref<PropertyCollectorImpl> sleeper;
   const auto note = [&] {
      const ScopedLock lock(_fastLock);
      if (_collector == nullptr)
         return false;
      // The size tells whether anything was new. Reporting two objects to a set of five, one of
      // them known, gives six and counts as news; reporting only known ones leaves five and does
      // not.
      const std::size_t known = set.size();
      set.insert(objects.begin(), objects.end());
      if (_collector->NoteTriggeredNoLock(this, set.size() > known))
         sleeper = _collector;
      return true;
   };
   if (!InsistBriefly(note))
      return false;
   // Done outside the lock, with a reference of its own, as the filter may have been dropped in
   // between.
   if (sleeper != nullptr)
      sleeper->WakeWhenUnlocked();
   return true;
}

void FilterImpl::NotifyChange(MoRef* object, bool destroyed) {
   const std::initializer_list<Lumarin::Ref<MoRef>> objects = {object};
   if (!NoteObjects(destroyed ? _destroyedObjects : _changedObjects, objects))
      LUMARIN_LOG(GetPropCollectorLogger(), Logger::Trace, "NotifyChange: null collector in filter: %1",
                  GetStringId());
}

void FilterImpl::NotifyMultiChange(const boost::unordered_set<Lumarin::Ref<MoRef>>& objects) {
   NoteObjects(_changedObjects, objects);
}

// What the log calls a filter that was dropped.
std::string FilterImpl::GetStringId() const {
   return Lumarin::MessageFormatter::ASPrint(
      "(0x%1, null)", Lumarin::PrintFormatter::FormatLong(reinterpret_cast<std::uintptr_t>(this), "%Lx"));
}

// Base version 0 passes the first test even after a new beginning. After `BeginAnew(7)`, 0 and 7
// pass it and 5 is refused. Without a checker that test decides alone.
bool FilterImpl::CanAnswerFrom(long long baseVersion) const {
   if (baseVersion > 0 && baseVersion < _oldestVersion)
      return false;
   return _updateChecker == nullptr || _updateChecker->CanAnswerFrom(baseVersion);
}

bool FilterImpl::HasOverflowedUpdates() const {
   return _updateChecker != nullptr && _updateChecker->HasOverflowedUpdates();
}

bool FilterImpl::GetUpdates(long long baseVersion, long long newVersion, int maxUpdates,
                            FilterUpdate* update) {
   GUThreadMarker::AssertMarked();
   try {
      // While the checker has overflowed updates, new changes stay in the sets and go over in a
      // later call. At the first computation this only empties the sets. It must precede the
      // making of the checker, so that a change reported during its reading is kept for the next
      // call.
      if (!HasOverflowedUpdates())
         HandOverChanges();
      if (_updateChecker == nullptr)
         _updateChecker = new PropertyProviderGraph::UpdateChecker(
            _adapterServer, this, _rules, _partialUpdates, _verHistorySize, newVersion);
      const bool hasChanged =
         _updateChecker->ComputeFilterUpdate(baseVersion, newVersion, maxUpdates, update);
      _objectCount.store(_updateChecker->GetObjectCount(), std::memory_order_relaxed);
      return hasChanged;
   } catch (const Fault::InvalidArgument::Exception& e) {
      BeginAnew(newVersion);
      ThrowSystemError(
         "Filter " + _GetRef()->GetId() + ": " +
         Lumarin::NarrowToType<Fault::InvalidArgument>(e.GetFault())->GetInvalidProperty().Get());
   } catch (...) {
      BeginAnew(newVersion);
      throw;
   }
}

// Needs a checker, so a `GetUpdates` that succeeded must have come before.
void FilterImpl::FlushUpdates(long long newVersion) {
   try {
      _updateChecker->FlushUpdates();
   } catch (...) {
      BeginAnew(newVersion);
      throw;
   }
}

void FilterImpl::HandOverChanges() {
   ObjectSet changed, destroyed;
   {
      const ScopedLock lock(_fastLock);
      if (_changedObjects.empty() && _destroyedObjects.empty())
         return;
      changed.swap(_changedObjects);
      destroyed.swap(_destroyedObjects);
   }
   if (_updateChecker == nullptr)
      return;  // their checker has failed; the next one reads everything
   for (const Lumarin::Ref<MoRef>& object : changed)
      _updateChecker->ProviderChanged(object, false);
   // Destroyed objects come last, so one that is in both sets ends as destroyed.
   for (const Lumarin::Ref<MoRef>& object : destroyed)
      _updateChecker->ProviderChanged(object, true);
}

// No answer has carried `version` yet, and the first that does has the next checker's part in it. Nobody
// tells the filter of changes until then, so requests that wait have to look at it once more.
void FilterImpl::BeginAnew(long long version) {
   _updateChecker = nullptr;
   _oldestVersion = version;
   _objectCount = 0;
   // Adds no object, but puts the filter among the collector's triggered ones, which is what wakes
   // the requests.
   NoteObjects(_changedObjects, ObjectSet());
}

}  // namespace PropertyCollectorInt
}  // namespace Tavor
