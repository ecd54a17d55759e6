// Which clients give way, tried in virtual time: a server that is nothing but figures, and clients of every
// kind.

#include "../src/http/server/giving_way.h"

#include <deque>
#include <random>
#include <string>

#include <gtest/gtest.h>

#include "support/longRun.h"

namespace Lumarin {
namespace Http {
namespace {

// Times are in microseconds. The world moves on in steps of 20 ms, so nothing in it happens faster
// than that.
const long long MS = 1000, SECOND = 1000 * MS, STEP = 20 * MS;
const long long KB = 1024, MB = 1024 * KB;

struct Host {
   int files, threads;
   long long ceiling;
};

// The numbers of strangers are for 40 files, and grow with the host: three times as many come to
// the last one.
const Host HOSTS[] = {{40, 24, 1024 * MB}, {40, 8, 512 * MB}, {120, 72, 3072 * MB}};

// What one kind of client does again and again. Unless they say something else, they send and read 20 MB a
// second, and each kilobyte takes five of memory.
struct Kind {
   const char* name;
   int most;                    // that come at once to a host with 40 files
   long long sends = KB;        // the request; 0 hangs up at once
   // If a kind sets less than it sends, and no piece, it gets stuck there for good: "silent" never
   // sends any of its 1 KB.
   long long quickly = sends;   // the part of it that comes at full speed
   long long piece = 0;         // and then the next bytes
   long long every = STEP;      // and how often they come
   long long weight = 5;        // what a byte takes
   bool takesThread = false;    // one waits for the body
   long long works = 5 * MS;    // the server
   long long waits = 0;         // for news, and no thread works
   bool leaves = false;         // its client, meanwhile
   long long answers = 2 * KB;  // the server
   long long reads = 400 * KB;  // the client, in each step
   long long idles = -1;        // before the next request; below 0 the connection ends
   long long rests = 0;         // before it comes again

