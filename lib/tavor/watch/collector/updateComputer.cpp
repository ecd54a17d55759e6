#include "updateComputer.h"

#include <algorithm>

#include "tavor/watch/answerSize.h"

namespace Tavor {
namespace PropertyCollectorInt {

bool UpdateComputer::HasNews(const GUReq* request, const FilterSet& triggered) const {
   return NeedsFullScan(request) || !request->_wait || !triggered.empty();
}

bool UpdateComputer::NeedsFullScan(const GUReq* request) const {
   return request->_firstTime || request->_lastVersion != _version;
}

void UpdateComputer::ComputeGUReq(GUReq* request, const FilterSet& filters, const FilterSet& triggered) {
   GUThreadMarker::AssertMarked();
   if (request->_from.IsTruncated())
      ContinueScan(request);
   if (request->_result == nullptr)
      BeginScan(request, filters, triggered);
   request->_done = request->_result != nullptr || !request->_wait;
   request->_lastVersion = _version;
}

// A continuation finds nothing if the filter that had more to say was destroyed. Its client then has all of
// the sequence, and the request becomes one from the version at its end. No answer may ever tell the client
// that number, so the one that it holds stands for it from now on.
void UpdateComputer::ContinueScan(GUReq* request) {
   if (_sequence == Sequence::CLOSED || !(request->_from == _truncated)) {
      ClearTruncation();
      ThrowInvalidCollectorVersion();
   }
   if (_sequence == Sequence::OPEN) {
      _sequence = Sequence::CLOSED;
      FilterSet queue = std::exchange(_filterScanQueue, {});
      queue.erase(queue.begin(), Scan(request, queue));
      _filterScanQueue.swap(queue);
      if (request->_result != nullptr)
         return;
      _sequence = Sequence::ENDED_UNTOLD;
      _untoldEnd = _version;
   }
   request->_from = {_untoldEnd};
}

void UpdateComputer::BeginScan(GUReq* request, const FilterSet& filters, const FilterSet& triggered) {
   ClearTruncation();
   const bool isFull = NeedsFullScan(request);
   const FilterSet& scanned = isFull ? filters : triggered;
   const long long base = request->_from.base;
   for (FilterImpl* filter : scanned)
      if (filter->HasOverflowedUpdates())
         filter->FlushUpdates(_version);
   const auto canAnswer = [base](const FilterImpl* filter) { return filter->CanAnswerFrom(base); };
   if (base > _version || !std::all_of(scanned.begin(), scanned.end(), canAnswer))
      ThrowInvalidCollectorVersion();
   ++(isFull ? _fullScans : _incrementalScans);
   ++_version;
   _isVersionUsed = false;
   _filterScanQueue.insert(Scan(request, scanned), scanned.end());
}

// Returns the filter at which it was cut short, or the end. No sequence is open when it begins, nor when a
// filter throws; the number stays taken then.
FilterSet::const_iterator UpdateComputer::Scan(GUReq* request, const FilterSet& filters) {
   const long long version = _version;
   Lumarin::Ref<UpdateSet> result;
   Lumarin::Ref<FilterUpdate> update;  // serves one quiet filter after the other
   AnswerSize size;
   auto next = filters.begin();
   for (; next != filters.end(); ++next) {
      FilterImpl* filter = *next;
      if (update == nullptr)
         update = new FilterUpdate();
      _isVersionUsed |= filter->GetUpdates(request->_from.base, version, request->_maxUpdates, update);
      if (!update->GetObjectSet()->IsEmpty() || !update->GetMissingSet()->IsEmpty()) {
         for (int i = 0; i < update->GetObjectSet()->GetLength(); i++)
            size.Add(update->GetObjectSet()->GetAt(i), update->GetObjectSet()->GetAt(i)->GetChangeSet());
         update->SetFilter(filter->_GetRef());
         if (result == nullptr)
            result = new UpdateSet();
         result->GetFilterSet()->Append(std::exchange(update, nullptr));
      }
      if (filter->HasOverflowedUpdates())
         break;
   }

   if (next != filters.end()) {
      _truncated = {request->_from.base, _truncated.truncated + 1};
      _sequence = Sequence::OPEN;
      result->SetTruncated(true);
      result->SetVersion(_truncated.ToString());
   } else {
      if (!_isVersionUsed)
         --_version;
      if (result != nullptr)
         result->SetVersion(UpdateVersion{_version}.ToString());
   }
   request->_result = result;
   return next;
}

// What its filters were told, or hold back, waits for a later scan.
void UpdateComputer::ClearTruncation() {
   if (_sequence == Sequence::OPEN)
      _sequence = Sequence::CLOSED;
   _filterScanQueue.clear();
}

}  // namespace PropertyCollectorInt
}  // namespace Tavor
