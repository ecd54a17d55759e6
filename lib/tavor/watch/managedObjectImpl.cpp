// The recording side of served objects. providerQueries.cpp has the reading side.

#include <tavor/managedObjectImpl.h>

#include <mutex>

#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <qadel/core/faults.h>
#include "insistBriefly.h"
#include "pathsBelow.h"
#include "propertyReader.h"
#include "settings.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;
typedef PropertyJournal::ChangeMap ChangeMap;

const char* const SOURCE = "lib/tavor/propertyProvider";

// Keys come from clients, and a journal keeps each path with all those above it.
const std::size_t LONGEST_PATH = 2000;

std::mutex firstReferenceLock;  // guards `_moId` of all objects

// The operations that this thread records for one comparison. Each listener is told once of them all.
struct Comparison {
   // Use it as a local variable: the destructor puts `outer` back, which is right only if
   // comparisons end on their own thread in the reverse order of their start. `changes` has to
   // outlive it.
   Comparison(const PropertyProviderMixin* object, ChangeMap& changes) : object(object), changes(changes) {}
   Comparison(const Comparison&) = delete;
   ~Comparison() { current = outer; }

   const PropertyProviderMixin* const object;
   ChangeMap& changes;
   const Comparison* const outer = std::exchange(current, this);

   // One per thread, so that operations recorded meanwhile by other threads do not end up in this
   // comparison's map.
   static thread_local const Comparison* current;
};
thread_local const Comparison* Comparison::current = nullptr;

// The path, or the lowest above it that is not too long.
std::string_view Shorten(const PropertyPath& path) {
   if (path.size() <= LONGEST_PATH)
      return path;
   // The fallback when even the first path above is too long, so the result may exceed the limit.
   // It is a view into `path` and must not outlive it.
   std::string_view shortened = GetTopLevelName(path);
   // Stopping at the first one that is too long relies on the paths coming from short to long.
   for (std::string_view above : PathsAbove(path)) {
      if (above.size() > LONGEST_PATH)
         break;
      shortened = above;
   }
   return shortened;
}

ManagedProperty* DemandProperty(MoRef* object, std::string_view name, const char* assertion) {
   ManagedProperty* property = object->GetMoType()->GetProperty(std::string(name));
   LUMARIN_ASSERT(property != nullptr, assertion, SOURCE);
   return property;
}

// Logs the exception being handled, and gives the line without its text.
std::string ReportFailure(PropertyProviderMixin* object, ManagedProperty* property) {
   const std::string failure = Lumarin::MessageFormatter::ASPrint("Error fetching property %1.%2",
                                                                  object->_GetRef(), property->GetName());
   LUMARIN_LOG(GetPropProviderLogger(), Logger::Error, "%1: %2", failure, DescribeCurrentException());
   return failure;
}

// The value that a commit keeps for a property: what the getter gives, or a fault for what it throws.
PropValue ReadForCommit(PropertyProviderMixin* object, ManagedProperty* property) {
   // A getter that throws must not keep the other properties from being committed, so its
   // exception becomes the value, marked as a fault.
   try {
      PropValue read;
      PropertyReader(object).CallGetter(property, read.value);
      return read;
   } catch (const MethodFault::Exception& e) {
      return {e.GetFault(), true};
   } catch (const Lumarin::Exception& e) {
      return {new Fault::SystemError(ReportFailure(object, property) + ": " + e.GetMessage()), true};
   } catch (...) {
      return {new Fault::SystemError(ReportFailure(object, property)), true};  // its text is not for clients
   }
}

}  // namespace

// What a deferred object has collected since its last commit: the operations by path in the map
// itself, and the reordered properties beside it.
struct PropertyProviderMixin::PendingChanges : ChangeMap {
   // What the changed properties are now.
   PropValueSet ReadValues(PropertyProviderMixin* object) const {
      PropValueSet values;
      for (const PropertyPath& name : reordered)
         if (const PropValue read =
                ReadForCommit(object, DemandProperty(object->_GetRef(), name, "prop != __null"));
             !read.isFault)  // that would be news, so the old order stays
            values[name] = read;
      // Several paths may share a property: `a.b` and `a.c` lead to one reading of `a`. A
      // reordered property that gave a fault above was left out, so if it has changed as well, it
      // is read again here and the fault is kept.
      for (const auto& [path, op] : *this) {
         ManagedProperty* property =
            DemandProperty(object->_GetRef(), GetTopLevelName(path), "prop != __null");
         if (const auto [value, isNew] = values.try_emplace(property->GetName()); isNew)
            value->second = ReadForCommit(object, property);
      }
      return values;
   }

