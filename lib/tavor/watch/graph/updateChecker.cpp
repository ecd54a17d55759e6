/*
 * Answers what has changed since a client's version, by running the graph's scheduled updates and
 * gathering what the watched objects report. Incoming changes are only scheduled;
 * ComputeFilterUpdate does the work, and updates that no longer fit wait in `_overflowedUpdates`
 * for the next call. `_recent` holds the objects with a history, sorted by last recorded version:
 * its end shows what a client missed, its beginning what may be forgotten.
 */
#include "updateChecker.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include <lumarin/panic.h>

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

long long LastVersionOf(const WatchedObject& object) {
   return object.GetHistory().GetLastFilterVersion();
}

}  // namespace

UpdateChecker::UpdateChecker(AdapterServer* server, ChangeListener* listener, Rules* rules,
                             bool partialUpdates, unsigned versionHistorySize, long long initialVersion)
   : _adapterServer(server),
     _changeListener(listener),
     _rules(rules),
     _partialUpdates(partialUpdates),
     _versionHistorySize(versionHistorySize),
     _initialVersion(initialVersion),
     _newVersion(initialVersion),
     _graph(server, rules, *this) {
   LUMARIN_ASSERT(versionHistorySize > 1, "versionHistorySize > 1",
                  "lib/tavor/propertyProviderGraph/UpdateChecker");
}

UpdateChecker::~UpdateChecker() = default;

void UpdateChecker::ProviderChanged(MoRef* object, bool destroyed) {
   _graph.ScheduleUpdate(object);
   if (WatchedObject* watched = destroyed ? _objects.Find(object->GetId()) : nullptr)
      watched->NoteDestroyed();
}

// A client from before the first computation holds nothing of this filter.
bool UpdateChecker::CanAnswerFrom(long long baseVersion) const {
   // Once an object last in view at version 12 is forgotten, a client at 12 could not be told that
   // it left; one at 13 can be answered.
   return baseVersion < _initialVersion || baseVersion > _lastForgottenVersion;
}

bool UpdateChecker::ComputeFilterUpdate(long long baseVersion, long long newVersion, int maxObjectUpdates,
                                        FilterUpdate* update) {
   _baseVersion = baseVersion;
   _newVersion = newVersion;
   _maxObjectUpdates = maxObjectUpdates;
   _result = update;
   // Leftovers go out before new work, and then no history is searched: `_historical` may still
   // hold what an earlier call found but did not reach.
   if (HasOverflowedUpdates())
      ForwardOverflowedUpdates();
   else
      IdentifyHistoricalUpdates();
   // Goes round again for successors only while the answer is empty; otherwise they are left for a
   // later call.
   do {
      while (!HasOverflowedUpdates() && _graph.DoNextUpdate()) {
      }
      if (HasOverflowedUpdates())
         break;
      // Must come before the discarding, which could destroy objects that `_historical` points to.
      ResolveHistoricalUpdates();
      DiscardStaleObjects();
   } while (TakeOnSuccessors() && update->GetObjectSet()->IsEmpty() && update->GetMissingSet()->IsEmpty());
   _result = nullptr;
   // The last in `_recent` has the highest version, so it alone tells whether a state was recorded
   // at `newVersion`.
   return !_recent.empty() && LastVersionOf(_recent.back()) == newVersion;
}

// Works off what is scheduled without giving an answer; overflowed updates are dropped, older ones
// too.
void UpdateChecker::FlushUpdates() {
   while (_graph.DoNextUpdate()) {
   }
   ResolveHistoricalUpdates();
   TakeOnSuccessors();
   _overflowedUpdates.Clear();
}

