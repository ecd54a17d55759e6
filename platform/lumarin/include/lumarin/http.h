#pragma once

#include <map>
#include <string>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/visibility.h>

// Words of HTTP that servers and clients share: status codes, and the text forms that addresses, forms and
// pages are written in.
//
// All of it is plain functions on values, callable from any thread.
namespace LUMARIN_PUBLIC Lumarin {

namespace Http {
struct ResponseCode {
   enum Value {
      Ok = 200,
      Found = 302,
      NotModified = 304,
      BadRequest = 400,
      Unauthorized = 401,
      NotFound = 404,
      MethodNotAllowed = 405,
      InternalServerError = 500,
      NotImplemented = 501,
      ServiceUnavailable = 503
   };

   // A status as it is sent. Any `Value` passes where one is wanted, with its standard reason text.
   struct Info {
      int code;
      std::string reason;
      Info(Value value);
      Info(int code, const std::string& reason);
   };

   // Prints "404 Not Found". The info must outlive the print call.
   static PrintFormatter Formatter(const Info& info);
};

// A header that the other side sent cannot be understood.
class MalformedHeaderException : public Exception {
public:
   explicit MalformedHeaderException(const std::string& text);
   LUMARIN_EXCEPTION(MalformedHeaderException)
};

// Percent-encodes everything but letters, digits and "-._~", so that the result can stand in a query, in a
// path and in a quoted attribute alike.
std::string URLEncode(const std::string& text);

// Undoes URLEncode. "+" stays "+", and a "%" without two hex digits stays as it is.
std::string URLDecode(const std::string& text);

// Splits the text of a query or of a posted form into names and values, both decoded, "+" as a blank. The
// last value of a name wins; a name without "=" has the value "".
void ParseParams(const std::string& text, std::map<std::string, std::string>& out);

// Makes text safe as element content and inside a quoted attribute.
std::string HTMLEscape(const std::string& text);

// The same, and line breaks, indentation and runs of blanks stay visible in the page.
std::string HTMLEscapePreserveWhitespace(const std::string& text);
}  // namespace Http

}  // namespace Lumarin