   // It does nothing wrong, but needs its connection for seconds. Of such clients there may be too many.
   bool isLong = false;
};

// All together they take at most half of each thing.
const Kind HONEST[] = {
   {.name = "small call", .most = 2, .rests = 300 * MS},
   {.name = "kept connection", .most = 2, .idles = 400 * MS, .rests = 300 * MS},
   {.name = "burst", .most = 8, .idles = 0, .rests = 2 * SECOND},
   {.name = "100 KB", .most = 2, .sends = 100 * KB, .rests = 300 * MS},
   {.name = "long call", .most = 1, .sends = 100 * KB, .works = 3 * SECOND, .rests = SECOND},
   {.name = "steady sender",
    .most = 2,
    .sends = 600 * KB,
    .quickly = 8 * KB,
    .piece = 10 * KB,
    .every = 100 * MS,
    .rests = SECOND,
    .isLong = true},
   {.name = "steady reader", .most = 2, .answers = 2 * MB, .reads = 8 * KB, .rests = SECOND, .isLong = true},
   {.name = "large upload", .most = 2, .sends = 10 * MB, .rests = SECOND},
   {.name = "large download", .most = 2, .answers = 20 * MB, .rests = SECOND},
   {.name = "watcher", .most = 2, .waits = 600 * SECOND},
   {.name = "late watcher", .most = 1, .waits = 2 * SECOND, .idles = 0, .isLong = true},
   {.name = "slow sender",
    .most = 2,
    .sends = 100 * KB,
    .quickly = 8 * KB,
    .piece = 3 * KB,
    .every = 100 * MS,
    .rests = SECOND,
    .isLong = true},
};

// Alone or together these may ask for more than a host has: 100 silent ones meet 40 files, and a
// giant would hold 300 times 2 MB, which is 600 MB and more than the whole ceiling of the second
// host.
const Kind STRANGERS[] = {
   {.name = "silent", .most = 100, .sends = KB, .quickly = 0},
   {.name = "stuck head", .most = 60, .sends = 90 * KB, .quickly = 50 * KB},
   {.name = "stuck body", .most = 6, .sends = 20 * MB, .quickly = 10 * MB, .weight = 50},
   {.name = "drip", .most = 60, .sends = 20 * MB, .quickly = KB, .piece = 1100, .every = 800 * MS},
   {.name = "quick drip", .most = 60, .sends = 20 * MB, .quickly = KB, .piece = 1100, .every = 100 * MS},
   {.name = "steady crowd",
    .most = 60,
    .sends = 20 * MB,
    .quickly = KB,
    .piece = 10 * KB,
    .every = 100 * MS,
    .isLong = true},
   {.name = "steady readers", .most = 60, .answers = 20 * MB, .reads = 8 * KB, .isLong = true},
   {.name = "hog",
    .most = 4,
    .sends = 20 * MB,
    .quickly = 10 * MB,
    .piece = 1100,
    .every = 800 * MS,
    .weight = 50},
   {.name = "quick hog", .most = 4, .sends = 20 * MB, .quickly = 10 * MB, .piece = 1100, .weight = 50},
   {.name = "giant",
    .most = 4,
    .sends = 2 * MB,
    .quickly = KB,
    .piece = 40 * KB,
    .weight = 300,
    .waits = 600 * SECOND},
   {.name = "mover",
    .most = 100,
    .sends = 20 * MB,
    .quickly = 3 * MB,
    .piece = LEAST_PROGRESS + KB,
    .every = 400 * MS},
   {.name = "unread answer", .most = 30, .answers = 10 * MB, .reads = 0},
   {.name = "hangs up at once", .most = 100, .sends = 0},
   {.name = "left wait", .most = 60, .sends = 240 * KB, .waits = 600 * SECOND, .leaves = true},
   {.name = "large wait", .most = 60, .sends = 5 * MB, .waits = 600 * SECOND, .isLong = true},
   {.name = "wait", .most = 60, .waits = 600 * SECOND, .isLong = true},
   {.name = "short wait", .most = 60, .waits = 900 * MS, .idles = 0},
   {.name = "slow post",
    .most = 60,
    .sends = 20 * MB,
    .quickly = 100,
    .piece = 1,
    .every = 25 * SECOND,
    .takesThread = true},
   {.name = "poller", .most = 60, .idles = 700 * MS},
   {.name = "quick poller", .most = 30, .idles = 200 * MS},
   {.name = "caller", .most = 60, .idles = 0},
};

struct Client {
   // The order counts: all states after Queued have a descriptor, and IsConnected relies on that.
   enum State { Away, Queued, Sending, Served, Reading, Idle };

   bool IsConnected() const { return state > Queued; }
   // Whom the connection waits for, as the rule wants to know it. Away and Queued would give
   // Client too, but MakeRoom leaves out whoever is not connected.
   Turn GetTurn() const {
      return state == Idle     ? Turn::Nobody
             : state != Served ? Turn::Client
             : kind->waits > 0 ? Turn::News
                               : Turn::Host;
   }

   // Not owned, so a kind must live longer than the world it is added to.
   const Kind* kind;
   bool isFickle = false;  // comes back as another
   State state = Away;
   long long due = 0;   // when it does something next
   long long done = 0;  // bytes of what is sent or read
   // Memory charged to it now. Change it only by Hold, which keeps the sum in step.
   long long held = 0;
   // When it was accepted, when it last got LEAST_PROGRESS bytes further, and when the time before
   // that. Begin sets the last two anew for each state.
   long long came = 0, moved = 0, before = 0, movedBytes = 0;
   bool hasThread = false, hasHungUp = false;

   long long queuedSince = 0;
   // Below 0 while it wants nothing. Unlike queuedSince it lasts through drops until an answer is
   // read, so the longest wait covers all tries together.
   long long wanted = -1;  // when it began to try
   long long longest = 0;  // that it had to
   int answers = 0, drops = 0;
};

// The server asks the rule where the real one does.
class World {
public:
   // The generator takes seed 0 for 1, so without the added one these two would play the same
   // world. The first number is thrown away, as for small seeds it is a plain multiple of the
   // seed.
   World(const Host& host, unsigned seed) : _host(host), _random(seed + 1) { _random(); }