   PropertySet reordered;  // properties whose items only stand in another order: no news, but another value
};

// `_pendingChanges` exists only for deferred objects, and the recording methods tell the two kinds
// apart by whether it is null.
PropertyProviderMixin::PropertyProviderMixin(const std::string& moId, bool deferred)
   : _moId(std::make_unique<std::string>(moId)),
     _pendingChanges(deferred ? std::make_unique<PendingChanges>() : nullptr) {}

PropertyProviderMixin::PropertyProviderMixin(const char* moId, bool deferred)
   : PropertyProviderMixin(std::string(moId), deferred) {}

PropertyProviderMixin::PropertyProviderMixin(bool deferred)
   : PropertyProviderMixin(Lumarin::StringUtil::GenerateUuid(), deferred) {}

// Defined here because destroying `_pendingChanges` needs the full definition of PendingChanges,
// which stands above.
PropertyProviderMixin::~PropertyProviderMixin() = default;

// Creates the reference on first use. Once it is installed, callers get it without taking the lock
// that all objects share.
MoRef* PropertyProviderMixin::_GetRef() {
   if (MoRef* reference = _moRef.Get())
      return reference;
   ManagedObjectType* type = Lumarin::NarrowToType<ManagedObjectType>(_GetType());
   const std::lock_guard<std::mutex> lock(firstReferenceLock);
   // A set `_moId` means that no reference has been made yet. A thread that waited for the lock
   // finds it empty and takes the installed reference. It is reset last, so if creating the MoRef
   // throws, the next call can try again.
   if (_moId) {
      _moRef.InstallIfNull(new MoRef(type, *_moId));
      _moId.reset();
   }
   return _moRef.Get();
}

void PropertyProviderMixin::_Unregistered() {
   _journal.NotifyDestroyed(_GetRef());
}

void PropertyProviderMixin::_RegisterChangeListener(ChangeListener* listener, const PropertySet& properties) {
   _journal.RegisterChangeListener(listener, properties);
}

void PropertyProviderMixin::_UnregisterChangeListener(ChangeListener* listener) {
   _journal.UnregisterChangeListener(listener);
}

void PropertyProviderMixin::_GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) {
   _journal.GetStats(builder);
}

void PropertyProviderMixin::_RecordOpInt(PropertyJournal::OpType op, const PropertyPath& path) {
   LUMARIN_LOG(GetPropProviderLogger(), Logger::Verbose, "RecordOp %1: %2, %3",
               PropertyJournal::OpTypeString(op), path, _GetRef()->GetId());
   // An operation on `items["..."]` with a key of 3000 characters becomes an assignment of
   // `items`. The second call can't shorten any further, so the recursion ends there, even for a
   // top-level name that is too long itself.
   if (const std::string_view above = Shorten(path); above.size() < path.size())
      return PropertyProviderMixin::_RecordOpInt(PropertyJournal::OP_ASSIGN, std::string(above));
   // Pending changes come before the idle check, because a deferred object's commit also hands
   // over values, and dropping its operations here would leave those out. Otherwise, an operation
   // waits for the end of a comparison only if this thread's innermost one is for this very
   // object; the rest go to the journal at once.
   if (_pendingChanges)
      _pendingChanges->ApplyChange(path, op);
   else if (_journal.IsIdle())
      return;
   else if (Comparison::current && Comparison::current->object == this)
      Comparison::current->changes.ApplyChange(path, op);
   else
      _journal.RecordAndNotifyChange(_GetRef(), path, op);
}

void PropertyProviderMixin::_RecordAssign(const CheckedPropertyPath& path) {
   _RecordOpInt(PropertyJournal::OP_ASSIGN, path);
}

void PropertyProviderMixin::_RecordAdd(const CheckedPropertyPath& path) {
   _RecordOpInt(PropertyJournal::OP_ADD, path);
}

void PropertyProviderMixin::_RecordRemove(const CheckedPropertyPath& path) {
   _RecordOpInt(PropertyJournal::OP_REMOVE, path);
}

