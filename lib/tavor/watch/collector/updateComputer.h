#pragma once

// Makes one collector's update sets and numbers them.
//
// Each scan of the filters takes the next number, and gives it back if no filter noted anything under it. A
// scan stops at the first filter that has more updates than the request allows. That answer is cut short and
// begins a sequence, which only the next request can continue; any other request ends it. What must stay
// true:
//
// - A number under which any filter noted anything, in any part of a sequence, is never taken again.
// - An answer with the number N tells all that any filter has noted up to N. So a request may pass over
//   filters only if it has looked at them before and nobody else has used a number since.
// - A new scan begins with no filter that holds updates back. An answer that was cut short leaves one, also
//   if it failed then. Its number stays taken, so the next scan looks at all filters and finds that one.
//
// It has no lock: it belongs to the cycle that computes, and between cycles to whoever holds `_fastLock`.

#include <atomic>

#include "filter.h"
#include "request.h"

namespace Tavor {
namespace PropertyCollectorInt {

class UpdateComputer {
public:
   // False for a request that waits and has seen all there is. A crowd of these may wait already.
   bool HasNews(const GUReq* request, const FilterSet& triggered) const;

   // Gives the request its result, if there is news, and makes it done unless it waits for some. `triggered`
   // are those of the filters that were told of a change since the last cycle. Throws the fault
   // `InvalidCollectorVersion`, and what the filters throw.
   void ComputeGUReq(GUReq* request, const FilterSet& filters, const FilterSet& triggered);

   // The filter is at its end, and a sequence goes on without it.
   void Forget(FilterImpl* filter) { _filterScanQueue.erase(filter); }

   // For the statistics, on any thread.
   long long GetVersion() const { return _version; }
   long long GetFullScans() const { return _fullScans; }
   long long GetIncrementalScans() const { return _incrementalScans; }

private:
   bool NeedsFullScan(const GUReq* request) const;
   void ContinueScan(GUReq* request);
   void BeginScan(GUReq* request, const FilterSet& filters, const FilterSet& triggered);
   FilterSet::const_iterator Scan(GUReq* request, const FilterSet& filters);
   void ClearTruncation();

   std::atomic<long long> _version{0};  // the last number that was taken
   bool _isVersionUsed = false;         // a filter has noted something under it

   // The last answer that was cut short, and what became of its sequence.
   enum class Sequence { CLOSED, OPEN, ENDED_UNTOLD };
   UpdateVersion _truncated{0, 0};
   Sequence _sequence = Sequence::CLOSED;
   FilterSet _filterScanQueue;  // that an open one has yet to scan
   long long _untoldEnd = 0;    // the version at which it ended, without an answer that said so

   std::atomic<long long> _fullScans{0};
   std::atomic<long long> _incrementalScans{0};
};

}  // namespace PropertyCollectorInt
}  // namespace Tavor