   // Gives 0 to end - 1. The end must be above 0, so Run needs at least one client.
   int Draw(int end) { return _random() % end; }
   const Kind& DrawStranger() { return STRANGERS[Draw(std::size(STRANGERS))]; }

   // They come within the second after `begin`.
   void Add(const Kind& kind, int count, long long begin = 0, bool areFickle = false) {
      for (int i = 0; i < count; ++i) {
         Client& client = clients.emplace_back();
         client.kind = &kind;
         client.isFickle = areFickle;
         client.due = begin + Draw(SECOND);
      }
   }

   // Each step lets the clients act that are due, then frees what dropped ones held, makes room
   // for threads if it is time, and accepts from the queue. Whoever queues in a step can thus be
   // accepted in the same one. The duration is counted from the start of the world.
   void Run(long long duration) {
      for (; _now < duration; _now += STEP) {
         // What was left of the last step is lost. 40 files get 20 MB for each 20 ms, which is 1
         // GB a second.
         _bandwidth = _host.files * MB / 2;
         // A random one begins, else the first clients would always get the bandwidth and the
         // threads before the others.
         for (std::size_t i = 0, first = Draw(clients.size()); i < clients.size(); ++i)
            if (Client& client = clients[(first + i) % clients.size()];
                client.state != Client::Queued && _now >= client.due)
               Act(client);
         // Each entry is due two steps after it was added, so the front is always the earliest.
         for (; !_ending.empty() && _ending.front().first <= _now; _ending.pop_front())
            _endedBytes -= _ending.front().second;
         if (_now >= _nextTick)
            Tick();
         Accept();
         mostBytes = std::max(mostBytes, _bytes + _endedBytes);
      }
      // Who still waits at the end counts too. Otherwise a client that never got an answer would
      // seem not to have waited at all.
      for (Client& client : clients)
         if (client.wanted >= 0)
            client.longest = std::max(client.longest, _now - client.wanted);
   }

   // A deque, because the queue holds pointers to its elements, and adding at the end must not
   // move them.
   std::deque<Client> clients;
   long long mostBytes = 0, longestQueued = 0;

private:
   void Tick() {
      if (_lacksThread)
         MakeRoom(Shortage::Threads);
      // Must come before the flags are cleared. While something is short the next look comes after
      // 250 ms, else after a second.
      _nextTick = _now + (_isPaused || _lacksThread ? 250 * MS : SECOND);
      // Accepting is tried again now. Clients that still find no thread set their flag again when
      // they act.
      _isPaused = _lacksThread = false;
   }

   void Accept() {
      for (; !_queue.empty() && !_isPaused; _queue.pop_front()) {
         // With all files in use, either somebody is dropped, which lowers the count, or the queue
         // rests until the next tick or until a client leaves.
         if (_files == _host.files && !MakeRoom(Shortage::Descriptors)) {
            _isPaused = true;
            return;
         }
         ++_files;
         _queue.front()->came = _now;
         longestQueued = std::max(longestQueued, _now - _queue.front()->queuedSince);
         Begin(*_queue.front(), Client::Sending);
      }
   }

   // Lists all who hold some of what is short, lets the rule choose, and drops the chosen. False
   // when nobody has to go.
   bool MakeRoom(Shortage what) {
      // For a second after this, Read closes connections instead of keeping them idle.
      if (what == Shortage::Descriptors)
         _crowdedUntil = _now + SECOND;
      std::vector<Standing> standings;
      for (Client& client : clients) {
         // Bytes for memory, else 1 for each holder. A thread counts only while it waits for a
         // body, not while it works on an answer.
         const long long share = what == Shortage::Memory ? client.held
                                 : what == Shortage::Threads
                                    ? client.hasThread && client.state != Client::Served
                                    : 1;
         // The claim is a mere tag here: the client's address, cast back below.
         if (client.IsConnected() && share > 0)
            standings.push_back({reinterpret_cast<Claim*>(&client), share, client.came, client.moved,
                                 client.before, client.GetTurn(), client.hasHungUp});
      }
      // Choose leaves in the list only those who must go. The queue counts as newcomers only when
      // descriptors are short.
      GivingWay(standings, what, _now, what == Shortage::Descriptors ? _queue.size() : 0)
         .Choose(GetNeeded(what, standings.size(), _bytes, _host.ceiling));
      for (const Standing& standing : standings)
         Drop(*reinterpret_cast<Client*>(standing.claim));
      return !standings.empty();
   }

