/*
 * Logs through the default logger and its children and compares what reaches a sink, a CapturedLog
 * or standard error. Level masks decide whether a message is made at all; then its text is
 * formatted, control characters are replaced, and it is handed over with the thread's context.
 * Sink, masks and context outlive a test, so tests that change them for the process put them back
 * at the end.
 */
#include <lumarin/log.h>

#include <atomic>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/capturedLog.h"

using namespace Lumarin;
using namespace Lumarin::Service;

TEST(Logger, LevelIsOnInEitherHalfOfTheMask) {
   const Logger::LogLevel levels[] = {Logger::Dump, Logger::Error,   Logger::Warning,
                                      Logger::Info, Logger::Verbose, Logger::Trace};
   Ref<Logger> logger;
   GetDefaultLogger()->CreateChildLogger("levels", logger);
   // A new logger lets through everything up to Info; Verbose and Trace have to be asked for.
   for (const Logger::LogLevel level : levels)
      EXPECT_EQ(logger->IsEnabled(level), level <= Logger::Info) << level;
   for (const Logger::LogLevel level : levels) {
      // For Error, which is 4, the masks are 4 and 262144. Either one switches on Error and
      // nothing else.
      for (const unsigned mask : {1u * level, 1u * level << 16}) {
         logger->SetLevelMask(mask);
         for (const Logger::LogLevel other : levels)
            EXPECT_EQ(logger->IsEnabled(other), other == level) << mask << " " << other;
      }
   }
}

TEST(Logger, FollowsItsParentUntilItHasItsOwnMask) {
   Ref<Logger> parent, child;
   GetDefaultLogger()->CreateChildLogger("parent", parent);
   parent->CreateChildLogger("tavor.soapStub[1]", child);
   EXPECT_EQ(child->GetName(), "tavor.soapStub[1]");
   parent->SetLevelMask(Logger::Trace);
   EXPECT_TRUE(child->IsEnabled(Logger::Trace));
   // Zero is a mask of its own that shuts everything off. It does not mean that the child goes
   // back to following its parent.
   child->SetLevelMask(0);
   EXPECT_FALSE(child->IsEnabled(Logger::Trace));
}

TEST(Log, SinkGetsTheFinishedTextOnTheLoggingThread) {
   std::string seen;
   // The context is read inside the sink. The message from the second thread shows an empty one,
   // so the sink runs on the thread that logs, and a context belongs to one thread.
   SetLogSink([&](Logger::LogLevel level, const std::string& name, const std::string& text) {
      seen += std::to_string(level) + "|" + name + "|" + text + "|" + GetLogContext("opID") + "\n";
   });
   Ref<Logger> logger;
   GetDefaultLogger()->CreateChildLogger("Sink", logger);
   EXPECT_EQ(SetLogContext("opID", "4f1"), "");
   LUMARIN_LOG(logger, Logger::Warning, "%1 of %2\n\x01", 1, "two");
   LUMARIN_LOG(logger, Logger::Verbose, "not seen");
   LUMARIN_LOG(static_cast<Logger*>(nullptr), Logger::Error, "not seen");
   std::thread([&] { LUMARIN_LOG(logger, Logger::Error, "elsewhere"); }).join();
   EXPECT_EQ(SetLogContext("opID", ""), "4f1");
   // The sink refers to the local string, so it has to go before the test returns.
   SetLogSink({});
   EXPECT_EQ(seen, "8|Sink|1 of two\n\\x01|4f1\n4|Sink|elsewhere|\n");
}

TEST(Log, ControlCharactersAreShownAsNumbers) {
   // The byte 0x9B is a control character alone or after 0xC2, but an ordinary part of a longer
   // UTF-8 sequence. In the last case the sequence is cut short, so the byte counts as alone
   // again.
   const std::pair<const char*, const char*> cases[] = {
      {"a\r\nb\x1B[2J", "a\\x0D\nb\\x1B[2J"},
      {"\x9B alone, \xC2\x9B in UTF-8", "\\x9B alone, \\xC2\\x9B in UTF-8"},
      {"Größe 10 € \uFFFD", "Größe 10 € \uFFFD"},  // 0x9F and 0x82 are among these bytes
      {"\xE2\x9B broken", "\xE2\\x9B broken"},
   };
   for (const auto& [text, shown] : cases) {
      CapturedLog log;
      LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "%1", text);
      EXPECT_THAT(log.GetLines(), testing::ElementsAre(std::string("4 : ") + shown));
   }
}

