/*
 * Checks the thread pool, its timers, thread-local values, and how a process with a pool ends or
 * forks. Callbacks report to Event objects on the test's stack, and the test waits for a number of
 * reports or makes sure that none comes; Probe does the same for the moment when an object is
 * released. The exit tests run in child processes made by the test framework, and many fork once
 * more through EndLikeForkedChild, which passes the inner child's exit status on. There the status
 * 3 mostly means success, so an early end, a hang or a crash can be told apart.
 */
#include <lumarin/thread.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <ctime>
#include <fstream>
#include <iostream>
#include <limits>
#include <memory>
#include <thread>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <lumarin/date_time.h>

#include "support/capturedLog.h"
#include "support/event.h"

using namespace Lumarin;
using namespace Lumarin::System;

namespace {

// Reports its end.
class Probe : public ObjectImpl {
public:
   explicit Probe(Event& gone) : _gone(gone) {}
   ~Probe() override { _gone.Report(); }

private:
   // The Event is not owned, so it has to outlive the last reference to the object.
   Event& _gone;
};

// Does for an exception what Probe does for an object: it shows when the new owner deletes it.
class CountedException : public Exception {
public:
   explicit CountedException(Event& gone) : Exception("counted"), _gone(gone) {}
   ~CountedException() override { _gone.Report(); }

private:
   Event& _gone;
};

// Microseconds that the calling thread has had a processor.
long long GetOwnTime() {
   timespec time;
   // Processor time, not time on the wall: work measured this way stays the same when other
   // threads crowd it out.
   clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
   return time.tv_sec * 1000000LL + time.tv_nsec / 1000;
}

// Tests call this before they fork, so that the pool has a thread in the parent. A fork copies
// just the calling thread, so the child gets the pool's memory without its workers.
void StartPool() {
   Event ran;
   GetThreadPool()->QueueWork([&ran] { ran.Report(); });
   ran.Wait();
   GetThisThread()->Sleep(50000);  // until the thread is idle: a child may need the lock that it still takes
}

// Forks a child that does the work and exits with 3, and ends as that child did.
[[noreturn]] void EndLikeForkedChild(const std::function<void()>& work = [] {}) {
   const pid_t child = fork();
   if (child == 0) {
      work();
      // Unlike _exit, this runs exit handlers and destructors and flushes streams, which is what
      // these tests look at.
      exit(3);
   }
   int status = 0;
   // Polls instead of blocking, so a child that hangs is killed after 20 seconds and shows up as
   // 99. Death by a signal becomes 98.
   if (!Eventually([&] { return waitpid(child, &status, WNOHANG) == child; }, std::chrono::seconds(20))) {
      kill(child, SIGKILL);
      _exit(99);
   }
   // Leaves without the exit handlers, which the child copied and has run for itself where it
   // called exit.
   _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 98);
}

}  // namespace

TEST(ThreadPool, GrowsWhileItemsWaitForItems) {
   const int DEPTH = 200;
   // Each item blocks its thread until the next has ended. From a depth of 200 down to 1 that is
   // 200 items, so a pool with a fixed smaller number of threads would stand still.
   std::function<void(int)> nest = [&nest](int depth) {
      Event inner;
      if (depth > 0) {
         GetThreadPool()->QueueWork([&] {
            nest(depth - 1);
            inner.Report();
         });
         ASSERT_TRUE(inner.Wait()) << depth;
      }
   };
   nest(DEPTH);
}

TEST(ThreadPool, StartsItemsTogetherThatWaitForEachOther) {
   const int ITEMS = 100;
   Event started, ended;
   for (int i = 0; i < ITEMS; ++i) {
      GetThreadPool()->QueueWork([&] {
         started.Report();
         // No item passes before a hundred have reported, so they must all be running at the same
         // moment.
         EXPECT_TRUE(started.Wait(ITEMS));
         ended.Report();
      });
   }
   EXPECT_TRUE(ended.Wait(ITEMS));
}

