/*
 * Sends each HTTP request over a connection of its own and carries the last cookie along, so that
 * requests in a row can belong to one session. For a method call it first fetches a form, cuts the
 * nonce out of the hidden field with Between and posts it before the other fields.
 */
#pragma once

#include <map>
#include <string>

#include <lumarin/http.h>

#include "support/rawClient.h"

// What stands between two marks; "" when the first is missing.
inline std::string Between(const std::string& text, const std::string& before, const std::string& after) {
   const std::size_t mark = text.find(before);
   const std::size_t start = mark + before.size();
   // Without `after`, find gives npos and substr stops at the end of the text. In "a=1;b", from
   // "a=" to ";", start is 2 and the length 3 - 2 = 1, which gives "1".
   return mark == std::string::npos ? "" : text.substr(start, text.find(after, start) - start);
}

// Asks for pages as a browser does, and keeps its cookie.
class Visitor {
public:
   explicit Visitor(Lumarin::System::ServerSocket* socket) : _port(socket->GetPort()) {}

   WireResponse Get(const std::string& address, const std::string& headers = "") {
      return Send("GET", address, headers, "");
   }

   WireResponse Send(const std::string& method, const std::string& address, const std::string& headers,
                     const std::string& body) {
      RawClient client(_port);
      // `headers` is pasted in as it is, so each header in it must end with its own line break.
      client.Send(method + " " + address + " HTTP/1.1\r\nHost: test\r\n" + _cookie + headers +
                  "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
      WireResponse response = client.Receive();
      // Only the name and value are sent back, without the attributes after the semicolon. An
      // answer that sets no cookie leaves the old one in place.
      if (response.headers.count("set-cookie"))
         _cookie = "Cookie: " + Between(response.headers["set-cookie"], "", ";") + "\r\n";
      return response;
   }

   // The first field of every form.
   std::string GetNonceField() {
      const std::string form = Get("/browse/?moid=switch-1&method=wipe").body;
      return "halden-session-nonce=" + Between(form, "type=\"hidden\" value=\"", "\"");
   }

   WireResponse Call(const std::string& method, const std::map<std::string, std::string>& fields = {}) {
      std::string body = GetNonceField();
      // Only the texts are encoded, so the names must already be fit for a form.
      for (const auto& [name, text] : fields)
         body += "&" + name + "=" + Lumarin::Http::URLEncode(text);
      return Send("POST", "/browse/?moid=switch-1&method=" + method, "", body);
   }

private:
   const int _port;
   std::string _cookie;
};