   void Drop(Client& client) {
      // An idle client has its answer already and loses nothing, so this is not counted.
      if (client.state != Client::Idle)
         ++client.drops;
      // Must come before Leave, which sets what the client holds to 0. For two steps the bytes are
      // no longer in _bytes, but still in _endedBytes.
      _endedBytes += client.held;  // until its request is freed
      _ending.emplace_back(_now + 2 * STEP, client.held);
      Leave(client, 100 * MS);
   }

   // Every end of a connection comes through here, so that the file, the memory and the thread are
   // all given back. As a file is free now, the queue need not wait for the tick.
   void Leave(Client& client, long long rest) {
      --_files;
      _isPaused = false;
      Hold(client, 0);
      GiveThreadBack(client);
      client.hasHungUp = false;
      client.state = Client::Away;
      client.due = _now + rest;
      // The new kind starts with the next connection. How long the client has been trying is kept.
      if (client.isFickle)
         client.kind = &DrawStranger();
   }

   // Starts the clocks and counts of a new state. The memory stays as it is: a served request is
   // held until its answer takes its place.
   void Begin(Client& client, Client::State state) {
      client.state = state;
      client.before = client.moved = client.due = _now;
      client.done = client.movedBytes = 0;
   }

   // Small pieces add up, and only when they reach LEAST_PROGRESS does the client count as having
   // moved. The two last such times are kept, from which a pace can be told.
   void Move(Client& client, long long bytes) {
      client.done += bytes;
      client.movedBytes += bytes;
      if (client.movedBytes >= LEAST_PROGRESS) {
         client.movedBytes = 0;
         client.before = client.moved;
         client.moved = _now;
      }
   }

   // Sets the amount and does not add to it: from 64 KB to 100 KB the sum grows by 36 KB. So
   // _bytes is always the sum of what all clients hold.
   void Hold(Client& client, long long bytes) {
      _bytes += bytes - client.held;
      client.held = bytes;
   }

   // False when it had to go itself.
   bool KeepCeiling(Client& client) {
      // Each round has to drop somebody, or this would not end.
      while (_bytes > _host.ceiling)
         MakeRoom(Shortage::Memory);
      // What dropped clients held counts here for two more steps, so the sum can be too high even
      // after the loop. Then this client goes itself.
      if (IsTooMuch(client.held, _bytes + _endedBytes, _host.ceiling))
         Drop(client);
      return client.IsConnected();
   }

   // Who has a thread keeps it and is not counted twice. Who gets none tries again in the next
   // step, and the flag makes Tick look for room.
   bool TakeThread(Client& client) {
      if (!client.hasThread && _threads == _host.threads) {
         _lacksThread = true;
         return false;
      }
      _threads += !client.hasThread;
      return client.hasThread = true;
   }
   // Does nothing for a client without a thread, so Leave can call it in any state.
   void GiveThreadBack(Client& client) { _threads -= std::exchange(client.hasThread, false); }

