#pragma once

// Values and bytes as arguments of messages:
//
//    LUMARIN_LOG(logger, Logger::Info, "Received %1", PrintValue(result));
//
// The text is that of simpleText.h to the byte, so a line that ends in a comma has a blank behind it.

#include <lumarin/format.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

class Any;

// Renders a value in the simple text form, secrets hidden. `argument` carries a number, the most characters
// to write; -1 is no limit.
class SerializeFormatter {
public:
   static void Format(Lumarin::Writer* out, const Lumarin::PrintFormatter::FormatValue& value,
                      const char* argument);
};

// Renders bytes in hexadecimal, in groups of four. `argument` carries their number.
class ByteArrayFormatter {
public:
   static void Format(Lumarin::Writer* out, const Lumarin::PrintFormatter::FormatValue& value,
                      const char* argument);
};

Lumarin::PrintFormatter PrintValue(const Any* value, int limit = -1);
Lumarin::PrintFormatter PrintBytes(const unsigned char* bytes, int count);

}  // namespace Tavor