// A thousand run, so no further thread is there to begin the one that they wait for.
TEST(ThreadPool, LetsTheFirstFreeThreadBeginWhatAllOthersWaitFor) {
   const int ITEMS = 1000;
   const std::chrono::minutes patience(2);  // so many threads take their time to start
   Event begun, first, others, ended;
   for (int i = 0; i < ITEMS; ++i) {
      GetThreadPool()->QueueWork([&, i] {
         begun.Report();
         // Item 0 has an event to itself, so the test can free exactly one of the thousand
         // threads.
         EXPECT_TRUE((i == 0 ? first : others).Wait(1, patience));
         ended.Report();
      });
   }
   EXPECT_TRUE(begun.Wait(ITEMS, patience));
   // Queued while all threads are taken. The thread that "first" sets free must pick this up, or
   // the other 999 items wait in vain.
   GetThreadPool()->QueueWork([&] { others.Report(); });
   first.Report();
   EXPECT_TRUE(ended.Wait(ITEMS, patience));
}

TEST(ThreadPool, HasFewItemsAtWorkTogether) {
   const int ITEMS = 300;
   std::atomic<int> atWork(0), most(0);
   Event ended;
   for (int i = 0; i < ITEMS; ++i) {
      GetThreadPool()->QueueWork([&] {
         int now = ++atWork;
         // Raises the highest count seen. A failed exchange reloads "before", and the loop ends as
         // soon as another thread has stored a number at least as high.
         for (int before = most; before < now && !most.compare_exchange_weak(before, now);) {
         }
         for (const long long end = GetOwnTime() + 10000; GetOwnTime() < end;) {
         }
         --atWork;
         ended.Report();
      });
   }
   EXPECT_TRUE(ended.Wait(ITEMS));
   const int processors = std::thread::hardware_concurrency();
   // Far below the 300 items queued: with 8 processors the limit is 86. Busy items, unlike the
   // waiting ones above, are no reason to start many more.
   EXPECT_LT(most, 70 + 2 * processors);
}

// Each would hold half of what it makes.
TEST(ThreadPool, DoesNotLetAllMakeLargeThingsAtOnce) {
   const int ITEMS = 100;
   const std::size_t SIZE = 8 << 20;
   const long long WORK = 50000;
   std::atomic<int> atWork(0), most(0);
   Event ended;
   for (int i = 0; i < ITEMS; ++i) {
      GetThreadPool()->QueueWork([&] {
         const int now = ++atWork;
         for (int before = most; before < now && !most.compare_exchange_weak(before, now);) {
         }
         std::string made;
         // Takes the full size at once, so that growing the string does not copy it. Its memory is
         // then touched bit by bit.
         made.reserve(SIZE);
         const long long start = GetOwnTime();
         for (long long time = 0; time < WORK; time = GetOwnTime() - start)
            made.resize(SIZE / WORK * time, 'x');
         --atWork;
         ended.Report();
      });
   }
   EXPECT_TRUE(ended.Wait(ITEMS));
   // At least ten of the hundred items must have been held back at the busiest moment.
   EXPECT_LT(most, ITEMS * 9 / 10);
}

TEST(ThreadPool, LetsOthersBeginWhileItemsWorkForLong) {
   const int ITEMS = 40;
   std::atomic<bool> isOver(false);
   Event ended;
   for (int i = 0; i < ITEMS; ++i) {
      GetThreadPool()->QueueWork([&, i] {
         if (i == ITEMS - 1)
            isOver = true;
         // The other 39 items keep their threads busy until the last one has begun. A pool that
         // waited for a running item to end before it started that one would make no progress.
         while (!isOver) {
         }
         ended.Report();
      });
   }
   EXPECT_TRUE(ended.Wait(ITEMS));
}

