/*
 * Admits threads by the size of the text they are about to write, in the order in which they came.
 * The constructor waits until its share fits under `TextLimit::FREE`, takes it and wakes the
 * others; the destructor gives it back. Small shares skip all of this.
 */
#include "textShare.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include <malloc.h>

#include <lumarin/lasting.h>

#include "textLimit.h"

namespace Tavor {
namespace {

const unsigned long long SMALL = 8000000;

// What all threads share.
struct Room {
   std::mutex lock;  // guards the rest
   std::condition_variable changed;
   long long turn = 0, lastTurn = 0;
   unsigned long long taken = 0, untrimmed = 0;
};

}  // namespace

TextShare::TextShare(unsigned long long size) : _size(size > SMALL ? size : 0) {
   if (_size == 0)
      return;
   auto& room = Lumarin::GetLasting<Room>();
   std::unique_lock<std::mutex> lock(room.lock);
   const long long turn = room.lastTurn++;
   const auto hasRoom = [&] {
      // With nothing taken, even a share above `FREE` goes in, as it could never fit otherwise.
      return turn <= room.turn && (room.taken == 0 || room.taken + _size <= TextLimit::FREE);
   };
   unsigned progress;
   do
      progress = _progress;
   while (!room.changed.wait_for(lock, std::chrono::seconds(1), hasRoom) && _progress != progress);
   ++_progress;  // so that none of the others goes on for the same reason
   // A thread that gave up waiting may pass earlier ones, and the turn must not fall back when
   // those follow.
   room.turn = std::max(room.turn, turn + 1);
   room.taken += _size;
   room.untrimmed += _size;
   const bool keepsMuch = room.untrimmed > TextLimit::FREE / 2;
   if (keepsMuch)
      room.untrimmed = 0;
   // Released first, so that nobody waits for the trim.
   lock.unlock();
   room.changed.notify_all();
   if (keepsMuch)
      malloc_trim(0);  // each thread keeps what it has freed
}

TextShare::~TextShare() {
   if (_size == 0)
      return;
   auto& room = Lumarin::GetLasting<Room>();
   const std::lock_guard<std::mutex> lock(room.lock);
   room.taken -= _size;
   room.changed.notify_all();
}

}  // namespace Tavor
