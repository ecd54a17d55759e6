// Timers that are set and cancelled again, as every time-out of a call is, while many others are armed.
// Against the least that such a thing can be: a map by due time behind a mutex, with no thread to serve it.

#include <chrono>
#include <functional>
#include <map>
#include <mutex>

#include <lumarin/thread.h>

#include "compare.h"

using namespace Lumarin;
using namespace Lumarin::System;

namespace {

const int ARMED = 10000;
const int ROUNDS = 50000;
const long long DELAY = 600 * 1000000LL;

class BareTimers {
public:
   typedef std::multimap<long long, std::function<void()>> Map;

   Map::iterator Add(long long delay, const std::function<void()>& done) {
      const auto now = std::chrono::steady_clock::now().time_since_epoch();
      const long long due = std::chrono::duration_cast<std::chrono::microseconds>(now).count() + delay;
      const std::lock_guard<std::mutex> lock(_lock);
      return _timers.emplace(due, done);
   }
   void Cancel(Map::iterator timer) {
      const std::lock_guard<std::mutex> lock(_lock);
      _timers.erase(timer);
   }

private:
   std::mutex _lock;
   Map _timers;
};

}  // namespace

int main() {
   BareTimers bareTimers;
   RefVector<ScheduledItem> armed(ARMED);
   for (int i = 0; i < ARMED; ++i) {
      GetThreadPool()->ScheduleTimer([](ScheduledItem*) {}, DELAY + i, armed[i]);
      bareTimers.Add(DELAY + i, [] {});
   }
   const auto ours = [](int) {
      Ref<ScheduledItem> timer;
      GetThreadPool()->ScheduleTimer([](ScheduledItem*) {}, DELAY / 2, timer);
      timer->Cancel();
   };
   const auto bare = [&bareTimers](int) { bareTimers.Cancel(bareTimers.Add(DELAY / 2, [] {})); };
   Compare(
      "Timers set and cancelled by 1 thread", [&] { return MeasureRate(1, ROUNDS, ours); }, "bare map",
      [&] { return MeasureRate(1, ROUNDS, bare); });
   Compare(
      "Timers set and cancelled by 8 threads", [&] { return MeasureRate(8, ROUNDS, ours); }, "bare map",
      [&] { return MeasureRate(8, ROUNDS, bare); });
}
