/*
 * Keeps the figures that decide which connections give way when memory, descriptors, threads or
 * sessions run short. Begin enters a claim in the process-wide crowd, Update renews its figures,
 * and End takes it out; what its request still holds then counts as ended bytes until the claim is
 * destroyed. MakeRoom chooses among the entered claims under the crowd's lock, but calls their
 * connections only after releasing it.
 */
#include "claim.h"

#include <mutex>
#include <vector>

#include <lumarin/date_time.h>
#include <lumarin/lasting.h>
#include <boost/intrusive/list.hpp>

#include "connection.h"

namespace Lumarin {
namespace Http {
namespace {

// What a request may hold uncounted while the server is busy with it.
const long long ORDINARY = 64 * 1024;

// Bounds an array on the stack, so MakeRoom needs no heap memory for its choice.
const std::size_t MOST_THAT_GO = 128;  // at once

}  // namespace

// The claims of the process, whichever service they belong to.
struct Claim::Crowd {
   std::mutex mutex;  // guards the next two
   boost::intrusive::list<Claim> claims;
   std::vector<Standing> standings;  // has room for all of them: memory may be what is missing
   std::atomic<long long> bytes{0};
   std::atomic<long long> endedBytes{0};  // not among them
};

Claim::~Claim() {
   AddEndedBytes(-_endedBytes);
}

void Claim::Begin() {
   _came = _lastMove = _moveBefore = System::GetMonotonicTime();
   Crowd& crowd = GetLasting<Crowd>();
   const std::lock_guard<std::mutex> lock(crowd.mutex);
   // Done before the claim is entered, so that a failure leaves the crowd as it was. The room
   // grows from 16 to 48 when the 17th claim comes, and MakeRoom never has to enlarge it.
   if (crowd.standings.capacity() <= crowd.claims.size())
      crowd.standings.reserve(2 * crowd.claims.size() + 16);
   crowd.claims.push_back(*this);
}

void Claim::Update(const Figures& figures) {
   // A trickle below LEAST_PROGRESS is no move, but it adds up, since _bytesThen stays until the
   // next one.
   if (figures.turn != _turn || figures.moved - _bytesThen >= LEAST_PROGRESS) {
      const long long now = System::GetMonotonicTime();
      // Reads _lastMove before it is overwritten. Moves by bytes at 10 and 25 leave 10 and 25 in
      // the two fields; a new turn at 40 sets both to 40.
      _moveBefore = figures.turn != _turn ? now : _lastMove.load();
      _lastMove = now;
      _turn = figures.turn;
      _bytesThen = figures.moved;
   }
   _hasHungUp = figures.hasHungUp;
   _keepsThread = figures.keepsThread;
   _keepsSession = figures.keepsSession;
   // In the host's turn, 60000 bytes count as none, but 70000 count in full, not just the excess.
   const bool isCounted = figures.turn != Turn::Host || figures.heldBytes > ORDINARY;
   const long long bytes = isCounted ? figures.heldBytes : 0;
   // Adds only the difference, so that the crowd's total remains the sum of all claims: going from
   // 70000 to 0 adds -70000.
   if (bytes != _bytes)
      GetLasting<Crowd>().bytes += bytes - _bytes.exchange(bytes);
}

void Claim::End(long long heldBytes) {
   Crowd& crowd = GetLasting<Crowd>();
   crowd.bytes -= _bytes.exchange(0);
   AddEndedBytes(heldBytes);
   const std::lock_guard<std::mutex> lock(crowd.mutex);
   // A claim that never began is in no list.
   if (is_linked())
      crowd.claims.erase(crowd.claims.iterator_to(*this));
}

void Claim::AddEndedBytes(long long bytes) {
   if (bytes == 0)
      return;
   _endedBytes += bytes;
   GetLasting<Crowd>().endedBytes += bytes;
}

// In the turns Host and News, any other move since then is enough. Otherwise the last move must be
// at least PATIENCE later, so a client can't keep its place by moving a little now and then.
bool Claim::HasGotOnSince(long long lastMove) const {
   const bool isServed = _turn == Turn::Host || _turn == Turn::News;
   return _lastMove - lastMove >= PATIENCE || (isServed && _lastMove != lastMove);
}

void Claim::KeepCeiling() {
   const Crowd& crowd = GetLasting<Crowd>();
   // Ends as well when nobody gives way. Ended bytes don't count here, as no connection could free
   // them by giving way, but they do in the test that follows.
   while (crowd.bytes > _ceiling && MakeRoom(Shortage::Memory, _ceiling)) {
   }
   if (IsTooMuch(_bytes, crowd.bytes + crowd.endedBytes, _ceiling))
      _connection->GiveWay(Shortage::Memory, _lastMove);
}

// The references keep the chosen connections alive once the lock is released. It must be released
// before GiveWay, because a connection that ends takes the same lock in End.
bool Claim::MakeRoom(Shortage what, long long ceiling, long long newcomers, const ConnectionOwner* service) {
   struct {
      Ref<Connection> connection;
      long long lastMove;
   } chosen[MOST_THAT_GO];
   std::size_t count = 0;
   {
      Crowd& crowd = GetLasting<Crowd>();
      const std::lock_guard<std::mutex> lock(crowd.mutex);
      crowd.standings.clear();
      for (Claim& claim : crowd.claims)
         if (const long long share = claim.GetShare(what); share > 0)
            crowd.standings.push_back({&claim, share, claim._came, claim._lastMove, claim._moveBefore,
                                       claim._turn, claim._hasHungUp, claim._connection->IsOf(service)});
      GivingWay(crowd.standings, what, System::GetMonotonicTime(), newcomers)
         .Choose(GetNeeded(what, crowd.standings.size(), crowd.bytes, ceiling));
      for (const Standing& standing : crowd.standings)
         if (count < MOST_THAT_GO)
            chosen[count++] = {standing.claim->_connection, standing.moved};
   }
   bool hasRoom = false;
   // Asks every chosen one, even after the first success. Each gets the time of the move that it
   // was judged by, since its client may have got on in the meantime.
   for (std::size_t i = 0; i < count; ++i)
      hasRoom |= chosen[i].connection->GiveWay(what, chosen[i].lastMove);
   return hasRoom;
}

// Zero keeps a claim out of the choice: it has nothing to give back. The two flags count as 1 or
// 0.
long long Claim::GetShare(Shortage what) const {
   switch (what) {
      case Shortage::Descriptors: return 1;
      case Shortage::Memory: return _bytes;
      case Shortage::Threads: return _keepsThread;
      case Shortage::Sessions: return _keepsSession;
   }
   return 0;
}

}  // namespace Http
}  // namespace Lumarin
