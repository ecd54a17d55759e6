#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

// Something that threads report and a test waits for. A test that waits in vain fails after a while instead
// of hanging.
class Event {
public:
   void Report() {
      const std::lock_guard<std::mutex> lock(_lock);
      ++_count;
      _reported.notify_all();
   }

   // True once it was reported so many times.
   bool Wait(int count = 1, std::chrono::milliseconds timeout = std::chrono::seconds(30)) {
      std::unique_lock<std::mutex> lock(_lock);
      return _reported.wait_for(lock, timeout, [&] { return _count >= count; });
   }

   // True when it is not reported for a short while.
   bool StaysAway() { return !Wait(1, std::chrono::milliseconds(20)); }

private:
   std::mutex _lock;
   std::condition_variable _reported;
   int _count = 0;
};
