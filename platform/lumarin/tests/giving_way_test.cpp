// Who gives way, tried in virtual time: a server that is nothing but figures, and clients of every kind.

#include "../src/http/server/giving_way.h"

#include <deque>
#include <random>
#include <string>

#include <gtest/gtest.h>

namespace Lumarin {
namespace Http {
namespace {

const long long MS = 1000, SECOND = 1000 * MS, STEP = 20 * MS;
const long long KB = 1024, MB = 1024 * KB;

const int FILES = 40, THREADS = 24;
const long long CEILING = 1024 * MB;

// What one kind of client does again and again. Unless they say something else, they send and read 20 MB a
// second, and each kilobyte takes five of memory.
struct Kind {
   const char* name;
   int most;                    // so many come at once
   long long sends = KB;        // the request; 0 hangs up at once
   long long quickly = sends;   // so much of it at full speed
   long long piece = 0;         // and then so much
   long long every = STEP;      // in such times
   long long weight = 5;        // what a byte takes
   bool takesThread = false;    // one waits for the body
   long long works = 5 * MS;    // the server, or it waits for news
   bool leaves = false;         // its client, meanwhile
   long long answers = 2 * KB;  // the server
   long long reads = 400 * KB;  // the client, in each step
   long long idles = -1;        // before the next request; below 0 the connection ends
   long long rests = 0;         // before it comes again
};

// All together they take at most half of each thing.
const Kind HONEST[] = {
   {.name = "small call", .most = 2, .rests = 300 * MS},
   {.name = "kept connection", .most = 2, .idles = 400 * MS, .rests = 300 * MS},
   {.name = "100 KB", .most = 2, .sends = 100 * KB, .rests = 300 * MS},
   {.name = "steady sender",
    .most = 2,
    .sends = 600 * KB,
    .quickly = 8 * KB,
    .piece = 10 * KB,
    .every = 100 * MS,
    .rests = SECOND},
   {.name = "steady reader", .most = 2, .answers = 2 * MB, .reads = 8 * KB, .rests = SECOND},
   {.name = "large upload", .most = 2, .sends = 10 * MB, .rests = SECOND},
   {.name = "large download", .most = 2, .answers = 20 * MB, .rests = SECOND},
   {.name = "watcher", .most = 2, .works = 600 * SECOND},
};

const Kind STRANGERS[] = {
   {.name = "stuck head", .most = 60, .sends = 90 * KB, .quickly = 50 * KB},
   {.name = "stuck body", .most = 6, .sends = 20 * MB, .quickly = 10 * MB, .weight = 50},
   {.name = "drip", .most = 60, .sends = 20 * MB, .quickly = KB, .piece = 1100, .every = 800 * MS},
   {.name = "quick drip", .most = 60, .sends = 20 * MB, .quickly = KB, .piece = 1100, .every = 100 * MS},
   {.name = "hog",
    .most = 4,
    .sends = 20 * MB,
    .quickly = 10 * MB,
    .piece = 1100,
    .every = 800 * MS,
    .weight = 50},
   {.name = "quick hog", .most = 4, .sends = 20 * MB, .quickly = 10 * MB, .piece = 1100, .weight = 50},
   {.name = "unread answer", .most = 30, .answers = 10 * MB, .reads = 0},
   {.name = "hangs up at once", .most = 100, .sends = 0},
   {.name = "left wait", .most = 60, .sends = 240 * KB, .works = 600 * SECOND, .leaves = true},
   {.name = "slow post",
    .most = 60,
    .sends = 20 * MB,
    .quickly = 100,
    .piece = 1,
    .every = 25 * SECOND,
    .takesThread = true},
   {.name = "poller", .most = 60, .idles = 700 * MS},
   {.name = "quick poller", .most = 30, .idles = 200 * MS},
};

struct Client {
   enum State { Away, Queued, Sending, Served, Reading, Idle };

   bool IsConnected() const { return state > Queued; }

   const Kind* kind;
   State state = Away;
   long long due = 0;   // when it does something next
   long long done = 0;  // bytes of what is sent or read
   long long held = 0;
   long long came = 0, moved = 0, movedBytes = 0;
   bool hasThread = false, hasHungUp = false;

   long long wanted = -1;  // when it began to try
   long long longest = 0;  // that it had to
   int answers = 0, drops = 0;
};

// The server asks the rule where the real one does.
class World {
public:
   explicit World(unsigned seed) : _random(seed + 1) { _random(); }

