#pragma once

#include <lumarin/format.h>
#include <lumarin/functor.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Service {
class Logger : public ObjectImpl {
public:
   enum LogLevel { Dump = 2, Error = 4, Warning = 8, Info = 16, Verbose = 32, Trace = 64 };
   bool IsEnabled(LogLevel level) const;
   void CreateChildLogger(const std::string& name, Ref<Logger>& out);
   const std::string& GetName() const;
   void SetLevelMask(unsigned mask);  // host side
};
Logger* GetDefaultLogger();  // never null
void LogInternal(Logger* logger, Logger::LogLevel level, const char* format, MessageFormatter::Arg = {},
                 MessageFormatter::Arg = {}, MessageFormatter::Arg = {}, MessageFormatter::Arg = {},
                 MessageFormatter::Arg = {}, MessageFormatter::Arg = {}, MessageFormatter::Arg = {},
                 MessageFormatter::Arg = {}, MessageFormatter::Arg = {});
std::string GetLogContext(const std::string& key);
std::string SetLogContext(const std::string& key, const std::string& value);

typedef Functor<void, Logger::LogLevel, const std::string&, const std::string&> LogSink;
void SetLogSink(const LogSink& sink);  // host side: (level, logger name, text)
}  // namespace Service

}  // namespace Lumarin
#define LUMARIN_LOG(logger, level, ...)                                  \
   do {                                                                  \
      Lumarin::Service::Logger* lumarinLog_ = (logger);                  \
      if (lumarinLog_ && lumarinLog_->IsEnabled(level))                  \
         Lumarin::Service::LogInternal(lumarinLog_, level, __VA_ARGS__); \
   } while (0)
