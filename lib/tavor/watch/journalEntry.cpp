/*
 * Keeps a short list of operations for one path and works out what they amount to for someone who
 * last asked at a given version. AppendChange() joins repeats and cuts off the oldest change
 * beyond the limit, leaving its version in `_oldestVer`, from which GetNetChange() and
 * HasSelfChange() see that part of the past is unknown. GetNetChange() relies on versions that
 * never fall along the list, which the caller has to see to.
 */
#include "journalEntry.h"

#include <algorithm>

namespace Tavor {
namespace {

typedef PropertyJournal Journal;

bool IsReal(Journal::OpType op) {
   return op == Journal::OP_ADD || op == Journal::OP_REMOVE || op == Journal::OP_ASSIGN;
}

// What two real operations in a row come to. `first` may be OP_EMPTY.
Journal::OpType Merge(Journal::OpType first, Journal::OpType next) {
   // An item added and removed again was never there for the asker, while one removed and added
   // again is an assignment. ADD, REMOVE, ADD goes through OP_EMPTY and ends as OP_ADD.
   if (first == Journal::OP_ADD)
      return next == Journal::OP_REMOVE ? Journal::OP_EMPTY : Journal::OP_ADD;
   return first == Journal::OP_REMOVE && next == Journal::OP_ADD ? Journal::OP_ASSIGN : next;
}

}  // namespace

void JournalEntry::AppendChange(OpType op, long long version) {
   if (!IsEmpty() && _changes.back().op == op) {
      _changes.back().version = version;
      return;
   }
   _changes.push_back({op, version});
   // With a limit of 2, ADD@3, CHILD@5, ASSIGN@8 loses ADD@3, and `_oldestVer` becomes 3.
   if (Size() > static_cast<unsigned long long>(GetPropertyJournalSetting().journalChangeEntryLimit)) {
      _oldestVer = _changes.front().version;
      _changes.erase(_changes.begin());
   }
}

void JournalEntry::RemoveLastChange() {
   if (!IsEmpty())
      _changes.pop_back();
}

// ADD@2, CHILD@5, ASSIGN@7, CHILD@9 becomes ADD@2, ASSIGN@9. The newest version has to survive, or
// someone who asks since 8 would hear of no change.
void JournalEntry::ReplaceChildByAssign() {
   // An assignment says all about what follows it, too.
   const auto assignment = std::find_if(_changes.begin(), _changes.end(), [](const Change& change) {
      return change.op == Journal::OP_CHILD || change.op == Journal::OP_ASSIGN;
   });
   if (assignment == _changes.end())
      return;
   *assignment = {Journal::OP_ASSIGN, GetLastVer()};
   _changes.erase(assignment + 1, _changes.end());
}

bool JournalEntry::HasSelfChange(long long version) const {
   const auto isSelfChange = [=](const Change& change) {
      return change.version >= version && IsReal(change.op);
   };
   return _oldestVer >= version || std::any_of(_changes.begin(), _changes.end(), isSelfChange);
}

JournalEntry::NetChange JournalEntry::GetNetChange(long long since, JournalLog& log) const {
   // A cut at exactly `since` does no harm, as the asker already knows that version.
   if (_oldestVer > since)
      return {Journal::OP_INDIRECT_CHANGE, true};
   const auto end = _changes.end();
   const auto first = std::find_if(_changes.begin(), end, [=](const Change& c) { return c.version > since; });
   if (first == end) {
      log.Trace("[Entry::HasChanged]: upper_bound return null, op=%1, return FALSE", Journal::OP_EMPTY);
      return {Journal::OP_EMPTY, false};
   }

   auto real = std::find_if(first, end, [](const Change& c) { return IsReal(c.op); });
   if (real == end) {
      // A change of unknown kind is not explained by the changes below that follow it.
      const bool isIndirect =
         std::any_of(first, end, [](const Change& c) { return c.op == Journal::OP_INDIRECT_CHANGE; });
      const OpType op = isIndirect ? Journal::OP_INDIRECT_CHANGE : GetLastOp();
      log.Trace("[Entry::HasChanged]: no real change, op=%1, return TRUE", op);
      return {op, false};
   }

   OpType op = real->op;
   log.Trace("[Entry::HasChanged]: initial real change op=%1", op);
   // Marks in between are skipped, because a real operation already speaks for the whole value.
   while (++real != end) {
      if (!IsReal(real->op))
         continue;
      log.Trace("[Entry::HasChanged]: merge op=%1 and nextOp=%2", op, real->op);
      op = Merge(op, real->op);
   }
   log.Trace("[Entry::HasChanged]: after while-loop, op=%1, return %2", op, op != Journal::OP_EMPTY);
   return {op, false};
}

}  // namespace Tavor
