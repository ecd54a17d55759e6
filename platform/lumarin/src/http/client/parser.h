#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Lumarin {
namespace Http {

struct ReceivedResponse {
   int code = 0;
   std::string reason;
   std::vector<std::string> cookies;  // the values of Set-Cookie
   // In pieces, so that a long one isn't copied, and each is freed once it is read. Not in a list: its nodes
   // would lie between the pieces in memory, and the C library would give none of it back to the system.
   std::vector<std::string> body;
   bool allowsReuse = false;  // of the connection
};

// Reads the answer to one request as it comes off the wire, however it is cut into pieces. Interim answers
// are skipped.
class ResponseParser {
public:
   ResponseParser();
   ~ResponseParser();

   // True when the response is whole; nothing more may be put then. Throws MalformedHeaderException for what
   // is no response, or too long a one.
   bool Put(std::string_view input);

   // The connection has ended. True when that makes the response whole.
   bool PutEnd();

   ReceivedResponse& GetResponse() { return _response; }

private:
   class Message;

   bool Parse(std::string_view& input);
   bool HasWholeHead(std::string_view input);

   ReceivedResponse _response;
   std::unique_ptr<Message> _message;  // null until a whole head is there
   std::string _rest;                  // of earlier input, not taken yet
   std::size_t _searched = 0;          // this many of its bytes hold no end of the head
};

}  // namespace Http
}  // namespace Lumarin
