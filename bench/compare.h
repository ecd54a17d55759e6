#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <thread>
#include <vector>

// Seconds since it was made.
class Stopwatch {
public:
   double Get() const {
      return std::chrono::duration<double>(std::chrono::steady_clock::now() - _start).count();
   }

private:
   const std::chrono::steady_clock::time_point _start = std::chrono::steady_clock::now();
};

// Calls a second when this many threads share the calls. Each thread gets its number.
template<class Call>
double MeasureRate(int threadCount, int calls, const Call& call) {
   const Stopwatch stopwatch;
   std::vector<std::thread> threads;
   for (int thread = 0; thread < threadCount; ++thread) {
      threads.emplace_back([=, &call] {
         for (int i = 0; i < calls / threadCount; ++i)
            call(thread);
      });
   }
   for (std::thread& thread : threads)
      thread.join();
   return calls / stopwatch.Get();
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

// Nanoseconds of the processor that this thread has used.
inline double GetThreadTime() {
   timespec time;
   clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
   return time.tv_sec * 1e9 + time.tv_nsec;
}

// Of these, what one call takes.
template<class Call>
double MeasureTime(int calls, const Call& call) {
   const double start = GetThreadTime();
   for (int i = 0; i < calls; i++)
      call(i);
   return (GetThreadTime() - start) / calls;
}

// Both are measured several times in turns, and the best counts.
template<class Ours, class Theirs>
void CompareTimes(const char* what, int calls, const Ours& ours, const char* other, const Theirs& theirs) {
   double ourTime = 1e18;
   double theirTime = 1e18;
   for (int round = 0; round < 15; round++) {
      ourTime = std::min(ourTime, MeasureTime(calls, ours));
      theirTime = std::min(theirTime, MeasureTime(calls, theirs));
   }
   std::printf("%s: %.0f ns, %s %.0f: %.2f times\n", what, ourTime, other, theirTime, ourTime / theirTime);
}
