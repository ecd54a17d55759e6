#pragma once

// Counting cannot tell that edge sets on a cycle only keep each other active. A search can: back along active
// edges, until it meets a set that stands by itself.

#include <vector>

#include "node.h"

namespace Tavor {
namespace PropertyProviderGraph {

// Whether a set that is active needs no search: a root activates it, or its activation cannot come from
// itself.
inline bool IsGrounded(const EdgeSet& set) {
   return set.isActivatedByRoot || set.GetEdgeType()->IsAcyclic();
}

// Finds the sets among `doubtful`, and behind them, that nothing but cycles holds, and marks them as being
// cleared. None that has become inactive may wait to be closed. One search serves them all, and meets no set
// twice.
std::vector<EdgeSet*> FindOrphanCycles(const std::vector<EdgeSet*>& doubtful);

}  // namespace PropertyProviderGraph
}  // namespace Tavor
