#pragma once

#include <string>
#include <vector>

#include <lumarin/visibility.h>

// Reading and writing of small texts. Nothing here depends on a locale: numbers have a decimal point, and
// only ASCII letters have two cases. Every function may be called from any thread.

namespace LUMARIN_PUBLIC Lumarin {

namespace StringUtil {

// An integer is an optional sign and decimal digits, and nothing else. Other texts throw
// NumberFormatException, integers that the result can't hold NumberRangeException.
signed char ParseByte(const std::string& text);
short ParseShort(const std::string& text);
int ParseInt(const std::string& text);
long long ParseLong(const std::string& text);

// Reads all that PrintFormatter writes, and what XML Schema allows; "inf", "infinity" and "nan" in any letter
// case. Numbers that are too large throw NumberRangeException, those that are too small give 0.
float ParseFloat(const std::string& text);
double ParseDouble(const std::string& text);

// Decoding replaces the content of out, or throws InvalidArgumentException and leaves it alone.
std::string Base64Encode(const std::vector<unsigned char>& bytes);
void Base64Decode(const std::string& text, std::vector<unsigned char>& out);             // skips white space
void ParseBytesFromHexString(const std::string& text, std::vector<unsigned char>& out);  // and blanks here

std::string GenerateUuid();  // random: 36 characters, lower case

std::string ToLower(const std::string& text);
std::string Trim(const std::string& text);
bool StartsWith(const std::string& text, const std::string& prefix);
bool EndsWith(const std::string& text, const std::string& suffix);

struct CaseInsensitiveStringLess {
   bool operator()(const std::string& a, const std::string& b) const;
};

}  // namespace StringUtil

}  // namespace Lumarin
