// A search for small requests that cost a lot, in memory or time (tests/cost/costlyRun.h).
//
// Each step of an input has a counter for each power of two of its cost: so the fuzzer keeps what is costlier
// than all before, and goes on from there. It needs no sanitizer, and is ten times faster without:
//
//    cmake --preset fuzz -B build/search -DTAVOR_SANITIZE= && cmake --build build/search --target fuzz_cost
//    build/search/bin/fuzz_cost -fork=4 -max_total_time=3600 -rss_limit_mb=2000 FOUND tests/cost/found
//
// With -fork it is silent about what it finds. Play that once more to see the costs:
//
//    build/search/bin/fuzz_cost FOUND/* 2>&1 | grep ' MB, '

#include <cmath>
#include <cstdio>
#include <random>

#include "cost/costlyRun.h"

static const std::size_t STEPS = 1024, POWERS = 32;
[[gnu::used, gnu::section("__libfuzzer_extra_counters")]] static std::uint8_t counters[STEPS * POWERS];

// Half the powers are for memory, half for time.
static void Count(const std::string& step, double cost, std::size_t first) {
   if (cost > 1)
      counters[std::hash<std::string>()(step) % STEPS * POWERS + first +
               std::min<std::size_t>(POWERS / 2 - 1, std::log2(cost))] = 1;
}

extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t most);

// Changes a byte or two, or begins anew. Hardly any request uses up more than these bytes.
extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t most,
                                               unsigned seed) {
   most = std::min<std::size_t>(most, 100);
   size = std::min(size, most);
   if (seed % 8 != 0 && size > 1)
      return LLVMFuzzerMutate(data, size, most);
   std::mt19937 random(seed);
   std::generate(data, data + most, random);
   return most;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   static auto* const host = new Test::CostlyHost();
   static std::map<std::string, double> most;
   counters[0] = 1;  // without any, the fuzzer takes the program for one that has none
   for (const Test::StepCost& cost : Test::CostlyRun(*host, data, size).Play()) {
      const double memory = cost.GetMemoryForRequest() / (cost.sent + 10000);
      const double time = cost.GetSecondsForRequest() * 1e6 / (cost.sent + 50000);
      Count(cost.step, memory, 0);
      Count(cost.step, time * 20, POWERS / 2);
      const double score = std::max(memory / 60, time / 0.5);  // an honest request takes 0.1 us a byte
      if (score > 1 && score > 1.5 * most[cost.step]) {
         most[cost.step] = score;
         std::fprintf(stderr, "%s: %.0f MB, %.2f s for %.1f KB\n", cost.step.c_str(), cost.memory / 1e6,
                      cost.seconds, cost.sent / 1e3);
      }
   }
   return 0;
}
