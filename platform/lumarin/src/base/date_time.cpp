#include <lumarin/date_time.h>

#include <charconv>
#include <cstdlib>

#include <lumarin/stream.h>

namespace Lumarin {

namespace System {

namespace {

const long long MICROSECONDS_PER_SECOND = 1000000;
const long long SECONDS_PER_DAY = 86400;
const long long DAYS_PER_400_YEARS = 146097;
const long long DAYS_FROM_0000_TO_1970 = 719468;  // from 1 March 0000

// Quotient and remainder of a division that rounds down,
// so that times before 1970 have fields like all others.
struct FloorDivision {
   FloorDivision(long long value, long long divisor) : quotient(value / divisor), remainder(value % divisor) {
      if (remainder < 0) {
         --quotient;
         remainder += divisor;
      }
   }
   long long quotient;
   long long remainder;
};

int GetDaysInMonth(int year, int month) {
   static const int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
   const bool isLeapYear = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
   return days[month - 1] + (month == 2 && isLeapYear);
}

// Days since 1970. Years are counted from March here: the leap day is then the last of its year, and the
// months before any date have the same lengths in every year, 153 days in five months.
long long GetDays(const DateTime& value) {
   const bool isBeforeMarch = value.month <= 2;
   const FloorDivision year(value.century * 100LL + value.yearOfCentury - isBeforeMarch, 400);
   const int month = value.month + (isBeforeMarch ? 9 : -3);
   const long long leapDays = year.remainder / 4 - year.remainder / 100;
   return year.quotient * DAYS_PER_400_YEARS + year.remainder * 365 + leapDays + (153 * month + 2) / 5 +
          value.day - 1 - DAYS_FROM_0000_TO_1970;
}

long long GetSeconds(const DateTime& value) {
   const long long minutes = value.hour * 60LL + value.minute - value.bias;
   return GetDays(value) * SECONDS_PER_DAY + minutes * 60 + value.second;
}

int GetWeekday(long long days) {
   return FloorDivision(days + 4, 7).remainder;  // 1970 began on a Thursday
}

void SetDate(long long days, DateTime& value) {
   const FloorDivision era(days + DAYS_FROM_0000_TO_1970, DAYS_PER_400_YEARS);
   const long long day = era.remainder;
   const long long yearOfEra = (day - day / 1460 + day / 36524 - day / 146096) / 365;
   const int dayOfYear = day - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
   const int month = (5 * dayOfYear + 2) / 153;  // 0 is March
   const bool isBeforeMarch = month >= 10;
   const FloorDivision year(era.quotient * 400 + yearOfEra + isBeforeMarch, 100);
   value.century = year.quotient;
   value.yearOfCentury = year.remainder;
   value.month = month + (isBeforeMarch ? -9 : 3);
   value.day = dayOfYear - (153 * month + 2) / 5 + 1;
   value.weekday = GetWeekday(days);
}

// Reads a text from left to right. Every step says whether it found what it wants.
class Scanner {
public:
   explicit Scanner(const std::string& text) : _at(text.data()), _end(text.data() + text.size()) {}

   bool Skip(char c) {
      const bool isThere = _at != _end && *_at == c;
      _at += isThere;
      return isThere;
   }

   bool ReadDigit(int& digit) {
      const bool isThere = _at != _end && *_at >= '0' && *_at <= '9';
      if (isThere)
         digit = *_at++ - '0';
      return isThere;
   }

   bool ReadNumber(int digits, int lowest, int highest, int& value) {
      value = 0;
      for (int digit; digits > 0; --digits) {
         if (!ReadDigit(digit))
            return false;
         value = value * 10 + digit;
      }
      return value >= lowest && value <= highest;
   }

