// The reading side of served objects: values at paths, contents, and changes since a version.
//
// A deferred object is first asked without its lock, and answers if its journal keeps all the values that are
// needed. Otherwise the query starts again under the read lock, so that versions, changes and values are
// those of one moment.

#include <lumarin/panic.h>

#include <tavor/dynamicType.h>
#include <tavor/knownCast.h>
#include <tavor/managedObjectImpl.h>
#include "pathsBelow.h"
#include "propertyReader.h"
#include "settings.h"
#include "tavor/types/kinds.h"
#include "tavor/values/pathParts.h"
#include "valueAtPath.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;
typedef Core::PropertyCollector::Change Change;
typedef Core::PropertyCollector::MissingProperty MissingProperty;
typedef Core::PropertyCollector::ObjectContent ObjectContent;
typedef PropertyJournal::ChangeMap ChangeMap;

const char* const SOURCE = "lib/tavor/propertyProvider";

// Runs `use` on the record's value. If there is none, or the path doesn't fit it, the path is missing.
template<class Use>
void UseValue(const PropInfo& record, const PropertyPath& path, Ref<DataArray<MissingProperty>>& missing,
              const Use& use) {
   Ref<MethodFault> fault = record.fault;
   try {
      if (!fault)
         return use();
   } catch (const InvisiblePropertyException&) {
      return;
   } catch (const Core::InvalidProperty::Exception& e) {
      LUMARIN_LOG(GetPropProviderLogger(), Logger::Error, "NOT REACHED for InvalidProperty: %1.%2",
                  record.property->GetMoType()->GetName(), path);
      fault = e.GetFault();
   } catch (...) {
      fault = ReportReadFailure(record.property);
   }
   if (!missing)
      missing = new DataArray<MissingProperty>();
   missing->Append(new MissingProperty(path, fault));
}

// The usual case, which needs no walk.
bool IsWholeValue(const PropInfo& record, const PropertyPath& path) {
   return record.value && path.size() == record.property->GetName().size() && !record.property->IsLink();
}

// Tells a client how the properties have changed that it asked for.
class ChangeTeller {
public:
   typedef ChangeMap::const_iterator Position;

   // `isFirst` says that these are all the paths that the client asked for.
   ChangeTeller(const ChangeMap& changes, const PropertySet& requested, bool nested, bool isFirst)
      : _changes(changes), _requested(requested), _nested(nested), _isFirst(isFirst) {
      _told->Reserve(static_cast<int>(changes.size()));
   }

   // The changes from `first` to `last`, all in the record's property. Parts are only told of a value that
   // the client gets as it is: else their paths would give away what it must not see.
   void Tell(const PropInfo& record, Position first, Position last) {
      const int before = _told->GetLength();
      if (!record.fault && !record.isFiltered && TellParts(record, first, last))
         return;
      while (_told->GetLength() > before)
         _told->RemoveAt(_told->GetLength() - 1);
      TellWhole(record, first, last);
   }

   const Ref<DataArray<Change>>& GetTold() const { return _told; }
   const Ref<DataArray<MissingProperty>>& GetMissing() const { return _missing; }  // null for none

private:
   // False when one of them is no use without the rest, or the rest without it.
   bool TellParts(const PropInfo& record, Position first, Position last) {
      ToldParts parts;
      bool hasOnlyGrown = true;  // then no link can lead to what has come
      for (; first != last; ++first) {
         if (IsCovered(first->first))
            continue;
         hasOnlyGrown &= first->second == PropertyJournal::OP_ADD;
         const Ref<Change> change = TellChange(record, first->first, first->second);
         const bool isPart =
            change && _walks.field && !_isFirst && (_nested || !_requested.count(first->first));
         if (isPart && !parts.Add(change->GetVal(), _walks.field))
            return false;
      }
      return hasOnlyGrown || !parts.AreLinkedFrom(record.value, record.property);
   }

   // Tells each path that the client asked for once, as in a first answer.
   void TellWhole(const PropInfo& record, Position first, Position last) {
      const auto tell = [&](const PropertyPath& path) {
         if (_toldWhole.insert(path).second)
            TellChange(record, path, PropertyJournal::OP_INDIRECT_CHANGE);
      };
      for (; first != last; ++first) {
         for (const auto& above : FindAbove(_requested, first->first))
            tell(*above);
         if (_requested.count(first->first))
            tell(first->first);
      }
   }

