#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

// Something that threads report and a test waits for. A wait in vain fails after a while, and never hangs.
class Event {
public:
   void Report() {
      const std::lock_guard<std::mutex> lock(_lock);
      ++_count;
      _reported.notify_all();
   }

   // True once it was reported this many times.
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

// Whether something that nobody reports comes true, however slow the machine is.
template<class Condition>
bool Eventually(const Condition& isTrue, std::chrono::seconds most = std::chrono::seconds(60)) {
   const auto end = std::chrono::steady_clock::now() + most;
   while (!isTrue()) {
      if (std::chrono::steady_clock::now() > end)
         return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
   return true;
}
