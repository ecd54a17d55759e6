#pragma once

#include <string>

#include <lumarin/log.h>

namespace Lumarin {

// Adds the text with its control characters as \xNN, line feeds as `lineFeed`.
void AppendVisible(std::string& line, const std::string& text, const char* lineFeed);

// Writes one message to standard error with a single system call. Texts come from clients too, so whatever
// they hold, no line can pass for another message.
void WriteStandardLog(Service::Logger::LogLevel level, const std::string& loggerName, const std::string& opId,
                      const std::string& text);

}  // namespace Lumarin