   // Does what is due in the client's state. Served and Reading leave the due time alone, so they
   // come here in each step until they are done.
   void Act(Client& client) {
      const Kind& kind = *client.kind;
      switch (client.state) {
         case Client::Away:
            client.state = Client::Queued;
            _queue.push_back(&client);
            client.queuedSince = _now;
            if (client.wanted < 0)
               client.wanted = _now;
            return;
         case Client::Queued: return;
         case Client::Sending: return Send(client);
         case Client::Served:
            if (kind.waits == 0 && !TakeThread(client))
               return;
            // Begin set the time of the last move when serving began, and nothing moves until it
            // ends.
            if (_now - client.moved < std::max(kind.works, kind.waits) || _bandwidth < 0)
               return;
            // May go far below 0, as a large answer is charged at once. Then the others wait for
            // the next step.
            _bandwidth -= kind.answers;
            GiveThreadBack(client);
            Begin(client, Client::Reading);
            if (kind.answers <= 64 * KB)  // which the system takes at once
               return Read(client, kind.answers);
            // The answer takes the place of the request in memory. It may be the one too much, and
            // then this client or others go.
            Hold(client, kind.answers);
            KeepCeiling(client);
            return;
         case Client::Reading:
            if (_bandwidth > 0)
               Read(client, kind.reads);
            return;
         case Client::Idle: client.wanted = _now; return Begin(client, Client::Sending);
      }
   }

   // The memory shrinks as the client reads, and at 0 the answer is complete. One that reads
   // nothing stays here until it is dropped.
   void Read(Client& client, long long bytes) {
      const Kind& kind = *client.kind;
      _bandwidth -= bytes;
      Move(client, bytes);
      Hold(client, std::max(0LL, kind.answers - client.done));
      if (client.held > 0)
         return;
      ++client.answers;
      client.longest = std::max(client.longest, _now - std::exchange(client.wanted, -1));
      // When descriptors were short a moment ago, a connection that would be kept ends too. It
      // returns after the longer of both times: 400 ms for idles of 400 and rests of 300.
      if (kind.idles < 0 || _now < _crowdedUntil)
         return Leave(client, std::max(kind.idles, kind.rests));
      Begin(client, Client::Idle);
      client.due += kind.idles;
   }

   // Sends what the client can in one step, piece by piece, and checks the ceiling after each
   // piece.
   void Send(Client& client) {
      const Kind& kind = *client.kind;
      if (kind.sends == 0)
         return Leave(client, kind.rests);
      // Taken before the first byte and kept until the last, so a slow body blocks a thread all
      // the time.
      if (kind.takesThread && !TakeThread(client))
         return;
      client.due = _now + (client.done < kind.quickly ? STEP : kind.every);
      // 400 KB in each of 50 steps make the 20 MB a second.
      const long long end = std::min(client.done + 400 * KB, kind.sends);
      while (client.done < end && _bandwidth > 0) {
         const bool isQuick = client.done < kind.quickly;
         const long long piece = std::min(isQuick ? 64 * KB : kind.piece, end - client.done);
         _bandwidth -= piece;
         Move(client, piece);
         const long long held = client.done * kind.weight;
         // A small request is free once it is complete: 1 KB counts as 5 KB and then as nothing,
         // while 100 KB go on taking 500 KB until the answer.
         Hold(client, client.done == kind.sends && held <= 64 * KB ? 0 : held);
         // The client may have been dropped just now and is Away then, so nothing more may be done
         // with it.
         if (!KeepCeiling(client))
            return;
         if (!isQuick)
            break;
      }
      if (client.done < kind.sends)
         return;
      // The thread that waited for the body is free. To work on the answer, the client has to take
      // one again.
      GiveThreadBack(client);
      Begin(client, Client::Served);
      client.hasHungUp = kind.leaves;
   }

