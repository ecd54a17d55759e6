#pragma once

// The journal as a member of a served object. Hosts have no use for this header; propertyJournal.h says what
// the operations do.
//
// Most objects are never watched, and most that are watched don't change. So it is a few words wide, with
// room for one listener, and takes memory from the heap only for more. Its lock is one of a table that all
// journals share. What must stay true:
//
// - Under the lock runs nothing foreign and nothing that locks: no listener, no log sink, no destructor of a
//   listener or a value. Two journals may have the same lock.
// - Every answer with a version closes that version first, so nothing is ever recorded with it afterwards.
// - Whatever is recorded and not kept moves `_emptiedVersion` up to the current version.

#include <atomic>
#include <memory>
#include <vector>

#include <tavor/propertyJournal.h>

namespace TAVOR_PUBLIC Tavor {
namespace Detail {

class JournalCore {
public:
   typedef PropertyJournal::OpType OpType;
   typedef PropertyJournal::ChangeMap ChangeMap;

   JournalCore();
   ~JournalCore();

   // Whether recording would change nothing: nobody listens, no value is kept, and every version that was
   // given out counts as outdated already. Takes no lock.
   bool IsIdle() const { return _isIdle; }

   void RegisterChangeListener(ChangeListener* listener, const PropertySet& properties);
   void UnregisterChangeListener(ChangeListener* listener);
   void NotifyDestroyed(MoRef* object);
   void RecordAndNotifyChange(MoRef* object, const PropertyPath& path, OpType op);
   void RecordOp(OpType op, const PropertyPath& path);
   void RecordInvalidate();
   void CommitChangesAndNotify(MoRef* object, const ChangeMap& changes, const PropValueSet& values);
   void GetValues(const PropertySet& properties, PropValueSet& values);
   void UpdateValues(const PropValueSet& values);
   long long GetChangeMap(long long since, const PropertySet& properties, bool partial, ChangeMap& changes,
                          PropValueSet& values);
   bool HasChanged(long long since, const PropertySet& properties);
   long long Snap();
   void GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder);

private:
   struct Listener {
      Lumarin::Ref<ChangeListener> listener;
      const PropertySet* properties = nullptr;
   };
   struct Contents;
   class Access;

   template<class Changes>
   void RecordAndNotify(MoRef* object, const Changes& changes, const PropValueSet* values);

   // These expect the lock held.
   Contents& GetContents();
   template<class Visit>
   void ForEachListener(const Visit& visit);
   void RecordOpInt(OpType op, const PropertyPath& path, Access& access);
   void Forget();
   bool Remembers(long long since) const;
   void UpdateValuesInt(const PropValueSet& values, Access& access);
   void DropValue(const PropertyPath& path, Access& access);
   const PropValueSet::value_type* FindValue(const PropertyPath& path) const;
   long long SnapInt();

   // All guarded by the lock.
   long long _curVersion = 1;                              // of what is recorded now
   long long _emptiedVersion = 1;                          // since an older one, "everything" has changed
   Listener _listener;                                     // empty only when there is none at all
   std::unique_ptr<std::vector<Listener>> _moreListeners;  // sorted by address
   std::unique_ptr<Contents> _contents;                    // history and values, once there are any
   bool _snapped = false;                                  // nothing was recorded since the last `Snap`
   std::atomic<bool> _isIdle{true};
};

}  // namespace Detail
}  // namespace Tavor
