#pragma once

// The objects that rules reach, as they refer to each other right now.
//
// Activation flows from the roots along edges. An object is *active* while a root or an active edge leads to
// it, and *in view* while it is of a reported type and a root or a traversal that is not skipped does. The
// graph counts these reasons, so that its work follows what changed.
//
// An object counts as what it is, whatever base of its type a reference names; a root as what the client
// named. Where the rules ask more of subtypes, the graph looks objects up for that.
//
// It reads no object itself. Its owner gives it a helper for each, and drives it step by step; a step reads
// at most one object. A *pass* is the steps until there is nothing left to do. What follows from a loss
// waits for its end, so that an object which merely moves is never seen to leave.
//
// What a filter costs is the product of its objects with their paths and traversals, and both numbers are the
// client's to choose. What real filters ask is never too much. The rest, over all objects, has a limit:
// beyond it the InvalidArgument fault is thrown. A client may also make up any number of references to
// nowhere, so each further traversal that follows one takes little.
//
// It takes no lock: one thread uses it at a time. After an exception it can only be destroyed.

#include <cstddef>
#include <vector>

#include <boost/pool/pool.hpp>

#include <tavor/server.h>

#include "fifo.h"
#include "idSet.h"
#include "node.h"
#include "rules.h"

namespace Tavor {
namespace PropertyProviderGraph {

// Where a helper reports what it has read of its object.
class UpdateReceiver {
public:
   // The value at a path that was read. Edges count. With `partial`, so do single items of them; without, an
   // item is told only beside its whole array. A value that is no reference, nor an array of them, leads
   // nowhere.
   virtual void PropertyChanged(const PropertyPath& path, Any* value, bool partial) = 0;
   virtual void ManagedObjectDeleted() = 0;

protected:
   ~UpdateReceiver() {}
};

// Stands for one object.
class NodeHelper {
public:
   // The object is due to be read, or its view status has changed. A receiver comes at most once in a pass,
   // with the first call, and only with it are edges wanted.
   virtual void Update(bool inView, UpdateReceiver* receiver) = 0;
   // No more `Update` comes in this pass: what there is to say of the object can be said. It follows in every
   // pass that had one, once, and as early as the graph can be sure.
   virtual void LockUpdateStatus() = 0;
   // The object is no longer active and has lost its edges. If it is read again, all of them are wanted.
   virtual void ForgetEdges() = 0;
   // Nothing refers to the object any more, and the graph is done with the helper. Never for a root, and not
   // when the graph is destroyed.
   virtual void Release() = 0;

protected:
   ~NodeHelper() {}
};

class Graph;

class NodeHelperFactory {
public:
   // The factory keeps the helper. The graph may still be in the making.
   virtual NodeHelper* MakeNodeHelper(const Graph& graph, MoRef* object, const NodeType& nodeType,
                                      bool isRoot) = 0;

protected:
   ~NodeHelperFactory() {}
};

// What must stay true:
//
// - The counts of nodes and edge sets are what the edges of *open* sets give. An active set that has edges is
//   open or waits for that; one that has become inactive closes at the end of the pass.
// - A node's edges change at most once in a pass. An activation is *final* if it comes from a root along
//   edges that have had that turn; the view status that it gives stands for the pass.
// - Only active nodes are read, and between passes only they have edges. So no cycle keeps itself alive.
// - Nodes are removed last in a pass, when no other queue holds any.
class Graph {
public:
   // Makes the helpers of the roots, and schedules their updates.
   Graph(AdapterServer* server, Rules* rules, NodeHelperFactory& factory);
   Graph(const Graph&) = delete;

   // One step; false when it has ended the pass.
   bool DoNextUpdate();
   // Nothing for an object that has no node, is not active or was read in this pass.
   void ScheduleUpdate(const MoRef* object);
   // After a pass in which the object with this id counted as deleted, and never for a root. What referred to
   // it refers to the successor, of whatever type that is.
   void Replace(MoRef* successor);

   // The memory that it takes with its helpers, by estimate.
   std::size_t GetWeight() const { return _weight; }

private:
   class Receiver;

   void AddExcess(std::size_t excess);
   Node& CreateNode(MoRef* object, const NodeType& nodeType, bool isRoot);
   void ReleaseNode(Node& node);
   void ActivateRoot(MoRef* object, bool isReported);
   EdgeSet* FindFirstEdgeSet(Node& node, const PropertyPath& path);
   void MakeEdgeSets(Node& node);
   void ScheduleUpdate(Node& node);
   void Update(Node& node);
   void UpdateView(Node& node);

   // These only count; what follows from it waits in the queues. `from` is one of the sets that share the
   // edge to the node.
   void IncreaseActivation(Node& node, const EdgeSet& from);
   void ActivateEdgeSets(Node& node, const EdgeSet& from);
   void IncActivation(EdgeSet& set, bool isFinal);
   void DecreaseActivation(Node& node, const EdgeSet& from);
   void DecActivation(EdgeSet& set);
   void Open(EdgeSet& set);
   void Close(EdgeSet& set);

   Lumarin::Ref<MoRef> FindOwnReference(MoRef* reference) const;
   Node* GetOrCreateTarget(MoRef* reference);
   void AddEdge(EdgeSet& set, Node& target);
   void RemoveEdge(Edge* edge);
   void DeleteEdge(Edge* edge);
   void ClearEdges(Node& node);
   void SetEdges(EdgeSet& set, Any* value);
   void SetEdge(EdgeSet& set, const PropertyPath& itemPath, Any* value);

   // The end of a pass, in this order.
   void CloseInactiveEdgeSets();
   void SettleLosses();
   void ResolveNodesInUpdate();
   void RemoveUnreferencedNodes();

   const Lumarin::Ref<AdapterServer> _adapterServer;
   const Lumarin::Ref<Rules> _rules;
   NodeHelperFactory& _factory;
   IdSet<Node> _nodes;
   // One by one from the heap, a million edges would lie scattered, and scatter all that comes after them.
   boost::pool<> _edgeMemory{sizeof(Edge), 2, 1024};
   std::size_t _weight = 0;
   std::size_t _excess = 0;  // the part of it that no real filter would take

   Fifo<EdgeSet*> _activatedSets;
   Fifo<Node*> _viewQueue;  // have come into view, or are sure to stay there
   Fifo<Node*> _updateQueue;
   Fifo<EdgeSet*> _inactiveSets;         // have lost their last activation
   std::vector<EdgeSet*> _doubtfulSets;  // have lost one, and perhaps all but those from a cycle
   Fifo<Node*> _weakenedNodes;           // have lost their activation, or what brought them into view
   Fifo<Node*> _nodesInUpdate;           // their helpers were updated in this pass
   Fifo<Node*> _refChecks;               // may have lost their last incoming edge
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
