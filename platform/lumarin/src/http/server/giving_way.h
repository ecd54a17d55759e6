#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace Lumarin {
namespace Http {

// Which clients give way when something runs short that all of them need.
//
// 1. Clients that have hung up on the call that they wait for.
// 2. Clients that are stuck, the longest first: for half a second it was their turn, and they have moved next
//    to nothing.
// 3. Clients that lose little. For a descriptor, these have no request under way; for memory, they hold much
//    of it while they wait for news.
// 4. The crowd: clients that do nothing wrong but are too many. The older half of it goes last, and so gets
//    done. The younger half takes turns.
//    - For memory, the crowd is the clients that hold the most, as many as hold half of it together, and
//      those that hold nearly as much. Of the younger half the slowest goes first, and those that the host
//      works for go last.
//    - Else, it is the clients that move or those that wait for news, whichever are more. So neither kind
//      drives out the other.
//
// No client loses a descriptor or a thread while the host works for it, nor in its first half second, when
// nobody can tell yet whether it is stuck. While a quarter of all are safe in this way, the crowd keeps the
// rest, and newcomers wait. Newcomers also wait for a crowd that gets done, if all of them get in within some
// three seconds.
//
// There is no lock, no clock and no socket in here, only figures. Times are microseconds. A new kind of
// client is a new row in the tables of giving_way_test.cpp, before anything changes here.
enum class Shortage { Descriptors, Memory, Threads, Sessions };

// Whom a connection waits for.
enum class Turn { Nobody, Client, Host, News };

// A client that has moved fewer bytes for this long, while it was its turn, is stuck.
const long long PATIENCE = 500000;
const long long LEAST_PROGRESS = 8 * 1024;

// Newcomers may wait this long for a crowd that gets done.
const long long LONGEST_QUEUE = 3000000;

// A client with one connection. One with several counts as several.
struct Standing {
   class Claim* claim;     // whose figures these are
   long long share;        // what it has of what runs short: bytes, or else 1
   long long came;         // when the connection was accepted
   long long moved;        // when the client last got on, or the turn changed
   long long movedBefore;  // and the time before that
   Turn turn;
   bool hasHungUp;
   bool cameHere = true;                  // to the service whose newcomers wait
   std::pair<int, long long> place = {};  // in the row of those that go
};

// How much to free when something runs short: enough for several newcomers, so that the crowd isn't looked
// through for each. Threads are asked for less often, so more are freed. `bytes` is what all clients hold;
// without a ceiling, any memory will do.
inline long long GetNeeded(Shortage what, long long clients, long long bytes, long long ceiling) {
   if (what != Shortage::Memory)
      return std::max(1LL, clients / (what == Shortage::Threads ? 8 : 64));
   if (ceiling == 0)
      return 1;
   return bytes <= ceiling ? 0 : bytes - ceiling + ceiling / 64;
}

// Whether a client that holds `own` bytes of `all` must go itself, whoever else does. Up to half the ceiling
// more may be about to be freed.
inline bool IsTooMuch(long long own, long long all, long long ceiling) {
   return own > ceiling / 64 && all > ceiling + ceiling / 2;
}

// Applies the rule above to the clients that have something of what runs short.
class GivingWay {
public:
   // `newcomers` wait for a descriptor; 0 if nobody knows how many.
   GivingWay(std::vector<Standing>& clients, Shortage what, long long now, long long newcomers = 0)
      : _clients(clients), _what(what), _now(now) {
      const long long size = clients.size();
      long long safe = 0, waiting = 0;
      for (const Standing& client : clients) {
         safe += IsSafe(client);
         waiting += WaitsForNews(client);
      }
      _mostWait = waiting > (size - safe) / 2;
      _isCrowdSafe = safe >= size / 4 || (!_mostWait && GetInSoon(newcomers));
      _largeShare = FindLeastOfMost() / 2;
   }

