#pragma once

#include <lumarin/format.h>
#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace System {
long long GetMonotonicTime();  // microseconds
long long GetRealTime();       // microseconds since 1970, UTC
long long Get100NsTime();      // monotonic, 100 ns
class DateTime {
public:
   DateTime();  // 1970-01-01T00:00:00Z
   explicit DateTime(const std::string& text);
   long long GetUtcTime() const;  // microseconds since 1970, UTC
   std::string ToString() const;
   std::string ToShortString() const;
   std::string ToShortStringBias() const;
   int century, yearOfCentury, month, day, weekday, hour, minute, second;
   int microsecond;
   int bias;  // minutes east of UTC
};
DateTime GetUtcDateTime();
DateTime DateTimeFromUtc(long long utcTime);  // bias 0
}  // namespace System
class DateTimePrintFormatter : public PrintFormatter {
public:
   explicit DateTimePrintFormatter(const System::DateTime& value);
};

}  // namespace Lumarin
