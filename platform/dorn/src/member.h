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

// The user of a connection, and where it came in.
struct Identity {
   std::string userName;    // "" for no user
   std::string socketPath;  // "" in the tree's own process
};

// What one user's guests have of something that all users share. No user gets more of it than stays free for
// the others. So there is room for the next one, however many have come before.
template<class Count>
class Share {
public:
   explicit Share(Count& all) : _all(all) {}
   void operator+=(long long amount) {
      _own += amount;
      _all += amount;
   }
   void operator-=(long long amount) { *this += -amount; }

   // Whether the user may have that much more, where there is `total` for all. With `parts`, that many times
   // as much must stay free.
   bool Allows(long long more, long long total, int parts = 1) const {
      return parts * (_own + more) <= total - (_all + more);
   }

private:
   Count _own{0};
   Count& _all;
};

// What the guests of all users take of the tree's process.
struct Load {
   long long entryBytes = 0;
   std::atomic<long long> bufferBytes{0};
   static inline std::atomic<long long> sockets{0};  // of all trees, since they share the files
};

struct Member;

// What one user's guests hold in buffers: messages that have come in part, or are being sent. Any thread may
// use it, whatever locks it holds.
class Buffers {
public:
   explicit Buffers(std::atomic<long long>& all) : _bytes(all) {}

   void Add(Channel& guest);
   void SetOwner(Channel& guest, Member& owner);  // the guest is its connection, or a line of it
   void Remove(Channel& guest);

   // The guest's buffers have grown, or shrunk. When that is too much for the user, guests are hung up on:
   // first those that have stopped reading, then one of the process that holds most. False when it is this
   // guest.
   bool Charge(Channel& guest, long long bytes, long long total);

private:
   struct Part {
      Member* owner = nullptr;  // null until its first message
      long long bytes = 0;
   };
   // A guest leaves as soon as it is hung up on: what it holds is being freed.
   typedef std::map<Channel*, Part> Parts;

   void ChargeNoLock(Part& part, long long bytes);
   Parts::iterator ChooseNoLock(Parts::iterator growing);
   void DropNoLock(Parts::iterator part);

   std::mutex _lock;
   Parts _parts;  // guarded by _lock
   Share<std::atomic<long long>> _bytes;
};

// What all guests of one user take there, also those that have gone.
struct Quota {
   explicit Quota(Load& all) : entryBytes(all.entryBytes), buffers(all.bufferBytes) {}

   std::atomic<long long> total{0};  // for each of the next two, and for all users
   Share<long long> entryBytes;
   Buffers buffers;
   Share<std::atomic<long long>> sockets{Load::sockets};
   EntryList<&Entry::byQuota> unread;  // answers that are still there, the oldest first
};

// The numbers that a guest may still use for new entries, each once. It gets them in advance, which spares
// each call a round trip.
class Leases {
public:
   static constexpr long long WEIGHT = 200;  // bytes that a range counts in the quota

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
   Quota* const quota;                    // null unless it is a guest
   const Number key;                      // with which a guest's lines join it
   Number connection = 0;                 // the latest
   std::atomic<bool> isConnected{false};  // the node of that connection is there
   bool hasLeft = false;

   long long bufferBytes = 0;  // of its connection and lines; guarded by the lock of the quota's Buffers

   // Of a guest, until it leaves.
   std::shared_ptr<Channel> channel;
   Leases leases;
   bool followsKeepAlives = false;
};

}  // namespace Dorn
}  // namespace Lumarin
