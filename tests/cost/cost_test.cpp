// Small requests cost little memory, wherever they go.

#include <random>

#include "costlyRun.h"

namespace Test {
namespace {

class SmallRequests : public testing::Test {
protected:
   void Play(const std::string& input) {
      static auto* const host = new CostlyHost();
      CostlyRun run(*host, reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
      for (const StepCost& cost : run.Play())
         EXPECT_LE(cost.GetMemoryForRequest(), 4e6 + 60.0 * cost.sent)
            << cost.step << ", for " << cost.sent << " bytes and an answer of " << cost.received;
   }
};

TEST_F(SmallRequests, OfRandomShapes) {
   std::mt19937 random(1);
   for (int i = 0; i < 300; i++) {
      SCOPED_TRACE(i);
      std::string input(600, '\0');
      std::generate(input.begin(), input.end(), random);
      Play(input);
   }
}

}  // namespace
}  // namespace Test
