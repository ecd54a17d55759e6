#pragma once

// Random tests run for a moment, and for longer if two variables say so:
//
//    TEST_LENGTH=1000 TEST_SEED=7 serialize_tests --gtest_filter='EveryWay.*'
//
// makes a thousand times as many runs, the first with seed 7. `tools/test --length 1000` does it for all of
// them.

#include <algorithm>
#include <cstdlib>

#include <gtest/gtest.h>

// How many times as long as usual.
inline int GetTestLength() {
   const char* const text = std::getenv("TEST_LENGTH");
   return text ? std::max(1, std::atoi(text)) : 1;
}

inline unsigned GetFirstSeed() {
   const char* const text = std::getenv("TEST_SEED");
   return text ? std::strtoul(text, nullptr, 10) : 0;
}

// Runs with one seed after the other, until something fails. `usual` is the number of runs in a short test.
template<class F>
void RunWithSeeds(int usual, const F& run) {
   unsigned seed = GetFirstSeed();
   for (long long left = 1LL * usual * GetTestLength(); left > 0; left--, seed++) {
      EXPECT_NO_THROW(run(seed));
      if (testing::Test::HasFailure()) {
         ADD_FAILURE() << "To repeat this run: TEST_SEED=" << seed;
         return;
      }
   }
}