   int Draw(int end) { return _random() % end; }
   void Add(const Kind& kind, int count) {
      for (int i = 0; i < count; ++i) {
         clients.emplace_back().kind = &kind;
         clients.back().due = Draw(SECOND);
      }
   }

   void Run(long long duration) {
      for (; _now < duration; _now += STEP) {
         for (Client& client : clients)
            if (client.state != Client::Queued && _now >= client.due)
               Act(client);
         for (; !_ending.empty() && _ending.front().first <= _now; _ending.pop_front())
            _endedBytes -= _ending.front().second;
         if (_now >= _nextTick)
            Tick();
         Accept();
         mostBytes = std::max(mostBytes, _bytes + _endedBytes);
      }
      for (Client& client : clients)
         if (client.wanted >= 0)
            client.longest = std::max(client.longest, _now - client.wanted);
   }

   std::deque<Client> clients;
   long long mostBytes = 0;

private:
   void Tick() {
      if (_lacksThread)
         MakeRoom(Shortage::Threads, 1);
      _nextTick = _now + (_isPaused || _lacksThread ? 250 * MS : SECOND);
      _isPaused = _lacksThread = false;
   }

   void Accept() {
      for (; !_queue.empty() && !_isPaused; _queue.pop_front()) {
         if (_files == FILES && !MakeRoom(Shortage::Descriptors, 1)) {
            _isPaused = true;
            return;
         }
         ++_files;
         _queue.front()->came = _now;
         Begin(*_queue.front(), Client::Sending);
      }
   }

   bool MakeRoom(Shortage what, long long needed) {
      std::vector<Standing> standings;
      for (Client& client : clients) {
         const long long share = what == Shortage::Memory ? client.held
                                 : what == Shortage::Threads
                                    ? client.hasThread && client.state != Client::Served
                                    : 1;
         if (client.IsConnected() && share > 0)
            standings.push_back({reinterpret_cast<Claim*>(&client), share, client.came, client.moved,
                                 client.state == Client::Served, client.hasHungUp,
                                 client.state == Client::Idle});
      }
      ChooseWhoGoes(standings, what, needed, _now);
      for (const Standing& standing : standings)
         Drop(*reinterpret_cast<Client*>(standing.claim));
      return !standings.empty();
   }

   void Drop(Client& client) {
      ++client.drops;
      _endedBytes += client.held;  // until its request is freed
      _ending.emplace_back(_now + 2 * STEP, client.held);
      Leave(client, 100 * MS);
   }

   void Leave(Client& client, long long rest) {
      --_files;
      _isPaused = false;
      Hold(client, 0);
      GiveThreadBack(client);
      client.hasHungUp = false;
      client.state = Client::Away;
      client.due = _now + rest;
   }

   void Begin(Client& client, Client::State state) {
      client.state = state;
      client.moved = client.due = _now;
      client.done = client.movedBytes = 0;
   }

   void Move(Client& client, long long bytes) {
      client.done += bytes;
      client.movedBytes += bytes;
      if (client.movedBytes >= 16 * KB) {
         client.movedBytes = 0;
         client.moved = _now;
      }
   }

   void Hold(Client& client, long long bytes) {
      bytes = std::min(bytes, CEILING / 2);
      _bytes += bytes - client.held;
      client.held = bytes;
   }

   // False when it had to go itself.
   bool KeepCeiling(Client& client) {
      while (_bytes > CEILING)
         MakeRoom(Shortage::Memory, _bytes - CEILING + CEILING / 64);
      if (client.held > 0 && _bytes + _endedBytes > CEILING + CEILING / 2)
         Drop(client);
      return client.IsConnected();
   }

   bool TakeThread(Client& client) {
      if (!client.hasThread && _threads == THREADS) {
         _lacksThread = true;
         return false;
      }
      _threads += !client.hasThread;
      return client.hasThread = true;
   }
   void GiveThreadBack(Client& client) { _threads -= std::exchange(client.hasThread, false); }

   void Act(Client& client) {
      const Kind& kind = *client.kind;
      switch (client.state) {
         case Client::Away:
            client.state = Client::Queued;
            _queue.push_back(&client);
            if (client.wanted < 0)
               client.wanted = _now;
            return;
         case Client::Queued: return;
         case Client::Sending: return Send(client);
         case Client::Served:
            if (kind.works < SECOND && !TakeThread(client))
               return;
            if (_now - client.moved < kind.works)
               return;
            GiveThreadBack(client);
            Begin(client, Client::Reading);
            Hold(client, kind.answers);
            KeepCeiling(client);
            return;
         case Client::Reading:
            Move(client, kind.reads);
            Hold(client, std::max(0LL, kind.answers - client.done));
            if (client.held > 0)
               return;
            ++client.answers;
            client.longest = std::max(client.longest, _now - std::exchange(client.wanted, -1));
            if (kind.idles < 0)
               return Leave(client, kind.rests);
            Begin(client, Client::Idle);
            client.due += kind.idles;
            return;
         case Client::Idle: client.wanted = _now; return Begin(client, Client::Sending);
      }
   }

