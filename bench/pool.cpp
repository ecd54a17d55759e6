// The thread pool against the plainest one: a fixed set of threads that serve one queue with a mutex and a
// condition variable. Ours also grows when items wait for items, which that one can't.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include <lumarin/thread.h>

#include "compare.h"

namespace {

const int ITEMS = 100000;
const int STARTS = 200;

class BarePool {
public:
   explicit BarePool(int threads) {
      for (int i = 0; i < threads; ++i)
         _threads.emplace_back([this] { Serve(); });
   }
   ~BarePool() {
      for (std::size_t i = 0; i < _threads.size(); ++i)
         Add({});
      for (std::thread& thread : _threads)
         thread.join();
   }
   void Add(const std::function<void()>& work) {
      {
         const std::lock_guard<std::mutex> lock(_lock);
         _items.push_back(work);
      }
      _added.notify_one();
   }

private:
   void Serve() {
      for (;;) {
         std::unique_lock<std::mutex> lock(_lock);
         _added.wait(lock, [this] { return !_items.empty(); });
         const std::function<void()> work = std::move(_items.front());
         _items.pop_front();
         lock.unlock();
         if (!work)
            return;
         work();
      }
   }

   std::mutex _lock;
   std::condition_variable _added;
   std::deque<std::function<void()>> _items;
   std::vector<std::thread> _threads;
};

// Items a second when this many threads queue small ones.
template<class Queue>
double MeasureItems(const Queue& queue, int threads) {
   std::atomic<int> left(ITEMS);
   const Stopwatch stopwatch;
   MeasureRate(threads, ITEMS, [&](int) { queue([&left] { --left; }); });
   while (left > 0)
      std::this_thread::yield();
   return ITEMS / stopwatch.Get();
}

// How many items one after the other begin in a second, each queued when all threads are idle.
template<class Queue>
double MeasureStarts(const Queue& queue) {
   double waited = 0;
   for (int i = 0; i < STARTS; ++i) {
      std::atomic<bool> hasBegun(false);
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      const Stopwatch stopwatch;
      queue([&] {
         waited += stopwatch.Get();
         hasBegun = true;
      });
      while (!hasBegun) {
      }
   }
   return STARTS / waited;
}

}  // namespace

int main() {
   BarePool barePool(8);
   const auto ours = [](const auto& work) { Lumarin::System::GetThreadPool()->QueueWork(work); };
   const auto bare = [&](const auto& work) { barePool.Add(work); };
   Compare(
      "Items from 1 thread", [&] { return MeasureItems(ours, 1); }, "bare queue",
      [&] { return MeasureItems(bare, 1); });
   Compare(
      "Items from 4 threads", [&] { return MeasureItems(ours, 4); }, "bare queue",
      [&] { return MeasureItems(bare, 4); });
   Compare(
      "Starts from idle (their time is the latency)", [&] { return MeasureStarts(ours); }, "bare queue",
      [&] { return MeasureStarts(bare); });
}
