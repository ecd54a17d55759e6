/*
 * Checks the texts of exceptions, that a clone is thrown again as its own class, and that a failed
 * assertion or a panic names its place and ends the process with SIGABRT. The panics run as death
 * tests, in a child process, since they end the one they are in.
 */
#include <memory>

#include <gtest/gtest.h>

#include <unistd.h>

#include <lumarin/exception.h>
#include <lumarin/panic.h>

namespace Lumarin {

namespace {

TEST(Exception, SaysWhatIsWrong) {
   const std::pair<std::shared_ptr<Exception>, std::string> cases[] = {
      {std::make_shared<TypeMismatchException>(), "Type Mismatch"},
      {std::make_shared<NotFoundException>("device-7"), "Object not found: device-7"},
      {std::make_shared<AlreadyExistsException>("device-7"), "Already exists: device-7"},
      {std::make_shared<InvalidArgumentException>("x"), "Invalid argument : x"},
      {std::make_shared<NotInitializedException>("x"), "x"},
      {std::make_shared<NotInitializedException>("type", ""), "Not initialized: type "},
      {std::make_shared<NumberFormatException>("1_2"), "Not a number: 1_2"},
      {std::make_shared<NumberRangeException>("999"), "Number out of range: 999"},
   };
   for (const auto& [exception, text] : cases) {
      EXPECT_EQ(exception->GetMessage(), text);
      EXPECT_EQ(exception->what(), text);
   }
}

// What one thread catches by its base class, another throws again as what it was.
TEST(Exception, KeepsItsClassWhenClonedAndThrown) {
   std::unique_ptr<Exception> kept;
   try {
      throw NumberRangeException("999");
   } catch (const Exception& e) {
      // The caught object ends with this handler, so the clone is kept, and kept owns it.
      kept.reset(e.Clone());
   }
   EXPECT_THROW(kept->Throw(), NumberRangeException);
}

TEST(PanicDeathTest, SaysWhereAndAborts) {
   EXPECT_EXIT(LUMARIN_ASSERT(1 > 2, "p != __null", "lib/part"), testing::KilledBySignal(SIGABRT),
               "Assertion failed: p != __null \\(lib/part:[0-9]+\\)\n");
   EXPECT_EXIT(PanicNotReached("lib/part", 12), testing::KilledBySignal(SIGABRT),
               "Not reached \\(lib/part:12\\)\n");
}

TEST(PanicDeathTest, AbortsWhenNobodyReadsStandardError) {
   const auto stop = [] {
      // Standard error becomes a pipe without a reader, so a write to it raises SIGPIPE. The
      // process must still end by SIGABRT. If the pipe can't be set up, stop returns and the test
      // fails.
      int ends[2];
      if (pipe(ends) == 0 && dup2(ends[1], STDERR_FILENO) >= 0 && close(ends[0]) == 0)
         PanicExit("stop");
   };
   EXPECT_EXIT(stop(), testing::KilledBySignal(SIGABRT), "");
}

}  // namespace

}  // namespace Lumarin
