// A search for small requests that cost a lot, in memory or time (tests/cost/costlyRun.h).
//
// Each step of an input has a counter for each power of two of its cost: so the fuzzer keeps what is costlier
// than all before, and goes on from there. It needs no sanitizer, and is ten times faster without:
//
//    cmake --preset fuzz -B build/search -DTAVOR_SANITIZE= && cmake --build build/search --target fuzz_cost
//    export MALLOC_ARENA_MAX=2  # else the process grows by what its threads have freed
//    build/search/bin/fuzz_cost -fork=4 -max_total_time=3600 -rss_limit_mb=2000 FOUND tests/cost/found
//
// With -fork it is silent about what it finds. Play that once more to see the costs:
//
//    build/search/bin/fuzz_cost FOUND/* 2>&1 | grep ' MB, '

#include <cmath>
#include <cstdio>
#include <random>

#include "cost/costlyRun.h"

static const std::size_t STEPS = 4096, POWERS = 32;
[[gnu::used, gnu::section("__libfuzzer_extra_counters")]] static std::uint8_t counters[STEPS * POWERS];

// Notes the share that a step takes of what is allowed: apart for small and large requests, as these cost
// much in other ways.
static void Count(const Test::StepCost& cost, double share, std::size_t first) {
   if (share > 0.05)
      counters[(std::hash<std::string>()(cost.step) + std::ilogb(cost.sent + 1)) % STEPS * POWERS + first +
               std::min<std::size_t>(POWERS / 2 - 1, std::log2(share * 20))] = 1;
}

// Makes a few choices anew, the first ones mostly, or all from some place on. Hardly any request uses up more
// than these bytes.
extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t most,
                                               unsigned seed) {
   most = std::min<std::size_t>(most, 100);
   size = std::min(size, most);
   std::mt19937 random(seed);
   if (size > 1 && random() % 4 != 0) {
      for (int changes = 1 + random() % 4; changes > 0; changes--)
         data[random() % (1 + random() % size)] = random();
      return size;
   }
   std::generate(data + random() % 8 * size / 8, data + most, random);
   return most;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   static auto* const host = new Test::CostlyHost();
   static std::map<std::string, double> most;
   counters[0] = 1;  // without any, the fuzzer takes the program for one that has none
   for (const Test::StepCost& cost : Test::CostlyRun(*host, data, size).Play()) {
      const double memory = cost.GetMemoryShare();
      const double time = cost.GetSecondsForRequest() / (0.25 + 5e-7 * cost.sent);
      Count(cost, memory, 0);
      Count(cost, time, POWERS / 2);
      const double score = std::max(memory, time);
      if (score > 1 && score > 1.5 * most[cost.step]) {
         most[cost.step] = score;
         std::fprintf(stderr, "%s: %.0f MB, %.2f s for %.1f KB\n", cost.step.c_str(), cost.memory / 1e6,
                      cost.seconds, cost.sent / 1e3);
      }
   }
   return 0;
}
