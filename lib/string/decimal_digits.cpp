/*
 * Turns a double into decimal digits with std::to_chars, then takes the decimal point out of the
 * text and keeps its place as a number. The dtoa functions offer the same as C strings from
 * malloc, which freedtoa releases.
 */
#include "string/decimal_digits.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include <tavor/bsd_vsnprintf.h>

namespace Tavor {

namespace {

// No double has more significant digits.
constexpr int MAX_SIGNIFICANT = 767;
// The lowest bit of a double is 2^-1074, which ends at this place.
constexpr int MAX_AFTER_POINT = 1074;

}  // namespace

DecimalDigits::DecimalDigits(double value, Mode mode, int count) : negative(std::signbit(value)) {
   value = std::fabs(value);
   if (!std::isfinite(value)) {
      std::memcpy(text, std::isnan(value) ? "nan" : "inf", 3);
      length = significant = 3;
      point = NOT_FINITE;
      return;
   }
   if (mode == SIGNIFICANT)
      ReadSignificant(value, std::clamp(count, 1, MAX_SIGNIFICANT));
   else
      ReadAfterPoint(value, std::clamp(count, 0, MAX_AFTER_POINT));
   significant = length;
   while (significant > 0 && text[significant - 1] == '0')
      significant--;
}

// From "d.ddde+xx".
void DecimalDigits::ReadSignificant(double value, int count) {
   char* end = text + sizeof(text);
   end = std::to_chars(text, end, value, std::chars_format::scientific, count - 1).ptr;
   // Steps over the digits, the point if there is one, and the "e": in 1.23e+04 to index 5.
   const char* exponent = text + count + (count > 1) + 1;
   // from_chars accepts a "-" but no "+".
   std::from_chars(exponent + (*exponent == '+'), end, point);
   point++;
   std::memmove(text + 1, text + 2, count - 1);
   length = count;
}

// From "ddd.ddd".
void DecimalDigits::ReadAfterPoint(double value, int count) {
   char* end = text + sizeof(text);
   end = std::to_chars(text, end, value, std::chars_format::fixed, count).ptr;
   length = end - text - (count > 0);
   point = length - count;
   std::memmove(text + point, text + point + 1, count);
   // 0.05 with two places is now 005 with point 1, and becomes 5 with point -1. A value rounded to
   // 0 keeps no digits.
   if (value < 1 && value != 0) {
      int zeros = std::find_if(text, text + length, [](char c) { return c != '0'; }) - text;
      length -= zeros;
      point -= zeros;
      std::memmove(text, text + zeros, length);
   }
}

}  // namespace Tavor

char* dtoa(double value, int mode, int digits, int* point, int* sign, char** end) {
   using Tavor::DecimalDigits;
   DecimalDigits found(
      value, mode == DecimalDigits::SIGNIFICANT ? DecimalDigits::SIGNIFICANT : DecimalDigits::AFTER_POINT,
      digits);
   // Only inf and nan carry their sign in the text.
   bool signedText = found.negative && found.point == DecimalDigits::NOT_FINITE;
   char* result = static_cast<char*>(std::malloc(signedText + found.length + 1));
   if (!result)
      return nullptr;
   // Overwritten below unless signedText is true.
   result[0] = '-';
   std::memcpy(result + signedText, found.text, found.length);
   result[signedText + found.length] = 0;
   *point = found.point;
   *sign = found.negative;
   *end = result + signedText + found.significant;
   return result;
}

// Narrows the value to double first.
char* ldtoa(long double* value, int mode, int digits, int* point, int* sign, char** end) {
   return dtoa(*value, mode, digits, point, sign, end);
}

void freedtoa(char* digits) {
   std::free(digits);
}
