#pragma once

// The operations that a journal remembers, by path. The journal's lock guards it.
//
// An operation on `a.b[3].c` also marks `a`, `a.b` and `a.b[3]` with OP_CHILD. So a question about a path
// looks only at that path and those above it, and a missing entry means that nothing changed at or below it.

#include <map>
#include <string_view>

#include "journalEntry.h"

namespace Tavor {

class JournalHistory {
public:
   typedef PropertyJournal::OpType OpType;

   std::size_t Size() const { return _entries.size(); }
   void Clear() { _entries.clear(); }

   // False when a path above has changed as a whole in this version, which says it all. An operation that
   // can't follow the one before is logged, and recorded all the same.
   bool Record(OpType op, const PropertyPath& path, long long version, JournalLog& log);
   // Gives up the detail within properties, the longest unchanged first, until there are few enough entries.
   // False when that is not enough: the caller then forgets everything.
   bool Prune(long long version, JournalLog& log);

   // Whether anything at, above or beside the path changed.
   bool MayHaveChanged(long long since, const PropertyPath& path) const;
   // Adds how the path changed, or with `partial` the topmost changes below it. False when there is none.
   bool GetChanges(long long since, const PropertyPath& path, bool partial, PropertyJournal::ChangeMap& out,
                   JournalLog& log);

   struct Stats {
      long long entries = 0;
      long long versions = 0;
      long long bytes = 0;  // by estimate
      long long overflows = 0;
   };
   Stats GetStats() const;

private:
   // Unlike the order of paths, this one has everything below a path right behind it.
   struct TreeOrder {
      typedef void is_transparent;
      bool operator()(std::string_view a, std::string_view b) const;
   };
   struct Node : JournalEntry {
      long long baseVersion = 0;  // only at the top level: when it was last recorded or consolidated
   };
   typedef std::map<PropertyPath, Node, TreeOrder> Entries;
   typedef Entries::iterator Position;

   Position FindOrAdd(std::string_view path);
   bool IsBelow(Position entry, Position above) const;
   Position GetSibling(Position entry);
   void Append(Position entry, OpType op, long long version, JournalLog& log);
   void ValidateChange(Position entry, OpType op, long long version, JournalLog& log);
   bool WasContainerReplaced(Position entry) const;
   bool GetChangesBelow(long long since, Position top, PropertyJournal::ChangeMap& out, JournalLog& log);

   Entries _entries;
   long long _overflows = 0;  // questions that met a history which was cut
};

}  // namespace Tavor
