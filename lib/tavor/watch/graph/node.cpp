/*
 * Keeps the two lists in which each edge stands, and finds edges and edge sets by way of them. An
 * edge joins both lists when it is made and leaves both in `Unlink`, without a search, because
 * each link knows the pointer that leads to it. Heads lie inside sets and nodes, so neither may
 * move while it has edges.
 */
#include "node.h"

#include <algorithm>
#include <functional>

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

void PushFront(Edge*& head, Edge* edge, Edge::Link Edge::*list) {
   edge->*list = {head, &head};
   if (head)
      (head->*list).toThis = &(edge->*list).next;
   head = edge;
}

void Remove(Edge* edge, Edge::Link Edge::*list) {
   const Edge::Link link = edge->*list;
   *link.toThis = link.next;
   if (link.next)
      (link.next->*list).toThis = link.toThis;
}

}  // namespace

Edge::Edge(EdgeSet& from, Node& to) : from(from), to(to) {
   PushFront(from.first, this, &Edge::outgoing);
   PushFront(to.firstIncoming, this, &Edge::incoming);
}

void Edge::Unlink() {
   Remove(this, &Edge::outgoing);
   Remove(this, &Edge::incoming);
}

// An edge to the target would stand in both lists, so the end of either proves that there is none.
// Call it on the first set at a path, as the others have no edges of their own.
Edge* EdgeSet::FindEdgeTo(const Node& target) const {
   for (Edge *out = first, *in = target.firstIncoming; out && in;
        out = out->outgoing.next, in = in->incoming.next) {
      if (&out->to == &target)
         return out;
      if (&in->from == this)
         return in;
   }
   return nullptr;
}

// Edge types at one path are ordered by address, which makes this binary search possible.
EdgeSet* EdgeSet::FindSharer(const EdgeType* edgeType) const {
   const auto edgeTypes = node->type.GetEdgeTypes().begin();
   const auto sharers = GetSharers();
   EdgeSet* const sets = node->edgeSets.get();
   const auto end = edgeTypes + (sharers.end() - sets);
   const auto found = std::lower_bound(edgeTypes + (sharers.begin() - sets), end, edgeType, std::less<>());
   return found != end && *found == edgeType ? sets + (found - edgeTypes) : nullptr;
}

Node::Node(MoRef* object, const NodeType& type, NodeHelper& helper)
   : object(object), type(type), helper(helper) {}

void Node::MakeEdgeSets() {
   edgeSets.reset(new EdgeSet[type.GetEdgeTypes().size()]);
   for (EdgeSet& set : GetEdgeSets())
      set.node = this;
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
