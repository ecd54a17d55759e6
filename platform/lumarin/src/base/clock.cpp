// The only source that sees a time_t of the system's own clocks, and so the only one where it has 64 bits on
// 32-bit machines: other libraries' headers hand over the short one.
#define _TIME_BITS 64

#include <time.h>

#include <lumarin/date_time.h>
#include <lumarin/stopwatch.h>

namespace Lumarin {

namespace System {

namespace {

// The clock's time in units of the given number of nanoseconds.
long long ReadClock(clockid_t clock, int unit) {
   timespec now;
   clock_gettime(clock, &now);
   return now.tv_sec * (1000000000LL / unit) + now.tv_nsec / unit;
}

}  // namespace

long long GetMonotonicTime() {
   return ReadClock(CLOCK_MONOTONIC, 1000);
}

long long Stopwatch::Now() const {
   return ReadClock(_threshold < 1000000 ? CLOCK_MONOTONIC : CLOCK_MONOTONIC_COARSE, 1000);
}

long long GetRealTime() {
   return ReadClock(CLOCK_REALTIME, 1000);
}

long long Get100NsTime() {
   return ReadClock(CLOCK_MONOTONIC, 100);
}

}  // namespace System

}  // namespace Lumarin
