#include <tavor/propertyCache.h>

#include <list>
#include <optional>

#include <lumarin/lock.h>

#include "cacheLog.h"
#include "linkedCopy.h"
#include "pathUpdate.h"
#include "tavor/soap/text.h"
#include "tavor/values/idHash.h"
#include "tavor/values/pathParts.h"
#include "tavor/watch/valueAtPath.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;
using Lumarin::System::ScopedLock;
typedef Core::PropertyCollector::Change Change;
typedef Core::PropertyCollector::ObjectUpdate ObjectUpdate;

struct Cached {
   ~Cached() { Set(nullptr); }
   void Set(Any* newValue) {
      const Ref<Any> old = std::exchange(value, newValue);
      holdsLinks.reset();
      UnsetLastLinks(old);
   }

   Ref<Any> value;                  // null for a property that is known to be unset
   std::optional<bool> holdsLinks;  // set by the first request for a copy
};
typedef boost::unordered_map<std::string, Cached> Properties;  // by name

// Takes changes out of an array and puts others in their places, all at once when it goes: one by one, that
// would cost the square of the length. Until then the array's indexes hold.
class ChangeSetEdit {
public:
   explicit ChangeSetEdit(DataArray<Change>* changes) : _changes(changes) {}
   ChangeSetEdit(const ChangeSetEdit&) = delete;
   ~ChangeSetEdit() {
      if (!_removed.empty())
         Commit();
   }

   // For a change that changes nothing: its value isn't needed any more.
   void Remove(int index) {
      TakeOut(index);
      _unneeded.push_back(_changes->GetAt(index)->GetVal());
   }

   // In the order of the indexes.
   void Replace(int index, Lumarin::RefVector<Change> replacements) {
      TakeOut(index);
      for (Ref<Change>& change : replacements)
         _inserted.emplace_back(index, std::move(change));
   }

private:
   void TakeOut(int index) {
      _removed.resize(_changes->GetLength());
      _removed[index] = true;
   }

   void Commit() {
      Lumarin::RefVector<Change> edited;
      auto inserted = _inserted.begin();
      for (int i = 0; i < _changes->GetLength(); i++) {
         for (; inserted != _inserted.end() && inserted->first == i; ++inserted)
            edited.push_back(std::move(inserted->second));
         if (!_removed[i])
            edited.push_back(_changes->GetAt(i));
      }
      _changes->Clear();
      for (Change* change : edited)
         _changes->Append(change);
      for (Any* value : _unneeded)
         UnsetLastLinks(value);
   }

   DataArray<Change>* const _changes;
   std::vector<bool> _removed;
   Lumarin::RefVector<Any> _unneeded;
   std::vector<std::pair<int, Ref<Change>>> _inserted;
};

// The changes of parts that say what the change of a whole property says. None when a part can't be found.
Lumarin::RefVector<Change> SplitChange(MoRef* object, ManagedProperty* property, Change* whole,
                                       const PropertyDiffSet& diffs) {
   const std::pair<const std::deque<PropertyPath>&, Change::Op> lists[] = {
      {diffs.added, Change::Op::Add},
      {diffs.deleted, Change::Op::Remove},
      {diffs.modified, Change::Op::Assign}};
   Logger* const logger = GetPropCacheLogger();
   LUMARIN_LOG(logger, Logger::Trace, "Replacing change %1:%2 with:", object->GetId(), whole->GetName());
   Lumarin::RefVector<Change> parts;
   PathWalks walks;
   for (const auto& [paths, op] : lists) {
      for (const PropertyPath& path : paths) {
         Ref<Any> value;
         if (op != Change::Op::Remove &&
             !ExtractValueAtPropertyPath(whole->GetVal(), property, path, value, &walks)) {
            LUMARIN_LOG(logger, Logger::Warning, "Failed to find path %1 (%2) in %3:%4:\n%5", path,
                        static_cast<int>(op), object->GetId(), whole->GetName(),
                        PrintProperty(object, path, whole->GetVal()));
            LUMARIN_LOG(logger, Logger::Warning, "Sending full property update.");
            return {};
         }
         parts.push_back(new Change(path, op, value));
         LUMARIN_LOG(logger, Logger::Trace, "%1", ShowChange(object, parts.back()));
      }
   }
   return parts;
}

// Batches come from outside: whatever they hold or lack ends in an exception at worst.
template<class T>
T* Require(T* part, const char* name) {
   if (part == nullptr)
      throw Lumarin::TypeMismatchException(std::string("Missing in a batch of updates: ") + name);
   return part;
}

class PropertyCacheImpl : public virtual PropertyCache, public Lumarin::System::LockableObjectImpl {
public:
   explicit PropertyCacheImpl(bool coarse) : _coarse(coarse) {}

   void ApplyUpdates(Ref<DataArray<ObjectUpdate>>& updates) override;
   void GetAnyProperty(const std::string& moId, const std::string& propName, Ref<Any>& result) override;

