/*
 * Drives the recursive, waitable and read-write locks with real threads, and then the work that is
 * put off until a thread holds no lock. Most read-write tests use the main thread as one party and
 * Contender objects as the others: a Contender blocks in its own thread, reports once it is
 * admitted and keeps the lock until told to leave. Admission is checked with Wait, exclusion with
 * StaysAway. Locks belong to threads, so state that others must see is checked through
 * RunElsewhere.
 */
#include <lumarin/lock.h>
#include <lumarin/thread.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/capturedLog.h"
#include "support/event.h"

using namespace Lumarin;
using namespace Lumarin::System;

namespace {

// Runs the code on a thread of its own and waits for it.
void RunElsewhere(const std::function<void()>& code) {
   std::thread(code).join();
}

// A thread that wants a lock, and says when it has it.
class Contender {
public:
   Contender(RWLockableObject& lock, void (RWLockableObject::*wanted)())
      : _thread([this, &lock, wanted] {
           _begun.Report();
           (lock.*wanted)();
           admitted.Report();
           // The lock must be given back by the thread that took it, so this thread stays here
           // until Leave.
           _mayLeave.Wait();
           lock.Unlock();
        }) {
      _begun.Wait();  // a busy machine may take longer for that than `StaysAway` looks
   }
   ~Contender() { Leave(); }
   void Leave() {
      // The destructor calls this again after an explicit Leave, and a thread can be joined once.
      // The join also waits for admission, so whoever blocks this contender must let go first.
      if (_thread.joinable()) {
         _mayLeave.Report();
         _thread.join();
      }
   }

   Event admitted;

private:
   // Members are built in the order of declaration. The thread uses all three events at once, so
   // it has to come last.
   Event _begun, _mayLeave;
   std::thread _thread;
};

void (RWLockableObject::*const F_READ)() = &RWLockableObject::ReadLock;
void (RWLockableObject::*const F_WRITE)() = &RWLockableObject::WriteLock;

class Notified : public RWLockableObjectImpl {
public:
   // Runs while the write lock is still held. A read lock taken here nests inside it and must
   // neither block nor set off another notice.
   void BeforeWriteLockRelease() override {
      EXPECT_TRUE(IsWriteLocked());
      const ScopedReadLock getter(this);  // as a getter would
      ++notices;
      if (fails)
         throw Exception("no value");
   }
   int notices = 0;
   bool fails = false;
};

}  // namespace

TEST(Lock, IsRecursiveAndKnowsItsThread) {
   LockableObjectImpl lock;
   {
      const ScopedLock outer(&lock);
      const ScopedLock inner(&lock);
      EXPECT_TRUE(lock.IsLocked());
      // A copy starts unlocked, even when its source is held by this thread.
      const LockableObjectImpl copy(lock);
      EXPECT_FALSE(copy.IsLocked());
      RunElsewhere([&] { EXPECT_FALSE(lock.IsLocked()); });
   }
   EXPECT_FALSE(lock.IsLocked());
   // This would hang if one of the two nested locks were still held.
   RunElsewhere([&] { const ScopedLock free(&lock); });
}

TEST(Lock, WaitersTakeTurns) {
   const int TURNS = 1000;
   WaitableObjectImpl lock;
   int turn = 0;
   const auto play = [&](int own) {
      const ScopedLock held(&lock);
      while (turn < TURNS) {
         // Thread 0 plays the even turns and thread 1 the odd ones. Turn 999 belongs to thread 1,
         // which raises the count to 1000 and signals once more; without that last signal thread 0
         // would wait for ever.
         if (turn % 2 == own) {
            ++turn;
            lock.SignalAll();
         } else {
            lock.Wait();
            EXPECT_TRUE(lock.IsLocked());
         }
      }
   };
   std::thread other(play, 1);
   play(0);
   other.join();
   EXPECT_EQ(turn, TURNS);
}

TEST(RWLock, ReadersShareAndWritersDoNot) {
   RWLockableObjectImpl lock;
   Contender reader(lock, F_READ);
   ASSERT_TRUE(reader.admitted.Wait());
   Contender secondReader(lock, F_READ);
   EXPECT_TRUE(secondReader.admitted.Wait());
   Contender writer(lock, F_WRITE);
   EXPECT_TRUE(writer.admitted.StaysAway());
   reader.Leave();
   EXPECT_TRUE(writer.admitted.StaysAway());
   secondReader.Leave();
   ASSERT_TRUE(writer.admitted.Wait());
   Contender secondWriter(lock, F_WRITE);
   EXPECT_TRUE(secondWriter.admitted.StaysAway());
   writer.Leave();
   EXPECT_TRUE(secondWriter.admitted.Wait());
}

