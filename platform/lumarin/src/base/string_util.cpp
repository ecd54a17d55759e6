#include <lumarin/string_util.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

#include <locale.h>

#include <lumarin/exception.h>

#include "secret.h"

namespace Lumarin {

namespace StringUtil {

namespace {

bool IsWhiteSpace(char c) {
   return c == ' ' || (c >= '\t' && c <= '\r');
}

char LowerCase(char c) {
   return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c;
}

// Reads the whole text, which may begin with the "+" that from_chars does not know. False when the number
// does not fit.
template<class T>
bool ParseWhole(const std::string& text, T& value) {
   const bool hasPlus = text.size() > 1 && text[0] == '+' && text[1] != '-';
   const char* end = text.data() + text.size();
   const auto result = std::from_chars(text.data() + hasPlus, end, value);
   if (result.ec == std::errc::invalid_argument || result.ptr != end)
      throw NumberFormatException(text);
   return result.ec == std::errc();
}

template<class T>
T ParseInteger(const std::string& text) {
   T value = 0;
   if (!ParseWhole(text, value))
      throw NumberRangeException(text);
   return value;
}

double ReadReal(const char* text, locale_t locale, double) {
   return strtod_l(text, nullptr, locale);
}

float ReadReal(const char* text, locale_t locale, float) {
   return strtof_l(text, nullptr, locale);
}

template<class T>
T ParseReal(const std::string& text) {
   if (text.find('(') != std::string::npos)  // from_chars takes "nan(...)"
      throw NumberFormatException(text);
   T value = 0;
   if (!ParseWhole(text, value)) {
      // from_chars does not tell too large from too small.
      static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
      value = ReadReal(text.c_str(), locale, value);
      if (std::isinf(value))
         throw NumberRangeException(text);
   }
   return value;
}

const char BASE64_DIGITS[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The value of each Base64 digit, -1 for other characters.
std::array<signed char, 256> MakeBase64Values() {
   std::array<signed char, 256> values;
   values.fill(-1);
   for (int i = 0; i < 64; ++i)
      values[static_cast<unsigned char>(BASE64_DIGITS[i])] = i;
   return values;
}

int GetHexValue(char c) {
   if (c >= '0' && c <= '9')
      return c - '0';
   c = LowerCase(c);
   return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

}  // namespace

signed char ParseByte(const std::string& text) {
   return ParseInteger<signed char>(text);
}

short ParseShort(const std::string& text) {
   return ParseInteger<short>(text);
}

int ParseInt(const std::string& text) {
   return ParseInteger<int>(text);
}

long long ParseLong(const std::string& text) {
   return ParseInteger<long long>(text);
}

float ParseFloat(const std::string& text) {
   return ParseReal<float>(text);
}

double ParseDouble(const std::string& text) {
   return ParseReal<double>(text);
}

std::string Base64Encode(const std::vector<unsigned char>& bytes) {
   std::string text;
   text.reserve((bytes.size() + 2) / 3 * 4);
   for (std::size_t i = 0; i < bytes.size(); i += 3) {
      const std::size_t count = std::min<std::size_t>(3, bytes.size() - i);
      const unsigned group =
         bytes[i] << 16 | (count > 1 ? bytes[i + 1] << 8 : 0) | (count > 2 ? bytes[i + 2] : 0);
      text += BASE64_DIGITS[group >> 18];
      text += BASE64_DIGITS[group >> 12 & 63];
      text += count > 1 ? BASE64_DIGITS[group >> 6 & 63] : '=';
      text += count > 2 ? BASE64_DIGITS[group & 63] : '=';
   }
   return text;
}

void Base64Decode(const std::string& text, std::vector<unsigned char>& out) {
   static const std::array<signed char, 256> values = MakeBase64Values();
   std::vector<unsigned char> bytes;
   bytes.reserve(text.size() / 4 * 3);
   unsigned group = 0;
   int digits = 0;   // padding included
   int padding = 0;  // nothing else may follow it
   for (const char c : text) {
      if (IsWhiteSpace(c))
         continue;
      const int value = c == '=' ? 0 : values[static_cast<unsigned char>(c)];
      padding += c == '=';
      if (value < 0 || (padding > 0 && c != '='))
         throw InvalidArgumentException("malformed Base64 text");
      group = group << 6 | value;
      if (++digits % 4 == 0)
         for (const int shift : {16, 8, 0})
            bytes.push_back(group >> shift);
   }
   if (digits % 4 != 0 || padding > 2)
      throw InvalidArgumentException("malformed Base64 text");
   bytes.resize(bytes.size() - padding);
   out.swap(bytes);
}

void ParseBytesFromHexString(const std::string& text, std::vector<unsigned char>& out) {
   std::vector<unsigned char> bytes;
   bytes.reserve(text.size() / 2);
   for (std::size_t i = 0; i < text.size(); ++i) {
      if (text[i] == ' ')
         continue;
      const int high = GetHexValue(text[i]);
      const int low = ++i < text.size() ? GetHexValue(text[i]) : -1;
      if (high < 0 || low < 0)
         throw InvalidArgumentException("malformed hexadecimal text");
      bytes.push_back(high << 4 | low);
   }
   out.swap(bytes);
}

std::string GenerateUuid() {
   std::string text = MakeSecret();
   text[12] = '4';  // these two digits say that the rest is random
   text[16] = "89ab"[GetHexValue(text[16]) & 3];
   for (const int position : {20, 16, 12, 8})
      text.insert(position, 1, '-');
   return text;
}

std::string ToLower(const std::string& text) {
   std::string lower(text);
   std::transform(lower.begin(), lower.end(), lower.begin(), LowerCase);
   return lower;
}

std::string Trim(const std::string& text) {
   const auto begin = std::find_if_not(text.begin(), text.end(), IsWhiteSpace);
   const auto end = std::find_if_not(text.rbegin(), std::make_reverse_iterator(begin), IsWhiteSpace).base();
   return std::string(begin, end);
}

bool StartsWith(const std::string& text, const std::string& prefix) {
   return text.compare(0, prefix.size(), prefix) == 0;
}

bool EndsWith(const std::string& text, const std::string& suffix) {
   return text.size() >= suffix.size() &&
          text.compare(text.size() - suffix.size(), suffix.size(), suffix) == 0;
}

bool CaseInsensitiveStringLess::operator()(const std::string& a, const std::string& b) const {
   return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) {
      return static_cast<unsigned char>(LowerCase(x)) < static_cast<unsigned char>(LowerCase(y));
   });
}

}  // namespace StringUtil

}  // namespace Lumarin
