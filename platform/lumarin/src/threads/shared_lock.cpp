#include <lumarin/shared_lock.h>

#include <array>
#include <condition_variable>
#include <cstdint>

#include <lumarin/lasting.h>

#include "spin.h"

namespace Lumarin {
namespace Detail {

namespace {

// The state is the number of readers, with these flags. An upgraded reader still counts as a reader.
const unsigned F_WRITER = 1u << 31;           // has the lock, or waits until the readers are gone
const unsigned F_UPGRADER = 1u << 30;         // the same for a reader that wants to write
const unsigned F_WAITING_READERS = 1u << 29;  // _waitingReaders is not 0
const unsigned F_READERS = F_WAITING_READERS - 1;

// How often writers may pass the same waiting readers.
const int MOST_PASSES = 32;

// Where threads sleep. All locks share a few rooms, which keeps the locks small. A thread that is woken for
// another lock looks again and sleeps on.
struct WaitingRoom {
   std::mutex lock;
   std::condition_variable readersMayEnter;
   std::condition_variable readersHaveLeft;
};

WaitingRoom& GetRoom(const void* sharedLock) {
   auto& rooms = GetLasting<std::array<WaitingRoom, 64>>();
   return rooms[reinterpret_cast<std::uintptr_t>(sharedLock) / 64 % rooms.size()];
}

}  // namespace

void SharedLock::LockShared() {
   if (SpinUntil([this] { return TryLockShared(); }))
      return;
   WaitingRoom& room = GetRoom(this);
   std::unique_lock<std::mutex> lock(room.lock);
   if (_waitingReaders++ == 0)
      _state.fetch_or(F_WAITING_READERS);
   const unsigned turn = _turn;
   room.readersMayEnter.wait(lock, [&] { return _turn != turn || TryLockShared(); });
   if (_turn == turn && --_waitingReaders == 0)
      _state.fetch_and(~F_WAITING_READERS);
}

bool SharedLock::TryLockShared() {
   unsigned state = _state.load(std::memory_order_relaxed);
   while (!(state & (F_WRITER | F_UPGRADER)))
      if (_state.compare_exchange_weak(state, state + 1, std::memory_order_acquire))
         return true;
   return false;
}

void SharedLock::UnlockShared() {
   Release(1);
}

void SharedLock::LockExclusive() {
   if (!_writing.try_lock()) {
      ++_waitingWriters;
      _writing.lock();
      --_waitingWriters;
   }
   _state.fetch_or(F_WRITER, std::memory_order_acquire);
   WaitForReaders(0);
}

void SharedLock::UnlockExclusive() {
   const unsigned state = _state.load(std::memory_order_relaxed);
   if (state & F_UPGRADER) {
      Release(F_UPGRADER + 1);
      return;
   }
   if ((state & F_WAITING_READERS) && ++_passes == MOST_PASSES) {
      _passes = 0;
      AdmitWaitingReaders();
   } else if (_waitingWriters == 0) {
      Release(F_WRITER);
   }  // else F_WRITER stays for the next writer, and keeps new readers out
   _writing.unlock();
}

bool SharedLock::Upgrade() {
   if (_state.fetch_or(F_UPGRADER, std::memory_order_acquire) & F_UPGRADER)
      return false;
   WaitForReaders(1);
   return true;
}

void SharedLock::Downgrade() {
   _state.fetch_add(1, std::memory_order_relaxed);
   UnlockExclusive();
}

void SharedLock::WaitForReaders(unsigned own) {
   const auto haveLeft = [&] { return (_state.load(std::memory_order_acquire) & F_READERS) == own; };
   if (!SpinUntil(haveLeft)) {
      WaitingRoom& room = GetRoom(this);
      std::unique_lock<std::mutex> lock(room.lock);
      room.readersHaveLeft.wait(lock, haveLeft);
   }
}

// Takes the part away from the state, and wakes the threads that can go on now. They check the state with
// their room locked, so they either see the change or are woken.
void SharedLock::Release(unsigned part) {
   WaitingRoom& room = GetRoom(this);
   const unsigned state = _state.fetch_sub(part, std::memory_order_acq_rel) - part;
   if (state & (F_WRITER | F_UPGRADER)) {
      if ((state & F_READERS) <= 1) {
         const std::lock_guard<std::mutex> lock(room.lock);
         room.readersHaveLeft.notify_all();
      }
   } else if (state & F_WAITING_READERS) {
      const std::lock_guard<std::mutex> lock(room.lock);
      room.readersMayEnter.notify_all();
   }
}

// Ends writing and makes all waiting readers holders at once, so that no writer gets in before they wake.
void SharedLock::AdmitWaitingReaders() {
   WaitingRoom& room = GetRoom(this);
   const std::lock_guard<std::mutex> lock(room.lock);
   _state.fetch_sub(F_WRITER + F_WAITING_READERS - _waitingReaders, std::memory_order_acq_rel);
   _waitingReaders = 0;
   ++_turn;
   room.readersMayEnter.notify_all();
}

}  // namespace Detail
}  // namespace Lumarin