   // Leaves only those that give way: as many as it takes to free what is needed, if there are enough.
   void Choose(long long needed) {
      const auto stays = Sort();
      auto next = _clients.begin();
      while (next != stays && needed > 0)
         needed -= next++->share;
      _clients.erase(next, _clients.end());
   }

private:
   enum Group { HungUp, Stuck, LosesLittle, Crowd, Stays };

   bool IsNew(const Standing& client) const { return _now - client.came < PATIENCE; }
   bool IsStill(const Standing& client) const { return _now - client.moved >= PATIENCE; }
   bool WaitsForNews(const Standing& client) const { return client.turn == Turn::News && IsStill(client); }
   bool IsSafe(const Standing& client) const {
      return client.turn == Turn::Host || IsNew(client) || (client.turn == Turn::News && !IsStill(client));
   }

   // Whether all newcomers get in soon, if as many do as in the last half second. That pace only lasts if
   // clients make room by getting done. Then few stay for longer than it takes to replace everybody; where
   // many do, the others were hung up on.
   bool GetInSoon(long long newcomers) const {
      const long long size = _clients.size();
      long long cameLast = 0, stayOn = 0;
      for (const Standing& client : _clients) {
         cameLast += client.cameHere && IsNew(client);
         stayOn += client.turn == Turn::Client && (_now - client.came) * newcomers > LONGEST_QUEUE * size;
      }
      return newcomers > 0 && newcomers * PATIENCE <= cameLast * LONGEST_QUEUE && stayOn < size / 4;
   }

   // The clients that have the most, as many as have half of all together: what the last of them has.
   long long FindLeastOfMost() {
      std::sort(_clients.begin(), _clients.end(),
                [](const Standing& a, const Standing& b) { return a.share > b.share; });
      long long all = 0, ofMost = 0, least = 0;
      for (const Standing& client : _clients)
         all += client.share;
      for (auto client = _clients.begin(); client != _clients.end() && ofMost < all / 2; ++client)
         ofMost += least = client->share;
      return least;
   }

   Group GetGroup(const Standing& client) const {
      if (client.hasHungUp)
         return HungUp;
      if (IsStill(client) && (client.turn == Turn::Client || client.turn == Turn::Nobody))
         return Stuck;
      if (_what == Shortage::Memory)
         return client.share < _largeShare ? Stays : WaitsForNews(client) ? LosesLittle : Crowd;
      if (client.turn == Turn::Nobody)
         return LosesLittle;
      return IsSafe(client) || _isCrowdSafe || WaitsForNews(client) != _mostWait ? Stays : Crowd;
   }

   // Puts the clients into the order in which they go. Returns the first that stays.
   std::vector<Standing>::iterator Sort() {
      for (Standing& client : _clients) {
         const Group group = GetGroup(client);
         client.place = {group, group == Crowd ? client.came : client.moved};
      }
      std::sort(_clients.begin(), _clients.end(),
                [](const Standing& a, const Standing& b) { return a.place < b.place; });
      const auto crowd = Find(Crowd), stays = Find(Stays);
      const auto older = std::rotate(crowd, crowd + (stays - crowd + 1) / 2, stays);
      if (_what == Shortage::Memory)
         std::sort(crowd, older,
                   [this](const Standing& a, const Standing& b) { return GetSlowness(a) > GetSlowness(b); });
      return stays;
   }
   std::vector<Standing>::iterator Find(Group group) {
      return std::find_if(_clients.begin(), _clients.end(),
                          [group](const Standing& client) { return client.place.first >= group; });
   }

   // In eighths of a second: of clients that are about as slow, the youngest goes first.
   std::pair<long long, long long> GetSlowness(const Standing& client) const {
      const long long eighths = (_now - client.movedBefore) / (PATIENCE / 4);
      return {client.turn == Turn::Client ? eighths : -1, client.came};
   }

   std::vector<Standing>& _clients;
   const Shortage _what;
   const long long _now;
   bool _mostWait;     // for news
   bool _isCrowdSafe;  // from newcomers
   long long _largeShare;
};

}  // namespace Http
}  // namespace Lumarin
