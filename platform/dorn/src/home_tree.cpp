/*
 * Carries out commits on a tree that several members share, and passes the results on to guests in
 * other processes. A commit opens a Round, which holds the lock; it connects the member if needed,
 * checks all changes, then applies them one by one and notes whom to tell. The Round queues this
 * news while the lock is still held. Entries are charged to their owner's quota. They go when they
 * are removed, when they expire in Sweep or when MakeRoom needs their space.
 */
#include "home_tree.h"

#include <lumarin/lasting.h>
#include <lumarin/setting.h>
#include <lumarin/thread.h>

namespace Lumarin {
namespace Dorn {
namespace {

const std::string_view STATUS = "status/";
// -2147483648 is the longest: ten digits and the sign.
const std::size_t LONGEST_NUMBER = 11;  // as the text of an int
const std::size_t LARGE = 4096;         // bytes; more than a plain fault takes
const int MOST_SWEPT = 1000;            // entries, with the lock held once
const int MOST_UNSENT = 100;            // answers that are passed over when others give way
const int MOST_KEEP_ALIVES = 10;        // in a guest's commit, since all others are told

struct HomeTrees {
   std::mutex lock;
   std::map<std::string, HomeTree*> trees;  // by name; guarded by lock
};

}  // namespace

// Holds the tree's lock, and collects what the guests must be told of the changes made meanwhile.
class HomeTree::Round : public Aftermath {
public:
   explicit Round(HomeTree& tree) : _lock(tree._lock) {}
   // Runs before the members are destroyed, so the news is queued under the lock. The base class
   // is destroyed after them, when the lock is free again.
   ~Round() { QueueNews(); }

   // A guest isn't told of its own changes: it repeats them itself when it gets the reply. A guest that can't
   // be told of a change for lack of memory is hung up on, since it must not go on without the change.
   void SetAuthor(const Member* author) { _author = author; }

   void Tell(const Member& member, const std::shared_ptr<Channel>& channel, const Change& change) {
      if (!channel || &member == _author)
         return;
      try {
         if (channel->news.empty()) {
            Flush(channel);
            _told.push_back(channel.get());
         }
         channel->news.push_back(change);
      } catch (const std::bad_alloc&) {
         channel->HangUp();
      }
   }

