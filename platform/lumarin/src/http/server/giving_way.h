#pragma once

#include <algorithm>
#include <tuple>
#include <vector>

namespace Lumarin {
namespace Http {

// Who gives way when something runs short that all clients need.
//
// First goes whose client has hung up on the call that it waits for. Then who is stuck, the longest first:
// for half a second his client has moved next to nothing. If all move, who has by far the most of it goes,
// and among equals who came last, so that the others get done.
//
// For a descriptor, those between two requests go after the stuck ones, unless most wait for answers: they
// lose nothing but the connection. Nobody else loses his in his first half second: what he is to send may be
// on its way, and if not, he is stuck then. Until that is known, all others keep theirs who do nothing wrong:
// those who move, and those who wait for answers. After that, one of the more numerous goes, so that neither
// drives out the other.
//
// There is no lock, no clock and no socket in here, only figures. Times are microseconds.
enum class Shortage { Descriptors, Memory, Threads };

const long long PATIENCE = 500000;

struct Standing {
   class Claim* claim;  // whose figures these are
   long long share;     // what it has of what runs short: bytes, or else 1
   long long came;      // when the connection was accepted
   long long moved;     // when its client last got on, or its turn began
   bool awaitsAnswer;   // it is the server's turn
   bool hasHungUp;      // and nobody waits any more
   bool isIdle;         // it is between two requests
};

// Leaves those who give way: so many that they have what is needed, if that can be had.
inline void ChooseWhoGoes(std::vector<Standing>& all, Shortage what, long long needed, long long now) {
   enum Group { HungUp, Stuck, Idle, New, MostlyWaiting, Moving, Waiting, Served };
   const auto isStill = [&](const Standing& who) { return now - who.moved >= PATIENCE; };
   const std::size_t waiting = std::count_if(
      all.begin(), all.end(), [&](const Standing& who) { return who.awaitsAnswer && isStill(who); });
   const auto getGroup = [&](const Standing& who) {
      if (who.hasHungUp)
         return HungUp;
      if (what == Shortage::Memory)
         return isStill(who) ? Stuck : Moving;
      const bool mostWait = waiting > all.size() / 2;
      if (who.isIdle && !isStill(who) && !mostWait)
         return Idle;
      if (now - who.came < PATIENCE)
         return New;
      if (who.awaitsAnswer)
         return !isStill(who) ? Served : mostWait ? MostlyWaiting : Waiting;
      return isStill(who) ? Stuck : Moving;
   };
   const auto getRank = [&](const Standing& who) {
      const Group group = getGroup(who);
      if (group != Moving)
         return std::make_tuple(group, 0, who.moved);
      int digits = 0;
      for (long long rest = who.share; rest > 0; rest /= 16)
         ++digits;
      return std::make_tuple(group, -digits, -who.came);
   };
   std::sort(all.begin(), all.end(),
             [&](const Standing& a, const Standing& b) { return getRank(a) < getRank(b); });

   std::size_t count = 0;
   for (; count < all.size() && needed > 0; needed -= all[count++].share)
      if (const Group group = getGroup(all[count]); group == New || group == Served)
         break;
   all.resize(count);
}

}  // namespace Http
}  // namespace Lumarin
