#include <lumarin/log.h>

#include <mutex>

#include <pthread.h>

#include <lumarin/lasting.h>

#include "base/foreign_call.h"
#include "base/panic_hooks.h"
#include "standard_log.h"
#include "threads/thread_record.h"

namespace Lumarin {
namespace Service {

namespace {

const unsigned F_OWN_MASK = 1u << 31;  // no level uses this bit

class InstalledSink : public ObjectImpl {
public:
   explicit InstalledSink(const LogSink& sink) : call(sink) {}
   const LogSink call;
};

struct SinkSlot {
   std::mutex lock;
   Ref<InstalledSink> sink;  // guarded by lock; null for standard error
};

// If another thread holds the lock during a fork, nobody releases it in the child. So the child gets a new
// one. This is registered while the library loads, to run before the host's own fork handlers: they may log.
//
// For the same reason, no thread may still be making these two objects when the process forks.
SinkSlot& loadedSlot = GetLasting<SinkSlot>();
Logger* const loadedLogger = GetDefaultLogger();
const int isRegistered = pthread_atfork(nullptr, nullptr, [] { new (&loadedSlot.lock) std::mutex; });

Ref<InstalledSink> GetSink() {
   SinkSlot& slot = GetLasting<SinkSlot>();
   const std::lock_guard<std::mutex> lock(slot.lock);
   return slot.sink;
}

void Write(Logger* logger, Logger::LogLevel level, const std::string& text) {
   if (const Ref<InstalledSink> sink = GetSink()) {
      std::string visible;
      AppendVisible(visible, text, "\n");
      sink->call(level, logger->GetName(), visible);
   } else {
      WriteStandardLog(level, logger->GetName(), GetLogContext("opID"), text);
   }
}

thread_local HeldLog* tHeldLog = nullptr;  // the outermost one

// A fatal stop has written its line to standard error already.
void LogFatalStop(const std::string& line) {
   if (const Ref<InstalledSink> sink = GetSink())
      sink->call(Logger::Dump, GetDefaultLogger()->GetName(), line);
}

}  // namespace

Logger::Logger(const std::string& name, Logger* parent) : _name(name), _parent(parent), _mask(0) {}

bool Logger::IsEnabled(LogLevel level) const {
   const Logger* decider = this;
   unsigned mask = _mask.load(std::memory_order_relaxed);
   while (!(mask & F_OWN_MASK)) {
      decider = decider->_parent;
      mask = decider->_mask.load(std::memory_order_relaxed);
   }
   return mask & (level | level << 16);
}

void Logger::CreateChildLogger(const std::string& name, Ref<Logger>& out) {
   out = new Logger(name, this);
}

const std::string& Logger::GetName() const {
   return _name;
}

void Logger::SetLevelMask(unsigned mask) {
   _mask.store(mask | F_OWN_MASK, std::memory_order_relaxed);
}

Logger* GetDefaultLogger() {
   struct Root : Logger {
      Root() : Logger("", nullptr) { SetLevelMask(Dump | Error | Warning | Info); }
   };
   return &GetLasting<Uncounted<Root>>();
}

Logger* MakeLastingLogger(const std::string& name) {
   Ref<Logger> logger;
   GetDefaultLogger()->CreateChildLogger(name, logger);
   logger->IncRef();
   return logger;
}

void LogInternal(Logger* logger, Logger::LogLevel level, const char* format, MessageFormatter::Arg a,
                 MessageFormatter::Arg b, MessageFormatter::Arg c, MessageFormatter::Arg d,
                 MessageFormatter::Arg e, MessageFormatter::Arg f, MessageFormatter::Arg g,
                 MessageFormatter::Arg h, MessageFormatter::Arg i) {
   const auto write = [&] {
      if (tHeldLog && !tHeldLog->TakesMore(level))
         return;
      std::string text = MessageFormatter::ASPrint(format, a, b, c, d, e, f, g, h, i);
      if (tHeldLog)
         tHeldLog->Keep(logger, level, std::move(text));
      else
         Write(logger, level, text);
   };
   ContainExceptions(write, [](const char*) {});
}

HeldLog::HeldLog() {
   if (!tHeldLog)
      tHeldLog = this;
}

HeldLog::~HeldLog() {
   if (tHeldLog == this)
      tHeldLog = nullptr;
   for (const Message& message : _messages)
      ContainExceptions([&] { Write(message.logger, message.level, message.text); }, [](const char*) {});
}

bool HeldLog::TakesMore(Logger::LogLevel level) {
   static const std::size_t ROOM_FOR_TRACES = 10000000;
   if (level != Logger::Trace || _length <= ROOM_FOR_TRACES)
      return true;
   if (!std::exchange(_isFull, true))
      Keep(GetDefaultLogger(), level, "Too many traces at once: the next are left out");
   return false;
}

std::string GetLogContext(const std::string& key) {
   const std::map<std::string, std::string>& context = GetThreadRecord().logContext;
   const auto found = context.find(key);
   return found == context.end() ? "" : found->second;
}

std::string SetLogContext(const std::string& key, std::string value) {
   return std::exchange(GetThreadRecord().logContext[key], std::move(value));
}

void SetLogSink(const LogSink& sink) {
   Ref<InstalledSink> changed(sink.IsSet() ? new InstalledSink(sink) : nullptr);
   panicLogHook = LogFatalStop;
   SinkSlot& slot = GetLasting<SinkSlot>();
   const std::lock_guard<std::mutex> lock(slot.lock);
   std::swap(slot.sink, changed);
}

}  // namespace Service
}  // namespace Lumarin