TEST(ThreadPool, LetsAnotherBeginWhileItemsMakeLargeThings) {
   const int AT_WORK = std::max(16u, 2 * std::thread::hardware_concurrency());
   // Together the items make one gigabyte. With 8 processors that is 16 strings of 64 MiB, each
   // taking about 0.67 seconds of processor time at this speed.
   const std::size_t SIZE = (1 << 30) / AT_WORK;
   const int SPEED = 100;  // bytes in a microsecond
   std::atomic<bool> hasBegun(false), isTooLate(false);
   Event ended;
   for (int i = 0; i < AT_WORK; ++i) {
      GetThreadPool()->QueueWork([&] {
         std::string made;
         made.reserve(SIZE);
         for (const long long start = GetOwnTime(); made.size() < SIZE && !hasBegun;)
            made.resize(std::min<std::size_t>(SIZE, SPEED * (GetOwnTime() - start)), 'x');
         // This item reached its full size before the small one could start, which is what the
         // pool must prevent.
         if (!hasBegun)
            isTooLate = true;
         ended.Report();
      });
   }
   GetThreadPool()->QueueWork([&] {
      hasBegun = true;
      ended.Report();
   });
   EXPECT_TRUE(ended.Wait(AT_WORK + 1));
   EXPECT_FALSE(isTooLate);
}

TEST(ThreadPool, NeverRunsACallbackInsideTheCallThatHandsItOver) {
   std::mutex lock;
   Event done;
   // Takes whatever arguments come, so the same callback serves as a work item, a completion and a
   // timer.
   const auto callback = [&](auto&&...) {
      { const std::lock_guard<std::mutex> own(lock); }
      done.Report();  // the last use of what is on the test's stack
   };
   {
      // Callbacks need this lock, so none can report while the test holds it. One that ran inside
      // the handing-over call would try to take it again on the same thread and not come back.
      const std::lock_guard<std::mutex> held(lock);
      Ref<ScheduledItem> timer;
      GetThreadPool()->QueueWork(callback);
      GetThreadPool()->PostCompletion(nullptr, 0, callback);
      GetThreadPool()->ScheduleTimer(callback, 0, timer);
      // Puts a new timer in the same Ref. The first one must fire all the same, since four reports
      // are expected.
      GetThreadPool()->ScheduleTimer(callback, -5, timer);
      EXPECT_TRUE(done.StaysAway());
   }
   EXPECT_TRUE(done.Wait(4));
}

TEST(ThreadPool, LogsWhatAnItemThrowsAndGoesOn) {
   CapturedLog log;
   Event gone;
   const std::vector<std::function<void()>> items = {
      [] { throw Exception("one"); }, [] { throw std::runtime_error("two"); }, [] { throw 3; }};
   for (const auto& item : items) {
      // The item's functor keeps a reference, so the probe reports when the pool lets go of the
      // functor. Waiting for that before reading the log requires the pool to write the message
      // first.
      const Ref<Probe> probe(new Probe(gone));
      GetThreadPool()->QueueWork([item, probe] { item(); });
   }
   ASSERT_TRUE(gone.Wait(3));
   EXPECT_THAT(log.GetLines(),
               testing::UnorderedElementsAre("4 : Unhandled exception in a work item: one",
                                             "4 : Unhandled exception in a work item: two",
                                             "4 : Unhandled exception in a work item: unknown exception"));
}

TEST(ThreadPool, OwnsTheErrorOfACompletion) {
   Event called, gone;
   const Exception* error = new CountedException(gone);
   GetThreadPool()->PostCompletion(const_cast<Exception*>(error), 7, [&](Exception* given, int count) {
      EXPECT_EQ(given, error);
      EXPECT_EQ(count, 7);
      // The exception must live through the callback and be deleted soon after it.
      EXPECT_TRUE(gone.StaysAway());
      called.Report();
   });
   EXPECT_TRUE(called.Wait());
   EXPECT_TRUE(gone.Wait());
}

