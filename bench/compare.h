#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <thread>
#include <vector>

// Calls a second when so many threads share the calls. Each thread gets its number.
template<class Call>
double MeasureRate(int threadCount, int calls, const Call& call) {
   const auto start = std::chrono::steady_clock::now();
   std::vector<std::thread> threads;
   for (int thread = 0; thread < threadCount; ++thread) {
      threads.emplace_back([=, &call] {
         for (int i = 0; i < calls / threadCount; ++i)
            call(thread);
      });
   }
   for (std::thread& thread : threads)
      thread.join();
   return calls / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Prints two rates and their ratio. Both are measured several times in turns, and the best counts: other
// programs on the machine only ever slow them down.
template<class MeasureOurs, class MeasureTheirs>
void Compare(const char* what, const MeasureOurs& ours, const char* other, const MeasureTheirs& theirs) {
   double ourRate = 0;
   double theirRate = 0;
   for (int round = 0; round < 15; ++round) {
      ourRate = std::max(ourRate, ours());
      theirRate = std::max(theirRate, theirs());
   }
   std::printf("%s: %.0f a second, %s %.0f: %.2f times as fast\n", what, ourRate, other, theirRate,
               ourRate / theirRate);
}

// Nanoseconds of this thread's processor time for one call.
template<class Call>
double MeasureTime(int calls, const Call& call) {
   const auto now = [] {
      timespec time;
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
      return time.tv_sec * 1e9 + time.tv_nsec;
   };
   const double start = now();
   for (int i = 0; i < calls; i++)
      call(i);
   return (now() - start) / calls;
}

// Both are measured several times in turns, and the best counts.
template<class Ours, class Theirs>
void CompareTimes(const char* what, int calls, const Ours& ours, const char* other, const Theirs& theirs,
                  const char* goal) {
   double ourTime = 1e18;
   double theirTime = 1e18;
   for (int round = 0; round < 15; round++) {
      ourTime = std::min(ourTime, MeasureTime(calls, ours));
      theirTime = std::min(theirTime, MeasureTime(calls, theirs));
   }
   std::printf("%s: %.0f ns, %s %.0f: %.2f times (%s)\n", what, ourTime, other, theirTime,
               ourTime / theirTime, goal);
}
