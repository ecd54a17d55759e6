#pragma once

#include <string>
#include <vector>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace StringUtil {
signed char ParseByte(const std::string& text);
short ParseShort(const std::string& text);
int ParseInt(const std::string& text);
long long ParseLong(const std::string& text);
float ParseFloat(const std::string& text);
double ParseDouble(const std::string& text);
std::string Base64Encode(const std::vector<unsigned char>& bytes);
void Base64Decode(const std::string& text, std::vector<unsigned char>& out);
void ParseBytesFromHexString(const std::string& text, std::vector<unsigned char>& out);
std::string GenerateUuid();
std::string ToLower(const std::string& text);
std::string Trim(const std::string& text);
bool StartsWith(const std::string& text, const std::string& prefix);
bool EndsWith(const std::string& text, const std::string& suffix);
struct CaseInsensitiveStringLess {
   bool operator()(const std::string& a, const std::string& b) const;
};
}  // namespace StringUtil

}  // namespace Lumarin
