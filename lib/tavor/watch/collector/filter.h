#pragma once

// A client's standing question: a served object that holds a spec, listens to the objects that the spec
// reaches, and turns what they report into updates.
//
// Being told of a change costs an entry in a set; the work is done when a request is computed.
//
// A filter and its collector hold each other, and so do the filter and its checker. Its end has two steps
// that cut these: the collector drops it, under the lock, and then calls `DestroyInt`, without.

#include <atomic>
#include <set>
#include <string>

#include <lumarin/lock.h>
#include <boost/unordered_set.hpp>

#include <tavor/managedObjectImpl.h>

#include "lookup.h"
#include "tavor/watch/graph/updateChecker.h"

namespace Tavor {
namespace PropertyCollectorInt {

class PropertyCollectorImpl;

typedef Core::PropertyCollector::FilterUpdate FilterUpdate;

// Marks the thread of a cycle, the only one that may compute.
class GUThreadMarker {
public:
   GUThreadMarker();
   GUThreadMarker(const GUThreadMarker&) = delete;
   ~GUThreadMarker();

   static void AssertMarked();
};

class FilterImpl : public virtual Core::PropertyCollector::Filter,
                   public virtual ChangeListener,
                   public PropertyProviderMixin,
                   public InvokeMixin,
                   public Lumarin::ObjectImpl {
public:
   // For the session and the version of the current call. Throws what the rules throw for a bad spec.
   FilterImpl(PropertyCollectorImpl* collector, AdapterServer* server, FilterSpec* spec, bool partialUpdates,
              int verHistorySize);
   ~FilterImpl() override;

   void GetSpec(Lumarin::Ref<FilterSpec>& out) override;
   bool IsPartialUpdates() override { return _partialUpdates; }
   void Destroy() override;

   void NotifyChange(MoRef* object, bool destroyed) override;
   void NotifyMultiChange(const boost::unordered_set<Lumarin::Ref<MoRef>>& objects) override;

   // Its properties never change, so their readers need no lock.
   void ReadLock() override {}
   void WriteLock() override {}
   void Unlock() override {}
   bool UpgradeReadLock() override { return true; }
   void DowngradeWriteLock() override {}
   bool IsReadLocked() const override { return false; }
   bool IsWriteLocked() const override { return false; }
   bool IsUnlocked() const override { return true; }

   // For the cycle, which holds no lock and runs as the client. They are the checker's operations. When one
   // of the last two throws, changes may be lost: the filter begins anew, and its clients have to.
   bool CanAnswerFrom(long long baseVersion) const;
   bool HasOverflowedUpdates() const;
   bool GetUpdates(long long baseVersion, long long newVersion, int maxUpdates, FilterUpdate* update);
   void FlushUpdates(long long newVersion);

   // For the collector.
   bool IsDroppedNoLock() const { return _collector == nullptr; }
   void DropNoLock();
   void DestroyInt();
   std::size_t GetObjectCount() const { return _objectCount; }

   // Orders filters by age, so that they answer in the order in which they were made.
   struct Older {
      bool operator()(const FilterImpl* a, const FilterImpl* b) const { return a->_number < b->_number; }
   };

private:
   typedef boost::unordered_set<Lumarin::Ref<MoRef>> ObjectSet;

   template<class Objects>
   bool NoteObjects(ObjectSet& set, const Objects& objects);
   void HandOverChanges();
   void BeginAnew(long long version);
   std::string GetStringId() const;

   const unsigned long long _number;
   const Lumarin::Ref<AdapterServer> _adapterServer;
   const bool _partialUpdates;
   const int _verHistorySize;

   const Lumarin::Ref<Lumarin::System::LockableObject> _fastLock;  // the collector's; guards the next four
   Lumarin::Ref<PropertyCollectorImpl> _collector;                 // null once dropped
   Lumarin::Ref<FilterSpec> _spec;
   ObjectSet _changedObjects;  // since the checker was last told
   ObjectSet _destroyedObjects;

   // These belong to the cycle while the filter has a collector, and then to `DestroyInt`, which leaves the
   // rules alone: a journal that still holds the filter reads them.
   Lumarin::Ref<PropertyProviderGraph::Rules> _rules;
   Lumarin::Ref<PropertyProviderGraph::UpdateChecker> _updateChecker;  // from the first computation on
   long long _oldestVersion = 0;                                       // that it can answer from, besides 0
   std::atomic<std::size_t> _objectCount{0};                           // the checker's, for any thread
};

typedef std::set<Lumarin::Ref<FilterImpl>, FilterImpl::Older> FilterSet;

}  // namespace PropertyCollectorInt
}  // namespace Tavor
