#pragma once

#include <map>
#include <string>

#include <lumarin/exception.h>
#include <lumarin/format.h>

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
   struct Info {
      int code;
      std::string reason;
      Info(Value value);  // with the standard reason text; implicit on purpose
      Info(int code, const std::string& reason);
   };
   static PrintFormatter Formatter(const Info& info);  // info outlives the print call
};

class MalformedHeaderException : public Exception {
public:
   explicit MalformedHeaderException(const std::string& text);
   LUMARIN_EXCEPTION(MalformedHeaderException)
};
std::string URLEncode(const std::string& text);
std::string URLDecode(const std::string& text);
void ParseParams(const std::string& text, std::map<std::string, std::string>& out);
std::string HTMLEscape(const std::string& text);
std::string HTMLEscapePreserveWhitespace(const std::string& text);
}  // namespace Http

}  // namespace Lumarin