TEST(RWLock, WaitingWriterGoesBeforeNewReadersButNotBeforeOldOnes) {
   RWLockableObjectImpl lock;
   lock.ReadLock();
   Contender writer(lock, F_WRITE);
   EXPECT_TRUE(writer.admitted.StaysAway());
   Contender newReader(lock, F_READ);
   EXPECT_TRUE(newReader.admitted.StaysAway());
   lock.ReadLock();  // at once, or this thread would wait for itself
   // Ends just the nested read lock. The outer one is older than the writer's wish and still keeps
   // the writer out.
   lock.Unlock();
   EXPECT_TRUE(writer.admitted.StaysAway());
   lock.Unlock();
   EXPECT_TRUE(writer.admitted.Wait());
   EXPECT_TRUE(newReader.admitted.StaysAway());
   writer.Leave();
   EXPECT_TRUE(newReader.admitted.Wait());
}

TEST(RWLock, UnlockUndoesTheLatestLock) {
   struct Step {
      void (RWLockableObject::*call)();
      bool isReadLocked, isWriteLocked;
   };
   // The order shows after write, read, write: the first Unlock takes back the inner write, so
   // both kinds still show, and the second takes back the read. A lock that dropped its reads
   // first would fail at place 3.
   const Step steps[] = {
      {F_WRITE, false, true},
      {F_READ, true, true},
      {F_WRITE, true, true},
      {&RWLockableObject::Unlock, true, true},
      {&RWLockableObject::Unlock, false, true},
      {&RWLockableObject::DowngradeWriteLock, true, false},
      {F_READ, true, false},
      {&RWLockableObject::Unlock, true, false},
      {&RWLockableObject::Unlock, false, false},
   };
   RWLockableObjectImpl lock;
   for (const Step& step : steps) {
      (lock.*step.call)();
      const std::ptrdiff_t place = &step - steps;
      EXPECT_EQ(lock.IsReadLocked(), step.isReadLocked) << place;
      EXPECT_EQ(lock.IsWriteLocked(), step.isWriteLocked) << place;
      EXPECT_EQ(lock.IsUnlocked(), !step.isReadLocked && !step.isWriteLocked) << place;
      // The queries tell what the calling thread holds, so another thread sees the lock as
      // unlocked at each step.
      RunElsewhere([&] { EXPECT_TRUE(lock.IsUnlocked()) << place; });
   }
}

TEST(RWLock, OneReaderAtATimeUpgrades) {
   RWLockableObjectImpl lock;
   lock.ReadLock();
   Contender waitingWriter(lock, F_WRITE);
   EXPECT_TRUE(waitingWriter.admitted.StaysAway());
   EXPECT_TRUE(lock.UpgradeReadLock()) << "the only reader goes before waiting writers";
   EXPECT_TRUE(lock.IsWriteLocked());
   // The upgrade turned the read lock into a write lock instead of adding one, so a single Unlock
   // lets the waiting writer in.
   lock.Unlock();
   ASSERT_TRUE(waitingWriter.admitted.Wait());
   waitingWriter.Leave();

   Event reading;
   std::atomic<int> leaving{0}, writing{0};
   const auto readThenWrite = [&] {
      lock.ReadLock();
      reading.Report();
      // Both threads must hold their read lock before either asks for the upgrade, or the first
      // could finish alone and both would succeed.
      reading.Wait(2);
      if (lock.UpgradeReadLock()) {
         EXPECT_TRUE(lock.IsWriteLocked());
         EXPECT_EQ(leaving, 1) << "two threads hold the lock, and one of them writes";
         ++writing;
      } else {
         EXPECT_TRUE(lock.IsReadLocked());
         EXPECT_EQ(writing, 0) << "the other thread must wait for this one to leave";
         // Counted before the Unlock below. The winner gets its write lock after that Unlock, so
         // it is sure to find 1.
         ++leaving;
      }
      lock.Unlock();
   };
   std::thread other(readThenWrite);
   readThenWrite();
   other.join();
   EXPECT_EQ(writing, 1);
}

TEST(RWLock, DowngradeLetsReadersInAndKeepsWritersOut) {
   RWLockableObjectImpl lock;
   lock.WriteLock();
   Contender reader(lock, F_READ);
   EXPECT_TRUE(reader.admitted.StaysAway());
   lock.DowngradeWriteLock();
   EXPECT_TRUE(reader.admitted.Wait());
   Contender writer(lock, F_WRITE);
   EXPECT_TRUE(writer.admitted.StaysAway());
   reader.Leave();
   // The downgrade left this thread with a read lock of its own, so the writer waits for that one
   // too.
   EXPECT_TRUE(writer.admitted.StaysAway());
   lock.Unlock();
   EXPECT_TRUE(writer.admitted.Wait());
}

