#include "orphanCycles.h"

#include <algorithm>
#include <utility>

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
         if (HasNext(_way.back()))
            FollowNextEdge();
         else
            Leave(orphans);
   }

private:
   struct Step {
      EdgeSet* set;
      boost::iterator_range<EdgeSet*> from;  // the rest of those that share an edge to its node
      Edge* next;                            // of these edges
      unsigned earliest;                     // the lowest mark that was reached from here
   };

   void Enter(EdgeSet& set) {
      _met.push_back(&set);
      set.searchMark = _met.size();
      _way.push_back({&set, {}, set.node->firstIncoming, set.searchMark});
   }

   static bool HasNext(const Step& step) { return !step.from.empty() || step.next; }

   void FollowNextEdge() {
      Step& step = _way.back();
      if (step.from.empty())
         step.from = std::exchange(step.next, step.next->incoming.next)->from.GetSharers();
      EdgeSet& from = step.from.front();
      step.from.drop_front();
      if (!PassesActivationOn(from) || !step.set->GetEdgeType()->IsActivatedBy(from.GetEdgeType()))
         return;
      const unsigned mark = from.searchMark;
      if (mark > _supportedCount) {
         step.earliest = std::min(step.earliest, mark);
      } else if (mark != 0 || IsGrounded(from)) {
         _supportedCount = _met.size();
         _way.clear();
      } else {
         Enter(from);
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
