#pragma once

// Tells the clients of one filter which objects came, changed and left.
//
// The collector numbers its answers: these are the versions of the filter. Each computation names the base
// version, which the client has, and the new version that it will have then. A client that lost an answer
// asks again from the old base; one that knows nothing asks from 0.
//
// The checker takes no lock: one thread calls it at a time, and any thread may destroy it. It calls getters,
// validators and providers, so no lock is held around it, and whoever computes or flushes has made the
// client's activation current. After an exception it is good for nothing but to be destroyed.

#include <atomic>
#include <cstddef>
#include <vector>

#include <boost/intrusive/list.hpp>
#include <boost/unordered_map.hpp>

#include <tavor/propertyProvider.h>
#include <tavor/server.h>

#include "fifo.h"
#include "graph.h"
#include "idSet.h"
#include "rules.h"
#include "watchedObject.h"

namespace Tavor {
namespace PropertyProviderGraph {

// Exported for tests and benchmarks; no host sees this header.
class TAVOR_PUBLIC UpdateChecker : public Lumarin::ObjectImpl, private NodeHelperFactory {
public:
   typedef Core::PropertyCollector::FilterUpdate FilterUpdate;

   // Holds all three. `listener` is registered with the objects that the rules reach, until the checker is
   // destroyed. Of each object the last `versionHistorySize` states are kept, at least 2. `initialVersion` is
   // the new version of the first computation.
   //
   // The listener must hold the rules too. An object that is just leaving its server can't be found to
   // unregister, and points into them for as long as it has the listener.
   UpdateChecker(AdapterServer* server, ChangeListener* listener, Rules* rules, bool partialUpdates,
                 unsigned versionHistorySize, long long initialVersion);
   ~UpdateChecker() override;

   // Hands on what the listener was told, before a computation. Not while updates are held back.
   void ProviderChanged(MoRef* object, bool destroyed);

   // False when objects are forgotten that a client at this version may still hold: it has to begin anew.
   // Asked before a computation begins, not before one is continued. Version 0 can always be answered.
   bool CanAnswerFrom(long long baseVersion) const;

   // Adds to `update` what brings a client from `baseVersion` to `newVersion`, which never decreases.
   //
   // Object updates beyond `maxObjectUpdates` (negative: no limit; never 0) are held back, and the next call,
   // with the same versions, continues the computation. True when something was noted under `newVersion`, in
   // this call or an earlier one: that number is then used up, even if `update` stayed empty.
   bool ComputeFilterUpdate(long long baseVersion, long long newVersion, int maxObjectUpdates,
                            FilterUpdate* update);
   bool HasOverflowedUpdates() const { return !_overflowedUpdates.IsEmpty(); }
   // Ends a computation that nobody will continue. What it would have told, a later one from its base tells.
   void FlushUpdates();

   // How many objects it keeps track of, those that left of late included. Any thread may ask.
   std::size_t GetObjectCount() const { return _objectCount.load(std::memory_order_relaxed); }

private:
   friend class WatchedObject;
   typedef Core::PropertyCollector::ObjectUpdate ObjectUpdate;
   typedef boost::intrusive::list<WatchedObject, boost::intrusive::constant_time_size<false>> RecentList;

   NodeHelper* MakeNodeHelper(const Graph& graph, MoRef* object, const NodeType& nodeType,
                              bool isRoot) override;
   void Discard(WatchedObject& object);
   void MoveToNewest(WatchedObject& object);
   void AppendObjectUpdate(ObjectUpdate* update);
   void AppendMissingObject(MoRef* object);
   bool IsResultFull() const { return _result->GetObjectSet()->GetLength() == _maxObjectUpdates; }

   void IdentifyHistoricalUpdates();
   void ForwardOverflowedUpdates();
   void ResolveHistoricalUpdates();
   void DiscardStaleObjects();
   bool TakeOnSuccessors();

   const Lumarin::Ref<AdapterServer> _adapterServer;
   const Lumarin::Ref<ChangeListener> _changeListener;
   const Lumarin::Ref<Rules> _rules;  // outlive the objects' registrations, which point into them
   const bool _partialUpdates;
   const unsigned _versionHistorySize;
   const long long _initialVersion;

   // The properties that an answer in parts didn't give, or gave filtered: nobody has the whole to which
   // later parts would belong. Few objects have any, and each takes itself out.
   boost::unordered_map<const WatchedObject*, PropertySet> _missed;
   // Those in the graph, and those that left it less than `_versionHistorySize` versions ago.
   IdSet<WatchedObject> _objects;
   std::atomic<std::size_t> _objectCount{0};
   // All that have a history, by their last version, oldest first. Those before the cursor are in the graph.
   RecentList _recent;
   RecentList::iterator _discardCursor = _recent.end();
   long long _lastForgottenVersion = 0;  // the highest at which an object was in view that is discarded

   // Of the current computation:
   long long _baseVersion = 0;
   long long _newVersion;
   int _maxObjectUpdates = -1;
   FilterUpdate* _result = nullptr;  // null while flushing
   Fifo<Lumarin::Ref<ObjectUpdate>> _overflowedUpdates;
   std::vector<WatchedObject*> _historical;  // changed since the base, and not in view when it began
   Lumarin::RefVector<MoRef> _successors;    // of objects of another type, under the same id

   Graph _graph;  // last: it calls the checker while it is built
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
