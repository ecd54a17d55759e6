#include "graph.h"

#include <algorithm>
#include <new>
#include <utility>

#include <lumarin/log.h>
#include <lumarin/panic.h>

#include <tavor/knownCast.h>
#include "orphanCycles.h"

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

// What a filter may take, for all its objects together, by asking more of them than any real one.
const std::ptrdiff_t MOST_EXCESS = 45000000;
// For each of its objects, but for missing ones: twenty traversals of one path are real, and so are two
// references there.
const std::ptrdiff_t REAL_CROWDED_EDGES = 40;
// The same on 32 bits, so that a filter is accepted on both or on none.
const std::ptrdiff_t CROWDED_EDGE_WEIGHT = 48;
const std::ptrdiff_t EDGE_SET_WEIGHT = 24;
// So many may lead to or from a missing object before it matters that it is missing.
const std::size_t FEW_EDGE_TYPES = 10;

// With its helper, and its places in the tables.
std::ptrdiff_t GetNodeWeight(const NodeType& nodeType) {
   return 2 * sizeof(Node) + nodeType.GetEdgeTypes().size() * sizeof(EdgeSet);
}

// Of a missing object: what its edge sets take, but for a few.
std::ptrdiff_t GetExcessOfMissing(const NodeType& nodeType) {
   const std::size_t count = nodeType.GetEdgeTypes().size();
   return EDGE_SET_WEIGHT * (count - std::min(count, FEW_EDGE_TYPES));
}

bool BringsIntoView(const EdgeType* edgeType, const Node& node) {
   return !edgeType->IsSkipped() && node.type.Has(NodeType::F_REPORTED_TYPE);
}

// A node that waits to be read may have lost its edges.
bool PassesFinalActivation(const EdgeSet& set) {
   return set.isFinal && set.node->HasAny(Node::F_UPDATED);
}

void LockUpdateStatus(Node& node) {
   if (node.Set(Node::F_UPDATE_STATUS_LOCKED))
      node.helper.LockUpdateStatus();
}

