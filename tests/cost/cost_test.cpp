// Small requests cost little memory, wherever they go.

#include <filesystem>
#include <fstream>
#include <random>

#include "costlyRun.h"

namespace Test {
namespace {

class SmallRequests : public testing::Test {
protected:
   static CostlyHost& GetHost() {
      static auto* const host = new CostlyHost();
      return *host;
   }

   void Play(const std::string& input) {
      CostlyRun run(GetHost(), reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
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

// By the names of their files.
class ThatWereFoundToCostALot : public SmallRequests, public testing::WithParamInterface<std::string> {};

TEST_P(ThatWereFoundToCostALot, CostLittle) {
   std::ifstream in(TEST_DATA_DIR "/found/" + GetParam(), std::ios::binary);
   Play(std::string(std::istreambuf_iterator<char>(in), {}));
}

std::vector<std::string> ListFound() {
   std::vector<std::string> names;
   for (const auto& file : std::filesystem::directory_iterator(TEST_DATA_DIR "/found"))
      names.push_back(file.path().filename());
   std::sort(names.begin(), names.end());
   return names;
}

INSTANTIATE_TEST_SUITE_P(SmallRequests, ThatWereFoundToCostALot, testing::ValuesIn(ListFound()));

// Larger than those above, because a few MB are free. Whoever overhears a token can write into its key.
TEST_F(SmallRequests, GrowLittleByTextsInATokensKey) {
   std::string text = GetHost().MakeSignedCall();
   std::string added = "<X509Data xmlns='http://www.w3.org/2000/09/xmldsig#'>";
   for (int i = 0; i < 400000; i++)
      added += "<a/>x";
   text.insert(text.find("</ds:KeyInfo>"), added + "</X509Data>");
   MemoryMeter::Restart();
   const std::string answer =
      Visitor(GetHost().soapSocket).Send("POST", "/soap", "SOAPAction: \"urn:cost/2.0\"\r\n", text).body;
   const StepCost cost = {"", text.size(), answer.size(), MemoryMeter::GetPeak(), 0};
   EXPECT_LE(cost.GetMemoryShare(), 1) << cost.memory;
   EXPECT_THAT(answer, testing::HasSubstr(">known<"));
}

}  // namespace
}  // namespace Test
