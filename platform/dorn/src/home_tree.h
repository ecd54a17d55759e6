#pragma once

// A tree in the process that holds it: its connections, what each may write, and how long entries stay.
//
// What must stay true:
//
// - A commit is checked as a whole before any of it is done.
// - A guest hears only of its own entries, among them that of its connection, and of the keep-alive values.
//   It is told under the lock, and so in the order of the commits.
// - No number is given out twice. The first one is the time of day. So a guest that outlives this process
//   doesn't take an entry or a connection of the next process for its old one.
// - A connection is known, and with it its user, as long as one of its entries is there.

#include <optional>
#include <set>
#include <unordered_map>

#include <sys/types.h>

#include "member.h"
#include "tree.h"

namespace Lumarin {
namespace Dorn {

class HomeTree : public Tree {
public:
   // Trees are made on first use and never freed.
   static HomeTree& Get(const std::string& name);

   Quota& GetQuota(uid_t user);
   std::shared_ptr<Member> Join(const Identity& identity);
   std::shared_ptr<Member> Join(const Identity& identity, Quota& quota, std::shared_ptr<Channel> channel);
   void Leave(const std::shared_ptr<Member>& member);
   std::optional<Identity> Identify(Number connection);

   // For members in this process. A member whose connection was removed gets a new one first.
   int Attend(const std::shared_ptr<Member>& member);
   int Reserve(const std::shared_ptr<Member>& member, std::string_view array, Number& number);
   int Commit(const std::shared_ptr<Member>& member, Changes& changes);

   // The same for a guest. Queues the reply to the message; false when that is no request.
   bool Answer(const std::shared_ptr<Member>& guest, Message& request);

   // For the line of a guest. FindGuest gives the guest that has the key, or null. TakeCall takes one call,
   // and gives in `work` what this thread has to do afterwards.
   std::shared_ptr<Member> FindGuest(Number key, const Quota& quota);
   bool TakeCall(const std::shared_ptr<Member>& guest, Message& request, const std::shared_ptr<Channel>& line,
                 WorkItem*& work);

   void RemoveWatch(const std::shared_ptr<Watch>& watch) override;

private:
   struct Connection {
      std::shared_ptr<Member> member;
      EntryList<&Entry::byPublisher> entries;
   };
   class Round;

   HomeTree();

   // These expect the lock held.
   int Connect(const std::shared_ptr<Member>& member, Round& round);
   int CheckArray(std::string_view array);
   int ReserveNumbers(std::string_view array, unsigned count, Number& first);
   int CommitChanges(const std::shared_ptr<Member>& member, Changes& changes, Round& round);
   void TakePost(const std::shared_ptr<Member>& guest, Changes& changes, const std::shared_ptr<Channel>& line,
                 Round& round);
   int Check(Member& member, const Changes& changes, Round& round);
   int CheckGuestChange(Member& guest, const Change& change, const Store::Place& place);
   bool MakeRoom(Quota& quota, long long growth, Round& round);
   Channel* FindSender(const Entry& entry);
   void Apply(const Change& change, Round& round);
   void ApplySet(const Store::Place& place, const Change& change, Round& round);
   void ApplyRemove(const Store::Place& place, const Change& change, Round& round);
   void TellOwner(Entry& entry, const Change& change, Round& round);
   void TellFollowers(const Change& change, Round& round);
   Member& GetOwner(const Entry& entry) { return *_connections.at(entry.publisher).member; }
   void Charge(Entry& entry);
   void Forget(Entry& entry);
   void StartExpiry(Entry& entry);
   void ScheduleSweep();

   void Sweep();

   const long long _entryLifetime;

   // All guarded by _lock.
   Number _nextNumber;
   std::unordered_map<Number, Connection> _connections;  // by numbers that this tree gives out
   std::set<Member*> _guests;
   Load _load;
   std::map<uid_t, Quota> _quotas;
   // Large entries that a guest removed before they were answered. The server may still hold what it has read
   // from them, so they count against the quota until the answer comes or they expire.
   std::map<std::string, std::unique_ptr<Entry>, std::less<>> _withdrawn;
   EntryList<&Entry::byExpiry> _expiring;  // the earliest first
   bool _isSweepScheduled = false;
};

}  // namespace Dorn
}  // namespace Lumarin
