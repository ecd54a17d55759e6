/*
 * Keeps a graph of the objects that the rules reach from their roots. An open edge set counts as
 * one activation at each of its targets; these counts activate the targets' own sets, and decide
 * which objects are read and which are in view. Reading an object changes its edges through
 * `Receiver`. Gains spread through the queues during a pass, while sets that lost their activation
 * are closed only when nothing else is left to do. So a pass is complete only once `DoNextUpdate`
 * has returned false: that call settles the losses, resets the marks and releases nodes.
 */
#include "graph.h"

#include <new>
#include <utility>

#include <lumarin/log.h>
#include <lumarin/panic.h>

#include <tavor/knownCast.h>
#include "orphanCycles.h"
#include "tavor/server/directServer.h"

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

// What a filter may take, for all its objects together, by asking more of them than any real one.
const std::size_t MOST_EXCESS = 45000000;
// Of traversals that follow one path. Each further one takes time at every reference there, and counts as if
// it took memory.
const std::size_t MOST_REAL_SHARERS = 40;
const std::size_t SHARER_WEIGHT = 48;

// With its helper, and its places in the tables.
std::size_t GetNodeWeight(const Node& node) {
   return 2 * sizeof(Node) + node.GetEdgeSets().size() * sizeof(EdgeSet);
}

std::size_t GetEdgeExcess(const EdgeSet& set) {
   // Up to 40 sharers are free. With 43, each edge counts 3 * 48 = 144, so 312500 such edges alone
   // reach `MOST_EXCESS` exactly, and one more is refused.
   const std::size_t sharers = set.GetSharers().size();
   return sharers > MOST_REAL_SHARERS ? (sharers - MOST_REAL_SHARERS) * SHARER_WEIGHT : 0;
}

// `viewCount` goes up and down by this same answer. It rests on things that stay the same for an
// edge type and a node, so each decrease matches an earlier increase.
bool BringsIntoView(const EdgeType* edgeType, const Node& node) {
   return !edgeType->IsSkipped() && node.type.Has(NodeType::F_REPORTED_TYPE);
}

void LockUpdateStatus(Node& node) {
   // The flag makes this happen once in a pass; `ResolveNodesInUpdate` clears it for the next one.
   if (node.Set(Node::F_UPDATE_STATUS_LOCKED))
      node.helper.LockUpdateStatus();
}

bool LeadsNowhere(Any* value) {
   const Collection* array = Lumarin::NarrowOrNull<Collection>(value);
   return array ? array->IsEmpty() : !value;
}

// Whether an activation that the set passes on is sure to last for this pass. Else the set may still lose
// edges.
bool IsFinal(const EdgeSet& set) {
   return set.isFinal && set.node->HasAny(Node::F_UPDATED);
}

// Other values do come: a response filter may have replaced it.
template<class Visit>
void VisitReferences(Any* value, const Visit& visit) {
   if (const auto* array = Lumarin::NarrowOrNull<DataArray<MoRef>>(value)) {
      for (int i = 0; i < array->GetLength(); i++)
         if (MoRef* item = array->GetAt(i))
            visit(item);
   } else if (MoRef* reference = Lumarin::NarrowOrNull<MoRef>(value)) {
      visit(reference);
   }
}

}  // namespace

class Graph::Receiver final : public UpdateReceiver {
public:
   Receiver(Graph& graph, Node& node) : _graph(graph), _node(node) {}

   void PropertyChanged(const PropertyPath& path, Any* value, bool partial) override {
      // Without edge sets there are no edges that an empty value could take away, so none are made
      // for it. Once there are sets, an empty value must go on, because it removes what they hold.
      if (!_node.edgeSets && LeadsNowhere(value))
         return;
      if (EdgeSet* set = _graph.FindFirstEdgeSet(_node, path))
         _graph.SetEdges(*set, value);
      // A change of a single item names the array's path with the item's key behind it. The edges
      // belong to the set at the array's path, so the parent is looked up as well.
      if (partial && EndsInStringKey(path))
         if (EdgeSet* set = _graph.FindFirstEdgeSet(_node, path.Parent()))
            _graph.SetEdge(*set, path, value);
   }

   void ManagedObjectDeleted() override { _graph.ClearEdges(_node); }

private:
   Graph& _graph;
   Node& _node;
};

Graph::Graph(AdapterServer* server, Rules* rules, NodeHelperFactory& factory)
   : _adapterServer(server), _rules(rules), _factory(factory) {
   _rules->VisitRoots([this](MoRef* root, bool isReported) { ActivateRoot(root, isReported); });
}

