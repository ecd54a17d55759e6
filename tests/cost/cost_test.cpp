// Small requests cost little memory, wherever they go.

#include <filesystem>
#include <fstream>
#include <random>

#include "costlyRun.h"

// What links lead round in a circle is never freed, unless the host unsets one.
extern "C" const char* __asan_default_options() {
   return "detect_leaks=0";
}

namespace Test {
namespace {

class SmallRequests : public testing::Test {
protected:
   void Play(const std::string& input) {
      static auto* const host = new CostlyHost();
      CostlyRun run(*host, reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
      for (const StepCost& cost : run.Play())
         EXPECT_LE(cost.GetMemoryShare(), 1) << cost.step << " took " << cost.memory << " bytes for "
                                             << cost.sent << " and an answer of " << cost.received;
   }
};

// Several tests, since one would take minutes under a sanitizer on a busy machine.
class OfRandomShapes : public SmallRequests, public testing::WithParamInterface<int> {};

TEST_P(OfRandomShapes, CostLittle) {
   std::mt19937 random(GetParam());
   for (int i = 0; i < 25; i++) {
      SCOPED_TRACE(i);
      std::string input(600, '\0');
      std::generate(input.begin(), input.end(), std::ref(random));
      Play(input);
   }
}

INSTANTIATE_TEST_SUITE_P(SmallRequests, OfRandomShapes, testing::Range(1, 9));

TEST_F(SmallRequests, ThatWereFoundToCostALot) {
   for (const auto& file : std::filesystem::directory_iterator(TEST_DATA_DIR "/found")) {
      SCOPED_TRACE(file.path());
      std::ifstream in(file.path(), std::ios::binary);
      Play(std::string(std::istreambuf_iterator<char>(in), {}));
   }
}

}  // namespace
}  // namespace Test