   Ref<Change> TellChange(const PropInfo& record, const PropertyPath& path, PropertyJournal::OpType op) {
      Ref<Change> change;
      UseValue(record, path, _missing, [&] {
         change = MakeChange(record, path, op);
         if (change)
            _told->Append(change);
      });
      return change;
   }

   // Whether a change above the path says it all. Each requested path gets its own answer, so with nested
   // ones only what lies at or below the nearest of them counts. Without, no change lies below another,
   // unless the caller was wrong about that.
   bool IsCovered(const PropertyPath& path) {
      if (!_nested) {
         if (IsBelow(path, _uncovered))
            return true;
         _uncovered = path;
         return false;
      }
      if (_requested.count(path))
         return false;
      const auto changed = FindAbove(_changes, path);
      const auto requested = FindAbove(_requested, path);
      return !changed.empty() &&
             (requested.empty() || requested.back()->size() <= changed.back()->first.size());
   }

   // What a client is told of one operation; null for nothing.
   Ref<Change> MakeChange(const PropInfo& record, const PropertyPath& path, PropertyJournal::OpType op) {
      const bool assigns = op == PropertyJournal::OP_ASSIGN || op == PropertyJournal::OP_INDIRECT_CHANGE;
      _walks.field = nullptr;
      if (assigns && IsWholeValue(record, path))
         return new Change(path, Change::Op::Assign, record.value);
      Ref<Any> value;
      const bool exists = ExtractVisibleValueAtPropertyPathInt(
         record.value, record.property, path, _version, value, op == PropertyJournal::OP_REMOVE, &_walks);
      switch (op) {
         case PropertyJournal::OP_REMOVE: return new Change(path, Change::Op::Remove, nullptr);
         case PropertyJournal::OP_INDIRECT_CHANGE:
            return new Change(path, exists ? Change::Op::Assign : Change::Op::IndirectRemove, value);
         case PropertyJournal::OP_ADD: return new Change(path, Change::Op::Add, exists ? value : nullptr);
         case PropertyJournal::OP_ASSIGN: break;
         default: Lumarin::PanicNotReached(SOURCE, __LINE__);
      }
      if (!exists)
         return new Change(path, Change::Op::Assign, nullptr);
      // An item that is nothing but its key has left and come back. Clients have no way to assign one.
      const bool isBareKey = path.back() == ']' && IsPrimitiveKind(value->_GetType()->GetKind());
      return isBareKey && !_requested.count(path) ? nullptr : new Change(path, Change::Op::Assign, value);
   }

   const ChangeMap& _changes;
   const PropertySet& _requested;
   const bool _nested;  // some requested paths lie below others
   const bool _isFirst;
   Version* const _version = GetCurrentActivation()->_version;
   PathWalks _walks;
   std::string_view _uncovered;  // the latest such path
   PropertySet _toldWhole;
   const Ref<DataArray<Change>> _told = new DataArray<Change>();
   Ref<DataArray<MissingProperty>> _missing;
};

// Adds a record for each run of changes in one property. False when one of them must be read.
bool AddRecords(PropertyReader& reader, const ChangeMap& changes, const PropValueSet& kept) {
   bool isAllKept = true;
   for (auto change = changes.begin(); change != changes.end();) {
      const std::string_view name = GetTopLevelName(change->first);
      isAllKept &= reader.Add(change->first, kept);
      int& count = reader.GetRecords().back().changes;
      do {
         ++count;
         ++change;
      } while (change != changes.end() && IsBelow(change->first, name));
   }
   return isAllKept;
}

}  // namespace

// Reads what the records lack, lets go of the object, and has them validated and filtered.
void PropertyProviderMixin::FinishReading(PropertyReader& reader) {
   PropValueSet read;
   reader.FetchPropertyValues(reader.IsLocked() && MayKeepValues() ? &read : nullptr);
   if (!read.empty())
      _journal.UpdateValues(read);
   reader.Unlock();
   // Only types that are made at run time have properties of such enumerations.
   if (KnownCast<DynamicManagedObjectType>(_GetRef()->GetMoType()))
      for (PropInfo& record : reader.GetRecords())
         if (record.value)
            record.value = TakeTypeAlong(record.value, record.property);
   reader.ValidateAndFilterProperties();
}

// With the read lock held. A writer that reads its own object may see values that it will take back.
bool PropertyProviderMixin::MayKeepValues() const {
   return _pendingChanges && !IsWriteLocked();
}