// Other values do come: a response filter may have replaced it, or the path ended early at an unset array.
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

   void ManagedObjectFound() override { _graph.SetIsMissing(_node, false); }

   void PropertyChanged(const PropertyPath& path, Any* value) override {
      for (unsigned place : _node.type.GetEdgeTypesAt(path))
         _graph.SetEdges(_node.edgeSets[place], value);
      if (EndsInStringKey(path))
         for (unsigned place : _node.type.GetEdgeTypesAt(path.Parent()))
            _graph.SetEdge(_node.edgeSets[place], path, value);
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

// Before it is made; negative for what goes.
void Graph::Count(std::ptrdiff_t weight, std::ptrdiff_t excess) {
   _weight += weight;
   _excess += excess;
   const std::ptrdiff_t real = REAL_CROWDED_EDGES * (_nodes.GetSize() - _missing);
   if (_excess + CROWDED_EDGE_WEIGHT * std::max(_crowdedEdges - real, std::ptrdiff_t(0)) > MOST_EXCESS)
      ThrowInvalidArgument("too many paths and TraversalSpecs for so many objects");
}

void Graph::CountEdge(const EdgeSet& set, int change) {
   _crowdedEdges += set.node->type.Has(NodeType::F_CROWDED_PATHS) ? change : 0;
   Count(change * std::ptrdiff_t(sizeof(Edge)), 0);
}

void Graph::SetIsMissing(Node& node, bool isMissing) {
   if (node.HasAny(Node::F_MISSING) == isMissing)
      return;
   node.flags ^= Node::F_MISSING;
   const int change = isMissing ? 1 : -1;
   _missing += change;
   Count(0, change * GetExcessOfMissing(node.type));
}

Node& Graph::CreateNode(MoRef* object, const NodeType& nodeType, bool isRoot) {
   Count(GetNodeWeight(nodeType), nodeType.GetExcess());
   NodeHelper* helper = _factory.MakeNodeHelper(object, nodeType, isRoot);
   Node& node = _nodes.Insert(std::make_unique<Node>(object, nodeType, *helper));
   if (!nodeType.Has(NodeType::F_REPORTED_TYPE))
      node.Set(Node::F_FIXED_VIEW);
   return node;
}

void Graph::ReleaseNode(Node& node) {
   node.helper.Release();
   SetIsMissing(node, false);
   Count(-GetNodeWeight(node.type), -std::ptrdiff_t(node.type.GetExcess()));
   _nodes.Erase(node);
}

void Graph::ActivateRoot(MoRef* object, bool isReported) {
   Node& node = CreateNode(object, _rules->GetOrCreateNodeType(object->GetMoType()), true);
   node.Set(Node::F_ROOT);
   node.activation = 1;
   if (isReported && node.type.Has(NodeType::F_REPORTED_TYPE)) {
      node.Set(Node::F_FIXED_VIEW);
      node.viewCount = 1;
   }
   for (EdgeSet& set : node.GetEdgeSets()) {
      if (set.GetEdgeType()->IsActivatedByRoot(object)) {
         set.isActivatedByRoot = true;
         IncActivation(set, true);
      }
   }
   ScheduleUpdate(node);
}

bool Graph::DoNextUpdate() {
   if (!_activationIncreases.IsEmpty()) {
      IncreaseActivation(_activationIncreases.Take());
      return true;
   }
   if (!_updateQueue.IsEmpty()) {
      Node& node = *_updateQueue.Take();
      node.Clear(Node::F_UPDATE_SCHEDULED);
      if (!node.HasAny(Node::F_UPDATED))
         Update(node);
      return true;
   }
   DecreaseActivations();
   ClearEdgeSetsForInactiveNodes();
   ResolveNodesInUpdate();
   RemoveUnreferencedNodes();
   return false;
}

void Graph::ScheduleUpdate(const MoRef* object) {
   if (Node* node = _nodes.Find(object->GetId()))
      ScheduleUpdate(*node);
}

void Graph::ScheduleUpdate(Node& node) {
   if (node.activation > 0 && !node.HasAny(Node::F_UPDATED) && node.Set(Node::F_UPDATE_SCHEDULED))
      _updateQueue.Push(&node);
}

void Graph::Update(Node& node) {
   if (node.Set(Node::F_IN_UPDATE))
      _nodesInUpdate.Push(&node);
   Receiver receiver(*this, node);
   node.helper.Update(node.viewCount > 0, node.Set(Node::F_UPDATED) ? &receiver : nullptr);
   if (node.HasAny(Node::F_VIEW_STATUS_LOCKED | Node::F_FIXED_VIEW))
      LockUpdateStatus(node);
}

void Graph::LockViewStatus(Node& node) {
   node.Set(Node::F_VIEW_STATUS_LOCKED);
   if (node.HasAny(Node::F_UPDATED))
      LockUpdateStatus(node);
}

void Graph::IncreaseActivation(const ActivationIncrease& increase) {
   Node& node = *increase.node;
   node.activation++;
   if (BringsIntoView(increase.edgeType, node)) {
      if (++node.viewCount == 1)
         Update(node);
      if (increase.isFinal)
         LockViewStatus(node);
   }
   ScheduleUpdate(node);
   for (const auto& [activator, place] : node.type.GetActivationsBy(increase.edgeType))
      IncActivation(node.edgeSets[place], increase.isFinal);
}

void Graph::IncActivation(EdgeSet& set, bool isFinal) {
   LUMARIN_ASSERT(!set.isClearingOrphanCycle, "!_isClearingOrphanCycle",
                  "lib/tavor/propertyProviderGraph/Graph");
   set.isFinal |= isFinal;
   if (++set.activation > 1)
      return;
   const bool passesFinal = PassesFinalActivation(set);
   for (const Edge* edge = set.first; edge; edge = edge->outgoing.next)
      _activationIncreases.Push({&edge->to, set.GetEdgeType(), passesFinal});
}

void Graph::DecreaseActivation(const ActivationDecrease& decrease) {
   Node& node = *decrease.node;
   if (--node.activation == 0)
      _activationChecks.Push(&node);
   if (BringsIntoView(decrease.edgeType, node) && --node.viewCount == 0) {
      node.Set(Node::F_UPDATED);  // what it might say now must not change any edge
      node.Set(Node::F_VIEW_STATUS_LOCKED);
      Update(node);
   }
   for (const auto& [activator, place] : node.type.GetActivationsBy(decrease.edgeType))
      DecActivation(node.edgeSets[place]);
}

void Graph::DecActivation(EdgeSet& set) {
   set.activation--;
   if (set.isClearingOrphanCycle)
      set.isClearingOrphanCycle = set.activation > 0;
   else if (set.activation == 0)
      DeactivateTargets(set);
   else if (!IsGrounded(set))
      _doubtfulSets.push_back(&set);
}

void Graph::DeactivateTargets(const EdgeSet& set) {
   for (const Edge* edge = set.first; edge; edge = edge->outgoing.next)
      _activationDecreases.Push({&edge->to, set.GetEdgeType()});
}

// Null for an object that is not there, or not of the type that it names.
Lumarin::Ref<MoRef> Graph::FindOwnReference(MoRef* reference) const {
   try {
      Lumarin::Ref<PropertyProvider> provider;
      _adapterServer->GetPropertyProvider(reference, provider);
      if (provider)
         return KnownNarrow<ManagedObject>(provider.Get())->_GetRef();
   } catch (const Lumarin::Exception&) {
   }
   return nullptr;
}

// Null for a reference of a type that nobody asked for.
Node* Graph::GetOrCreateTarget(MoRef* reference) {
   const NodeType& named = _rules->GetOrCreateNodeType(reference->GetMoType());
   if (!named.Has(NodeType::F_RELEVANT))
      return nullptr;
   if (Node* node = _nodes.Find(reference->GetId()))
      return node;
   const bool isVaried = named.Has(NodeType::F_VARIED);
   const bool mattersIfMissing = _rules->GetEdgeTypeCount() > FEW_EDGE_TYPES;
   const Lumarin::Ref<MoRef> own = isVaried || mattersIfMissing ? FindOwnReference(reference) : nullptr;
   Node& node = own && isVaried ? CreateNode(own, _rules->GetOrCreateNodeType(own->GetMoType()), false)
                                : CreateNode(reference, named, false);
   SetIsMissing(node, !own && mattersIfMissing);
   return &node;
}

void Graph::AddEdge(EdgeSet& set, Node& target) {
   CountEdge(set, 1);
   void* memory = _edgeMemory.malloc();
   if (!memory)
      throw std::bad_alloc();
   new (memory) Edge(set, target);
   if (set.activation > 0)
      _activationIncreases.Push({&target, set.GetEdgeType(), PassesFinalActivation(set)});
}

void Graph::RemoveEdge(Edge* edge) {
   Node& target = edge->to;
   if (edge->from.activation > 0)
      _activationDecreases.Push({&target, edge->from.GetEdgeType()});
   DeleteEdge(edge);
   if (!target.firstIncoming && target.Set(Node::F_REF_CHECK_SCHEDULED))
      _refChecks.Push(&target);
}

void Graph::DeleteEdge(Edge* edge) {
   CountEdge(edge->from, -1);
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
      Edge* edge = std::exchange(next, next->outgoing.next);
      const bool isListed = edge->to.HasAny(Node::F_LISTED);
      edge->to.Clear(Node::F_LINKED | Node::F_LISTED);
      if (!isListed)
         RemoveEdge(edge);
   }
}