TEST(Timer, FiresOnceAfterItsDelayWithItsOwnItem) {
   static const long long DELAY = 20000;
   Event fired, gone;
   Ref<ScheduledItem> timer;
   Ref<Probe> probe(new Probe(gone));
   const long long start = GetMonotonicTime();
   GetThreadPool()->ScheduleTimer(
      [&, probe](ScheduledItem* item) {
         EXPECT_EQ(item, timer.Get());
         EXPECT_GE(GetMonotonicTime() - start, DELAY);
         // A timer that has begun to fire can no longer be cancelled, not even from its own
         // callback.
         EXPECT_FALSE(item->Cancel());
         fired.Report();
      },
      DELAY, timer);
   probe = nullptr;
   EXPECT_TRUE(fired.Wait());
   EXPECT_TRUE(gone.Wait()) << "a fired timer keeps its functor";
   EXPECT_FALSE(timer->Cancel());
   // Waits for a second report, which must not come.
   EXPECT_FALSE(fired.Wait(2, std::chrono::milliseconds(50)));
}

TEST(Timer, DoesNotWaitForALaterOne) {
   Event fired;
   Ref<ScheduledItem> later, sooner;
   GetThreadPool()->ScheduleTimer([](ScheduledItem*) {}, 3600000000LL, later);
   // Used as a pause here: nothing reports yet. The timer thread should by then be asleep until
   // the one an hour away, so the sooner timer has to wake it.
   fired.StaysAway();  // until the clock sleeps
   GetThreadPool()->ScheduleTimer([&](ScheduledItem*) { fired.Report(); }, 1000, sooner);
   EXPECT_TRUE(fired.Wait());
   EXPECT_TRUE(later->Cancel());
}

TEST(Timer, CancelledNeverRunsAndReleasesItsFunctor) {
   // The largest delay would overflow if it were simply added to the present time, and the timer
   // might then fire at once.
   for (const long long delay : {10000LL, 3600000000LL, std::numeric_limits<long long>::max()}) {
      Event fired, gone;
      Ref<ScheduledItem> timer;
      GetThreadPool()->ScheduleTimer(
         [&fired, probe = Ref<Probe>(new Probe(gone))](ScheduledItem*) { fired.Report(); }, delay, timer);
      EXPECT_TRUE(timer->Cancel()) << delay;
      // A wait of zero: the functor must be gone by the time Cancel returns, not some time later.
      EXPECT_TRUE(gone.Wait(1, std::chrono::milliseconds(0))) << delay;
      EXPECT_FALSE(timer->Cancel()) << delay;
      EXPECT_TRUE(fired.StaysAway()) << delay;
   }
}

TEST(Timer, CancelDoesNotWaitForARunningCallback) {
   std::mutex lock;
   Event began, ended;
   Ref<ScheduledItem> timer;
   std::unique_lock<std::mutex> held(lock);
   GetThreadPool()->ScheduleTimer(
      [&](ScheduledItem*) {
         began.Report();
         { const std::lock_guard<std::mutex> own(lock); }
         ended.Report();
      },
      0, timer);
   ASSERT_TRUE(began.Wait());
   // The callback is stuck on a lock that the test releases afterwards. If Cancel waited for it,
   // neither would go on.
   EXPECT_FALSE(timer->Cancel());
   held.unlock();
   EXPECT_TRUE(ended.Wait());
}

TEST(Thread, KeepsItsOwnValuesUntilItEnds) {
   const int key = ReserveTlsKey();
   EXPECT_NE(key, 0);
   Event gone, othersGone;
   GetThisThread()->SetTls(key, new Probe(gone));
   std::thread([&] {
      EXPECT_EQ(GetThisThread()->GetTls(key), nullptr);
      GetThisThread()->SetTls(key, new Probe(othersGone));
      // Setting a second value releases the first at once, which the wait of zero then checks.
      GetThisThread()->SetTls(key, new Probe(othersGone));
      EXPECT_TRUE(othersGone.Wait(1, std::chrono::milliseconds(0)));
      EXPECT_NE(GetThisThread()->GetTls(key), nullptr);
   }).join();
   EXPECT_TRUE(othersGone.Wait(2, std::chrono::milliseconds(0)));
   // The other thread's end must leave the value that this thread stored under the same key alone.
   EXPECT_TRUE(gone.StaysAway());
   GetThisThread()->SetTls(key, nullptr);
   EXPECT_EQ(GetThisThread()->GetTls(key), nullptr);
   EXPECT_TRUE(gone.Wait(1, std::chrono::milliseconds(0)));
   ReleaseTlsKey(key);
   EXPECT_NE(ReserveTlsKey(), key);
}