   void AddFilter(Lumarin::Functor<void, Any*>& filter) override {
      if (!filter.IsSet())
         throw Lumarin::InvalidArgumentException("filter");
      const ScopedLock lock(this);
      _filters.push_back(filter);
   }

private:
   // One object's update, while it is applied.
   struct Subject {
      MoRef* object;
      Properties& properties;
      DataArray<Change>* changes;
      LinkTargetsOfValues& linkTargets;  // of the batch
      ChangeSetEdit edit{changes};
      std::vector<int> deferred{};
   };

   // These expect the lock held.
   void ApplyChanges(MoRef* object, DataArray<Change>* changes, LinkTargetsOfValues& linkTargets);
   void ApplyWholeChange(Subject& subject, int index);
   void FindDifferences(MoRef* object, ManagedProperty* property, Any* cached, Any* value);
   void TryPartialChange(Subject& subject, int index);
   void RetryPartialChange(Subject& subject, int index);
   PathUpdate ProcessPartialUpdate(Subject& subject, Change* change);
   void RunFilters(Any* value) {
      for (const Lumarin::Functor<void, Any*>& filter : _filters)
         filter(value);
   }

   Logger* const _logger = GetPropCacheLogger();

   // Guarded by the lock.
   boost::unordered_map<std::string, Properties, IdHash> _objects;  // by id
   bool _coarse;
   std::list<Lumarin::Functor<void, Any*>> _filters;
   PropertyDiffSet _diffs;  // of the change at hand; kept because even an empty one takes six allocations
};

void PropertyCacheImpl::ApplyUpdates(Ref<DataArray<ObjectUpdate>>& updates) {
   if (updates == nullptr)
      return;
   const Lumarin::Service::HeldLog heldLog;
   const ScopedLock lock(this);
   LinkTargetsOfValues linkTargets;
   std::vector<MoRef*> leaving;
   for (int i = 0; i < updates->GetLength(); i++) {
      ObjectUpdate* update = Require(updates->GetAt(i), "update");
      MoRef* object = Require(update->GetObj(), "obj");
      if (update->GetKind() == ObjectUpdate::Kind::Leave)
         leaving.push_back(object);
      else
         ApplyChanges(object, update->GetChangeSet(), linkTargets);
   }
   linkTargets.clear();  // before the values
   for (MoRef* object : leaving) {
      _objects.erase(object->GetId());
      LUMARIN_LOG(_logger, Logger::Trace, "Removed %1", object->GetId());
   }
}

void PropertyCacheImpl::ApplyChanges(MoRef* object, DataArray<Change>* changes,
                                     LinkTargetsOfValues& linkTargets) {
   Subject subject = {object, _objects[object->GetId()], changes, linkTargets};
   for (int i = 0; i < changes->GetLength(); i++) {
      if (Require(changes->GetAt(i), "change")->GetName().find_first_of(".[") == std::string::npos)
         ApplyWholeChange(subject, i);
      else
         TryPartialChange(subject, i);
   }
   for (int index : subject.deferred)
      RetryPartialChange(subject, index);
}

void PropertyCacheImpl::ApplyWholeChange(Subject& subject, int index) {
   Change* const change = subject.changes->GetAt(index);
   const PropertyPath& name = change->GetName();
   const std::string& id = subject.object->GetId();
   if (change->GetOp() != Change::Op::Assign)
      RefusePath(name);
   ManagedProperty* property = subject.object->GetMoType()->GetProperty(name);
   if (property == nullptr)
      RefusePath(name);
   Ref<Any> value = change->GetVal();
   ConvertToDeclaredKind(property->GetType(), property->GetVersion(), value);
   change->SetVal(value);
   RunFilters(value);

   Cached& cached = subject.properties[name];
   FindDifferences(subject.object, property, cached.value, change->GetVal());
   const std::size_t count = _diffs.added.size() + _diffs.deleted.size() + _diffs.modified.size();
   if (count == 0) {
      LUMARIN_LOG(_logger, Logger::Trace, "Property %1:%2 unchanged, ignoring", id, name);
      return subject.edit.Remove(index);
   }
   const bool differsAsAWhole = count == 1 && !_diffs.modified.empty() && _diffs.modified.front() == name;
   if (_coarse && !differsAsAWhole) {
      Lumarin::RefVector<Change> parts = SplitChange(subject.object, property, change, _diffs);
      if (!parts.empty())
         subject.edit.Replace(index, std::move(parts));
   }
   subject.linkTargets.erase(cached.value);
   cached.Set(change->GetVal());
   LUMARIN_LOG(_logger, Logger::Trace, "Updated whole property %1:%2 (%3):\n%4", id, name, GetOpTag(change),
               PrintProperty(subject.object, name, cached.value));
}

