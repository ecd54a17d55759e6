#include "orphanCycles.h"

#include <algorithm>

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

bool PassesActivationOn(const EdgeSet& set) {
   return set.activation > 0 && !set.isClearingOrphanCycle;
}

// Tarjan's search for strongly connected components, against the edges, and ended by the first support.
//
// `_met` holds the sets that were met and are no orphans, each marked with its place, counted from 1. The
// first `_supportedCount` are known to be supported. Each of the others is activated, perhaps indirectly, by
// one on `_way`: so when the way finds support, all have it.
class Search {
public:
   ~Search() {
      for (EdgeSet* set : _met)
         set->searchMark = 0;
   }

   void Examine(EdgeSet& start, std::vector<EdgeSet*>& orphans) {
      Enter(start);
      while (!_way.empty())
         if (_way.back().next)
            FollowNextEdge();
         else
            Leave(orphans);
   }

private:
   struct Step {
      EdgeSet* set;
      Edge* next;         // of the edges that lead to its node
      unsigned tried;     // of those that may activate the set along this edge
      unsigned earliest;  // the lowest mark that was reached from here
   };

   void Enter(EdgeSet& set) {
      _met.push_back(&set);
      set.searchMark = _met.size();
      _way.push_back({&set, set.node->firstIncoming, 0, set.searchMark});
   }

   // Many traversals may share the edge, or activate the set: what counts is in both, and the fewer are
   // tried.
   void FollowNextEdge() {
      Step& step = _way.back();
      const EdgeType& edgeType = *step.set->GetEdgeType();
      const auto& activators = edgeType.GetActivators();
      const EdgeSet& first = step.next->from;
      const auto sharers = first.GetSharers();
      EdgeSet* from =
         activators.size() < sharers.size() ? first.FindSharer(activators[step.tried]) : &sharers[step.tried];
      if (++step.tried == std::min<std::size_t>(activators.size(), sharers.size())) {
         step.next = step.next->incoming.next;
         step.tried = 0;
      }
      if (!from || !PassesActivationOn(*from) || !edgeType.IsActivatedBy(from->GetEdgeType()))
         return;
      const unsigned mark = from->searchMark;
      if (mark > _supportedCount) {
         step.earliest = std::min(step.earliest, mark);
      } else if (mark != 0 || IsGrounded(*from)) {
         _supportedCount = _met.size();
         _way.clear();
      } else {
         Enter(*from);
      }
   }

   void Leave(std::vector<EdgeSet*>& orphans) {
      const Step step = _way.back();
      _way.pop_back();
      if (step.earliest < step.set->searchMark) {
         _way.back().earliest = std::min(_way.back().earliest, step.earliest);
         return;
      }
      // Nothing holds it and those met after it, but they themselves.
      for (; _met.size() >= step.earliest; _met.pop_back()) {
         _met.back()->searchMark = 0;
         _met.back()->isClearingOrphanCycle = true;
         orphans.push_back(_met.back());
      }
   }

   std::vector<EdgeSet*> _met;
   std::size_t _supportedCount = 0;
   std::vector<Step> _way;
};

}  // namespace

std::vector<EdgeSet*> FindOrphanCycles(const std::vector<EdgeSet*>& doubtful) {
   std::vector<EdgeSet*> orphans;
   Search search;
   for (EdgeSet* set : doubtful)
      if (PassesActivationOn(*set) && set->searchMark == 0)
         search.Examine(*set, orphans);
   return orphans;
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