void Graph::AddExcess(std::size_t excess) {
   _excess += excess;
   if (_excess > MOST_EXCESS)
      ThrowInvalidArgument("too many paths and TraversalSpecs for so many objects");
}

Node& Graph::CreateNode(MoRef* object, const NodeType& nodeType, bool isRoot) {
   // Comes first, so that a refusal leaves neither a helper nor a node behind.
   AddExcess(nodeType.GetExcess());
   NodeHelper* helper = _factory.MakeNodeHelper(*this, object, nodeType, isRoot);
   Node& node = _nodes.Insert(std::make_unique<Node>(object, nodeType, *helper));
   _weight += GetNodeWeight(node);
   // No edge brings such an object into view, so its view status is settled from the start.
   if (!nodeType.Has(NodeType::F_REPORTED_TYPE))
      node.Set(Node::F_FIXED_VIEW);
   return node;
}

// The queues hold bare pointers to nodes and to their edge sets, so a node may go only when none
// of them holds it any more.
void Graph::ReleaseNode(Node& node) {
   node.helper.Release();
   _weight -= GetNodeWeight(node);
   _excess -= node.type.GetExcess();
   _nodes.Erase(node);
}

void Graph::ActivateRoot(MoRef* object, bool isReported) {
   Node& node = CreateNode(object, _rules->GetOrCreateNodeType(object->GetMoType()), true);
   node.Set(Node::F_ROOT);
   // No edge stands for this activation, so nothing takes it away and a root never falls to 0. It
   // must be there before `ScheduleUpdate`, which passes over inactive nodes. The view count of a
   // reported root works the same way.
   node.activation = 1;
   if (isReported && node.type.Has(NodeType::F_REPORTED_TYPE)) {
      node.Set(Node::F_FIXED_VIEW);
      node.Set(Node::F_IN_VIEW);
      node.viewCount = 1;
   }
   ScheduleUpdate(node);
}

// The first at this path; null where no edge type follows it.
EdgeSet* Graph::FindFirstEdgeSet(Node& node, const PropertyPath& path) {
   const auto [first, end] = node.type.GetEdgeTypesAt(path);
   if (first == end)
      return nullptr;
   if (!node.edgeSets)
      MakeEdgeSets(node);
   return &node.edgeSets[first];
}

// Catches up on all that has activated them.
void Graph::MakeEdgeSets(Node& node) {
   // The weight depends on the number of edge sets. It is taken out before they are made and put
   // back after, so that `ReleaseNode` later subtracts what was added.
   _weight -= GetNodeWeight(node);
   node.MakeEdgeSets();
   _weight += GetNodeWeight(node);
   for (EdgeSet& set : node.GetEdgeSets()) {
      if (node.HasAny(Node::F_ROOT) && set.GetEdgeType()->IsActivatedByRoot(node.object)) {
         set.isActivatedByRoot = true;
         IncActivation(set, true);
      }
   }
   // Only open sets count here. One that opens later reaches the new sets through
   // `IncreaseActivation`.
   for (const Edge* edge = node.firstIncoming; edge; edge = edge->incoming.next)
      for (const EdgeSet& from : edge->from.GetSharers())
         if (from.isOpen)
            ActivateEdgeSets(node, from);
}

bool Graph::DoNextUpdate() {
   // Opening sets comes first, as it only counts and reads no object. The view comes before plain
   // updates: an object that is due for both is read once, for its contents and its edges, and its
   // entry in `_updateQueue` is then passed over.
   if (!_activatedSets.IsEmpty()) {
      Open(*_activatedSets.Take());
      return true;
   }
   if (!_viewQueue.IsEmpty()) {
      UpdateView(*_viewQueue.Take());
      return true;
   }
   if (!_updateQueue.IsEmpty()) {
      Node& node = *_updateQueue.Take();
      node.Clear(Node::F_UPDATE_SCHEDULED);
      if (!node.HasAny(Node::F_UPDATED))
         Update(node);
      return true;
   }
   // The order matters. Closing brings all counts to their final values, which `SettleLosses` then
   // judges. That may update nodes again, so the marks of the pass are cleared after it. Nodes are
   // released last, when the other queues are empty and all edges that had to go are gone.
   CloseInactiveEdgeSets();
   SettleLosses();
   ResolveNodesInUpdate();
   RemoveUnreferencedNodes();
   return false;
}

