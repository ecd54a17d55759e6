/*
 * Stops the process after telling why. PanicAssert and PanicNotReached build a text for PanicExit,
 * which writes it to standard error, hands it to the log hook, adds the thread's state labels and
 * aborts. A hook that is null is passed over.
 */
#include <lumarin/panic.h>

#include <cstdlib>

#include <unistd.h>

#include "file_descriptor.h"
#include "panic_hooks.h"

namespace Lumarin {

std::atomic<PanicLogHook> panicLogHook(nullptr);
std::atomic<PanicStateHook> panicStateHook(nullptr);

namespace {

void WriteLine(std::string line) {
   line += '\n';
   WriteFully(STDERR_FILENO, line.data(), line.size());
}

void LogLine(const std::string& line) {
   // The slot is read once, so the hook that is tested is the one that is called.
   if (const PanicLogHook hook = panicLogHook)
      hook(line);
}

void WriteThreadState() {
   if (const PanicStateHook hook = panicStateHook) {
      std::vector<std::string> labels;
      hook(labels);
      for (const std::string& label : labels)
         WriteLine("   while: " + label);
   }
}

std::string DescribePlace(const char* source, int line) {
   return std::string(" (") + source + ":" + std::to_string(line) + ")";
}

}  // namespace

void PanicAssert(const char* expression, const char* source, int line) {
   PanicExit(std::string("Assertion failed: ") + expression + DescribePlace(source, line));
}

void PanicNotReached(const char* source, int line) {
   PanicExit("Not reached" + DescribePlace(source, line));
}

void PanicExit(const std::string& text) {
   // A hook that panics comes back here on the same thread and goes straight to the abort instead
   // of recursing.
   static thread_local bool isStopping = false;
   if (!isStopping) {
      isStopping = true;
      try {
         // Standard error comes first since it needs no hook: if the log throws, the text is
         // already out.
         WriteLine(text);
         LogLine(text);
         WriteThreadState();
      } catch (...) {
         // A sink that fails must not keep the process alive.
      }
   }
   std::abort();
}

}  // namespace Lumarin
