/*
 * Limits how many pool threads may stay with a connection between requests. Take enters a seat in
 * a shared list and starts a timer unless one is pending; Look then has every seated connection
 * check its thread, and schedules another look while seats remain. The destructor takes the seat
 * off the list.
 */
#include "keeper_seat.h"

#include <mutex>

#include <lumarin/lasting.h>
#include <lumarin/thread.h>
#include <boost/intrusive/list.hpp>

#include "connection.h"

namespace Lumarin {
namespace Http {
namespace {

const std::size_t MOST_KEEPERS = 80;
const long long LOOK_PERIOD = 10000;

struct Keepers {
   std::mutex mutex;  // guards all that follows
   boost::intrusive::list<KeeperSeat> seats;
   bool isLookScheduled = false;
};

}  // namespace

KeeperSeat::~KeeperSeat() {
   if (!_isTaken)
      return;
   Keepers& keepers = GetLasting<Keepers>();
   const std::lock_guard<std::mutex> lock(keepers.mutex);
   keepers.seats.erase(keepers.seats.iterator_to(*this));
}

bool KeeperSeat::Take() {
   // Asked before _isTaken, so that a thread with a seat also learns that the pool wants it back.
   if (IsPoolWanted())
      return false;
   if (_isTaken)
      return true;
   Keepers& keepers = GetLasting<Keepers>();
   const std::lock_guard<std::mutex> lock(keepers.mutex);
   if (keepers.seats.size() == MOST_KEEPERS)
      return false;
   if (!keepers.isLookScheduled)
      ScheduleLook();
   keepers.seats.push_back(*this);
   return _isTaken = true;
}

// Expects the keepers' lock held.
void KeeperSeat::ScheduleLook() {
   Ref<System::ScheduledItem> timer;
   System::GetThreadPool()->ScheduleTimer([](System::ScheduledItem*) { Look(); }, LOOK_PERIOD, timer);
   GetLasting<Keepers>().isLookScheduled = true;
}

void KeeperSeat::Look() {
   // Filled under the lock but used after it: Take may run with a connection's lock held, so
   // calling a connection under the keepers' lock would reverse the order.
   RefVector<Connection> kept;
   {
      Keepers& keepers = GetLasting<Keepers>();
      const std::lock_guard<std::mutex> lock(keepers.mutex);
      keepers.isLookScheduled = false;
      if (!keepers.seats.empty())
         ScheduleLook();
      for (const KeeperSeat& seat : keepers.seats)
         kept.push_back(seat._connection);
   }
   for (Connection* connection : kept)
      connection->CheckKeeper();
}

}  // namespace Http
}  // namespace Lumarin
