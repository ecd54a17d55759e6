// What a server sends, through the HTTP client's parser and on into a cookie store. The outcome is the same
// however the bytes are cut; the input's first byte says how long the pieces are.

#include <cstdint>
#include <cstdlib>
#include <optional>
#include <tuple>

#include <lumarin/http_client.h>

#include "../platform/lumarin/src/http/client/parser.h"

namespace {

using namespace Lumarin::Http;

// Code, reason, cookies and body; nothing when the request would end with an exception.
typedef std::optional<std::tuple<int, std::string, std::vector<std::string>, std::string>> Outcome;

Outcome Parse(std::string_view input, std::size_t pieceLength) {
   ResponseParser parser;
   try {
      bool isWhole = false;
      for (std::size_t i = 0; i < input.size() && !isWhole; i += pieceLength) {
         const std::string_view piece = input.substr(i, pieceLength);
         const std::vector<char> own(piece.begin(), piece.end());  // so that reading beyond it shows
         isWhole = parser.Put({own.data(), own.size()});
      }
      if (!isWhole && !parser.PutEnd())
         return std::nullopt;
   } catch (const MalformedHeaderException&) {
      return std::nullopt;
   }
   const ReceivedResponse& response = parser.GetResponse();
   std::string body;
   for (const std::string& piece : response.body)
      body += piece;
   return std::tuple(response.code, response.reason, response.cookies, body);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   if (size == 0)
      return 0;
   const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
   const Outcome outcome = Parse(input, size);
   if (outcome != Parse(input, 1 + data[0] % 32))
      std::abort();
   if (!outcome)
      return 0;

   Lumarin::Ref<CookieStore> cookies;
   CreateCookieStore(cookies);
   for (const std::string& cookie : std::get<2>(*outcome))
      cookies->SetCookie(cookie);
   Lumarin::Ref<ClientRequest> next;
   CreateHttpRequest(METHOD_GET, "/", next);
   next->SetHeader("Cookie", cookies->GetCookies());  // no server can make the next request fail
   return 0;
}