// A value whose release needs the thread object, as activations and sessions do.
TEST(Thread, ServesValuesThatAskForItWhileTheyGo) {
   class Caller : public ObjectImpl {
   public:
      Caller(int key, Event& gone) : _key(key), _probe(new Probe(gone)) {}
      // Stores its probe in the other slot while the thread clears its values. Clearing each slot
      // once would leave probes behind, so it must go on until the slots stay empty; both probes
      // have to be gone when join returns.
      ~Caller() override { GetThisThread()->SetTls(_key, _probe); }

   private:
      const int _key;
      const Ref<Probe> _probe;
   };
   const int first = ReserveTlsKey();
   const int second = ReserveTlsKey();
   Event gone;
   std::thread([&] {
      GetThisThread()->SetTls(first, new Caller(second, gone));
      GetThisThread()->SetTls(second, new Caller(first, gone));
   }).join();
   EXPECT_TRUE(gone.Wait(2, std::chrono::milliseconds(0)));
}

TEST(Thread, SleepsAtLeastAsLongAsAsked) {
   const long long start = GetMonotonicTime();
   GetThisThread()->Sleep(20000);
   EXPECT_GE(GetMonotonicTime() - start, 20000);
   // A negative time must return and not turn into a very long sleep.
   GetThisThread()->Sleep(-1);
}

TEST(ThreadDeathTest, FatalStopSaysWhatTheThreadWasDoing) {
   const ThreadState outer("serving a call");
   { const ThreadState past("reading it"); }
   // A state can be a text or a function that returns one. The message lists them from the
   // outermost to the innermost.
   const ThreadState inner([] { return "checking the answer"; });
   EXPECT_DEATH(PanicExit("stop"), "stop\n.*serving a call\n.*checking the answer\n");
}

// Exit handlers run before the destructors of older statics. These children start their own pool, so they
// must come before any other test's use of it; suites with this name do.
TEST(ExitDeathTest, WaitsForRunningItemsAndBeginsNoOthers) {
   const auto exitWhileAnItemRuns = [] {
      Event began;
      GetThreadPool()->QueueWork([&began] {
         began.Report();
         GetThisThread()->Sleep(100000);
         // Queued while exit is already waiting for this item. The sleep after it gives a wrongly
         // started item time to print, and the pattern allows nothing but "ended".
         GetThreadPool()->QueueWork([] { fputs("late\n", stderr); });
         GetThisThread()->Sleep(50000);
         fputs("ended\n", stderr);
      });
      began.Wait();
      // Does not unwind the stack, so the Event that the item refers to stays valid.
      exit(0);
   };
   EXPECT_EXIT(exitWhileAnItemRuns(), testing::ExitedWithCode(0), "^ended\n$");
}

TEST(ExitDeathTest, DoesNotWaitForItsOwnItemNorForEver) {
   const auto exitFromAnItem = [] {
      GetThreadPool()->QueueWork([] { GetThisThread()->Sleep(60000000); });
      // The exit runs on a pool thread, so waiting for all running items would mean waiting for
      // itself. The sleeper keeps another thread for a minute, so the pool must also give up on
      // it.
      GetThreadPool()->QueueWork([] { exit(0); });
      GetThisThread()->Sleep(30000000);
      abort();
   };
   const long long start = GetMonotonicTime();
   EXPECT_EXIT(exitFromAnItem(), testing::ExitedWithCode(0), "");
   EXPECT_LT(GetMonotonicTime() - start, 20000000);
}

