#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace Lumarin {
namespace Http {

// Who gives way when something runs short that all clients need.
//
// 1. Who has hung up on the call that he waits for.
// 2. Who is stuck, the longest first: for half a second it was his turn, and he has moved next to nothing.
// 3. Who loses little. For a descriptor that is who has no request under way; for memory, who holds much
//    of it while he waits for news.
// 4. The crowd, who do nothing wrong but are too many. The older half of them goes last, and so gets done.
//    The others take turns.
//    - For memory, these are who have the most, as many as have half of it together, and who has nearly as
//      much. Of the younger the slowest goes first, and who has the host at work for him goes last.
//    - Else, the more numerous of those who move and those who wait for news, so that neither drives out
//      the other.
//
// Nobody loses a descriptor or a thread while the host works for him, nor in his first half second, when
// it isn't known yet whether he is stuck. While a quarter are such, the crowd keeps the rest, and newcomers
// wait. They also wait for a crowd that gets done, if all of them get in within some three seconds.
//
// There is no lock, no clock and no socket in here, only figures. Times are microseconds. A new kind of
// client is a new row in the tables of giving_way_test.cpp, before anything changes here.
enum class Shortage { Descriptors, Memory, Threads, Sessions };

// Whom a connection waits for.
enum class Turn { Nobody, Client, Host, News };

// Who has moved fewer bytes for so long, while it was his turn, is stuck.
const long long PATIENCE = 500000;
const long long LEAST_PROGRESS = 8 * 1024;

// So long newcomers may wait for a crowd that gets done.
const long long LONGEST_QUEUE = 3000000;

struct Standing {
   class Claim* claim;     // whose figures these are
   long long share;        // what it has of what runs short: bytes, or else 1
   long long came;         // when the connection was accepted
   long long moved;        // when its client last got on, or the turn changed
   long long movedBefore;  // and the time before that
   Turn turn;
   bool hasHungUp;
   bool cameHere = true;                  // to the service whose newcomers wait
   std::pair<int, long long> place = {};  // in the row of those who go
};

// Leaves those who give way: so many that they have what is needed, if that can be had. `newcomers` wait for
// a descriptor; 0 if nobody knows how many.
inline void ChooseWhoGoes(std::vector<Standing>& all, Shortage what, long long needed, long long now,
                          long long newcomers = 0) {
   enum Group { HungUp, Stuck, LosesLittle, Crowd, Stays };

   const auto isStill = [now](const Standing& who) { return now - who.moved >= PATIENCE; };
   const auto waits = [&](const Standing& who) { return who.turn == Turn::News && isStill(who); };
   const auto isSafe = [&](const Standing& who) {
      return who.turn == Turn::Host || now - who.came < PATIENCE || (who.turn == Turn::News && !isStill(who));
   };
   const auto count = [&all](const auto& test) -> long long {
      return std::count_if(all.begin(), all.end(), test);
   };
   const long long size = all.size(), safe = count(isSafe);
   const bool mostWait = count(waits) > (size - safe) / 2;

   // All newcomers get in soon if it goes on as in the last half second, and if clients make room by getting
   // done. Then few stay for longer than it takes until everybody has been replaced at that pace. Where many
   // do, others were hung up on instead.
   const auto cameLast = [&](const Standing& who) { return who.cameHere && now - who.came < PATIENCE; };
   const auto staysOn = [&](const Standing& who) {
      return who.turn == Turn::Client && (now - who.came) * newcomers > LONGEST_QUEUE * size;
   };
   const bool isQueueShort = !mostWait && newcomers > 0 &&
                             newcomers * PATIENCE <= count(cameLast) * LONGEST_QUEUE &&
                             count(staysOn) < size / 4;
   const bool isCrowdSafe = isQueueShort || safe >= size / 4;

   std::sort(all.begin(), all.end(), [](const Standing& a, const Standing& b) { return a.share > b.share; });
   long long total = 0, ofMost = 0, leastOfMost = 0;
   for (const Standing& who : all)
      total += who.share;
   for (auto who = all.begin(); who != all.end() && ofMost < total / 2; ++who) {
      leastOfMost = who->share;
      ofMost += leastOfMost;
   }

   const auto getGroup = [&](const Standing& who) {
      if (who.hasHungUp)
         return HungUp;
      if (isStill(who) && (who.turn == Turn::Client || who.turn == Turn::Nobody))
         return Stuck;
      if (what == Shortage::Memory)
         return who.share < leastOfMost / 2 ? Stays : waits(who) ? LosesLittle : Crowd;
      if (who.turn == Turn::Nobody)
         return LosesLittle;
      return isSafe(who) || isCrowdSafe || waits(who) != mostWait ? Stays : Crowd;
   };
   for (Standing& who : all) {
      const Group group = getGroup(who);
      who.place = {group, group == Crowd ? who.came : who.moved};
   }
   std::sort(all.begin(), all.end(), [](const Standing& a, const Standing& b) { return a.place < b.place; });
   const auto find = [&all](Group group) {
      return std::find_if(all.begin(), all.end(),
                          [group](const Standing& who) { return who.place.first >= group; });
   };
   const auto crowd = find(Crowd), end = find(Stays);
   const auto older = std::rotate(crowd, crowd + (end - crowd + 1) / 2, end);
   const auto getSlowness = [now](const Standing& who) {
      const long long eighths = (now - who.movedBefore) / (PATIENCE / 4);
      return std::make_pair(who.turn == Turn::Client ? eighths : -1, who.came);
   };
   if (what == Shortage::Memory)
      std::sort(crowd, older,
                [&](const Standing& a, const Standing& b) { return getSlowness(a) > getSlowness(b); });

   auto next = all.begin();
   while (next != end && needed > 0)
      needed -= next++->share;
   all.erase(next, all.end());
}

}  // namespace Http
}  // namespace Lumarin
