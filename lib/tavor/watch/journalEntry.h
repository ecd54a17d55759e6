#pragma once

#include <boost/container/small_vector.hpp>

#include "journalLog.h"

namespace Tavor {

// What happened at one path: operations with their versions, oldest first.
class JournalEntry {
public:
   typedef PropertyJournal::OpType OpType;

   // What the operations since a version come to.
   struct NetChange {
      OpType op;   // OP_EMPTY for nothing
      bool isCut;  // some of them are no longer known; `op` is OP_INDIRECT_CHANGE
   };

   bool IsEmpty() const { return _changes.empty(); }
   std::size_t Size() const { return _changes.size(); }
   long long GetLastVer() const { return IsEmpty() ? _oldestVer : _changes.back().version; }
   OpType GetLastOp() const { return IsEmpty() ? PropertyJournal::OP_EMPTY : _changes.back().op; }

   // The same operation again only takes the new version. Beyond the limit, the oldest one is cut off.
   void AppendChange(OpType op, long long version);
   void RemoveLastChange();
   // Turns "something below changed" into "it was assigned", for when what lies below is forgotten.
   void ReplaceChildByAssign();

   // Whether the value itself was added, removed or assigned in this version or a later one. What was
   // cut off may have been such a change.
   bool HasSelfChange(long long version) const;
   NetChange GetNetChange(long long since, JournalLog& log) const;

private:
   struct Change {
      OpType op;
      long long version;
   };

   boost::container::small_vector<Change, 1> _changes;  // mostly one, moved on by each assignment
   long long _oldestVer = 0;                            // of the newest operation that was cut off
};

}  // namespace Tavor
