#include <tavor/propertyJournal.h>

#include <lumarin/panic.h>

#include <tavor/journalCore.h>
#include "pathsBelow.h"
#include "tavor/values/pathParts.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/propertyJournal";

// A journal that stands by itself.
class PropertyJournalImpl : public virtual PropertyJournal, public Lumarin::ObjectImpl {
public:
   void RegisterChangeListener(ChangeListener* listener, const PropertySet& properties) override {
      _core.RegisterChangeListener(listener, properties);
   }
   void UnregisterChangeListener(ChangeListener* listener) override {
      _core.UnregisterChangeListener(listener);
   }
   void NotifyDestroyed(MoRef* object) override { _core.NotifyDestroyed(object); }
   void RecordAndNotifyChange(MoRef* object, const PropertyPath& path, OpType op) override {
      _core.RecordAndNotifyChange(object, path, op);
   }
   void RecordOp(OpType op, const CheckedPropertyPath& path) override { _core.RecordOp(op, path); }
   void RecordInvalidate() override { _core.RecordInvalidate(); }
   void CommitChangesAndNotify(MoRef* object, const ChangeMap& changes, const PropValueSet& values) override {
      _core.CommitChangesAndNotify(object, changes, values);
   }
   void GetValues(const PropertySet& properties, PropValueSet& values) override {
      _core.GetValues(properties, values);
   }
   void UpdateValues(const PropValueSet& values) override { _core.UpdateValues(values); }
   long long GetChangeMap(long long since, const PropertySet& properties, bool partial, ChangeMap& changes,
                          PropValueSet& values) override {
      return _core.GetChangeMap(since, properties, partial, changes, values);
   }
   bool HasChanged(long long since, const PropertySet& properties) override {
      return _core.HasChanged(since, properties);
   }
   long long Snap() override { return _core.Snap(); }
   void GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) override { _core.GetStats(builder); }

private:
   Detail::JournalCore _core;
};

}  // namespace

std::string PropertyJournal::OpTypeString(OpType op) {
   static const char* const NAMES[] = {"DERIVED_CHANGE",  "ADD",   "REMOVE", "ASSIGN",
                                       "INDIRECT_CHANGE", "CHILD", "EMPTY"};
   if (op < OP_DERIVED_CHANGE || op > OP_EMPTY)
      Lumarin::PanicNotReached(SOURCE, __LINE__);
   return NAMES[op - OP_DERIVED_CHANGE];
}

void PropertyJournal::ChangeMap::ApplyChange(const PropertyPath& path, OpType op) {
   // No entry lies below another. So all that stands between an entry above the path and the path itself
   // begins with that entry without being below it, as `a2` between `a` and `a[1]`. What the path has in
   // common with the last entry before it is therefore the only path above that can be in here.
   const auto place = lower_bound(path);
   const std::size_t common = place == begin() ? 0 : CountCommonStart(path, std::prev(place)->first);
   for (std::string_view above : PathsAbove(path))
      if (above.size() == common && count(std::string(above)))
         return;
   const bool isNew = place == end() || place->first != path;
   const auto entry = isNew ? emplace_hint(place, path, op) : place;
   const auto next = std::next(entry);  // the first that begins with the path, if any does
   const bool mayHaveBelow = next != end() && next->first.compare(0, path.size(), path) == 0;
   OpType& stored = entry->second;
   if (!isNew && stored != OP_ADD)
      stored = stored == OP_REMOVE && op == OP_ADD ? OP_ASSIGN : op;
   else if (!isNew && op == OP_REMOVE)
      erase(entry);
   if (mayHaveBelow)
      for (const auto& [first, last] : FindBelow(*this, path))
         erase(first, last);
}

bool PropertyJournal::ChangeMap::HasContainingChange(const PropertyPath& path, OpType* op) const {
   const auto above = FindAbove(*this, path);
   if (above.empty())
      return false;
   if (op) {
      *op = above.front()->second;
      LUMARIN_ASSERT(*op != OP_DERIVED_CHANGE, "it->second != OP_DERIVED_CHANGE", SOURCE);
      if (*op == OP_ASSIGN)
         *op = OP_INDIRECT_CHANGE;
   }
   return true;
}

void CreatePropertyJournal(Lumarin::Ref<PropertyJournal>& out) {
   out = new PropertyJournalImpl();
}

}  // namespace Tavor