TEST(ExitDeathTest, ItemsWaitForAThreadWhenThereIsNoRoomForAnother) {
   const auto useOneThread = [] {
      Event began, mayEnd, ran;
      GetThreadPool()->QueueWork([&] {
         began.Report();
         mayEnd.Wait();
      });
      began.Wait();
      // From here on the process can start no threads. The item queued next has to wait for the
      // one worker, which is still busy, and the last one checks that this worker is used again
      // once it is idle.
      const rlimit none = {0, 0};
      if (setrlimit(RLIMIT_NPROC, &none) != 0 || (getuid() == 0 && setuid(65534) != 0))
         _exit(7);  // the limit is not for root, and some containers have no other user
      GetThreadPool()->QueueWork([&] { ran.Report(); });
      mayEnd.Report();
      const bool hasRun = ran.Wait();
      GetThisThread()->Sleep(10000);  // until the thread is idle
      GetThreadPool()->QueueWork([&] { ran.Report(); });
      _exit(hasRun && ran.Wait(2) ? 7 : 1);
   };
   EXPECT_EXIT(useOneThread(), testing::ExitedWithCode(7), "");
}

TEST(ExitDeathTest, EndsAForkedChildThatWaitsForAThreadOfItsParent) {
#ifdef __SANITIZE_THREAD__
   GTEST_SKIP() << "The thread sanitizer lets no signal through to such a child.";
#endif
   static const auto waitForThread = [] { Event().Wait(1, std::chrono::hours(1)); };
   const auto waitInExitHandler = [] {
      // Registered before the fork, so the child inherits it. There it waits an hour for a report
      // that cannot come, and the process must still end with the status given to exit.
      std::atexit([] { waitForThread(); });
      StartPool();
      sigset_t all;
      // The child inherits this mask, so what ends it must work although the program has blocked
      // the signals that can be blocked.
      sigfillset(&all);
      pthread_sigmask(SIG_SETMASK, &all, nullptr);
      EndLikeForkedChild();
   };
   const auto waitInObjectOfThread = [] {
      // A shared_ptr calls its deleter even for a null pointer, so this one waits when the
      // thread's objects are destroyed. That happens before the exit handlers run, and the
      // expected status is EXIT_FAILURE instead of 3.
      static thread_local const std::shared_ptr<void> own(nullptr, [](void*) { waitForThread(); });
      EXPECT_FALSE(own);  // makes it
      StartPool();
      EndLikeForkedChild();
   };
   EXPECT_EXIT(waitInExitHandler(), testing::ExitedWithCode(3), "");
   EXPECT_EXIT(waitInObjectOfThread(), testing::ExitedWithCode(EXIT_FAILURE), "");
}

TEST(ExitDeathTest, WritesTheFilesOfAForkedChildWhoseExitHandlersWait) {
#ifdef __SANITIZE_THREAD__
   GTEST_SKIP() << "The thread sanitizer lets no signal through to such a child.";
#endif
   static const std::string PATH = testing::TempDir() + "forked_child-" + std::to_string(getpid());
   // Neither function flushes or closes what it writes to, so the text reaches the file only if
   // the ending process still empties its buffers.
   const std::function<void()> writings[] = {
      [] { std::fputs("written", std::fopen(PATH.c_str(), "w")); },
      [] {
         EXPECT_TRUE(std::freopen(PATH.c_str(), "w", stdout));
         // Gives std::cout a buffer of its own, so flushing the C streams would not be enough.
         std::ios::sync_with_stdio(false);
         std::cout << "written";
      },
   };
   for (const std::function<void()>& write : writings) {
      const auto writeAndExit = [write] {
         // Runs for an hour in the child, far beyond the 20 seconds that the parent allows. The
         // child must be ended early and still keep its output.
         std::atexit([] { GetThisThread()->Sleep(3600 * 1000000LL); });
         StartPool();
         EndLikeForkedChild(write);
      };
      EXPECT_EXIT(writeAndExit(), testing::ExitedWithCode(3), "");
      std::string text;
      std::ifstream(PATH) >> text;
      EXPECT_EQ(text, "written");
      std::remove(PATH.c_str());
   }
}