// The key of an item is the id of the object that it refers to.
void Graph::SetEdge(EdgeSet& set, const PropertyPath& itemPath, Any* value) {
   const Collection* unsetArray = Lumarin::NarrowOrNull<Collection>(value);  // where the path ended
   if (!value || (unsetArray && unsetArray->IsEmpty())) {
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
void Graph::DecreaseActivations() {
   while (!_activationDecreases.IsEmpty()) {
      while (!_activationDecreases.IsEmpty())
         DecreaseActivation(_activationDecreases.Take());
      for (const EdgeSet* orphan : FindOrphanCycles(std::exchange(_doubtfulSets, {})))
         DeactivateTargets(*orphan);
   }
}

void Graph::ClearEdgeSetsForInactiveNodes() {
   while (!_activationChecks.IsEmpty()) {
      Node& node = *_activationChecks.Take();
      ClearEdges(node);
      node.helper.ForgetEdges();
   }
}

void Graph::ResolveNodesInUpdate() {
   while (!_nodesInUpdate.IsEmpty()) {
      Node& node = *_nodesInUpdate.Take();
      LockUpdateStatus(node);
      node.Clear(Node::F_IN_UPDATE | Node::F_UPDATED | Node::F_VIEW_STATUS_LOCKED |
                 Node::F_UPDATE_STATUS_LOCKED);
      for (EdgeSet& set : node.GetEdgeSets())
         set.isFinal = set.isActivatedByRoot;
   }
}

// A node without incoming edges is inactive, so it has no edges of its own either.
void Graph::RemoveUnreferencedNodes() {
   while (!_refChecks.IsEmpty()) {
      Node& node = *_refChecks.Take();
      node.Clear(Node::F_REF_CHECK_SCHEDULED);
      if (!node.firstIncoming && !node.HasAny(Node::F_ROOT))
         ReleaseNode(node);
   }
}

void Graph::Replace(MoRef* successor) {
   Node* node = _nodes.Find(successor->GetId());
   if (!node)
      return;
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
