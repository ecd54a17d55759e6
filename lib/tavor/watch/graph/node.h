#pragma once

// What a graph is made of; graph.h has the words. There is one of each for nearly every watched object, so
// they are kept small.
//
// A node that refers to something owns an edge set for each edge type of its type; edges lie in the graph's
// memory. Edge types that follow the same path share their edges, which the first of their sets has. It has
// them whether a set is active or not; only an active one passes activation on.

#include <memory>

#include <boost/range/iterator_range_core.hpp>

#include "nodeType.h"

namespace Tavor {
namespace PropertyProviderGraph {

class NodeHelper;
struct EdgeSet;
struct Node;

// Stands in two lists, newest first: of the edges that leave its set, and of those that lead to its target.
struct Edge {
   struct Link {
      Edge* next;
      Edge** toThis;  // the head of the list, or `next` of the edge before
   };

   Edge(EdgeSet& from, Node& to);
   // Takes it out of both lists. The destructor doesn't, so that a whole graph can go in any order.
   void Unlink();

   EdgeSet& from;  // the first at its path
   Node& to;
   Link outgoing;
   Link incoming;
};

struct EdgeSet {
   EdgeSet()
      : searchMark(0),
        isOpen(false),
        isDoubtful(false),
        isActivatedByRoot(false),
        isFinal(false),
        isClearingOrphanCycle(false) {}
   EdgeSet(const EdgeSet&) = delete;

   const EdgeType* GetEdgeType() const;
   // All that share their edges with this one, and itself.
   boost::iterator_range<EdgeSet*> GetSharers() const;
   // The one of them that has this type; null when there is none.
   EdgeSet* FindSharer(const EdgeType* edgeType) const;
   Edge* GetFirstEdge() const { return GetSharers().front().first; }
   // Null when there is none. It takes as long as the shorter of the two lists.
   Edge* FindEdgeTo(const Node& target) const;

   Node* node = nullptr;
   Edge* first = nullptr;  // only in the first set at a path, which stands for all there
   unsigned activation = 0;
   unsigned searchMark : 27;  // belongs to orphanCycles.cpp; 0 outside it
   unsigned isOpen : 1;       // its activation counts where its edges lead; means nothing without edges
   unsigned isDoubtful : 1;   // stands in the graph's list of these, once for any number of losses
   unsigned isActivatedByRoot : 1;
   unsigned isFinal : 1;  // one of its activations is, in this pass
   // Only a cycle holds it, and its targets were told; the activation that it has left is on its way back.
   unsigned isClearingOrphanCycle : 1;
};

struct Node {
   enum Flag {
      F_ROOT = 0x1,
      F_FIXED_VIEW = 0x2,  // a reported root, or of a type that is not reported
      F_UPDATE_SCHEDULED = 0x4,
      F_REF_CHECK_SCHEDULED = 0x8,
      F_IN_VIEW = 0x10,  // as its helper knows it
      // For the rest of the pass:
      F_IN_UPDATE = 0x20,
      F_UPDATED = 0x40,
      F_VIEW_STATUS_LOCKED = 0x80,
      F_UPDATE_STATUS_LOCKED = 0x100,
      // While the edges of one set are compared with a new value:
      F_LINKED = 0x200,
      F_LISTED = 0x400
   };

   Node(MoRef* object, const NodeType& type, NodeHelper& helper);

   const std::string& GetId() const { return object->GetId(); }
   void MakeEdgeSets();
   boost::iterator_range<EdgeSet*> GetEdgeSets() const {
      return {edgeSets.get(), edgeSets.get() + (edgeSets ? type.GetEdgeTypes().size() : 0)};
   }
   bool HasAny(unsigned wanted) const { return (flags & wanted) != 0; }
   // False if it was set already.
   bool Set(Flag flag) {
      const bool isNew = !HasAny(flag);
      flags |= flag;
      return isNew;
   }
   void Clear(unsigned unwanted) { flags &= ~unwanted; }

   const Lumarin::Ref<MoRef> object;
   const NodeType& type;
   NodeHelper& helper;
   std::unique_ptr<EdgeSet[]> edgeSets;  // null until it refers to something: most objects never do
   Edge* firstIncoming = nullptr;
   unsigned activation = 0;  // 1 for a root, and 1 for each open set of each edge that leads here
   unsigned viewCount = 0;   // those of them that bring it into view
   unsigned flags = 0;
};

inline const EdgeType* EdgeSet::GetEdgeType() const {
   return node->type.GetEdgeTypes()[this - node->edgeSets.get()];
}

inline boost::iterator_range<EdgeSet*> EdgeSet::GetSharers() const {
   EdgeSet* const sets = node->edgeSets.get();
   const auto [first, end] = node->type.GetEdgeTypesBeside(this - sets);
   return {sets + first, sets + end};
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
