#pragma once

#include <lumarin/format.h>
#include <lumarin/visibility.h>

// Clocks and calendar. Times are microseconds since 1970 in UTC, also past 2038 on 32-bit machines; the
// calendar is the Gregorian one, without leap seconds.

namespace LUMARIN_PUBLIC Lumarin {

namespace System {

long long GetMonotonicTime();  // microseconds; never set back
long long GetRealTime();       // microseconds since 1970, UTC
long long Get100NsTime();      // monotonic too, in steps of 100 ns

// A moment as the clock and the calendar of some zone show it.
//
// Its text is that of XML Schema: "2013-03-05T14:07:09Z", with ".123456" after the seconds when there are
// microseconds, and with "+02:00" in place of "Z" when it has a bias. Two values are the same moment when
// their GetUtcTime is the same.
class DateTime {
public:
   DateTime();  // 1970-01-01T00:00:00Z

   // Reads such a text. It may have any number of fraction digits, those after the sixth are cut, and no
   // zone, which means UTC. Throws InvalidArgumentException for other texts, impossible dates, and what
   // GetUtcTime can't tell: it reaches from the year -290308 to 294247.
   explicit DateTime(const std::string& text);

   long long GetUtcTime() const;
   std::string ToString() const;
   std::string ToShortString() const;      // the same text
   std::string ToShortStringBias() const;  // only its last part, the zone

   int century, yearOfCentury;  // the year is century * 100 + yearOfCentury
   int month, day;              // from 1
   int weekday;                 // 0 is Sunday
   int hour, minute, second;
   int microsecond;
   int bias;  // minutes east of UTC
};

DateTime GetUtcDateTime();
DateTime DateTimeFromUtc(long long utcTime);

}  // namespace System

// Prints a date and time, which must outlive it.
class DateTimePrintFormatter : public PrintFormatter {
public:
   explicit DateTimePrintFormatter(const System::DateTime& value);
};

}  // namespace Lumarin
