#pragma once

// One user of a HomeTree, as the tree knows it: a service of its own process, or a guest behind the socket. A
// member has one connection at a time. The tree's lock guards what is not constant or atomic.

#include <atomic>
#include <map>
#include <memory>

#include "channel.h"
#include "store.h"

namespace Lumarin {
namespace Dorn {

// Whom a connection stands for.
struct Identity {
   std::string userName;    // "" for nobody
   std::string socketPath;  // "" in the tree's own process
};

// What all guests of one user take in the tree's process, those that have gone included.
struct Quota {
   std::atomic<long long> limit{0};  // for each of the next two
   long long entryBytes = 0;
   EntryList<&Entry::byQuota> unread;  // answers that are still there, the oldest first
   std::atomic<long long> bufferBytes{0};
   std::atomic<int> sockets{0};
};

// The numbers that a guest may still give to new entries. It gets them in advance, which spares each call a
// round trip, and can use each once.
class Leases {
public:
   static constexpr long long WEIGHT = 200;  // bytes of a range, which the quota pays

   explicit Leases(Quota* quota) : _quota(quota) {}
   void Add(Number first);
   bool Take(Number number);
   void Clear();

private:
   typedef std::map<Number, Number> Ranges;  // the first number of each, and the one after its last
   void AddRange(Number first, Number end);
   void Drop(Ranges::iterator range);

   Quota* const _quota;
   Ranges _unused;
};

struct Member {
   Member(const Identity& identity, Quota* quota);
   bool IsGuest() const { return quota != nullptr; }

   const Identity identity;
   Quota* const quota;                    // a guest's
   const Number key;                      // a guest's, for its lines
   Number connection = 0;                 // the latest
   std::atomic<bool> isConnected{false};  // that one's node is there
   bool hasLeft = false;

   // Of a guest, until it leaves.
   std::shared_ptr<Channel> channel;
   Leases leases;
   bool followsKeepAlives = false;
};

}  // namespace Dorn
}  // namespace Lumarin
