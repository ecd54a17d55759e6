#include "standard_log.h"

#include <unistd.h>

#include <lumarin/date_time.h>

#include "file_descriptor.h"

namespace Lumarin {

namespace {

const std::size_t LONGEST_TEXT = 65536;

const char* GetLevelName(Service::Logger::LogLevel level) {
   switch (level) {
      case Service::Logger::Dump: return "dump";
      case Service::Logger::Error: return "error";
      case Service::Logger::Warning: return "warning";
      case Service::Logger::Info: return "info";
      case Service::Logger::Verbose: return "verbose";
      case Service::Logger::Trace: return "trace";
   }
   return "other";
}

// Adds the text with its control bytes as \xNN, line feeds as `lineFeed`.
void AppendVisible(std::string& line, const std::string& text, const char* lineFeed) {
   const char* const digits = "0123456789ABCDEF";
   for (const char c : text) {
      const unsigned char byte = c;
      if (c == '\n')
         line += lineFeed;
      else if (byte < 0x20 || byte == 0x7F)
         line += {'\\', 'x', digits[byte >> 4], digits[byte & 15]};
      else
         line += c;
   }
}

void AppendField(std::string& line, const char* label, const std::string& value) {
   if (!value.empty()) {
      line += label;
      AppendVisible(line, value, "\\x0A");
      line += ' ';
   }
}

}  // namespace

void WriteStandardLog(Service::Logger::LogLevel level, const std::string& loggerName, const std::string& opId,
                      const std::string& text) {
   std::string line = System::GetUtcDateTime().ToString() + ' ' + GetLevelName(level) + ' ';
   AppendField(line, "", loggerName);
   AppendField(line, "opID=", opId);
   AppendVisible(line, text.substr(0, LONGEST_TEXT), "\n    | ");
   line += '\n';
   WriteFully(STDERR_FILENO, line.data(), line.size());
}

}  // namespace Lumarin
