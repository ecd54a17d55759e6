// Values in the conventions of the object's data locale.

#include <shared_mutex>

#include <lumarin/system.h>
#include <tavor/str.h>

#include "localeImpl.h"

namespace {

// A number with "." as its decimal point and without grouping, whatever the process's locale. The longest, a
// double with six decimals, has 317 characters.
template<class T>
std::string Print(const char* format, T value) {
   char text[400];
   return std::string(text, Str_Sprintf_C_Locale(text, sizeof(text), format, value));
}

}  // namespace

std::string LocaleImpl::FormatNumber(int value, HdFormat size) const {
   // Hexadecimal is printed here at the width of an int: -1 gives "0xffffffff", where
   // FormatFieldValue would show 16 digits.
   return size == 'x' ? Print("0x%x", value) : FormatFieldValue(value, size);
}

std::string LocaleImpl::FormatFieldValue(long long value, HdFormat size) const {
   switch (size) {
      case 'x': return Print("0x%llx", value);
      // The value counts hundredths of a percent, and the rest is cut off: 1250 gives "12%".
      case 'm': return Print("%lld%%", value / 100);
      case 's': return Print("%lld", value);
      default: return AddGroupingSep(Print("%lld", value));
   }
}

// The sizes differ from those of FormatFieldValue: 'm' groups the digits, 'l' fills up with zeros
// to 19 digits, and 'x' has capitals and no "0x".
std::string LocaleImpl::FormatLongNumber(long long value, HdFormat size) const {
   switch (size) {
      case 'x': return Print("%llX", value);
      case 'm': return AddGroupingSep(Print("%lld", value));
      case 'l': return Print("%.19lld", value);
      default: return Print("%lld", value);
   }
}

std::string LocaleImpl::FormatDecimal(double value, HdFormat size) const {
   switch (size) {
      // The decimal point must be replaced before grouping, because AddGroupingSep looks for the
      // locale's own. With a comma there, it would not find the "." and would count the decimals
      // as whole digits.
      case 'm': return AddGroupingSep(AddDecimalSep(Print("%f", value / 100))) + "%";
      case 's': return AddDecimalSep(Print("%.2f", value));
      default: return AddGroupingSep(AddDecimalSep(Print("%.2f", value)));
   }
}

std::string LocaleImpl::AddDecimalSep(std::string text) const {
   const size_t point = text.find('.');
   std::shared_lock lock(_rwLock);
   // Text without a point, such as an infinite value, stays as it is.
   if (point != std::string::npos && !_decimalPoint.empty())
      text[point] = _decimalPoint[0];
   return text;
}

// Puts separators between the digits before the decimal point: at most as many as there are group sizes.
std::string LocaleImpl::AddGroupingSep(const std::string& text) const {
   std::shared_lock lock(_rwLock);
   if (!_thousandsSep)
      return text;
   // The sign is no digit: "-123" must not become "-,123".
   const size_t first = text[0] == '-' ? 1 : 0;
   const size_t point = _decimalPoint.empty() ? std::string::npos : text.find(_decimalPoint);
   size_t left = std::min(point, text.size()) - first;
   std::string grouped = text;
   // Goes from right to left, so that insertions do not shift the places still to come. With
   // groups of 3, "1234567.50" has 7 digits on the left: separators go in at 4 and then at 1,
   // which gives "1,234,567.50". The single digit left over ends the loop.
   for (int size : _grouping) {
      if (size <= 0 || left <= static_cast<size_t>(size))
         break;
      left -= size;
      grouped.insert(first + left, 1, _thousandsSep);
   }
   return grouped;
}

std::string LocaleImpl::FormatDate(Lumarin::System::DateTime value, HdFormat size) const {
   tm fields = {};
   // The C library counts years from 1900 and months from 0: century 20 and year 24 give 124.
   fields.tm_year = value.century * 100 + value.yearOfCentury - 1900;
   fields.tm_mon = value.month - 1;
   fields.tm_mday = value.day;
   // The long format names the weekday, and the C library takes it from this field rather than
   // working it out from the date.
   fields.tm_wday = value.weekday;
   return FormatFields(fields, GetFormatStr(size, true));
}

std::string LocaleImpl::FormatTime(Lumarin::System::DateTime value, HdFormat size) const {
   tm fields = {};
   fields.tm_hour = value.hour;
   fields.tm_min = value.minute;
   fields.tm_sec = value.second;
   // Some locales name the zone. It must be the value's, not the process's.
   const std::string zone = value.bias == 0 ? "UTC" : value.ToShortStringBias();
   // Only the pointer is stored, so the zone's string must live until FormatFields has returned.
   fields.tm_zone = zone.c_str();
   return FormatFields(fields, GetFormatStr(size, false));
}

int LocaleImpl::LexCompare(const std::string& a, const std::string& b) {
   const std::wstring wideA = Lumarin::System::UTF8ToUTF16(a);
   const std::wstring wideB = Lumarin::System::UTF8ToUTF16(b);
   // Empty strings sort behind all others, and two empty ones are equal. The locale's collation is
   // asked only when both have text.
   if (wideA.empty())
      return wideB.size();
   if (wideB.empty())
      return -1;
   return std::use_facet<std::collate<wchar_t>>(_runtimeLocale)
      .compare(wideA.data(), wideA.data() + wideA.size(), wideB.data(), wideB.data() + wideB.size());
}