void PropertyProviderMixin::_FetchProperty(ManagedProperty* property, Ref<Any>& out) {
   if (_pendingChanges) {
      PropValueSet kept;
      _journal.GetValues({property->GetName()}, kept);
      if (!kept.empty()) {
         const PropValue& value = kept.begin()->second;
         if (value.isFault)
            GetKeptFault(value)->Throw();
         out = value.value;
         return;
      }
   }
   PropertyReader reader(this);
   reader.Lock("_FetchProperty");
   Ref<Any> value;
   reader.CallGetter(property, value);
   if (MayKeepValues())
      _journal.UpdateValues({{property->GetName(), {value, false}}});
   out = std::move(value);
}

bool PropertyProviderMixin::_FetchPropertyPath(const PropertyPath& path, Ref<Any>& out) {
   ManagedProperty* property = _GetRef()->GetMoType()->GetProperty(std::string(GetTopLevelName(path)));
   if (!property)
      RefusePath(path);
   Ref<Any> value;
   _FetchProperty(property, value);
   PropertyReader(this).ValidateAndFilter(property, value);
   return ExtractValueAtPropertyPath(value, property, path, out);
}

void PropertyProviderMixin::_RetrieveContents(const PropertySet& properties, Ref<ObjectContent>& out) {
   PropertyReader reader(this);
   const auto addRecords = [&] {
      PropValueSet kept;
      if (_pendingChanges)
         _journal.GetValues(properties, kept);
      reader.GetRecords().clear();
      bool isAllKept = true;
      for (const PropertyPath& path : properties)
         isAllKept &= reader.Add(path, kept);
      return isAllKept;
   };
   if (!_pendingChanges || !addRecords()) {
      reader.Lock("_RetrieveContents");
      addRecords();
   }
   FinishReading(reader);

   const Ref<DataArray<DynamicProperty>> found = new DataArray<DynamicProperty>();
   Ref<DataArray<MissingProperty>> missing;  // null for none, which reads as an empty array
   found->Reserve(static_cast<int>(properties.size()));
   PathWalks walks;
   auto record = reader.GetRecords().begin();
   for (const PropertyPath& path : properties) {
      UseValue(*record, path, missing, [&] {
         Ref<Any> part;
         if (IsWholeValue(*record, path))
            found->Append(new DynamicProperty(path, record->value));
         else if (ExtractValueAtPropertyPath(record->value, record->property, path, part, &walks) && part)
            found->Append(new DynamicProperty(path, part));
      });
      ++record;
   }
   out = new ObjectContent(_GetRef(), found, missing);
}

bool PropertyProviderMixin::_HasChanges(long long since, const PropertySet& properties) {
   return _journal.HasChanged(since, properties);
}

long long PropertyProviderMixin::_GetChanges(long long since, const PropertySet& properties, bool nested,
                                             bool partial, Ref<DataArray<Change>>& changes,
                                             Ref<DataArray<MissingProperty>>& missing) {
   if (properties.empty()) {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error,
                  "_GetChanges received an empty property set");
      Lumarin::PanicAssert("!ps.empty()", SOURCE, __LINE__);
   }
   if (!_pendingChanges && !_journal.HasChanged(since, properties))
      return since;

   PropertyReader reader(this);
   ChangeMap changeMap;
   long long newVersion = since;
   const auto addRecords = [&] {
      PropValueSet kept;
      changeMap.clear();
      reader.GetRecords().clear();
      newVersion = _journal.GetChangeMap(since, properties, partial, changeMap, kept);
      return AddRecords(reader, changeMap, kept);
   };
   if (!_pendingChanges || !addRecords()) {
      reader.Lock("_GetChanges");
      addRecords();
   }
   if (newVersion == since)
      return since;
   FinishReading(reader);

   ChangeTeller teller(changeMap, properties, nested, since == 0);
   auto first = changeMap.cbegin();
   for (const PropInfo& record : reader.GetRecords()) {
      const auto last = std::next(first, record.changes);
      teller.Tell(record, first, last);
      first = last;
   }
   if (teller.GetTold()->IsEmpty() && !teller.GetMissing())
      return since;
   changes = teller.GetTold();
   missing = teller.GetMissing() ? teller.GetMissing().Get() : new DataArray<MissingProperty>();
   return newVersion;
}

}  // namespace Tavor