void Graph::ScheduleUpdate(const MoRef* object) {
   if (Node* node = _nodes.Find(object->GetId()))
      ScheduleUpdate(*node);
}

void Graph::ScheduleUpdate(Node& node) {
   // `Set` stands last because it changes the node: the mark may be there only if the node is
   // really in the queue.
   if (node.activation > 0 && !node.HasAny(Node::F_UPDATED) && node.Set(Node::F_UPDATE_SCHEDULED))
      _updateQueue.Push(&node);
}

void Graph::Update(Node& node) {
   // Asked first: if the object refers to itself, that may bring it into view, and has its turn later.
   const bool isViewSure = node.HasAny(Node::F_VIEW_STATUS_LOCKED | Node::F_FIXED_VIEW);
   if (node.Set(Node::F_IN_UPDATE))
      _nodesInUpdate.Push(&node);
   Receiver receiver(*this, node);
   // Only the first update in a pass gets the receiver, so edges are followed once. An object that
   // was read for its edges and comes into view later is read again for its contents alone.
   node.helper.Update(node.HasAny(Node::F_IN_VIEW), node.Set(Node::F_UPDATED) ? &receiver : nullptr);
   if (isViewSure)
      LockUpdateStatus(node);
}

void Graph::UpdateView(Node& node) {
   // An object that has just come into view needs its contents, even if it was read before. For
   // one that is in view and read already, the news can only be that its place there is now sure,
   // so nothing is read.
   if (node.viewCount > 0 && node.Set(Node::F_IN_VIEW))
      Update(node);
   else if (node.HasAny(Node::F_VIEW_STATUS_LOCKED) && node.HasAny(Node::F_UPDATED))
      LockUpdateStatus(node);
}

void Graph::IncreaseActivation(Node& node, const EdgeSet& from) {
   node.activation++;
   if (BringsIntoView(from.GetEdgeType(), node)) {
      const bool isSure = IsFinal(from) && node.Set(Node::F_VIEW_STATUS_LOCKED);
      // Being sure is news of its own: a node whose count goes from 2 to 3 is queued too if this
      // set is the first final one, so that `UpdateView` can lock its status.
      if (++node.viewCount == 1 || isSure)
         _viewQueue.Push(&node);
   }
   ScheduleUpdate(node);
   // Without edge sets nothing is lost, since `MakeEdgeSets` counts this activation when it makes
   // them.
   if (node.edgeSets)
      ActivateEdgeSets(node, from);
}

void Graph::ActivateEdgeSets(Node& node, const EdgeSet& from) {
   for (const auto& [activator, place] : node.type.GetActivationsBy(from.GetEdgeType()))
      IncActivation(node.edgeSets[place], IsFinal(from));
}

void Graph::IncActivation(EdgeSet& set, bool isFinal) {
   LUMARIN_ASSERT(!set.isClearingOrphanCycle, "!_isClearingOrphanCycle",
                  "lib/tavor/propertyProviderGraph/Graph");
   set.isFinal |= isFinal;
   // A set without edges has nothing to pass on. `AddEdge` opens it with its first edge.
   if (++set.activation == 1 && set.GetFirstEdge())
      _activatedSets.Push(&set);
}

void Graph::DecreaseActivation(Node& node, const EdgeSet& from) {
   const EdgeType* edgeType = from.GetEdgeType();
   const bool isOutOfView = BringsIntoView(edgeType, node) && --node.viewCount == 0;
   // Only noted here, because the node may gain a new activation before the pass ends.
   // `SettleLosses` looks at the counts again.
   if (--node.activation == 0 || isOutOfView)
      _weakenedNodes.Push(&node);
   if (node.edgeSets)
      for (const auto& [activator, place] : node.type.GetActivationsBy(edgeType))
         DecActivation(node.edgeSets[place]);
}

void Graph::DecActivation(EdgeSet& set) {
   set.activation--;
   // A set with this mark is only counted down and enters no queue. The mark goes when the count
   // reaches 0, and `IncActivation` insists that nothing activates the set before that.
   if (set.isClearingOrphanCycle) {
      set.isClearingOrphanCycle = set.activation > 0;
      return;
   }
   if (set.activation == 0 && set.GetFirstEdge())
      _inactiveSets.Push(&set);
   // Also an inactive one: in this pass a cycle may activate it again.
   if (!set.isDoubtful && !IsGrounded(set) && set.GetFirstEdge()) {
      set.isDoubtful = true;
      _doubtfulSets.push_back(&set);
   }
}

