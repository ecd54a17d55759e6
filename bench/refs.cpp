// What a copy of a Ref costs, against a copy of a std::shared_ptr and against the two atomic additions that
// no counted reference can do without. Above 1 we are faster.

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <memory>
#include <thread>
#include <vector>

#include <lumarin/object.h>

#include "compare.h"

namespace {

const int COPIES_PER_ROUND = 200000;

class Interface : public virtual Lumarin::Object {};
class Implementation : public Interface, public Lumarin::ObjectImpl {};

// Keeps a value and all that made it from being optimized away.
template<class T>
void Use(const T& value) {
   asm volatile("" : : "r"(&value) : "memory");
}

struct CountedRef {
   Lumarin::Ref<Interface> object = new Implementation;
   void Copy() const {
      const Lumarin::Ref<Interface> copy = object;
      Use(copy);
   }
};

struct SharedPointer {
   std::shared_ptr<int> object = std::make_shared<int>();
   void Copy() const {
      const std::shared_ptr<int> copy = object;
      Use(copy);
   }
};

struct BareCount {
   const std::unique_ptr<std::atomic<int>> count = std::make_unique<std::atomic<int>>(1);
   void Copy() const {
      count->fetch_add(1, std::memory_order_relaxed);
      Use(count);
      count->fetch_sub(1, std::memory_order_acq_rel);
   }
};

// Nanoseconds for a copy and its release, while every thread does the same, on one object or each on its own.
template<class Subject>
double Measure(int threadCount, bool isShared) {
   const std::vector<Subject> subjects(threadCount);
   std::atomic<int> waiting(threadCount);
   std::vector<double> times(threadCount);
   std::vector<std::thread> threads;
   for (int i = 0; i < threadCount; ++i) {
      threads.emplace_back([&, i] {
         const Subject& subject = subjects[isShared ? 0 : i];
         --waiting;
         while (waiting > 0)
            std::this_thread::yield();
         const Stopwatch stopwatch;
         for (int copy = 0; copy < COPIES_PER_ROUND; ++copy)
            subject.Copy();
         times[i] = stopwatch.Get() * 1e9 / COPIES_PER_ROUND;
      });
   }
   for (std::thread& thread : threads)
      thread.join();
   return *std::max_element(times.begin(), times.end());
}

void Compare(const char* name, int threadCount, bool isShared) {
   double ref = 1e9;
   double pointer = 1e9;
   double count = 1e9;
   // The three take turns, so that a busy machine disturbs all; the best time is the undisturbed one.
   for (int i = 0; i < 20; ++i) {
      ref = std::min(ref, Measure<CountedRef>(threadCount, isShared));
      pointer = std::min(pointer, Measure<SharedPointer>(threadCount, isShared));
      count = std::min(count, Measure<BareCount>(threadCount, isShared));
   }
   std::printf("%-26s %7.1f %14.1f %14.1f %14.2f %14.2f\n", name, ref, pointer, count, pointer / ref,
               count / ref);
}

}  // namespace

int main() {
   std::printf("%-26s %7s %14s %14s %14s %14s\n", "copies by", "Ref ns", "shared_ptr ns", "bare count ns",
               "to shared_ptr", "to bare count");
   Compare("1 thread", 1, false);
   Compare("8 threads, own objects", 8, false);
   Compare("8 threads, one object", 8, true);
}
