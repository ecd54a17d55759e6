#include <atomic>
#include <chrono>
#include <random>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <lumarin/lock.h>
#include <lumarin/thread.h>

#include "support/event.h"
#include "support/longRun.h"

using namespace Lumarin;
using namespace Lumarin::System;

// Many threads use everything at once. The thread sanitizer sees the most here; the assertions check that
// nothing was lost.
namespace {

// Counts the objects of its kind that live.
template<class Base>
class Counted : public Base {
public:
   explicit Counted(std::atomic<int>& living) : _living(living) { ++_living; }
   ~Counted() override { --_living; }

private:
   std::atomic<int>& _living;
};

typedef Counted<ObjectImpl> Value;
typedef Counted<WeakLinkableImpl<LockableObjectImpl>> Target;

class Account : public RWLockableObjectImpl {
public:
   void BeforeWriteLockRelease() override {
      const ScopedReadLock getter(this);
      EXPECT_EQ(_left + _right, 0);
   }
   void Move(int amount) {
      const ScopedWriteLock lock(this);
      _left += amount;
      std::this_thread::yield();
      _right -= amount;
   }
   void Check() {
      const ScopedReadLock lock(this);
      const int seen = _left;
      const ScopedReadLock again(this);
      EXPECT_EQ(seen + _right, 0);
      if (UpgradeReadLock()) {
         ++_left;
         --_right;
         DowngradeWriteLock();
         EXPECT_EQ(_left + _right, 0);
      }
   }

private:
   int _left = 0;
   int _right = 0;
};

class Stress {
public:
   // One thread that does a bit of everything until the time is over.
   void Run(unsigned seed) {
      std::minstd_rand random(seed);
      void (Stress::*const actions[])(int) = {&Stress::QueueItem,      &Stress::SetTimer,
                                              &Stress::CancelTimer,    &Stress::UseAccount,
                                              &Stress::FollowWeakLink, &Stress::SetValue};
      while (std::chrono::steady_clock::now() < _end)
         (this->*actions[random() % std::size(actions)])(random() % 1000);
      GetThisThread()->SetTls(_key, nullptr);
   }

   // Everything that was begun must come to an end.
   void Finish() {
      _target = nullptr;
      for (int i = 0; i < 3000 && (_pending != 0 || _living != 0); ++i)
         std::this_thread::sleep_for(std::chrono::milliseconds(10));
      EXPECT_EQ(_pending, 0) << "work items or timers";
      EXPECT_EQ(_living, 0) << "objects";
   }

private:
   void QueueItem(int number) {
      // Some items wait for another one, so the pool has to grow under load.
      if (_pending > 200)
         return;
      ++_pending;
      GetThreadPool()->QueueWork([this, number] {
         SetValue(number);
         if (number % 50 == 0) {
            Event inner;
            GetThreadPool()->QueueWork([&inner] { inner.Report(); });
            EXPECT_TRUE(inner.Wait());
         }
         GetThisThread()->SetTls(_key, nullptr);
         --_pending;
      });
   }

   void SetTimer(int number) {
      ++_pending;
      Ref<ScheduledItem> timer;
      GetThreadPool()->ScheduleTimer(
         [this, value = Ref<Value>(new Value(_living))](ScheduledItem* item) {
            EXPECT_FALSE(item->Cancel());
            --_pending;
         },
         number * 10, timer);
      Keep(timer, number);
   }

   void CancelTimer(int number) { Keep(nullptr, number); }

   // Takes the place of an older timer and cancels that one, often while it fires.
   void Keep(ScheduledItem* timer, int number) {
      const Ref<ScheduledItem> old = _timers[number % std::size(_timers)].Exchange(timer);
      if (old && old->Cancel())
         --_pending;
   }

   void UseAccount(int number) { number % 4 == 0 ? _account.Move(number) : _account.Check(); }

   // The target is replaced all the time, so links are followed while their target goes.
   void FollowWeakLink(int number) {
      Ref<WeakLink> link;
      {
         const ScopedLock lock(&_targetLock);
         if (!_target || number % 3 == 0)
            _target = new Target(_living);
         _target->AttachWeakRef(link);
      }
      Ref<Object> found;
      link->GetTarget(found);
      if (found) {
         const ScopedLock lock(NarrowToType<LockableObject>(found));
         EXPECT_GT(found->GetRefCount(), 0);
      }
   }

   void SetValue(int) {
      const Ref<Value> value(new Value(_living));
      GetThisThread()->SetTls(_key, value);
      EXPECT_EQ(GetThisThread()->GetTls(_key), value.Get());
   }

   const std::chrono::steady_clock::time_point _end =
      std::chrono::steady_clock::now() + std::chrono::seconds(GetTestLength());
   const int _key = ReserveTlsKey();
   std::atomic<int> _pending{0};
   std::atomic<int> _living{0};
   AtomicRef<ScheduledItem> _timers[16];
   Account _account;
   LockableObjectImpl _targetLock;
   Ref<Target> _target;  // guarded by _targetLock
};

}  // namespace

TEST(Stress, NothingIsLostWhenManyThreadsUseEverything) {
   Stress stress;
   std::vector<std::thread> threads;
   for (unsigned i = 1; i <= 8; ++i)
      threads.emplace_back([&stress, seed = GetFirstSeed() + i] { stress.Run(seed); });
   for (std::thread& thread : threads)
      thread.join();
   stress.Finish();
}