void Graph::Open(EdgeSet& set) {
   // The entry may be out of date: the set may have lost its activation while it waited, or may
   // never have been closed after an earlier loss. Counting its targets twice would keep them
   // active for good.
   if (set.activation == 0 || set.isOpen)
      return;
   set.isOpen = true;
   for (const Edge* edge = set.GetFirstEdge(); edge; edge = edge->outgoing.next)
      IncreaseActivation(edge->to, set);
}

void Graph::Close(EdgeSet& set) {
   if (!set.isOpen)
      return;
   set.isOpen = false;
   for (const Edge* edge = set.GetFirstEdge(); edge; edge = edge->outgoing.next)
      DecreaseActivation(edge->to, set);
}

// Null for an object that is not there, or not of the type that it names.
Lumarin::Ref<MoRef> Graph::FindOwnReference(MoRef* reference) const {
   const Lumarin::Ref<PropertyProvider> provider = FindPropertyProvider(_adapterServer, reference);
   auto* object = KnownCast<ManagedObject>(provider.Get());
   return object ? object->_GetRef() : nullptr;
}

// Null for a reference of a type that nobody asked for.
Node* Graph::GetOrCreateTarget(MoRef* reference) {
   const NodeType& named = _rules->GetOrCreateNodeType(reference->GetMoType());
   if (!named.Has(NodeType::F_RELEVANT))
      return nullptr;
   if (Node* node = _nodes.Find(reference->GetId()))
      return node;
   // The reference may name another type than the object's own. For types marked `F_VARIED` the
   // object's own reference decides on the node type; if there is no such object, the given
   // reference has to do.
   const Lumarin::Ref<MoRef> own = named.Has(NodeType::F_VARIED) ? FindOwnReference(reference) : nullptr;
   return own ? &CreateNode(own, _rules->GetOrCreateNodeType(own->GetMoType()), false)
              : &CreateNode(reference, named, false);
}

void Graph::AddEdge(EdgeSet& set, Node& target) {
   AddExcess(GetEdgeExcess(set));
   void* memory = _edgeMemory.malloc();
   if (!memory)
      throw std::bad_alloc();
   _weight += sizeof(Edge);
   const bool isFirst = !set.first;
   new (memory) Edge(set, target);
   for (EdgeSet& sharer : set.GetSharers()) {
      // A set with activation 2 and no edges was never queued for opening, so its first edge opens
      // it and the target counts it. A set that has edges but still waits in `_activatedSets`
      // stays closed here, and `Open` counts the new edge along with the others.
      if (isFirst)
         sharer.isOpen = sharer.activation > 0;
      if (sharer.isOpen)
         IncreaseActivation(target, sharer);
   }
}

void Graph::RemoveEdge(Edge* edge) {
   Node& target = edge->to;
   // The target never counted the closed sets, so only open ones are taken off.
   for (const EdgeSet& set : edge->from.GetSharers())
      if (set.isOpen)
         DecreaseActivation(target, set);
   DeleteEdge(edge);
   if (!target.firstIncoming && target.Set(Node::F_REF_CHECK_SCHEDULED))
      _refChecks.Push(&target);
}

void Graph::DeleteEdge(Edge* edge) {
   _weight -= sizeof(Edge);
   _excess -= GetEdgeExcess(edge->from);
   edge->Unlink();
   _edgeMemory.free(edge);
}

void Graph::ClearEdges(Node& node) {
   for (EdgeSet& set : node.GetEdgeSets())
      while (set.first)
         RemoveEdge(set.first);
}

// The marks stand on the targets, so that no edge is searched for.
void Graph::SetEdges(EdgeSet& set, Any* value) {
   // For edges to A and B and a value of B, C, C: A and B start out linked, B is listed, and the
   // first C gets an edge and both marks. The second C finds itself linked and adds nothing. The
   // last loop removes A, which is not listed, and clears the marks of all three for the next set.
   for (Edge* edge = set.first; edge; edge = edge->outgoing.next)
      edge->to.Set(Node::F_LINKED);
   VisitReferences(value, [&](MoRef* object) {
      if (Node* target = GetOrCreateTarget(object)) {
         target->Set(Node::F_LISTED);
         if (target->Set(Node::F_LINKED))
            AddEdge(set, *target);
      }
   });
   for (Edge* next = set.first; next;) {
      // The successor is fetched first, since `RemoveEdge` frees the edge.
      Edge* edge = std::exchange(next, next->outgoing.next);
      const bool isListed = edge->to.HasAny(Node::F_LISTED);
      edge->to.Clear(Node::F_LINKED | Node::F_LISTED);
      if (!isListed)
         RemoveEdge(edge);
   }
}