void PropertyCacheImpl::FindDifferences(MoRef* object, ManagedProperty* property, Any* cached, Any* value) {
   try {
      DiffManagedProperty(property, cached, value, _diffs.added, _diffs.deleted, _diffs.modified, nullptr);
   } catch (const Lumarin::TypeMismatchException&) {
      if (property->IsLink() && AreEqualAnys(cached, value))  // the keys of what it leads to
         return;
      if (!property->IsLink())
         LUMARIN_LOG(_logger, Logger::Error, "Failed to diff %1:%2, had %3, got %4", object->GetId(),
                     property->GetName(), cached->_GetType()->GetName(), value->_GetType()->GetName());
      _diffs.modified.push_back(property->GetName());
   }
}

void PropertyCacheImpl::TryPartialChange(Subject& subject, int index) {
   Change* const change = subject.changes->GetAt(index);
   const std::string& id = subject.object->GetId();
   if (!std::exchange(_coarse, true))
      LUMARIN_LOG(_logger, Logger::Trace, "Enabling coarse conversion algorithm (%1:%2)", id,
                  change->GetName());
   const PathUpdate outcome = ProcessPartialUpdate(subject, change);
   if (!outcome.error.empty()) {
      LUMARIN_LOG(_logger, Logger::Trace, "Failed update for %1:%2, deferring.  Error: %3", id,
                  change->GetName(), outcome.error);
      subject.deferred.push_back(index);
   } else if (!outcome.changed) {
      LUMARIN_LOG(_logger, Logger::Trace, "Partial property %1:%2 unchanged, ignoring", id,
                  change->GetName());
      subject.edit.Remove(index);
   }
}

void PropertyCacheImpl::RetryPartialChange(Subject& subject, int index) {
   Change* const change = subject.changes->GetAt(index);
   const std::string& id = subject.object->GetId();
   const PathUpdate outcome = ProcessPartialUpdate(subject, change);
   if (!outcome.error.empty()) {
      LUMARIN_LOG(_logger, Logger::Error, "Failed to apply partial update on %1:\n%2\nerror: %3", id,
                  ShowChange(subject.object, change), outcome.error);
      RefusePath(change->GetName());
   }
   if (!outcome.changed) {
      LUMARIN_LOG(_logger, Logger::Trace, "Retried property %1:%2 unchanged, ignoring", id,
                  change->GetName());
      subject.edit.Remove(index);
   }
}

PathUpdate PropertyCacheImpl::ProcessPartialUpdate(Subject& subject, Change* change) {
   MoRef* const object = subject.object;
   const PropertyPath& path = change->GetName();
   const PropertyPath name = path.PrefixPath(0);
   const auto found = subject.properties.find(name);
   if (found == subject.properties.end() || found->second.value == nullptr) {
      LUMARIN_LOG(_logger, Logger::Error, "Failed to apply partial update for property %1: %2", name,
                  found == subject.properties.end() ? "no original value in cache"
                                                    : "original value in cache is empty");
      RefusePath(path);
   }
   if (change->GetOp() == Change::Op::IndirectRemove) {
      LUMARIN_LOG(_logger, Logger::Trace, "Ignoring indirectRemove for %1:%2", object->GetId(), path);
      return {};
   }

   Any* const value = found->second.value;
   found->second.holdsLinks.reset();
   PathUpdate outcome;
   try {
      outcome = ApplyPropertyPathUpdate(object, value, change, subject.linkTargets);
   } catch (const Core::InvalidProperty::Exception&) {
      LUMARIN_LOG(_logger, Logger::Error, "Update referred to unknown property: %1:%2.%3",
                  object->GetMoType()->GetName(), object->GetId(), path);
      throw;
   }
   if (!outcome.error.empty())
      return {false, "Failed to apply property path update: " + outcome.error};
   if (!_filters.empty())
      subject.linkTargets.erase(value);  // they may edit the value
   RunFilters(value);
   LUMARIN_LOG(_logger, Logger::Trace, "Applied partial update to property %1:%2 (%3):\n%4", object->GetId(),
               path, GetOpTag(change), PrintProperty(object, path, value));
   return outcome;
}

void PropertyCacheImpl::GetAnyProperty(const std::string& moId, const std::string& propName,
                                       Ref<Any>& result) {
   const Ref<Any> previous = std::move(result);  // released after the lock; the names may stand in it
   const Lumarin::Service::HeldLog heldLog;
   const ScopedLock lock(this);
   const auto object = _objects.find(moId);
   if (object == _objects.end()) {
      LUMARIN_LOG(_logger, Logger::Trace, "Failed to find moid: %1", moId);
      return;
   }
   const auto property = object->second.find(propName);
   if (property == object->second.end()) {
      LUMARIN_LOG(_logger, Logger::Trace, "Failed to find property: %1.%2", moId, propName);
   } else if (auto& [value, holdsLinks] = property->second; value != nullptr) {
      if (!holdsLinks)
         holdsLinks = HoldsLink(value);
      result = *holdsLinks ? CopyWithLinks(value) : Ref<Any>(value->_Clone());
   }
}

}  // namespace

void CreatePropertyCache(bool coarse, Ref<PropertyCache>& result) {
   result = new PropertyCacheImpl(coarse);
}

}  // namespace Tavor
