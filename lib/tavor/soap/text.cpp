#include "text.h"

#include <lumarin/exception.h>
#include <lumarin/string_util.h>

#include <tavor/managedType.h>
#include <tavor/version.h>

namespace Tavor {

using namespace Lumarin::StringUtil;
using namespace std::string_view_literals;

void ParseSoapText(const std::string& text, bool& value) {
   const std::string lower = ToLower(text);
   if (lower == "true"sv || lower == "1"sv)
      value = true;
   else if (lower == "false"sv || lower == "0"sv)
      value = false;
   else
      throw Lumarin::TypeMismatchException(lower);
}

void ParseSoapText(const std::string& text, signed char& value) {
   value = ParseByte(text);
}
void ParseSoapText(const std::string& text, short& value) {
   value = ParseShort(text);
}
void ParseSoapText(const std::string& text, int& value) {
   value = ParseInt(text);
}
void ParseSoapText(const std::string& text, long long& value) {
   value = ParseLong(text);
}
void ParseSoapText(const std::string& text, float& value) {
   value = ParseFloat(text);
}
void ParseSoapText(const std::string& text, double& value) {
   value = ParseDouble(text);
}
void ParseSoapText(const std::string& text, std::string& value) {
   value = text;
}
void ParseSoapText(const std::string& text, Lumarin::System::DateTime& value) {
   value = Lumarin::System::DateTime(text);
}
void ParseSoapText(const std::string& text, Uri& value) {
   value = Uri(text);
}
void ParseSoapText(const std::string& text, Binary& value) {
   Base64Decode(text, value);
}

TypeName ToTypeName(Version* version, const std::string& wireName) {
   try {
      return version->GetWsdlType(wireName)->GetName();
   } catch (const Lumarin::Exception&) {
      return wireName;
   }
}

MethodName ToMethodName(Version* version, const std::string& wireName) {
   try {
      return version->GetWsdlMethod(wireName)->GetFullyQualifiedName();
   } catch (const Lumarin::Exception&) {
      return wireName;
   }
}

std::string Excerpt(std::string_view text) {
   const std::size_t MAX_LENGTH = 256;
   if (text.size() <= MAX_LENGTH)
      return std::string(text);
   std::size_t length = MAX_LENGTH;
   while (length > MAX_LENGTH - 3 && (text[length] & 0xC0) == 0x80)  // within a character
      length--;
   return std::string(text.substr(0, length)) + "...";
}

}  // namespace Tavor