#ifndef __SANITIZE_THREAD__  // which lets such a child start no threads
TEST(ExitDeathTest, AForkedChildGoesOnWithoutTheThreadThatForked) {
   const auto workOn = [] {
      std::thread([] {
         GetThisThread()->Sleep(1500000);
         _exit(3);
      }).detach();
      // Ends the child's first thread, so the exit(3) in EndLikeForkedChild is not reached. The
      // status can come only from the detached thread 1.5 seconds later.
      pthread_exit(nullptr);
   };
   const auto forkInThread = [workOn] {
      StartPool();
      std::thread([workOn] { EndLikeForkedChild(workOn); }).join();
   };
   EXPECT_EXIT(forkInThread(), testing::ExitedWithCode(3), "");
}
#endif

// The work would be a copy of the parent's, and read from the parent's connections.
TEST(ExitDeathTest, AForkedChildDoesNoWorkOfItsParentsPool) {
   const auto queueWork = [] {
      for (int i = 0; i < 10; ++i)
         GetThreadPool()->QueueWork([] { _exit(1); });
      GetThisThread()->Sleep(300000);
      _exit(3);
   };
   const auto forkWithPool = [queueWork] {
      StartPool();
      EndLikeForkedChild(queueWork);
   };
   EXPECT_EXIT(forkWithPool(), testing::ExitedWithCode(3), "");
}

TEST(ExitDeathTest, LetsADaemonTakeItsTimeToEnd) {
   const auto serveAndEndSlowly = [] {
      std::atexit([] {
         // Slow but not stuck: an end forced too soon would lose the line that follows.
         GetThisThread()->Sleep(1500000);
         fputs("ended\n", stderr);
      });
      StartPool();
   };
   EXPECT_EXIT(EndLikeForkedChild(serveAndEndSlowly), testing::ExitedWithCode(3), "ended\n");
#ifndef __SANITIZE_THREAD__  // which lets such a child start no threads
   const auto forkWithTimer = [serveAndEndSlowly] {
      Ref<ScheduledItem> timer;
      // Gives the parent a thread for timers that the child will not have, though the child's
      // handler must get its full time here too.
      GetThreadPool()->ScheduleTimer([](ScheduledItem*) {}, 3600 * 1000000LL, timer);
      GetThisThread()->Sleep(50000);  // until the timers' thread is idle
      EndLikeForkedChild(serveAndEndSlowly);
   };
   EXPECT_EXIT(forkWithTimer(), testing::ExitedWithCode(3), "ended\n");
#endif
}

TEST(ExitDeathTest, LetsAForkedChildWriteAllItsOutputToASlowReader) {
   const auto readSlowly = [] {
      static const std::string OUTPUT(100000, 'x');  // more than a pipe holds
      static char buffer[200000];
      StartPool();
      int ends[2];
      if (pipe(ends) != 0)
         abort();
      if (fork() == 0) {
         dup2(ends[1], STDOUT_FILENO);
         // The buffer is larger than the output, so nothing is written before exit flushes it.
         // That write then blocks on the full pipe until the parent starts to read.
         setvbuf(stdout, buffer, _IOFBF, sizeof buffer);
         fputs(OUTPUT.c_str(), stdout);
         exit(3);
      }
      // The loop below ends when no writing end is open any more, so the parent must close its
      // own.
      close(ends[1]);
      GetThisThread()->Sleep(1500000);
      std::size_t length = 0;
      char part[4096];
      while (const ssize_t size = read(ends[0], part, sizeof part))
         length += size;
      _exit(length == OUTPUT.size() ? 3 : 1);
   };
   EXPECT_EXIT(readSlowly(), testing::ExitedWithCode(3), "");
}
