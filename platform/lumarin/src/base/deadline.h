#pragma once

#include <algorithm>
#include <condition_variable>
#include <limits>
#include <mutex>

#include <lumarin/date_time.h>

namespace Lumarin {

// The moment until which something waits, on the monotonic clock.
// A moment past the range of the clock never comes.
class Deadline {
public:
   // The moment that lies `duration` microseconds ahead; below 0 it lies behind.
   static Deadline After(long long duration) {
      const long long now = System::GetMonotonicTime();
      return Deadline(duration > NEVER - now ? NEVER : now + duration);
   }
   // The same, where a duration below 0 means no limit.
   static Deadline ForTimeout(long long timeout) { return timeout < 0 ? Deadline(NEVER) : After(timeout); }

   // Microseconds until then, 0 when it has passed.
   long long GetRest() const {
      return _time == NEVER ? NEVER : std::max(0LL, _time - System::GetMonotonicTime());
   }
   bool operator<(const Deadline& other) const { return _time < other._time; }

   // Sleeps until `wake` is signalled or the time has come, sometimes less: the caller looks again.
   void Wait(std::condition_variable& wake, std::unique_lock<std::mutex>& lock) const {
      wake.wait_for(lock, std::chrono::microseconds(std::min(GetRest(), LONGEST_SLEEP)));
   }

   // Sleeps until `isDone` or the time has come; returns what `isDone` says then.
   template<class F>
   bool WaitUntil(std::condition_variable& wake, std::unique_lock<std::mutex>& lock, F isDone) const {
      while (!isDone()) {
         if (GetRest() == 0)
            return false;
         Wait(wake, lock);
      }
      return true;
   }

   // What the system's clocks can take at once, also with 32-bit seconds.
   static constexpr long long LONGEST_SLEEP = 3600LL * 1000000;

private:
   static constexpr long long NEVER = std::numeric_limits<long long>::max();
   explicit Deadline(long long time) : _time(time) {}

   long long _time;
};

}  // namespace Lumarin
