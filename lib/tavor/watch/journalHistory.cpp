/*
 * Keeps the operations of one journal in a map whose order puts a whole subtree right behind its
 * root, so that subtrees are walked, skipped and erased as ranges. Record() marks the paths above
 * before it appends the operation itself, and GetChanges() follows these marks down from the
 * top-level property until an entry holds more than a mark. Prune() trades the detail below a
 * property for one assignment. Versions have to start above 0 and never fall, since a fresh entry
 * gives 0 as its last version.
 */
#include "journalHistory.h"

#include <algorithm>
#include <vector>

#include <lumarin/panic.h>

#include "pathsBelow.h"
#include "tavor/values/pathParts.h"

namespace Tavor {
namespace {

typedef PropertyJournal Journal;
using Lumarin::Service::Logger;

const char* const SOURCE = "lib/tavor/propertyJournal";

bool IsTopLevel(const PropertyPath& path) {
   return GetTopLevelName(path).size() == path.size();
}

// Whether the path ends in a key that a client has spelled as no recording does: `[07]`, `["\a"]`.
bool EndsInOddKey(std::string_view text) {
   // The text must not be empty.
   if (text.back() != ']')
      return false;
   const PropertyPath path = std::string(text);
   const std::string_view key = text.substr(path.LastPos());  // with its "]"
   if (key[0] != '"') {
      const std::size_t first = key[0] == '-';
      // `[7]`, `[-7]` and `[0]` are plain; `[07]`, `[-0]` and `[+7]` are odd. The closing bracket
      // must be the first character that is no digit, hence the + 1 in the comparison with the
      // size.
      return key != "0]" &&
             (key[first] == '0' || key.find_first_not_of("0123456789", first) + 1 != key.size());
   }
   // Steps over both characters of an escape, so that the second backslash of `\\` is not taken
   // for the start of another one.
   for (std::size_t escape = key.find('\\'); escape != key.npos; escape = key.find('\\', escape + 2))
      if (key[escape + 1] != '"' && key[escape + 1] != '\\')
         return true;
   return false;
}

}  // namespace

bool JournalHistory::TreeOrder::operator()(std::string_view a, std::string_view b) const {
   // The separators rank below all other characters, which gives `a`, `a.b`, `a[1]`, `a-b`. By
   // plain character codes, `a-b` would come between `a` and `a.b` and break up the subtree.
   const auto rank = [](char c) { return c == '.' ? -2 : c == '[' ? -1 : static_cast<unsigned char>(c); };
   const std::size_t common = CountCommonStart(a, b);
   return common < b.size() && (common == a.size() || rank(a[common]) < rank(b[common]));
}

JournalHistory::Position JournalHistory::FindOrAdd(std::string_view path) {
   const Position found = _entries.lower_bound(path);
   if (found != _entries.end() && found->first == path)
      return found;
   // The lower bound is also the right hint for the insertion, which saves a second search.
   return _entries.try_emplace(found, std::string(path));
}

bool JournalHistory::IsBelow(Position entry, Position above) const {
   return entry != _entries.end() && entry->first.IsPrefix(above->first);
}

// The first entry that is not at or below this one.
JournalHistory::Position JournalHistory::GetSibling(Position entry) {
   Position next = std::next(entry);
   while (IsBelow(next, entry))
      ++next;
   return next;
}

bool JournalHistory::Record(OpType op, const PropertyPath& path, long long version, JournalLog& log) {
   for (std::string_view above : PathsAbove(path)) {
      const Position entry = FindOrAdd(above);
      // An entry with this version is either marked already or was changed as a whole. After
      // ASSIGN on `a` in version 5, an operation on `a.b` in version 5 ends here.
      if (entry->second.GetLastVer() != version)
         Append(entry, Journal::OP_CHILD, version, log);
      else if (entry->second.GetLastOp() != Journal::OP_CHILD)
         return false;
   }
   const Position entry = FindOrAdd(path);
   Append(entry, op, version, log);

   // It supersedes what happened below it in this version.
   for (Position below = std::next(entry); IsBelow(below, entry);) {
      // If ASSIGN@3 and ASSIGN@7 were joined below, this drops the trace of 3 as well. Nothing is
      // lost: a question since 2 now stops at the upper entry, which changed in 7.
      const bool isSuperseded = below->second.GetLastVer() == version;
      if (isSuperseded)
         below->second.RemoveLastChange();
      below = isSuperseded && below->second.IsEmpty() ? _entries.erase(below) : std::next(below);
   }
   return true;
}

void JournalHistory::Append(Position entry, OpType op, long long version, JournalLog& log) {
   // Has to come before the append, as it compares with the operation that is still the last one.
   ValidateChange(entry, op, version, log);
   entry->second.AppendChange(op, version);
   if (IsTopLevel(entry->first))
      entry->second.baseVersion = version;
}

// Adding follows removing, and nothing else does.
void JournalHistory::ValidateChange(Position entry, OpType op, long long version, JournalLog& log) {
   const PropertyPath& path = entry->first;
   const OpType lastOp = entry->second.GetLastOp();
   const long long lastVer = entry->second.GetLastVer();
   LUMARIN_ASSERT(version >= lastVer, "version >= lastVer", SOURCE);
   const bool adds = op == Journal::OP_ADD;
   const bool wasRemoved = lastOp == Journal::OP_REMOVE;
   // There is nothing to check for a first operation, or when neither ADD nor REMOVE is involved.
   // The lookups for the paths above come last, since they cost the most.
   if (lastOp == Journal::OP_EMPTY || (!adds && !wasRemoved) || WasContainerReplaced(entry))
      return;
   if (!adds) {
      log.Add(Logger::Error,
              "[ValidateChange]INVALID operations on path %1: lastOp=%2, thisOp=%3 - no other operation "
              "except ADD can follow REMOVE.",
              path, lastOp, op);
      return;
   }
   if (!wasRemoved)
      log.Add(
         Logger::Error,
         "[ValidateChange]INVALID operations on path %1: lastOp=%2, thisOp=%3 - ADD can only follow REMOVE",
         path, lastOp, op);
   for (Position below = std::next(entry); IsBelow(below, entry); ++below)
      if (below->second.GetLastVer() > lastVer)
         log.Add(Logger::Error,
                 "[ValidateChange]INVALID operations on path %1: lastOp=%2@v%3, thisOp=%4@v%5 - there was "
                 "operation %6@v%7 on subproperty %8",
                 path, lastOp, lastVer, op, version, below->second.GetLastOp(), below->second.GetLastVer(),
                 below->first);
}

// Whether a path above has changed as a whole since the entry's last operation, which then says nothing about
// what is there now.
bool JournalHistory::WasContainerReplaced(Position entry) const {
   const long long lastVer = entry->second.GetLastVer();
   for (std::string_view above : PathsAbove(entry->first)) {
      const auto container = _entries.find(above);
      // After REMOVE@4 on `a.b` and ASSIGN@6 on `a`, an ASSIGN@7 on `a.b` is in order, because the
      // new `a` may have brought its own `b`.
      if (container != _entries.end() && container->second.HasSelfChange(lastVer))
         return true;
   }
   return false;
}

bool JournalHistory::Prune(long long version, JournalLog& log) {
   const unsigned threshold = static_cast<unsigned>(GetPropertyJournalSetting().journalNumPruneThreshold);
   if (Size() <= threshold)
      return true;
   // Record() leaves no entry without those above it, so this walk from sibling to sibling meets
   // just the top-level ones. Their positions stay valid while the entries below them are erased.
   std::vector<Position> properties;
   for (Position entry = _entries.begin(); entry != _entries.end(); entry = GetSibling(entry))
      properties.push_back(entry);
   std::stable_sort(properties.begin(), properties.end(),
                    [](Position a, Position b) { return a->second.baseVersion < b->second.baseVersion; });

   for (Position property : properties) {
      const std::size_t before = Size();
      _entries.erase(std::next(property), GetSibling(property));
      // Needed once the entries below are gone: a remaining OP_CHILD would send GetChanges() down
      // to missing entries, which mean that nothing changed.
      property->second.ReplaceChildByAssign();
      log.Trace("[Prune] PRUNE(in_cur%1, _journal.size:=%2->%3); consolidated (%4, %5)", version, before,
                Size(), property->first, property->second.baseVersion);
      // Puts the property behind those unchanged for longer when the next pruning sorts them.
      property->second.baseVersion = version;
      if (Size() <= threshold)
         return true;
   }
   // Even the bare top-level entries are more than the threshold.
   log.Trace("[PropertyJournal] PRUNE(in_cur%1, _journal.size:=%2->0)", version, Size());
   return false;
}

bool JournalHistory::MayHaveChanged(long long since, const PropertyPath& path) const {
   // Whatever changes marks its top-level property.
   const auto property = _entries.find(GetTopLevelName(path));
   return property != _entries.end() && property->second.GetLastVer() > since;
}

bool JournalHistory::GetChanges(long long since, const PropertyPath& path, bool partial,
                                Journal::ChangeMap& out, JournalLog& log) {
   LUMARIN_ASSERT(!path.empty(), "!propPath.empty()", SOURCE);
   Position entry;
   // Starts as a mark so that a top-level path, which has nothing above it, counts as reached.
   JournalEntry::NetChange change{Journal::OP_CHILD, false};
   // Goes on down as long as there are only marks.
   const auto descend = [&](std::string_view to) {
      entry = _entries.find(to);
      if (entry != _entries.end())
         change = entry->second.GetNetChange(since, log);
      else  // an odd key may stand for any item, and one of them has changed
         change = {EndsInOddKey(to) ? Journal::OP_ASSIGN : Journal::OP_EMPTY, false};
      return change.op == Journal::OP_CHILD;
   };
   // A client that is told the whole above has all its parts, and must not add them once more.
   bool isToldAbove = false;
   for (std::string_view above : PathsAbove(path)) {
      isToldAbove |= partial && out.count(std::string(above)) != 0;
      if (!descend(above))
         break;
   }
   // Still a mark after the loop means that nothing above changed as a whole, so the path's own
   // entry decides.
   const bool isOwn = change.op == Journal::OP_CHILD;
   if (isOwn && descend(path) && partial && !isToldAbove)
      return GetChangesBelow(since, entry, out, log);
   if (change.op == Journal::OP_EMPTY)
      return false;

   _overflows += change.isCut;
   const bool isMark = change.op == Journal::OP_CHILD || change.op == Journal::OP_DERIVED_CHANGE;
   // An operation from above is not the path's own: if `a` was removed, `a.b` is told as assigned.
   // So is a mark, as when `a.b[3].c` changed and the question is about `a.b` without `partial`.
   out[path] = !isToldAbove && (change.isCut || (isOwn && !isMark)) ? change.op : Journal::OP_ASSIGN;
   return true;
}

bool JournalHistory::GetChangesBelow(long long since, Position top, Journal::ChangeMap& out,
                                     JournalLog& log) {
   // Collected first and handed out at the end, because a cut history further on replaces the
   // whole list by one assignment of the top.
   boost::container::small_vector<std::pair<Position, OpType>, 8> found;
   for (Position below = std::next(top); IsBelow(below, top);) {
      const JournalEntry::NetChange change = below->second.GetNetChange(since, log);
      if (change.isCut) {
         // Nobody knows whether the client has that part, so it can be told neither to add nor to assign it.
         _overflows++;
         out[top->first] = Journal::OP_ASSIGN;
         return true;
      }
      if (change.op == Journal::OP_CHILD) {
         ++below;
         continue;
      }
      if (change.op != Journal::OP_EMPTY && change.op != Journal::OP_DERIVED_CHANGE)
         found.emplace_back(below, change.op);
      // Whatever lies below is covered by this change, or has none of its own when this entry has
      // none.
      below = GetSibling(below);
   }
   for (const auto& [entry, op] : found)
      out.emplace(entry->first, op);
   return !found.empty();
}

JournalHistory::Stats JournalHistory::GetStats() const {
   Stats stats;
   stats.entries = Size();
   // Clear() does not reset this count.
   stats.overflows = _overflows;
   for (const auto& [path, entry] : _entries) {
      stats.versions += entry.Size();
      stats.bytes += path.capacity() + 12 * entry.Size() + 28;
      if (IsTopLevel(path))
         stats.bytes += path.capacity() + 16;
   }
   return stats;
}

}  // namespace Tavor