   const Host _host;
   std::minstd_rand _random;
   long long _now = 0, _nextTick = 0, _crowdedUntil = 0;
   // What connected clients hold, and what dropped ones held that is not freed yet.
   long long _bytes = 0, _endedBytes = 0;
   std::deque<std::pair<long long, long long>> _ending;  // when, and how much
   long long _bandwidth = 0;  // left in this step, of a gigabyte a second for 40 files
   int _files = 0, _threads = 0;
   bool _isPaused = false, _lacksThread = false;
   std::deque<Client*> _queue;
};

// Names a kind once for each run of neighbours, which is enough as Add puts those of a kind side
// by side.
std::string Describe(const World& world) {
   std::string text;
   const Kind* last = nullptr;
   for (const Client& client : world.clients)
      if (std::exchange(last, client.kind) != client.kind)
         text += std::string(text.empty() ? "" : ", ") + client.kind->name;
   return text;
}

// Some hosts are hard on everybody, so it takes hundreds to judge the rule.
TEST(GivingWayTest, StrangersKeepNobodyOut) {
   const unsigned firstSeed = GetFirstSeed();
   const unsigned runs = 300 * GetTestLength();
   int honest = 0, late = 0;
   std::string story;
   for (unsigned seed = firstSeed; seed < firstSeed + runs; ++seed) {
      const Host& host = HOSTS[seed % std::size(HOSTS)];
      World world(host, seed);
      for (const Kind& kind : HONEST)
         world.Add(kind, world.Draw(kind.most + 1));
      // The honest ones are added first, so their places are below this.
      const std::size_t honestEnd = world.clients.size();
      const bool areFickle = world.Draw(4) == 0;
      // Fickle ones may turn into any kind, so also into a long one.
      bool areLong = areFickle;
      // One to three kinds, as Draw gives 0 to 2.
      for (int i = world.Draw(3); i >= 0; --i) {
         const Kind& kind = world.DrawStranger();
         areLong |= kind.isLong;
         world.Add(kind, (1 + world.Draw(kind.most)) * host.files / 40, SECOND, areFickle);
      }
      // Put together before the run, because fickle clients change their kind in it.
      const std::string about =
         " with TEST_SEED=" + std::to_string(seed) + " among " + Describe(world) + "\n";
      world.Run(20 * SECOND);
      // Half as much again may be about to be freed, and each has come with one more piece.
      EXPECT_LE(world.mostBytes, host.ceiling / 4 * 7) << about;
      for (std::size_t i = 0; i < honestEnd; ++i) {
         const Client& client = world.clients[i];
         const std::string name = client.kind->name;
         if (name == "watcher") {
            EXPECT_EQ(client.drops, 0) << about;
         } else if (!client.kind->isLong || !areLong) {
            // Honest clients that need long are judged only when no stranger does, since then
            // there may simply be too many of them.
            ++honest;
            // The time to work comes on top: a long call of 3 seconds may take 8, and a steady
            // sender 15.
            if (client.longest <= client.kind->works + (client.kind->isLong ? 15 : 5) * SECOND)
               continue;
            ++late;
            story += name + " waits " + std::to_string(client.longest / MS) + " ms, and is dropped " +
                     std::to_string(client.drops) + " times," + about;
         }
      }
   }
   EXPECT_LE(late, honest / 25) << story;
}

// A client that is dropped for another must not be dropped for ever, nor lose much that others can wait for.
TEST(GivingWayTest, MoreHonestClientsThanThereIsRoomForGetDone) {
   // 38 clients fit into 40 files, but not into memory: uploads of 20 MB take 100 MB each, 3800 MB
   // against a ceiling of 1024. The crowds of 50 and 60 lack files.
   const struct {
      Kind kind;
      int leastDone, mostDrops;
   } crowds[] = {
      {{.name = "uploads of 20 MB", .most = 38, .sends = 20 * MB, .rests = 100 * MS}, 400, 4000},
      {{.name = "uploads of 6 seconds",
        .most = 50,
        .sends = 600 * KB,
        .quickly = 8 * KB,
        .piece = 10 * KB,
        .every = 100 * MS,
        .rests = 100 * MS},
       380,
       60},
      {{.name = "too many of them",
        .most = 60,
        .sends = MB,
        .quickly = 8 * KB,
        .piece = 10 * KB,
        .every = 60 * MS,
        .rests = 100 * MS},
       280,
       280},
      {{.name = "downloads of 50 MB", .most = 38, .answers = 50 * MB, .rests = 100 * MS}, 500, 500},
      {{.name = "downloads of 10 seconds", .most = 50, .answers = 2 * MB, .reads = 4 * KB, .rests = 100 * MS},
       160,
       120},
   };
   for (const auto& [kind, leastDone, mostDrops] : crowds) {
      World world(HOSTS[0], 1);
      world.Add(kind, kind.most);
      world.Run(60 * SECOND);
      int neverDone = 0, done = 0, drops = 0;
      for (const Client& client : world.clients) {
         neverDone += client.answers == 0;
         done += client.answers;
         drops += client.drops;
      }
      EXPECT_LE(neverDone, 2) << kind.name;
      EXPECT_GE(done, leastDone) << kind.name;
      EXPECT_LE(drops, mostDrops) << kind.name;
      EXPECT_LE(world.longestQueued, 5 * SECOND) << kind.name;
   }
}

// Clients that never get done soon look different from those above.
TEST(GivingWayTest, SmallCallsHardlyWaitForACrowdThatNeverGetsDone) {
   for (const Kind& kind : STRANGERS) {
      if (!kind.isLong)
         continue;
      World world(HOSTS[0], 1);
      // The small calls must stay first in HONEST, and are added first here, so they are clients 0
      // and 1 below.
      world.Add(HONEST[0], 2);
      world.Add(kind, 50, SECOND);
      world.Run(60 * SECOND);
      // Undisturbed, a round takes about 340 ms, which makes some 170 answers in a minute.
      for (int i = 0; i < 2; ++i)
         EXPECT_GE(world.clients[i].answers, 50) << kind.name;
   }
}

TEST(GivingWayTest, NewcomersWaitOnlyIfCountedAndForTheirOwnService) {
   const struct {
      int newcomers;
      bool cameHere, wait;
   } cases[] = {{10, true, true}, {10, false, false}, {0, true, false}};
   for (const auto& [newcomers, cameHere, wait] : cases) {
      std::vector<Standing> uploads;
      // 40 uploads, the oldest here for 5.85 seconds. All have moved just now, so none is stuck.
      for (long long age = 0; age < 6 * SECOND; age += 150 * MS)
         uploads.push_back({nullptr, 1, -age, 0, 0, Turn::Client, false, cameHere});
      GivingWay(uploads, Shortage::Descriptors, 0, newcomers).Choose(1);
      // An empty list means that nobody is dropped, so the newcomers wait.
      EXPECT_EQ(uploads.empty(), wait) << newcomers << cameHere;
   }
}

// These stay for good, but that says nothing about the others.
TEST(GivingWayTest, UploadsGetDoneBesideWatchers) {
   const Kind watcher = {.name = "watcher", .most = 15, .waits = 600 * SECOND};
   const Kind upload = {.name = "upload",
                        .most = 36,
                        .sends = 600 * KB,
                        .quickly = 8 * KB,
                        .piece = 10 * KB,
                        .every = 100 * MS,
                        .rests = 100 * MS};
   World world(HOSTS[0], 1);
   // 15 watchers and 36 uploads want 40 files. The watchers are there first and outlast the run.
   world.Add(watcher, watcher.most);
   world.Add(upload, upload.most, SECOND);
   world.Run(30 * SECOND);
   int drops = 0;
   for (const Client& client : world.clients)
      drops += client.drops;
   EXPECT_LE(drops, 80);
}

// A watcher without a connection learns of news when it is its turn again.
TEST(GivingWayTest, MoreWatchersThanDescriptorsTakeTurns) {
   const Kind watcher = {.name = "watcher", .most = 80, .waits = 600 * SECOND};
   World world(HOSTS[0], 1);
   world.Add(watcher, watcher.most);
   // The waits are longer than the run, so a watcher in the queue gets a place only when another
   // is dropped.
   world.Run(60 * SECOND);
   EXPECT_LE(world.longestQueued, 5 * SECOND);
   int undisturbed = 0;
   for (const Client& client : world.clients)
      undisturbed += client.drops == 0;
   EXPECT_GE(undisturbed, 10);
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
