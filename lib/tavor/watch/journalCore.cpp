/*
 * Records which properties of an object changed and under which version, keeps the values of some
 * top-level properties, and tells the registered listeners. Changes are noted under `_curVersion`;
 * a snapshot closes that version and returns its number, from which a client later asks what has
 * changed. Where the history can't tell, everything counts as changed. A journal shares its mutex
 * with others, so listeners are called, and dropped values released, only when it is free again.
 * The private helpers expect their caller to hold it.
 */
#include <tavor/journalCore.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <exception>
#include <mutex>

#include "journalHistory.h"
#include "pathsBelow.h"

namespace Tavor {
namespace Detail {
namespace {

typedef PropertyJournal Journal;
using Lumarin::Ref;

// Each mutex has 64 bytes to itself, so that threads at neighbouring stripes don't slow each other
// down.
struct alignas(64) LockStripe {
   std::mutex mutex;
};
std::array<LockStripe, 251> lockStripes;  // a prime, so that objects of any size use them all

// Two journals may get the same mutex, and it isn't recursive: whoever holds one journal's lock
// must not take another's.
std::mutex& GetLock(const JournalCore* journal) {
   return lockStripes[reinterpret_cast<std::uintptr_t>(journal) / sizeof(void*) % lockStripes.size()].mutex;
}

// Whether one of the paths begins with this top-level property.
bool Touches(const PropertySet& properties, const PropertyPath& property) {
   // The first path not before `property` may share only its letters: `configIssue` begins with
   // `config`, but is another property. So the steps of the path are compared next, and at last
   // the two ranges below the property are looked up.
   const auto first = properties.lower_bound(property);
   if (first == properties.end() || first->compare(0, property.size(), property) != 0)
      return false;
   if (first->IsPrefix(property))
      return true;
   const auto below = FindBelow(properties, property);
   return below[0].first != below[0].second || below[1].first != below[1].second;
}

// Where a listener stands in a sorted list, or belongs.
template<class Listeners>
auto FindPlace(Listeners& listeners, ChangeListener* listener) {
   // `std::less` orders any two pointers, which `<` doesn't promise for unrelated objects.
   return std::partition_point(listeners.begin(), listeners.end(), [=](const auto& other) {
      return std::less<ChangeListener*>()(other.listener, listener);
   });
}

}  // namespace

struct JournalCore::Contents {
   JournalHistory history;
   PropValueSet values;
};

// Holds the journal's lock, and keeps for afterwards what must not happen under it.
class JournalCore::Access {
public:
   explicit Access(const JournalCore* journal) : _lock(GetLock(journal)) {}