NodeHelper* UpdateChecker::MakeNodeHelper(const Graph&, MoRef* object, const NodeType& nodeType,
                                          bool isRoot) {
   // A released object stays known while its history is kept, so one that comes back goes on with
   // its old entry.
   if (WatchedObject* known = _objects.Find(object->GetId())) {
      LUMARIN_ASSERT(known->IsReleased(), "helper->_isReleased",
                     "lib/tavor/propertyProviderGraph/UpdateChecker");
      known->Reuse(object, nodeType);
      return known;
   }
   WatchedObject& watched = _objects.Insert(std::make_unique<WatchedObject>(*this, object, nodeType, isRoot));
   _objectCount.store(_objects.GetSize(), std::memory_order_relaxed);
   return &watched;
}

// It is not in `_recent`.
void UpdateChecker::Discard(WatchedObject& object) {
   _lastForgottenVersion = std::max(_lastForgottenVersion, object.GetHistory().GetLastVersionInView());
   _objects.Erase(object);
   _objectCount.store(_objects.GetSize(), std::memory_order_relaxed);
}

// Right before it records a state.
void UpdateChecker::MoveToNewest(WatchedObject& object) {
   if (!object.GetHistory().IsEmpty()) {
      // The cursor must leave the element before it is erased. If it then stands at the end, it
      // steps back below onto the object just added, which the discarding would otherwise never
      // reach.
      const RecentList::iterator place = _recent.iterator_to(object);
      if (place == _discardCursor)
         ++_discardCursor;
      _recent.erase(place);
   }
   _recent.push_back(object);
   if (_discardCursor == _recent.end())
      --_discardCursor;
}

void UpdateChecker::AppendObjectUpdate(ObjectUpdate* update) {
   if (IsResultFull())
      _overflowedUpdates.Push(update);
   else
      _result->GetObjectSet()->Append(update);
}

void UpdateChecker::AppendMissingObject(MoRef* object) {
   _result->GetMissingSet()->Append(
      new Core::PropertyCollector::MissingObject(object, new Fault::ManagedObjectNotFound(object)));
}

void UpdateChecker::ForwardOverflowedUpdates() {
   while (HasOverflowedUpdates() && !IsResultFull())
      _result->GetObjectSet()->Append(_overflowedUpdates.Take());
}

// Finds what other answers have told since the client's version. Objects in view are read again for it.
void UpdateChecker::IdentifyHistoricalUpdates() {
   RecentList::iterator object = _recent.end();
   // With last versions 3, 5, 8 and 9 and a client at 5, this stops at 8, so the last two are
   // looked at.
   while (object != _recent.begin() && LastVersionOf(*std::prev(object)) > _baseVersion)
      --object;
   for (; object != _recent.end(); ++object) {
      if (object->GetHistory().GetLastStatus() == VersionHistory::IN_VIEW) {
         _graph.ScheduleUpdate(object->GetObject());
      } else {
         object->MarkHistorical();
         _historical.push_back(&*object);
      }
   }
}

void UpdateChecker::ResolveHistoricalUpdates() {
   for (WatchedObject* object : std::exchange(_historical, {}))
      if (object->IsHistorical())
         object->LockUpdateStatus();
}

void UpdateChecker::DiscardStaleObjects() {
   // With a history of 10 and new version 25, this passes objects last recorded at 15 or before.
   // Those not released stay behind the cursor until a new state moves them to the end.
   while (_discardCursor != _recent.end() &&
          LastVersionOf(*_discardCursor) <= _newVersion - _versionHistorySize) {
      WatchedObject& object = *_discardCursor++;
      if (object.IsReleased()) {
         _recent.erase(_recent.iterator_to(object));
         Discard(object);
      }
   }
}

// False when there are none. The clients have heard that the old objects left. The listener is told of the
// new ones, since perhaps nothing else changes that would bring it to look.
bool UpdateChecker::TakeOnSuccessors() {
   // Emptied first, so that a successor added meanwhile waits for the next round and cannot
   // disturb the loop.
   const Lumarin::RefVector<MoRef> successors = std::exchange(_successors, {});
   for (MoRef* successor : successors) {
      _graph.Replace(successor);
      _changeListener->NotifyChange(successor, false);
   }
   return !successors.empty();
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
