#pragma once

// What changed in one object, by property path and version.
//
// A provider records changes; a watcher asks "what changed since version v?". Versions begin at 1. All that
// is recorded between two answers has the same version, and 0 stands for "I know nothing yet". The journal
// keeps as much as its limits allow, and nothing while it has no listener: a question that reaches further
// back is answered "everything". It also keeps values of top-level properties for providers that hand them
// in.
//
// `ManagedObjectImpl` has a journal built in. This header is for hosts that write a provider of their own.
//
// Any thread may call any operation. Listeners are told, and lines are logged, after the journal's lock is
// released.
//
// Settings, read once, all below "propertyCollector/":
//
//    journalChangeEntryLimit     15   operations kept for one path; negative: all
//    journalNumPruneThreshold  1024   with more paths, changes within a property become changes of the whole
//    journalMaxChange          8192   with this many paths, all is forgotten; negative: never

#include <map>
#include <string>

#include <lumarin/object.h>
#include <lumarin/stats.h>
#include <boost/unordered_map.hpp>

#include <tavor/propertyProvider.h>

namespace TAVOR_PUBLIC Tavor {

// The value of a top-level property, or the `MethodFault` that reading it raised.
struct PropValue {
   Lumarin::Ref<Any> value;
   bool isFault = false;
};
typedef boost::unordered_map<std::string, PropValue> PropValueSet;  // by the property's name

class PropertyJournal : public virtual Lumarin::Object, public virtual Lumarin::PerfCounter::LwStatsProvider {
public:
   enum OpType {
      OP_DERIVED_CHANGE = -1,  // the journal's own, on "a.length" when an item of `a` comes or goes
      OP_ADD = 0,              // an item came into an array
      OP_REMOVE = 1,           // an item left an array
      OP_ASSIGN = 2,           // the value was replaced as a whole
      OP_INDIRECT_CHANGE = 3,  // it may have changed, in a way that is not known
      OP_CHILD = 4,            // the journal's own, on all paths above one that changed
      OP_EMPTY = 5             // none
   };
   static std::string OpTypeString(OpType op);  // "ADD" for OP_ADD

   class ChangeMap : public std::map<PropertyPath, OpType> {
   public:
      // Folds one more operation in: it replaces what stands below its path, adding and removing cancel out,
      // and a change above it covers it. Expects that no path in the map lies below another, and keeps it so.
      void ApplyChange(const PropertyPath& path, OpType op);
      // Whether the map has a path above this one. `op`, if given, gets what that means for `path`.
      bool HasContainingChange(const PropertyPath& path, OpType* op = nullptr) const;
   };

   // As in `PropertyProvider`.
   virtual void RegisterChangeListener(ChangeListener* listener, const PropertySet& properties) = 0;
   virtual void UnregisterChangeListener(ChangeListener* listener) = 0;
   // Tells all listeners that the object is gone, and drops them.
   virtual void NotifyDestroyed(MoRef* object) = 0;

   // These two drop the kept value of the property. Adding or removing a top-level property is recorded, and
   // then throws the InvalidProperty fault.
   virtual void RecordAndNotifyChange(MoRef* object, const PropertyPath& path, OpType op) = 0;
   virtual void RecordOp(OpType op, const CheckedPropertyPath& path) = 0;  // tells nobody
   // Anything may have changed. Drops all values and tells nobody.
   virtual void RecordInvalidate() = 0;
   // Keeps the values and records the changes, in one step.
   virtual void CommitChangesAndNotify(MoRef* object, const ChangeMap& changes,
                                       const PropValueSet& values) = 0;

   // Adds the kept values of the properties that these paths begin with, unless `values` has them.
   virtual void GetValues(const PropertySet& properties, PropValueSet& values) = 0;
   virtual void UpdateValues(const PropValueSet& values) = 0;

   // Adds to `changes` how each of the paths changed since a version, and to `values` what is kept for those.
   // With `partial`, the changes below a path stand in its place. Returns the version to ask with next time;
   // if that is `since`, nothing was added.
   virtual long long GetChangeMap(long long since, const PropertySet& properties, bool partial,
                                  ChangeMap& changes, PropValueSet& values) = 0;
   // Cheap, and errs on the side of true.
   virtual bool HasChanged(long long since, const PropertySet& properties) = 0;
   // The version of all that is recorded so far. What is recorded later has a higher one.
   virtual long long Snap() = 0;
};

void CreatePropertyJournal(Lumarin::Ref<PropertyJournal>& out);

}  // namespace Tavor