// The key of an item is the id of the object that it refers to.
void Graph::SetEdge(EdgeSet& set, const PropertyPath& itemPath, Any* value) {
   if (!value) {
      const Node* target = _nodes.Find(itemPath.GetStringKey(itemPath.LastPos()));
      if (Edge* edge = target ? set.FindEdgeTo(*target) : nullptr)
         RemoveEdge(edge);
   } else if (MoRef* object = Lumarin::NarrowOrNull<MoRef>(value)) {
      Node* target = GetOrCreateTarget(object);
      if (target && !set.FindEdgeTo(*target))
         AddEdge(set, *target);
   } else {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Lumarin::Service::Logger::Warning,
                  "Unexpected non-MoRef value on add for path %1", itemPath);
   }
}

// First all that counting can take away, then one search for what only cycles hold.
void Graph::CloseInactiveEdgeSets() {
   while (!_inactiveSets.IsEmpty() || !_doubtfulSets.empty()) {
      while (!_inactiveSets.IsEmpty()) {
         EdgeSet* set = _inactiveSets.Take();
         // It may have been activated again since it was queued.
         if (set->activation == 0)
            Close(*set);
      }
      // Counting alone misses cycles. If a root refers to A, and A and B refer to each other by
      // one traversal, the set at A has activation 2. When the root drops A, it falls to 1 and not
      // to 0, because B still activates it. Closing what the search finds may leave further sets
      // inactive or doubtful, hence the outer loop.
      const std::vector<EdgeSet*> doubtful = std::exchange(_doubtfulSets, {});
      for (EdgeSet* set : doubtful)
         set->isDoubtful = false;
      for (EdgeSet* orphan : FindOrphanCycles(doubtful))
         Close(*orphan);
   }
}

void Graph::SettleLosses() {
   while (!_weakenedNodes.IsEmpty()) {
      // A node may be here twice, or may have been activated again, so its counts and marks decide
      // and not its place in the queue.
      Node& node = *_weakenedNodes.Take();
      if (node.viewCount == 0 && node.HasAny(Node::F_IN_VIEW)) {
         node.Clear(Node::F_IN_VIEW);
         node.Set(Node::F_UPDATED);  // what it might say now must not change any edge
         node.Set(Node::F_VIEW_STATUS_LOCKED);
         Update(node);
      }
      if (node.activation == 0) {
         // Targets that lose their last incoming edge by this are queued in `_refChecks`.
         ClearEdges(node);
         node.helper.ForgetEdges();
      }
   }
}

void Graph::ResolveNodesInUpdate() {
   while (!_nodesInUpdate.IsEmpty()) {
      Node& node = *_nodesInUpdate.Take();
      LockUpdateStatus(node);
      node.Clear(Node::F_IN_UPDATE | Node::F_UPDATED | Node::F_VIEW_STATUS_LOCKED |
                 Node::F_UPDATE_STATUS_LOCKED);
      // Whether an activation is final holds for one pass only, except for that by a root, which
      // lasts.
      for (EdgeSet& set : node.GetEdgeSets())
         set.isFinal = set.isActivatedByRoot;
   }
}

// A node without incoming edges is inactive, so it has no edges of its own either.
void Graph::RemoveUnreferencedNodes() {
   while (!_refChecks.IsEmpty()) {
      Node& node = *_refChecks.Take();
      node.Clear(Node::F_REF_CHECK_SCHEDULED);
      // A new edge may have come since the check was scheduled, and a root stays without any.
      if (!node.firstIncoming && !node.HasAny(Node::F_ROOT))
         ReleaseNode(node);
   }
}

void Graph::Replace(MoRef* successor) {
   Node* node = _nodes.Find(successor->GetId());
   if (!node)
      return;
   // Notes each set that led to the old node, so that it can get an edge to the new one without
   // its object being read again. `AddEdge` then gives the new node its activations from those
   // sets that are open.
   std::vector<EdgeSet*> referrers;
   while (Edge* edge = node->firstIncoming) {
      referrers.push_back(&edge->from);
      DeleteEdge(edge);
   }
   ReleaseNode(*node);
   Node& created = CreateNode(successor, _rules->GetOrCreateNodeType(successor->GetMoType()), false);
   for (EdgeSet* referrer : referrers)
      AddEdge(*referrer, created);
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
