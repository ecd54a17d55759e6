#pragma once

#include <atomic>
#include <string>
#include <vector>

#include <lumarin/format.h>
#include <lumarin/functor.h>
#include <lumarin/visibility.h>

// Log messages, from any thread and at any time.
//
// Write them with LUMARIN_LOG, which looks at the level first,
// so that a message nobody wants costs next to nothing:
//
//    LUMARIN_LOG(logger, Logger::Warning, "%1 took %2 microseconds", name, duration);
//
// Messages go to standard error until the host installs a sink of its own.

namespace LUMARIN_PUBLIC Lumarin {
namespace Service {

// A named source of messages with the levels that it lets through. Modules make one once and keep it.
class Logger : public ObjectImpl {
public:
   enum LogLevel { Dump = 2, Error = 4, Warning = 8, Info = 16, Verbose = 32, Trace = 64 };

   bool IsEnabled(LogLevel level) const;

   // The child is called exactly `name`. It lets through what its parent does until it gets its own mask.
   void CreateChildLogger(const std::string& name, Ref<Logger>& out);
   const std::string& GetName() const;

   // For the host. Level L is on when the mask has L or L << 16.
   void SetLevelMask(unsigned mask);

private:
   friend Logger* GetDefaultLogger();
   Logger(const std::string& name, Logger* parent);

   const std::string _name;
   const Ref<Logger> _parent;
   std::atomic<unsigned> _mask;
};

// The root of all loggers, never null. Its name is "", and it starts with Dump, Error, Warning and Info on.
Logger* GetDefaultLogger();

// For a module that keeps its logger until the process ends: a child of the root that is never released.
Logger* MakeLastingLogger(const std::string& name);

// Writes the message without another look at the level. Never throws. Use LUMARIN_LOG.
void LogInternal(Logger* logger, Logger::LogLevel level, const char* format, MessageFormatter::Arg = {},
                 MessageFormatter::Arg = {}, MessageFormatter::Arg = {}, MessageFormatter::Arg = {},
                 MessageFormatter::Arg = {}, MessageFormatter::Arg = {}, MessageFormatter::Arg = {},
                 MessageFormatter::Arg = {}, MessageFormatter::Arg = {});

// While it lives, the thread's messages wait; they are written at its end. Put it before a lock under which
// something may be logged: the host's sink is foreign code, and may want that very lock. When what waits
// takes some 10 MB, traces are left out.
class HeldLog {
public:
   HeldLog();
   HeldLog(const HeldLog&) = delete;
   ~HeldLog();

   bool TakesMore(Logger::LogLevel level);
   void Keep(Logger* logger, Logger::LogLevel level, std::string text) {
      _length += text.size();
      _messages.push_back({Ref<Logger>(logger), level, std::move(text)});
   }

private:
   struct Message {
      Ref<Logger> logger;
      Logger::LogLevel level;
      std::string text;
   };
   std::vector<Message> _messages;
   std::size_t _length = 0;
   bool _isFull = false;
};

// What the calling thread is working for, such as "opID", the number of the operation that it serves. A key
// without a value gives "". Setting one returns the previous value, to be set again afterwards: moved there,
// it needs no memory.
std::string GetLogContext(const std::string& key);
std::string SetLogContext(const std::string& key, std::string value);

// For the host: where messages go, as level, logger's name and finished text. The sink runs on the thread
// that logs, on several at once; one that was replaced may still be running. An empty one brings standard
// error back.
//
// Texts hold what clients sent. Control characters come as "\xNN", but line feeds are left to the sink: it
// marks the lines after the first, or a client can write lines that pass for messages.
typedef Functor<void, Logger::LogLevel, const std::string&, const std::string&> LogSink;
void SetLogSink(const LogSink& sink);

}  // namespace Service
}  // namespace Lumarin

// Logs a message if the logger lets its level through; a null logger lets nothing through.
#define LUMARIN_LOG(logger, level, ...)                                  \
   do {                                                                  \
      Lumarin::Service::Logger* lumarinLog_ = (logger);                  \
      if (lumarinLog_ && lumarinLog_->IsEnabled(level))                  \
         Lumarin::Service::LogInternal(lumarinLog_, level, __VA_ARGS__); \
   } while (0)