   void Send(Client& client) {
      const Kind& kind = *client.kind;
      if (kind.sends == 0)
         return Leave(client, kind.rests);
      if (kind.takesThread && !TakeThread(client))
         return;
      const bool isQuick = client.done < kind.quickly;
      const long long left = isQuick ? std::min(400 * KB, kind.quickly - client.done) : kind.piece;
      Move(client, std::min(left, kind.sends - client.done));
      client.due = _now + (isQuick ? STEP : kind.every);
      const long long held = client.done * kind.weight;
      const bool isWhole = client.done == kind.sends;
      Hold(client, isWhole && held <= 64 * KB ? 0 : held);
      if (!KeepCeiling(client) || !isWhole)
         return;
      GiveThreadBack(client);
      Begin(client, Client::Served);
      client.hasHungUp = kind.leaves;
   }

   std::minstd_rand _random;
   long long _now = 0, _nextTick = 0;
   long long _bytes = 0, _endedBytes = 0;
   std::deque<std::pair<long long, long long>> _ending;  // when, and how much
   int _files = 0, _threads = 0;
   bool _isPaused = false, _lacksThread = false;
   std::deque<Client*> _queue;
};

std::string Describe(const World& world) {
   std::string text;
   const Kind* last = nullptr;
   for (const Client& client : world.clients)
      if (std::exchange(last, client.kind) != client.kind)
         text += std::string(text.empty() ? "" : ", ") + client.kind->name;
   return text;
}

TEST(GivingWayTest, StrangersKeepNobodyOut) {
   const int runs = 1000;
   int late = 0;
   std::string story;
   for (int run = 0; run < runs; ++run) {
      World world(run);
      for (const Kind& kind : HONEST)
         world.Add(kind, world.Draw(kind.most + 1));
      const std::size_t honest = world.clients.size();
      for (int i = world.Draw(3); i >= 0; --i) {
         const Kind& kind = STRANGERS[world.Draw(std::size(STRANGERS))];
         world.Add(kind, 1 + world.Draw(kind.most));
      }
      world.Run(20 * SECOND);
      EXPECT_LE(world.mostBytes, CEILING + CEILING / 2) << run << ": " << Describe(world);
      for (std::size_t i = 0; i < honest; ++i) {
         const Client& client = world.clients[i];
         const std::string name = client.kind->name;
         const bool isSlow = name.find("steady") == 0;
         if (name == "watcher")
            EXPECT_EQ(client.drops, 0) << run << ": " << Describe(world);
         else if (client.longest > (isSlow ? 12 : 5) * SECOND || (isSlow && client.drops > 0)) {
            ++late;
            story += std::to_string(run) + ": " + name + " (" + std::to_string(client.longest / MS) +
                     " ms, " + std::to_string(client.drops) + " drops) among " + Describe(world) + "\n";
         }
      }
   }
   // Where several strangers send 20 MB a second each, a large request may have to come again.
   EXPECT_LE(late, runs / 100) << story;
}

// Who is dropped for another must not be dropped for ever.
TEST(GivingWayTest, MoreHonestClientsThanThereIsRoomForGetDone) {
   const Kind kinds[] = {
      {.name = "uploads of 20 MB", .most = 38, .sends = 20 * MB, .rests = 100 * MS},
      {.name = "slow uploads",
       .most = 60,
       .sends = MB,
       .quickly = 8 * KB,
       .piece = 10 * KB,
       .every = 60 * MS,
       .rests = 100 * MS},
      {.name = "downloads of 50 MB", .most = 38, .answers = 50 * MB, .rests = 100 * MS},
   };
   for (const Kind& kind : kinds) {
      World world(1);
      world.Add(kind, kind.most);
      world.Run(60 * SECOND);
      int neverDone = 0, done = 0;
      for (const Client& client : world.clients) {
         neverDone += client.answers == 0;
         done += client.answers;
      }
      EXPECT_LE(neverDone, 2) << kind.name;
      EXPECT_GE(done, 200) << kind.name;
   }
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