   bool IsAtEnd() const { return _at == _end; }

private:
   const char* _at;
   const char* const _end;
};

// A year has four digits, or as many more as it needs. Times reach as far as years of six.
bool ReadYear(Scanner& text, int& year) {
   const bool isNegative = text.Skip('-');
   if (!text.ReadNumber(4, 0, 9999, year))
      return false;
   const bool mayBeLonger = year >= 1000;
   int digit = 0;
   while (text.ReadDigit(digit)) {
      if (!mayBeLonger || year > 99999)
         return false;
      year = year * 10 + digit;
   }
   year = isNegative ? -year : year;
   return true;
}

bool ReadDate(Scanner& text, DateTime& value) {
   int year = 0;
   const bool isRead = ReadYear(text, year) && text.Skip('-') && text.ReadNumber(2, 1, 12, value.month) &&
                       text.Skip('-') && text.ReadNumber(2, 1, GetDaysInMonth(year, value.month), value.day);
   const FloorDivision century(year, 100);
   value.century = century.quotient;
   value.yearOfCentury = century.remainder;
   return isRead;
}

bool ReadFraction(Scanner& text, DateTime& value) {
   if (!text.Skip('.'))
      return true;
   int digit = 0;
   if (!text.ReadDigit(digit))
      return false;
   int unit = MICROSECONDS_PER_SECOND / 10;
   do {
      value.microsecond += digit * unit;
      unit /= 10;
   } while (text.ReadDigit(digit));
   return true;
}

bool ReadTime(Scanner& text, DateTime& value) {
   return text.ReadNumber(2, 0, 23, value.hour) && text.Skip(':') &&
          text.ReadNumber(2, 0, 59, value.minute) && text.Skip(':') &&
          text.ReadNumber(2, 0, 59, value.second) && ReadFraction(text, value);
}

bool ReadZone(Scanner& text, DateTime& value) {
   const bool isWest = text.Skip('-');
   if (!isWest && !text.Skip('+')) {
      text.Skip('Z');
      return true;
   }
   int hours = 0;
   int minutes = 0;
   const bool isRead = text.ReadNumber(2, 0, 14, hours) && text.Skip(':') &&
                       text.ReadNumber(2, 0, hours == 14 ? 0 : 59, minutes);
   value.bias = (hours * 60 + minutes) * (isWest ? -1 : 1);
   return isRead;
}

// The text form in a buffer of its own.
class DateTimeText {
public:
   explicit DateTimeText(const DateTime& value) {
      AddYear(value.century * 100LL + value.yearOfCentury);
      AddNumber('-', value.month, 2);
      AddNumber('-', value.day, 2);
      AddNumber('T', value.hour, 2);
      AddNumber(':', value.minute, 2);
      AddNumber(':', value.second, 2);
      if (value.microsecond != 0)
         AddNumber('.', value.microsecond, 6);
      _zone = _end;
      if (value.bias == 0) {
         *_end++ = 'Z';
      } else {
         AddNumber(value.bias < 0 ? '-' : '+', std::abs(value.bias) / 60, 2);
         AddNumber(':', std::abs(value.bias) % 60, 2);
      }
   }

   const char* GetBegin() const { return _text; }
   const char* GetZone() const { return _zone; }
   const char* GetEnd() const { return _end; }

private:
   void AddYear(long long year) {
      if (year < 0)
         *_end++ = '-';
      year = std::abs(year);
      if (year <= 9999)
         AddDigits(year, 4);
      else
         _end = std::to_chars(_end, _text + sizeof _text, year).ptr;
   }
   void AddNumber(char separator, int value, int digits) {
      *_end++ = separator;
      AddDigits(value, digits);
   }
   void AddDigits(int value, int digits) {
      for (int i = digits; i-- > 0; value /= 10)
         _end[i] = '0' + value % 10;
      _end += digits;
   }

   char _text[64];
   char* _end = _text;
   char* _zone;
};

void RenderDateTime(Writer* out, const PrintFormatter::FormatValue& value, const char*) {
   const DateTimeText text(*static_cast<const DateTime*>(value.pointer));
   out->Write(text.GetBegin(), text.GetEnd() - text.GetBegin());
}

}  // namespace

DateTime::DateTime()
   : century(19),
     yearOfCentury(70),
     month(1),
     day(1),
     weekday(4),
     hour(0),
     minute(0),
     second(0),
     microsecond(0),
     bias(0) {}

DateTime::DateTime(const std::string& text) : DateTime() {
   Scanner scanner(text);
   const bool isRead = ReadDate(scanner, *this) && scanner.Skip('T') && ReadTime(scanner, *this) &&
                       ReadZone(scanner, *this) && scanner.IsAtEnd();
   // Past either end of time, the clock starts anew at the other.
   if (!isRead || FloorDivision(GetUtcTime(), MICROSECONDS_PER_SECOND).quotient != GetSeconds(*this))
      throw InvalidArgumentException("\"" + text + "\" is no date and time");
   weekday = GetWeekday(GetDays(*this));
}

long long DateTime::GetUtcTime() const {
   // Unsigned, since the first second of all begins before the earliest time.
   typedef unsigned long long Wide;
   return static_cast<Wide>(GetSeconds(*this)) * MICROSECONDS_PER_SECOND + static_cast<Wide>(microsecond);
}

std::string DateTime::ToString() const {
   const DateTimeText text(*this);
   return std::string(text.GetBegin(), text.GetEnd());
}

std::string DateTime::ToShortString() const {
   return ToString();
}

std::string DateTime::ToShortStringBias() const {
   const DateTimeText text(*this);
   return std::string(text.GetZone(), text.GetEnd());
}

DateTime GetUtcDateTime() {
   return DateTimeFromUtc(GetRealTime());
}

DateTime DateTimeFromUtc(long long utcTime) {
   const FloorDivision time(utcTime, MICROSECONDS_PER_SECOND);
   const FloorDivision date(time.quotient, SECONDS_PER_DAY);
   DateTime value;
   SetDate(date.quotient, value);
   value.hour = date.remainder / 3600;
   value.minute = date.remainder / 60 % 60;
   value.second = date.remainder % 60;
   value.microsecond = time.remainder;
   return value;
}

}  // namespace System

DateTimePrintFormatter::DateTimePrintFormatter(const System::DateTime& value)
   : PrintFormatter(System::RenderDateTime, &value, nullptr) {}

}  // namespace Lumarin