   void QueueNews() {
      // Both lists are emptied, so the destructor queues only what came after an earlier call,
      // such as the one in Answer.
      for (Channel* channel : std::exchange(_told, {}))
         channel->Queue({Message::UPDATE, 0, 0, {}, std::exchange(channel->news, {})});
   }

private:
   const std::lock_guard<BriefMutex> _lock;
   const Member* _author = nullptr;
   std::vector<Channel*> _told;  // their flushes hold them
};

// The lifetime is set in milliseconds and kept in microseconds: the default of 600000 becomes
// 600000000. Numbers start at 1 or above, since 0 stands for no number.
HomeTree::HomeTree()
   : _entryLifetime(Service::GetPositiveSetting("dorn/entryLifetimeMS", 10 * 60 * 1000) * 1000LL),
     _nextNumber(std::max(1LL, System::GetRealTime())) {}

HomeTree& HomeTree::Get(const std::string& name) {
   const Service::HeldLog heldLog;  // a new tree may complain about a setting
   auto& [lock, trees] = GetLasting<HomeTrees>();
   const std::lock_guard<std::mutex> guard(lock);
   HomeTree*& tree = trees[name];
   if (!tree)
      tree = new HomeTree();
   return *tree;
}

Quota& HomeTree::GetQuota(uid_t user) {
   const long long limit = Service::GetPositiveSetting("dorn/maxUserMB", 256) * (1LL << 20);
   const std::lock_guard<BriefMutex> lock(_lock);
   // A map keeps its elements in place, so the reference stays good while other users are added.
   Quota& quota = _quotas.try_emplace(user, _load).first->second;
   quota.total = 2 * limit;  // one user alone may take half of it
   return quota;
}

std::shared_ptr<Member> HomeTree::Join(const Identity& identity) {
   const auto member = std::make_shared<Member>(identity, nullptr);
   Attend(member);
   return member;
}

// The guest gets its connection with its first request.
std::shared_ptr<Member> HomeTree::Join(const Identity& identity, Quota& quota,
                                       std::shared_ptr<Channel> channel) {
   const auto guest = std::make_shared<Member>(identity, &quota);
   guest->channel = std::move(channel);
   const std::lock_guard<BriefMutex> lock(_lock);
   _guests.insert(guest.get());
   return guest;
}

void HomeTree::Leave(const std::shared_ptr<Member>& member) {
   Round round(*this);
   // Makes a later Connect fail. With the channel gone too, this guest isn't told of the removal
   // below. The member lives on in _connections while entries of its connection are left.
   member->hasLeft = true;
   member->channel = nullptr;
   member->leases.Clear();
   _guests.erase(member.get());
   if (member->isConnected)
      Apply({Change::REMOVE, MakeEntryPath(CONNECTIONS, member->connection)}, round);
}

std::optional<Identity> HomeTree::Identify(Number connection) {
   const std::lock_guard<BriefMutex> lock(_lock);
   const auto found = _connections.find(connection);
   if (found == _connections.end())
      return std::nullopt;
   return found->second.member->identity;
}

int HomeTree::Attend(const std::shared_ptr<Member>& member) {
   if (member->isConnected)
      return 0;
   Round round(*this);
   return Connect(member, round);
}

int HomeTree::Reserve(const std::shared_ptr<Member>& member, std::string_view array, Number& number) {
   Round round(*this);
   const int result = Connect(member, round);
   return result < 0 ? result : ReserveNumbers(array, 1, number);
}

int HomeTree::Commit(const std::shared_ptr<Member>& member, Changes& changes) {
   Round round(*this);
   const int result = Connect(member, round);
   return result < 0 ? result : CommitChanges(member, changes, round);
}

bool HomeTree::Answer(const std::shared_ptr<Member>& guest, Message& request) {
   Round round(*this);
   // True until Connect has given the guest a number. The first request must be a HELLO of the
   // right version, and no later one may be a HELLO.
   const bool isFirst = guest->connection == 0;
   if (isFirst != (request.type == Message::HELLO) || (isFirst && request.number != PROTOCOL_VERSION))
      return false;
   Connect(guest, round);
   if (request.type == Message::POST)
      return TakePost(guest, request.changes, nullptr, round), true;
   Message reply{Message::REPLY};
   switch (request.type) {
      case Message::HELLO:
         reply.text = guest->identity.userName;
         reply.number = guest->key;
         break;
      case Message::LEASE:
         if (!IsPlainPath(request.text))
            return false;
         reply.result = MakeRoom(*guest->quota, Leases::WEIGHT, round)
                           ? ReserveNumbers(request.text, LEASE_SIZE, reply.number)
                           : DORN_NOT_ALLOWED;
         if (reply.result == 0)
            guest->leases.Add(reply.number);
         break;
      case Message::COMMIT:
         reply.result = CommitChanges(guest, request.changes, round);
         reply.number = guest->connection;
         break;
      case Message::FOLLOW:
         // Only the first FOLLOW gets the whole list. After it TellFollowers passes on the
         // changes, so a repeated one gets an empty reply.
         if (!std::exchange(guest->followsKeepAlives, true))
            reply.changes = _store.ListKeepAlives();
         break;
      case Message::SYNC: break;
      default: return false;
   }
   // News from this request, such as the guest's new connection, must come before the reply. Left
   // to the destructor, it would be queued behind it.
   round.QueueNews();
   guest->channel->Queue(std::move(reply));
   return true;
}

std::shared_ptr<Member> HomeTree::FindGuest(Number key, const Quota& quota) {
   const std::lock_guard<BriefMutex> lock(_lock);
   // _guests holds bare pointers, so the shared one is taken from _connections. The quota must
   // match too: a key counts only among the guests of one user.
   for (const Member* guest : _guests)
      if (guest->key == key && guest->quota == &quota && guest->isConnected)
         return _connections.at(guest->connection).member;
   return nullptr;
}

bool HomeTree::TakeCall(const std::shared_ptr<Member>& guest, Message& request,
                        const std::shared_ptr<Channel>& line, WorkItem*& work) {
   Round round(*this);
   round.KeepNotice(work);
   if (request.type != Message::POST || Connect(guest, round) < 0)
      return false;
   TakePost(guest, request.changes, line, round);
   return true;
}

// The guest has already made the entries on its own side. After a refused commit it is told to remove them.
void HomeTree::TakePost(const std::shared_ptr<Member>& guest, Changes& changes,
                        const std::shared_ptr<Channel>& line, Round& round) {
   Message refusal{Message::UPDATE, CommitChanges(guest, changes, round)};
   for (const Change& change : changes) {
      if (change.kind != Change::CREATE)
         continue;
      if (refusal.result < 0) {
         refusal.changes.push_back({Change::REMOVE, change.path});
      } else if (Entry* entry = _store.Locate(change.path).entry) {
         // The entry holds the line weakly, so hasLine must remember that there was one. Once the
         // line is gone, TellOwner tells nobody instead of falling back on the guest's own
         // channel.
         entry->hasLine = line != nullptr;
         entry->line = line;
      }
   }
   if (refusal.result < 0)
      (line ? line : guest->channel)->Queue(std::move(refusal));
}

// Guests remember which arrays are served, so they must hear when that may have changed.
void HomeTree::RemoveWatch(const std::shared_ptr<Watch>& watch) {
   Round round(*this);
   _listeners.RemoveWatch(watch);
   if (watch->pattern.find("/##/") == std::string::npos)
      return;
   for (Member* guest : _guests) {
      guest->channel->Queue({Message::UNSERVED});
      round.Flush(guest->channel);
   }
}

int HomeTree::Connect(const std::shared_ptr<Member>& member, Round& round) {
   if (member->hasLeft)
      return DORN_TREE_GONE;
   if (member->isConnected)
      return 0;
   member->connection = _nextNumber++;
   _connections[member->connection].member = member;
   // No author for now: the guest didn't make this entry itself, so it must be told of it.
   round.SetAuthor(nullptr);
   Apply({Change::CREATE, MakeEntryPath(CONNECTIONS, member->connection), nullptr, member->connection},
         round);
   member->isConnected = true;
   return 0;
}

int HomeTree::CheckArray(std::string_view array) {
   // Only Connect makes these, and it calls Apply without coming through here.
   if (array == CONNECTIONS)
      return DORN_NOT_ALLOWED;
   if (!_listeners.IsServed(array))
      return DORN_NOT_SERVED;
   if (_store.Locate(array).number != 0)
      return DORN_BAD_ARGUMENT;
   _store.AddArray(array);
   return 0;
}

int HomeTree::ReserveNumbers(std::string_view array, unsigned count, Number& first) {
   // For ANY_ARRAY the array isn't known yet. Check looks at it when an entry is created with the
   // number.
   if (const int result = array == ANY_ARRAY ? 0 : CheckArray(array); result < 0)
      return result;
   // With _nextNumber at 100 and a count of 8, first becomes 100 and the next reservation starts
   // at 108.
   first = std::exchange(_nextNumber, _nextNumber + count);
   return 0;
}

int HomeTree::CommitChanges(const std::shared_ptr<Member>& member, Changes& changes, Round& round) {
   if (const int result = Check(*member, changes, round); result < 0)
      return result;
   for (Change& change : changes) {
      Connect(member, round);  // the change before may have removed its own connection
      // Set again for each change, since Connect clears the author when it makes a new connection.
      round.SetAuthor(member.get());
      change.author = member->connection;
      Apply(change, round);
   }
   // A call that came over a line is removed as soon as it is answered. This waits until the whole
   // commit is applied, so that changes after the status still reach the entry.
   for (const Change& change : changes)
      if (const Entry* entry = _store.Locate(change.path).entry; entry && entry->hasLine && entry->isAnswered)
         Apply({Change::REMOVE, std::string(entry->path)}, round);
   return 0;
}

// The quota of a guest also limits large answers to it. Small ones always pass, since the guest must learn
// that its call has failed.
int HomeTree::Check(Member& member, const Changes& changes, Round& round) {
   long long growth = 0;
   int keepAlives = 0;
   bool reachesGuest = false;
   for (const Change& change : changes) {
      if (change.kind == Change::CREATE)
         if (const int result = CheckArray(GetParent(change.path)); result < 0)
            return result;
      if (change.kind == Change::REMOVE && !IsEntryName(GetLastName(change.path)))
         return DORN_BAD_ARGUMENT;
      if (_quotas.empty())  // there never was a guest
         continue;
      const Store::Place place = _store.Locate(change.path);
      Quota* payer = member.quota;
      if (member.IsGuest()) {
         if (const int result = CheckGuestChange(member, change, place); result < 0)
            return result;
         if (place.number == 0 && ++keepAlives > MOST_KEEP_ALIVES)
            return DORN_NOT_ALLOWED;
      } else if (place.entry) {
         payer = GetOwner(*place.entry).quota;
      }
      reachesGuest = reachesGuest || payer || IsKeepAlive(change.path);
      const std::size_t weight = payer && place.number != 0 ? GetWeight(change) : 0;
      // growth adds up over the commit. A guest needs room for any weight above 0; for others a
      // change of 4096 passes and one of 4097 needs room. MakeRoom may remove entries, so place
      // must not be used after it.
      if (weight > (member.IsGuest() ? 0 : LARGE) && !MakeRoom(*payer, growth += weight, round))
         return DORN_NOT_ALLOWED;
   }
   return reachesGuest && !FitInMessage(changes) ? DORN_BAD_ARGUMENT : 0;
}

// When the entry isn't there, this commit makes it, or the change will be dropped.
int HomeTree::CheckGuestChange(Member& guest, const Change& change, const Store::Place& place) {
   bool isAllowed = false;
   if (change.kind == Change::CREATE) {
      isAllowed = place.IsRemoved() && place.key.empty() && guest.leases.Take(place.number);
   } else if (place.number != 0) {
      isAllowed = change.kind != Change::DECLARE && (!place.entry || &GetOwner(*place.entry) == &guest);
   } else if (change.kind == Change::SET && IsKeepAlive(change.path)) {
      // Only where the host expects such a node: it belongs to nobody, and stays for ever.
      isAllowed = change.text->size() <= LONGEST_NUMBER &&
                  (_listeners.IsServed(GetParent(change.path)) || _store.IsDeclared(change.path));
   }
   return isAllowed ? 0 : DORN_NOT_ALLOWED;
}

// Answers that are still being sent are passed over: removing them here would free nothing. But a guest that
// has stopped reading is hung up on, or its user's other guests would get no more large answers.
bool HomeTree::MakeRoom(Quota& quota, long long growth, Round& round) {
   int unsent = 0;
   // Removes the oldest answers until the growth fits. If the first is still being sent and the
   // second isn't, the first goes to the back and the second is removed. Counting the unsent ones
   // ends the loop when all are still being sent.
   while (!quota.entryBytes.Allows(growth, quota.total) && !quota.unread.empty() && unsent < MOST_UNSENT) {
      Entry& oldest = quota.unread.front();
      Channel* const sender = FindSender(oldest);
      if (sender && !sender->IsStuck()) {
         quota.unread.splice(quota.unread.end(), quota.unread, quota.unread.begin());
         ++unsent;
         continue;
      }
      if (sender)
         sender->HangUp();
      Apply({Change::REMOVE, oldest.path}, round);
   }
   return quota.entryBytes.Allows(growth, quota.total);
}

// The channel that holds the answer too, as long as it has not been sent. Null afterwards.
Channel* HomeTree::FindSender(const Entry& entry) {
   Channel* const channel = GetOwner(entry).channel.get();
   // toldAt is what had been queued before the answer. With toldAt 1000 and charge 5000, it counts
   // as sent after 6000 bytes. The charge can be more than was really queued, so an emptied
   // channel is enough as well: with 5500 queued in all, 5500 will do.
   const bool hasBeenSent =
      !channel ||
      channel->GetSentBytes() >= std::min<long long>(entry.toldAt + entry.charge, channel->GetQueuedBytes());
   return hasBeenSent ? nullptr : channel;
}

void HomeTree::Apply(const Change& change, Round& round) {
   switch (change.kind) {
      case Change::CREATE:
         if (Entry* entry = _store.AddEntry(change.path, change.author)) {
            _connections.at(change.author).entries.push_back(*entry);
            Charge(*entry);
            TellOwner(*entry, change, round);
         }
         return;
      case Change::SET: return ApplySet(_store.Locate(change.path), change, round);
      case Change::REMOVE: return ApplyRemove(_store.Locate(change.path), change, round);
      case Change::DECLARE: _store.Declare(change.path, change.text); return TellFollowers(change, round);
   }
}

void HomeTree::ApplySet(const Store::Place& place, const Change& change, Round& round) {
   const bool isStatus = place.key == STATUS && !IsBelow(change.path, CONNECTIONS);
   const bool isAnswer = isStatus && !_connections.at(change.author).member->IsGuest();
   if (place.IsRemoved()) {
      // The late answer to a withdrawn call. Its value is dropped, but the bytes of the call are
      // given back to the quota.
      if (const auto found = _withdrawn.find(GetParent(change.path)); isAnswer && found != _withdrawn.end())
         Forget(*_withdrawn.extract(found).mapped());
      return;
   }
   Set(place, change, round);
   if (!place.entry)
      return TellFollowers(change, round);
   Charge(*place.entry);
   TellOwner(*place.entry, change, round);
   // Must come before StartExpiry, which lists only answered entries as unread.
   place.entry->isAnswered |= isAnswer;
   if (isStatus)
      StartExpiry(*place.entry);
}

void HomeTree::ApplyRemove(const Store::Place& place, const Change& change, Round& round) {
   if (place.IsRemoved())
      return;
   if (place.entry) {
      TellOwner(*place.entry, change, round);
   } else {
      // The path belongs to no entry but may lie above some. Each is removed by itself, so that
      // its owner is told and its quota settled.
      for (const Entry* entry : _store.ListEntriesBelow(change.path))
         Apply({Change::REMOVE, entry->path}, round);
      for (const Change& keepAlive : _store.ListKeepAlives())
         if (keepAlive.kind == Change::SET && IsBelow(keepAlive.path, change.path))
            TellFollowers({Change::REMOVE, keepAlive.path}, round);
   }
   std::unique_ptr<Entry> entry = Remove(place, change.path, 0, round);
   if (!entry)
      return;
   Connection& connection = _connections.at(entry->publisher);
   // An entry whose number is that of its publisher is the connection itself. What else it
   // published stays for now, but begins to expire.
   if (place.number == entry->publisher) {
      connection.member->isConnected = false;
      for (Entry& left : connection.entries)
         StartExpiry(left);
   } else if (entry->charge > LARGE && !entry->isAnswered && change.author != 0 &&
              _connections.at(change.author).member->IsGuest()) {
      // A removed call of 10000 bytes waits here, still charged, until ApplySet sees its answer or
      // Sweep finds it expired; one of 4096 is forgotten at once. The tree's own removals, such as
      // those of Sweep, name no author and don't come here.
      StartExpiry(*entry);
      _withdrawn.emplace(change.path, std::move(entry));
      return;
   }
   Forget(*entry);
}

void HomeTree::TellOwner(Entry& entry, const Change& change, Round& round) {
   const Member& owner = GetOwner(entry);
   if (owner.channel)
      entry.toldAt = owner.channel->GetQueuedBytes();
   round.Tell(owner, entry.hasLine ? entry.line.lock() : owner.channel, change);
}

void HomeTree::TellFollowers(const Change& change, Round& round) {
   if (IsKeepAlive(change.path))
      for (Member* guest : _guests)
         if (guest->followsKeepAlives)
            round.Tell(*guest, guest->channel, change);
}

void HomeTree::Charge(Entry& entry) {
   // The charge only grows: going from 3000 to 5000 bytes adds 2000, and shrinking to 1000 gives
   // nothing back before Forget.
   if (Quota* quota = GetOwner(entry).quota; quota && entry.size > entry.charge)
      quota->entryBytes += entry.size - std::exchange(entry.charge, entry.size);
}

// For an entry that has left the store and is about to be freed.
void HomeTree::Forget(Entry& entry) {
   const auto connection = _connections.find(entry.publisher);
   if (Quota* quota = connection->second.member->quota)
      quota->entryBytes -= entry.charge;
   // Unlinked first, or the list would not be empty below and the connection would stay after its
   // last entry.
   entry.byPublisher.unlink();
   if (connection->second.entries.empty())
      _connections.erase(connection);
}

void HomeTree::StartExpiry(Entry& entry) {
   if (Quota* quota = GetOwner(entry).quota; quota && entry.isAnswered && !entry.byQuota.is_linked())
      quota->unread.push_back(entry);
   // The first expiry stays. As all entries get the same lifetime and are added at the back, the
   // list stays in order of time.
   if (entry.byExpiry.is_linked())
      return;
   entry.expiry = System::GetMonotonicTime() + _entryLifetime;
   _expiring.push_back(entry);
   ScheduleSweep();
}

void HomeTree::ScheduleSweep() {
   if (_expiring.empty() || _isSweepScheduled)
      return;
   try {
      Ref<System::ScheduledItem> timer;
      // At most one timer is pending. It may hold `this`, since trees are never freed.
      System::GetThreadPool()->ScheduleTimer([this](System::ScheduledItem*) { Sweep(); },
                                             _expiring.front().expiry - System::GetMonotonicTime(), timer);
      _isSweepScheduled = true;
   } catch (const std::bad_alloc&) {
      // The next entry that expires tries again.
   }
}

void HomeTree::Sweep() {
   Round round(*this);
   _isSweepScheduled = false;
   const long long now = System::GetMonotonicTime();
   // With 2500 expired entries, the first two sweeps take 1000 each and the third 500. In between
   // the lock is free for others.
   for (int i = 0; i < MOST_SWEPT && !_expiring.empty() && _expiring.front().expiry <= now; ++i) {
      const Change removal{Change::REMOVE, _expiring.front().path};
      // A withdrawn entry is no longer in the store, so Apply would not find it and it would stay
      // at the front of _expiring.
      if (const auto withdrawn = _withdrawn.extract(removal.path))
         Forget(*withdrawn.mapped());
      else
         Apply(removal, round);
   }
   ScheduleSweep();
}

}  // namespace Dorn
}  // namespace Lumarin