TEST(Log, TracesThatWaitTakeLittleMemory) {
   CapturedLog log;
   GetDefaultLogger()->SetLevelMask(~0u);
   {
      const HeldLog held;
      // Two traces of six million characters are kept. From the third on they are dropped and one
      // notice stands for all three, while the error after them still gets through.
      for (int i = 0; i < 5; i++)
         LUMARIN_LOG(GetDefaultLogger(), Logger::Trace, "%1", std::string(6000000, 'z'));
      LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "told");
   }
   GetDefaultLogger()->SetLevelMask(Logger::Error | Logger::Warning | Logger::Info);
   const std::string trace = "64 : " + std::string(6000000, 'z');
   // Compared without EXPECT_EQ, which would print the huge strings on failure.
   EXPECT_TRUE(log.GetLines() ==
               std::vector<std::string>(
                  {trace, trace, "64 : Too many traces at once: the next are left out", "4 : told"}));
}

TEST(Log, NeverThrows) {
   // What is thrown is an int, so catching std::exception would not be enough.
   SetLogSink([](auto&&...) { throw 1; });
   EXPECT_NO_THROW(LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "message"));
   SetLogSink({});
}

// One of the threads that stay behind may be about to write.
TEST(Log, AForkedChildCanWriteToTheSink) {
#ifdef __SANITIZE_THREAD__
   GTEST_SKIP() << "The thread sanitizer may wait for ever in a child that takes memory.";
#endif
   SetLogSink([](auto&&...) {});
   const std::vector<std::string> heap(1000, std::string(65000, 'x'));  // to copy it takes a while
   std::atomic<bool> isOver{false};
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
         while (!isOver)
            LUMARIN_LOG(GetDefaultLogger(), Logger::Info, "parent");
      });
   int status = 0;
   for (int i = 0; i < 20 && status == 0; ++i) {
      // The child gets a copy of this thread alone. A lock that a parent thread holds at this
      // moment would stay locked in the child for ever, unless the log takes care of it around the
      // fork.
      const pid_t child = fork();
      if (child == 0) {
         // Ends a child that hangs with a signal, so that waitpid returns a status other than zero
         // and the loop stops.
         alarm(20);
         LUMARIN_LOG(GetDefaultLogger(), Logger::Info, "child");
         // Leaves without exit handlers and without running the rest of the tests a second time.
         _exit(0);
      }
      waitpid(child, &status, 0);
   }
   EXPECT_EQ(status, 0);
   isOver = true;
   for (std::thread& thread : threads)
      thread.join();
   SetLogSink({});
}

// Nothing in a text, a name or an operation's number may look like a message of its own.
TEST(Log, StandardErrorShowsOneMessageALine) {
   Ref<Logger> logger;
   GetDefaultLogger()->CreateChildLogger("Client \"a\nb\"", logger);
   testing::internal::CaptureStderr();
   LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "plain");
   SetLogContext("opID", "x\ny");
   // A line break in the text starts a continuation line with a bar, but in the name or the
   // context it is written as \x0A. The other control characters are written as numbers
   // everywhere.
   LUMARIN_LOG(logger, Logger::Info, "first\nsecond\r\t\x1B[1m\x7F %1", std::string("\0", 1));
   SetLogContext("opID", "");
   LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "%1", std::string(70000, 'z'));
   const std::string written = testing::internal::GetCapturedStderr();
   const std::string time = "[-0-9]{10}T[:0-9]{8}(\\.[0-9]{6})?Z ";
   EXPECT_THAT(written, testing::MatchesRegex(time + "error plain\n" + time +
                                              "info Client \"a\\\\x0Ab\" opID=x\\\\x0Ay first\n"
                                              "    \\| second\\\\x0D\\\\x09\\\\x1B\\[1m\\\\x7F \\\\x00\n" +
                                              time + "error z+\n"));
   // The text of 70000 letters is cut to 65536. No other message here contains a z, so the count
   // is exact.
   EXPECT_EQ(std::count(written.begin(), written.end(), 'z'), 65536);
}
