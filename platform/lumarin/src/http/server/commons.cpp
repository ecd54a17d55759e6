/*
 * Shares descriptors, pool threads and request memory among all connections of the process. Idle
 * connections stand in a row from which the longest idle is closed first; threads that stay with a
 * connection need one of a fixed number of seats, which a timer looks after; memory is one atomic
 * total. The row and the seats have a mutex each, taken after a connection's own lock, so it is
 * released before any connection is called.
 */
#include "commons.h"

#include <atomic>
#include <mutex>

#include <lumarin/date_time.h>
#include <lumarin/thread.h>
#include <boost/intrusive/list.hpp>

#include "threads/work_queue.h"

namespace Lumarin {
namespace Http {
namespace {

const long long LEAST_IDLE_TIME = 1000000;
const std::size_t MOST_KEEPERS = 80;
const long long LOOK_PERIOD = 10000;
const long long SMALL_SHARE = 128 * 1024;

struct IdleRow {
   std::mutex mutex;
   boost::intrusive::list<IdlePlace> places;  // guarded by mutex; the longest idle first
};

IdleRow& GetIdleRow() {
   // Never deleted, so that threads still running at exit find it intact.
   static auto* const row = new IdleRow;
   return *row;
}

struct Keepers {
   std::mutex mutex;  // guards all that follows
   boost::intrusive::list<KeeperSeat> seats;
   bool isLookScheduled = false;
};

Keepers& GetKeepers() {
   static auto* const keepers = new Keepers;
   return *keepers;
}

std::atomic<long long> allShares(0);

}  // namespace

void IdlePlace::Enter(long long now) {
   // A place can be in the row only once, so entering again moves it to the end.
   Leave();
   IdleRow& row = GetIdleRow();
   const std::lock_guard<std::mutex> lock(row.mutex);
   row.places.push_back(*this);
   _since = now;
   _isInRow = true;
}

void IdlePlace::Leave() {
   // The connection's lock guards this flag, so a place outside the row needn't take the row's
   // lock.
   if (!std::exchange(_isInRow, false))
      return;
   IdleRow& row = GetIdleRow();
   const std::lock_guard<std::mutex> lock(row.mutex);
   row.places.erase(row.places.iterator_to(*this));
}

bool IdlePlace::CloseLongestIdle() {
   const long long limit = System::GetMonotonicTime() - LEAST_IDLE_TIME;
   IdleRow& row = GetIdleRow();
   while (true) {
      std::unique_lock<std::mutex> lock(row.mutex);
      // The front has been idle longest, so if it is too recent, the others are as well. At time
      // 5000000, one idle since 4200000 stays.
      if (row.places.empty() || row.places.front()._since > limit)
         return false;
      const Ref<Connection> connection(row.places.front()._connection);
      lock.unlock();
      // It may have got a request since the lock was released; then the row is looked at again.
      if (connection->CloseIfIdleSince(limit))
         return true;
   }
}

KeeperSeat::~KeeperSeat() {
   if (!_isTaken)
      return;
   Keepers& keepers = GetKeepers();
   const std::lock_guard<std::mutex> lock(keepers.mutex);
   keepers.seats.erase(keepers.seats.iterator_to(*this));
}

bool KeeperSeat::Take() {
   // Comes before the test of _isTaken, so that a thread already on a seat is also told when the
   // pool needs it.
   if (IsPoolWanted())
      return false;
   if (_isTaken)
      return true;
   Keepers& keepers = GetKeepers();
   const std::lock_guard<std::mutex> lock(keepers.mutex);
   if (keepers.seats.size() == MOST_KEEPERS)
      return false;
   // Comes before the seat is entered: if it throws, nothing has been taken.
   if (!keepers.isLookScheduled)
      ScheduleLook();
   keepers.seats.push_back(*this);
   return _isTaken = true;
}

// Expects the keepers' lock held.
void KeeperSeat::ScheduleLook() {
   Ref<System::ScheduledItem> timer;
   System::GetThreadPool()->ScheduleTimer([](System::ScheduledItem*) { Look(); }, LOOK_PERIOD, timer);
   GetKeepers().isLookScheduled = true;
}

void KeeperSeat::Look() {
   RefVector<Connection> kept;
   {
      Keepers& keepers = GetKeepers();
      const std::lock_guard<std::mutex> lock(keepers.mutex);
      keepers.isLookScheduled = false;
      // The timer goes on only while seats are taken; after that, the next Take starts it again.
      if (!keepers.seats.empty())
         ScheduleLook();
      for (const KeeperSeat& seat : keepers.seats)
         kept.push_back(seat._connection);
   }
   // Runs without the lock, which others need to take or leave a seat. The references in `kept`
   // keep the connections alive until then.
   for (Connection* connection : kept)
      connection->CheckKeeper();
}

bool MemoryShare::Resize(long long bytes, long long ceiling) {
   bytes = std::min(bytes, ceiling / 2);
   // With a ceiling of 400 MB and 250 MB in use, a new share of 60 MB is refused, as 310 is more
   // than 300, while one of 128 KB still gets in.
   const long long room = bytes <= SMALL_SHARE ? ceiling : ceiling / 4 * 3;
   const long long growth = bytes - _bytes;
   long long all = allShares.load();
   do {
      // Shrinking always succeeds. When another thread changes the total first, the exchange fails
      // and reloads `all`, and the room is checked again, so two requests can't both take the last
      // of it.
      if (growth > 0 && all + growth > room)
         return false;
   } while (!allShares.compare_exchange_weak(all, all + growth));
   _bytes = bytes;
   return true;
}

void MemoryShare::Clear() {
   // Leaves zero behind, so the destructor subtracts nothing a second time.
   if (_bytes != 0)
      allShares -= std::exchange(_bytes, 0);
}

}  // namespace Http
}  // namespace Lumarin