TEST(RWLock, WritersDoNotKeepAReaderOutForEver) {
   RWLockableObjectImpl lock;
   std::atomic<bool> hasRead(false);
   std::vector<std::thread> writers;
   for (int i = 0; i < 4; ++i) {
      writers.emplace_back([&] {
         while (!hasRead) {
            const ScopedWriteLock held(&lock);
            // Yielding with the lock held lets the other writers queue up, so the reader nearly
            // always finds writers waiting. If they always went first, hasRead would stay false
            // and the test would hang.
            std::this_thread::yield();
         }
      });
   }
   for (int i = 0; i < 10; ++i)
      const ScopedReadLock held(&lock);
   hasRead = true;
   for (std::thread& writer : writers)
      writer.join();
}

TEST(RWLock, TellsBeforeWritingEnds) {
   Notified lock;
   { const ScopedReadLock reading(&lock); }
   EXPECT_EQ(lock.notices, 0);
   {
      const ScopedWriteLock outer(&lock);
      { const ScopedWriteLock inner(&lock); }
      // The inner release does not end the writing, so no notice is due yet.
      EXPECT_EQ(lock.notices, 0);
   }
   EXPECT_EQ(lock.notices, 1);
   {
      const ScopedWriteLock writing(&lock);
      lock.DowngradeWriteLock();
      // The downgrade ends the writing and gives the notice. What the scope releases afterwards is
      // a read lock, which gives none.
      EXPECT_EQ(lock.notices, 2);
   }
   EXPECT_EQ(lock.notices, 2);
}

TEST(RWLock, EndsWritingEvenWhenTheNoticeFails) {
   CapturedLog log;
   Notified lock;
   lock.fails = true;
   lock.WriteLock();
   // The exception from the notice goes to the log, not to the caller, and the lock is released
   // all the same.
   lock.Unlock();
   EXPECT_TRUE(lock.IsUnlocked());
   RunElsewhere([&] { const ScopedReadLock free(&lock); });
   EXPECT_THAT(log.GetLines(), testing::ElementsAre("4 : Error before write lock release: no value"));
}

TEST(CallWhenUnlocked, WaitsForTheLastLockAndKeepsTheOrder) {
   RWLockableObjectImpl device, port;
   std::string calls;
   CallWhenUnlocked([&] { calls += "at once,"; });
   device.WriteLock();
   port.ReadLock();
   CallWhenUnlocked([&] {
      // Another thread can take the port, which proves that the work runs after the release and
      // not just before it.
      RunElsewhere([&] { const ScopedWriteLock free(&port); });
      calls += "first,";
   });
   CallWhenUnlocked([&] { calls += "second"; });
   device.Unlock();
   // The port is still locked by this thread. Work waits for all of a thread's locks, not for the
   // one that was held first.
   EXPECT_EQ(calls, "at once,");
   port.Unlock();
   EXPECT_EQ(calls, "at once,first,second");
}

TEST(CallWhenUnlocked, WorkMayLockThrowAndReleaseTheObject) {
   CapturedLog log;
   Ref<RWLockableObjectImpl> device(new RWLockableObjectImpl);
   RWLockableObjectImpl port;
   std::string calls;
   device->WriteLock();
   CallWhenUnlocked([&] {
      // This drops the last reference to the object whose Unlock is running the work, so Unlock
      // may not touch the object afterwards.
      device = nullptr;
      const ScopedWriteLock lock(&port);
      // The port is locked here, so this goes to the end of the queue, behind the work that was
      // added before. That is why "last," comes first in the result.
      CallWhenUnlocked([&] { calls += "deferred again"; });
      throw Exception("no firmware");
   });
   for (int i = 0; i < 100000; ++i)  // more than the stack takes, if each ran the next
      CallWhenUnlocked([&] { const ScopedReadLock lock(&port); });
   CallWhenUnlocked([&] { calls += "last,"; });
   device->Unlock();
   EXPECT_EQ(calls, "last,deferred again");
   EXPECT_THAT(log.GetLines(), testing::ElementsAre(testing::EndsWith(": no firmware")));
}

TEST(LockDeathTest, StopsAThreadThatWouldWaitForItself) {
   RWLockableObjectImpl lock;
   lock.ReadLock();
   EXPECT_DEATH(lock.WriteLock(), "Assertion failed: !IsReadLocked\\(\\) ");
   // The statement above died in a child process. In this one the read lock is still held, and
   // after this Unlock the next one has nothing to undo.
   lock.Unlock();
   EXPECT_DEATH(lock.Unlock(), "!IsUnlocked\\(\\)");
}