bool PropertyProviderMixin::_RecordPropertyChange(ManagedProperty* property, Any* oldValue, Any* newValue,
                                                  const PropertyPath* at, PropertyDiffSet* diffs) {
   // The steps below need the lists even if the caller does not want them.
   if (!diffs) {
      PropertyDiffSet own;
      return _RecordPropertyChange(property, oldValue, newValue, at, &own);
   }
   DiffManagedProperty(property, oldValue, newValue, diffs->added, diffs->deleted, diffs->modified, at);
   // Stays empty if the object is deferred or its journal idle, and then there is nothing to
   // commit here.
   ChangeMap changes;
   {
      // The block ends the comparison before the commit. Otherwise an operation that this thread
      // records on the object during the commit would go into the map being handed over instead of
      // to the journal.
      const Comparison comparison(this, changes);
      for (const PropertyPath& path : diffs->added)
         _RecordOpInt(PropertyJournal::OP_ADD, path);
      for (const PropertyPath& path : diffs->deleted)
         _RecordOpInt(PropertyJournal::OP_REMOVE, path);
      for (const PropertyPath& path : diffs->modified)
         _RecordOpInt(PropertyJournal::OP_ASSIGN, path);
   }
   if (!changes.empty())
      _journal.CommitChangesAndNotify(_GetRef(), changes, {});
   const bool hasChanged = !diffs->added.empty() || !diffs->deleted.empty() || !diffs->modified.empty();
   // If a list goes from A, B to B, A and the comparison finds no difference, the values are still
   // unequal. Only a commit carries values, so this matters just for deferred objects, and the
   // result remains false.
   if (_pendingChanges && !hasChanged && !AreEqualAnys(oldValue, newValue))
      _pendingChanges->reordered.insert(property->GetName());
   return hasChanged;
}

bool PropertyProviderMixin::_RecordPropertyChange(const std::string& name, Any* oldValue, Any* newValue,
                                                  const PropertyPath* at, PropertyDiffSet* diffs) {
   return _RecordPropertyChange(DemandProperty(_GetRef(), name, "mproperty != __null"), oldValue, newValue,
                                at, diffs);
}

bool PropertyProviderMixin::_RecordPropertyChange(const CheckedPropertyPath& path, Any* oldValue,
                                                  Any* newValue, PropertyDiffSet* diffs) {
   const PropertyPath at = path;
   // The first identifier has to name the property, and an empty path has none. For `a.b[3]`, the
   // property is `a`, and the whole path goes along as `at`.
   if (at.empty())
      throw Fault::InvalidArgument::Exception(
         new Fault::InvalidArgument(Lumarin::Optional<PropertyPath>(at)));
   return _RecordPropertyChange(at.GetIdentifier(0), oldValue, newValue, &at, diffs);
}

void PropertyProviderMixin::BeforeWriteLockRelease() {
   if (!_pendingChanges || (_pendingChanges->empty() && _pendingChanges->reordered.empty()))
      return;
   // Taken out first: an operation that the journal refuses must not come again with every commit.
   const PendingChanges changes = std::exchange(*_pendingChanges, {});
   // The values are read after the exchange, so an operation that a getter records on this object
   // goes into the emptied set and waits for the next commit, without disturbing the loops over
   // `changes`.
   const PropValueSet values = InsistBriefly([&] { return changes.ReadValues(this); });
   try {
      _journal.CommitChangesAndNotify(_GetRef(), changes, values);
   } catch (...) {
      // The operations behind the refused one are lost; this says at least as much.
      InsistBriefly([&] {
         // `values` has an entry for each property with an operation, faults included, so none is
         // missed here. Pending changes to `a.b`, `a.c` and `d` become assignments of `a` and `d`.
         ChangeMap assignments;
         for (const auto& [name, value] : values)
            assignments.emplace(name, PropertyJournal::OP_ASSIGN);
         _journal.CommitChangesAndNotify(_GetRef(), assignments, values);
      });
      // The caller still learns of the refusal, although the assignments have been committed.
      throw;
   }
}

// These three take a plain PropertyPath instead of a CheckedPropertyPath. On a deferred object, a
// top-level name that the type does not have shows up only at the commit, when DemandProperty()
// looks for it.
void DynamicPropertyProviderMixin::_UncheckedRecordAssign(const PropertyPath& path) {
   _RecordOpInt(PropertyJournal::OP_ASSIGN, path);
}

void DynamicPropertyProviderMixin::_UncheckedRecordAdd(const PropertyPath& path) {
   _RecordOpInt(PropertyJournal::OP_ADD, path);
}

void DynamicPropertyProviderMixin::_UncheckedRecordRemove(const PropertyPath& path) {
   _RecordOpInt(PropertyJournal::OP_REMOVE, path);
}

}  // namespace Tavor
