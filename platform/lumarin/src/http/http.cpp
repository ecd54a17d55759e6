/*
 * Handles the text of HTTP: the reasons that go with response codes, percent-encoding and its
 * reverse, the parameters of a query or form, and escaping for HTML. URLDecode and ParseParams
 * share Decode and differ in what a plus means to them. Both HTML functions leave the special
 * characters to AppendEscaped, and the second one treats whitespace itself. Nothing here keeps
 * state between calls.
 */
#include <lumarin/http.h>

#include <lumarin/stream.h>

namespace Lumarin {
namespace Http {
namespace {

const char* StandardReason(ResponseCode::Value value) {
   switch (value) {
      case ResponseCode::Ok: return "OK";
      case ResponseCode::Found: return "Found";
      case ResponseCode::NotModified: return "Not Modified";
      case ResponseCode::BadRequest: return "Bad Request";
      case ResponseCode::Unauthorized: return "Unauthorized";
      case ResponseCode::NotFound: return "Not Found";
      case ResponseCode::MethodNotAllowed: return "Method Not Allowed";
      case ResponseCode::InternalServerError: return "Internal Server Error";
      case ResponseCode::NotImplemented: return "Not Implemented";
      case ResponseCode::ServiceUnavailable: return "Service Unavailable";
   }
   return "";
}

void PrintInfo(Writer* out, const PrintFormatter::FormatValue& value, const char*) {
   const auto* info = static_cast<const ResponseCode::Info*>(value.pointer);
   MessageFormatter::Print(out, "%1 %2", info->code, info->reason);
}

// Plain ranges instead of isalnum: the result doesn't depend on the locale, and a negative char
// does no harm.
bool IsUnreserved(char c) {
   return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
          c == '.' || c == '_' || c == '~';
}

// -1 for what is no hex digit.
int HexValue(char c) {
   if (c >= '0' && c <= '9')
      return c - '0';
   if (c >= 'a' && c <= 'f')
      return c - 'a' + 10;
   if (c >= 'A' && c <= 'F')
      return c - 'A' + 10;
   return -1;
}

// Copies a broken escape as it is instead of failing: "100%" and "%zz" stay the same. With
// `plusIsBlank`, "a%20b+c" becomes "a b c".
std::string Decode(const std::string& text, bool plusIsBlank) {
   std::string result;
   result.reserve(text.size());
   for (size_t i = 0; i < text.size(); ++i) {
      // Both digits must lie within the text: "%41" passes with 0 + 2 < 3, but "%4" doesn't with 0
      // + 2 < 2.
      if (text[i] == '%' && i + 2 < text.size()) {
         int high = HexValue(text[i + 1]);
         int low = HexValue(text[i + 2]);
         if (high >= 0 && low >= 0) {
            result += static_cast<char>(high * 16 + low);
            i += 2;
            // Skips the rule for plus, so that "%2B" gives a real plus even where a bare one is a
            // blank.
            continue;
         }
      }
      result += plusIsBlank && text[i] == '+' ? ' ' : text[i];
   }
   return result;
}

// The entity that stands for `c` in a page, or null.
const char* HtmlEntity(char c) {
   switch (c) {
      case '&': return "&amp;";
      case '<': return "&lt;";
      case '>': return "&gt;";
      case '"': return "&quot;";
      case '\'': return "&#39;";
   }
   return nullptr;
}

void AppendEscaped(std::string& out, char c) {
   if (const char* entity = HtmlEntity(c))
      out += entity;
   else
      out += c;
}

}  // namespace

ResponseCode::Info::Info(Value value) : code(value), reason(StandardReason(value)) {}

ResponseCode::Info::Info(int code, const std::string& reason) : code(code), reason(reason) {}

// Keeps only the address of `info`, which must therefore live until the formatter has been
// printed.
PrintFormatter ResponseCode::Formatter(const Info& info) {
   return PrintFormatter(PrintInfo, &info, nullptr);
}

MalformedHeaderException::MalformedHeaderException(const std::string& text) : Exception(text) {}

std::string URLEncode(const std::string& text) {
   static const char digits[] = "0123456789ABCDEF";
   std::string result;
   result.reserve(text.size());
   for (char c : text) {
      if (IsUnreserved(c)) {
         result += c;
         continue;
      }
      // A negative char would give a negative index after the shift. As a byte, 0xE9 takes digits
      // 14 and 9 and becomes "%E9".
      auto byte = static_cast<unsigned char>(c);
      result += '%';
      result += digits[byte >> 4];
      result += digits[byte & 15];
   }
   return result;
}

std::string URLDecode(const std::string& text) {
   return Decode(text, false);
}

// Replaces what was in `out`. From "a=1&&b&a=2" come a = "2" and an empty b: the last of equal
// names wins, an empty piece is skipped, and a name without a value counts.
void ParseParams(const std::string& text, std::map<std::string, std::string>& out) {
   out.clear();
   for (size_t begin = 0; begin < text.size();) {
      size_t end = std::min(text.find('&', begin), text.size());
      if (end > begin) {
         std::string piece = text.substr(begin, end - begin);
         // Splits before it decodes, so an encoded "&" or "=" stays part of its name or value.
         // Only the first equals sign splits: "x=1=2" gives x the value "1=2".
         size_t equals = std::min(piece.find('='), piece.size());
         std::string value = equals < piece.size() ? piece.substr(equals + 1) : std::string();
         out[Decode(piece.substr(0, equals), true)] = Decode(value, true);
      }
      begin = end + 1;
   }
}

std::string HTMLEscape(const std::string& text) {
   std::string result;
   result.reserve(text.size());
   for (char c : text)
      AppendEscaped(result, c);
   return result;
}

std::string HTMLEscapePreserveWhitespace(const std::string& text) {
   std::string result;
   result.reserve(text.size());
   // As if a line had just begun, so that a blank at the very start is kept, too.
   char previous = '\n';
   for (char c : text) {
      // Only a blank after a blank or a line break becomes fixed. Thus "a  b" turns into "a
      // &nbsp;b", which shows both blanks and can still be wrapped at the first.
      if (c == '\n')
         result += "<br />";
      else if (c == '\t')
         result += "&nbsp;&nbsp;&nbsp;&nbsp;";
      else if (c == ' ' && (previous == ' ' || previous == '\n'))
         result += "&nbsp;";
      else
         AppendEscaped(result, c);
      previous = c;
   }
   return result;
}

}  // namespace Http
}  // namespace Lumarin
