#include "standard_log.h"

#include <unistd.h>

#include <lumarin/date_time.h>

#include "base/file_descriptor.h"
#include "base/unicode.h"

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

void AppendEscaped(std::string& line, unsigned char byte) {
   const char* const digits = "0123456789ABCDEF";
   line += {'\\', 'x', digits[byte >> 4], digits[byte & 15]};
}

bool IsControl(char32_t point) {
   return point < 0x20 || (point >= 0x7F && point <= 0x9F);
}

void AppendField(std::string& line, const char* label, const std::string& value) {
   if (!value.empty()) {
      line += label;
      AppendVisible(line, value, "\\x0A");
      line += ' ';
   }
}

}  // namespace

void AppendVisible(std::string& line, const std::string& text, const char* lineFeed) {
   for (std::size_t position = 0; position < text.size();) {
      const std::size_t start = position;
      const char32_t point = ReadCodePoint(text, position);
      if (point == '\n') {
         line += lineFeed;
         continue;
      }
      // A terminal takes the bytes of a broken sequence one by one.
      const bool isBroken = point == REPLACEMENT;
      for (std::size_t i = start; i < position; i++) {
         if (IsControl(isBroken ? static_cast<unsigned char>(text[i]) : point))
            AppendEscaped(line, text[i]);
         else
            line += text[i];
      }
   }
}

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