   // These two are declared before the lock and so destroyed after it: what they hold is let go
   // when the mutex is free.
   JournalLog log;
   Lumarin::RefVector<Any> droppedValues;

private:
   const PropertyJournalSetting& _setting = GetPropertyJournalSetting();  // the first use reads, and may log
   const std::lock_guard<std::mutex> _lock;
};

// Defined here because the owning pointer can delete `Contents` only where that type is complete.
JournalCore::JournalCore() = default;
JournalCore::~JournalCore() = default;

JournalCore::Contents& JournalCore::GetContents() {
   if (!_contents)
      _contents = std::make_unique<Contents>();
   return *_contents;
}

// An empty `_listener` means that there are no listeners at all, since `UnregisterChangeListener`
// refills it from the others. That is why the other methods test this slot alone.
template<class Visit>
void JournalCore::ForEachListener(const Visit& visit) {
   if (_listener.listener)
      visit(_listener);
   if (_moreListeners)
      std::for_each(_moreListeners->begin(), _moreListeners->end(), visit);
}

// Only the address of `properties` is kept, so the set must stay valid until the listener is
// unregistered or registered with another. A listener stands here once: registering it again just
// replaces its properties.
void JournalCore::RegisterChangeListener(ChangeListener* listener, const PropertySet& properties) {
   // Declared before the lock, so that an entry swapped out of the first slot is destroyed after
   // the unlocking.
   Listener added{listener, &properties};
   const std::lock_guard<std::mutex> lock(GetLock(this));
   _isIdle = false;
   if (!_listener.listener || _listener.listener == listener) {
      std::swap(_listener, added);
      return;
   }
   if (!_moreListeners)
      _moreListeners = std::make_unique<std::vector<Listener>>();
   const auto place = FindPlace(*_moreListeners, listener);
   if (place != _moreListeners->end() && place->listener == listener)
      place->properties = &properties;
   else
      _moreListeners->insert(place, std::move(added));
}

void JournalCore::UnregisterChangeListener(ChangeListener* listener) {
   Listener removed;
   const std::lock_guard<std::mutex> lock(GetLock(this));
   if (_listener.listener == listener)
      std::swap(_listener, removed);
   if (!_moreListeners)
      return;
   if (!_listener.listener) {
      // Moving the last one leaves the rest sorted for `FindPlace`.
      _listener = std::move(_moreListeners->back());
      _moreListeners->pop_back();
   } else if (const auto place = FindPlace(*_moreListeners, listener);
              place != _moreListeners->end() && place->listener == listener) {
      std::swap(*place, removed);
      _moreListeners->erase(place);
   }
   if (_moreListeners->empty())
      _moreListeners.reset();
}

// The listeners are taken out under the lock, so a second call finds none to tell. They are called
// without it, or a call back into this journal would block. Which properties they registered for
// doesn't matter here.
void JournalCore::NotifyDestroyed(MoRef* object) {
   std::unique_lock<std::mutex> lock(GetLock(this));
   const Listener first = std::exchange(_listener, {});
   const std::unique_ptr<std::vector<Listener>> others = std::move(_moreListeners);
   lock.unlock();
   if (first.listener)
      first.listener->NotifyChange(object, true);
   if (others)
      for (const Listener& other : *others)
         other.listener->NotifyChange(object, true);
}

// Without `values`, those of the changed properties are dropped.
template<class Changes>
void JournalCore::RecordAndNotify(MoRef* object, const Changes& changes, const PropValueSet* values) {
   // Neighbours with the same top-level name are merged: `a.b`, `a.c` and `d` give `a` and `d`.
   boost::container::small_vector<PropertyPath, 1> properties;
   for (const auto& [path, op] : changes)
      if (properties.empty() || properties.back() != GetTopLevelName(path))
         properties.push_back(std::string(GetTopLevelName(path)));

   // Holds references, because a listener may be unregistered by another thread between the
   // unlocking and its call.
   boost::container::small_vector<Ref<ChangeListener>, 4> concerned;
   std::exception_ptr failure;
   try {
      Access access(this);
      // The values come first: they are replaced, or dropped as stale, even when nobody listens
      // and the history is given up just below.
      if (values)
         UpdateValuesInt(*values, access);
      else
         for (const PropertyPath& property : properties)
            DropValue(property, access);
      if (!_listener.listener && !changes.empty())
         return Forget();
      // Collected before anything is recorded, so that they are known if the recording throws
      // halfway.
      ForEachListener([&](const Listener& each) {
         const auto isWanted = [&](const PropertyPath& name) { return Touches(*each.properties, name); };
         if (std::any_of(properties.begin(), properties.end(), isWanted))
            concerned.push_back(each.listener);
      });
      for (const auto& [path, op] : changes)
         RecordOpInt(op, path, access);
   } catch (...) {
      failure = std::current_exception();  // some of it is recorded, and must be told
   }
   for (ChangeListener* listener : concerned)
      listener->NotifyChange(object, false);
   if (failure)
      std::rethrow_exception(failure);
}

void JournalCore::RecordAndNotifyChange(MoRef* object, const PropertyPath& path, OpType op) {
   path.LastPos();  // refuses a malformed path
   RecordAndNotify(object, std::array{std::pair<const PropertyPath&, OpType>(path, op)}, nullptr);
}

// Values and history change under one lock, so no reader sees the one without the other. A changed
// property that `values` doesn't name keeps the value it has here.
void JournalCore::CommitChangesAndNotify(MoRef* object, const ChangeMap& changes,
                                         const PropValueSet& values) {
   RecordAndNotify(object, changes, &values);
}

// Drops the value and records the change, but calls no listener.
void JournalCore::RecordOp(OpType op, const PropertyPath& path) {
   Access access(this);
   DropValue(path, access);
   RecordOpInt(op, path, access);
}

void JournalCore::RecordInvalidate() {
   // Outlives the `Access` below, so that the values are destroyed without the lock.
   PropValueSet dropped;
   Access access(this);
   if (_contents)
      dropped.swap(_contents->values);
   RecordOpInt(Journal::OP_ASSIGN, PropertyPath(), access);
}

void JournalCore::RecordOpInt(OpType op, const PropertyPath& path, Access& access) {
   // Even if nothing enters the history, the next snapshot has to return a new number, or a client
   // would believe itself up to date.
   _snapped = false;
   if (path.empty()) {
      access.log.Trace("[RecordOpInt] propPath empty; _journalEntries.clear()");
      return Forget();
   }
   if (!_listener.listener) {
      access.log.Trace("[RecordOpInt] %1 _listeners.empty(), RETURN", path);
      return Forget();
   }
   JournalHistory& history = GetContents().history;
   // A full history is given up as a whole. Clients with older versions then get all their
   // properties as changed.
   if (history.Size() >= static_cast<unsigned long long>(GetPropertyJournalSetting().journalMaxChange)) {
      access.log.Trace("Clearing journal: Unbounded growth detected during RecordOp: %1, %2", op, path);
      Forget();
      _curVersion++;
      return;
   }
   if (!history.Record(op, path, _curVersion, access.log))
      return;
   // One item more or less also changes the length: for an item of `a.list`, `a.list.length` is
   // recorded too. That is neither an add nor a remove, so the recursion ends there.
   if (op == Journal::OP_ADD || op == Journal::OP_REMOVE)
      RecordOpInt(Journal::OP_DERIVED_CHANGE, path.Parent() + ".length", access);
   if (!history.Prune(_curVersion, access.log))
      Forget();
}

// From now on, all that an earlier version knew may have changed.
void JournalCore::Forget() {
   if (_contents)
      _contents->history.Clear();
   _emptiedVersion = _curVersion;
   _snapped = false;
   // The journal is idle with no listener, no value and no snapshot since the last change. A
   // registration, a new value or a snapshot ends that.
   if (!_listener.listener && (!_contents || _contents->values.empty()))
      _isIdle = true;
}

// Whether the history knows what happened since that version.
bool JournalCore::Remembers(long long since) const {
   // Emptied at 6 and now at 9, it can answer from 6 to 9, but not from 5, whose later changes are
   // lost, nor from 12, which it never reached. An empty history answers for no version.
   return _emptiedVersion <= since && since <= _curVersion && _contents && _contents->history.Size() > 0;
}

const PropValueSet::value_type* JournalCore::FindValue(const PropertyPath& path) const {
   if (!_contents || _contents->values.empty())
      return nullptr;
   // Values are kept by top-level name, so `config.hardware` finds that of `config`. The pointer
   // is good only under the lock and until the values change.
   const auto found = _contents->values.find(std::string(GetTopLevelName(path)));
   return found == _contents->values.end() ? nullptr : &*found;
}

void JournalCore::DropValue(const PropertyPath& path, Access& access) {
   if (const auto* kept = FindValue(path)) {
      // The reference put aside here keeps the erasure from destroying the value under the lock.
      // The key is copied because it lies in the entry being erased.
      access.droppedValues.push_back(kept->second.value);
      _contents->values.erase(std::string(kept->first));
   }
}

void JournalCore::GetValues(const PropertySet& properties, PropValueSet& values) {
   const std::lock_guard<std::mutex> lock(GetLock(this));
   for (const PropertyPath& path : properties)
      if (const auto* kept = FindValue(path))
         values.insert(*kept);
}

void JournalCore::UpdateValues(const PropValueSet& values) {
   Access access(this);
   UpdateValuesInt(values, access);
}

void JournalCore::UpdateValuesInt(const PropValueSet& values, Access& access) {
   for (const auto& [name, value] : values) {
      _isIdle = false;
      // For a new name this creates an empty entry first, and puts that aside like an old value.
      access.droppedValues.push_back(std::exchange(GetContents().values[name], value).value);
   }
}

long long JournalCore::GetChangeMap(long long since, const PropertySet& properties, bool partial,
                                    ChangeMap& changes, PropValueSet& values) {
   Access access(this);
   // What the caller's map already held under the name is put aside too, to be released without
   // the lock.
   const auto attachValue = [&](const PropertyPath& path) {
      if (const auto* kept = FindValue(path))
         access.droppedValues.push_back(std::exchange(values[kept->first], kept->second).value);
   };
   if (!Remembers(since)) {
      // Without a usable history the version alone can still show that nothing has happened since
      // the client's snapshot. Otherwise every requested property is reported as changed, with its
      // value if one is kept.
      if (SnapInt() == since)
         return since;
      for (const PropertyPath& path : properties) {
         changes.insert_or_assign(changes.end(), path, Journal::OP_INDIRECT_CHANGE);
         attachValue(path);
      }
      return SnapInt();
   }
   if (since == _curVersion)
      return since;
   bool hasChanged = false;
   for (const PropertyPath& path : properties) {
      if (_contents->history.GetChanges(since, path, partial, changes, access.log)) {
         attachValue(path);
         hasChanged = true;
      }
   }
   // If only other properties have changed, the client keeps its old number: asking from 5, it
   // gets 5 back, and asks from 5 again next time. So no version is closed for nothing.
   return hasChanged ? SnapInt() : since;
}

bool JournalCore::HasChanged(long long since, const PropertySet& properties) {
   Access access(this);
   if (since > _curVersion)
      access.log.Add(JournalLog::Logger::Warning, "[HasChanged](base%1, cur%2): Detected possible moId reuse",
                     since, _curVersion);
   // True may mean only that the history can't tell. Unlike `GetChangeMap`, this closes no
   // version.
   if (!Remembers(since))
      return true;
   if (since == _curVersion) {
      access.log.Trace("[HasChanged](base%1, cur%2): base == cur; return TRUE", since, _curVersion);
      return true;
   }
   return std::any_of(properties.begin(), properties.end(), [&](const PropertyPath& path) {
      return _contents->history.MayHaveChanged(since, path);
   });
}

long long JournalCore::Snap() {
   const std::lock_guard<std::mutex> lock(GetLock(this));
   return SnapInt();
}

long long JournalCore::SnapInt() {
   // With `_curVersion` at 5 and a change noted under it, this moves on to 6 and returns 5. Asked
   // again with no change between, it returns 5 once more; a change now goes under 6, and the next
   // snapshot returns 6.
   if (!_snapped) {
      _curVersion++;
      _snapped = true;
      if (_isIdle)
         _isIdle = false;
   }
   return _curVersion - 1;
}

void JournalCore::GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) {
   JournalHistory::Stats stats;
   long long listeners = 0;
   {
      // The numbers are copied under the lock, and the builder is called without it.
      const std::lock_guard<std::mutex> lock(GetLock(this));
      if (_contents)
         stats = _contents->history.GetStats();
      ForEachListener([&](const Listener&) { listeners++; });
   }
   builder.BeginGroup("PropertyJournal");
   builder.Add("NumJournalEntries", stats.entries);
   builder.Add("TotalEntryVersions", stats.versions);
   builder.Add("TotalSize", stats.bytes);
   builder.Add("Listeners", listeners);
   builder.Add("Overflows", stats.overflows);
   builder.EndGroup();
}

}  // namespace Detail
}  // namespace Tavor
