#pragma once

// What goes over the socket. A guest (remote_db.cpp) sends requests, and the tree's process
// (HomeTree::Answer) replies to each, in their order. Between the replies it tells the guest what others have
// changed.
//
// Blocking calls have further sockets, called lines (line.h). There a guest sends each call as a POST, and
// gets the updates of the call's entry. The last update brings the answer and removes the entry.
//
// Every message has one form. Numbers have fixed widths, the low byte first:
//
//    length of the rest:4  type:1  result:4  number:8  text  count:4  and that many changes
//    change = kind:1  author:8  path  text            path, text = length:4 and bytes, none of them 0
//
// The tests' RawGuest writes the form by hand, and fuzz/dorn_socket.cpp attacks it.

#include "change.h"

namespace Lumarin {
namespace Dorn {

const Number PROTOCOL_VERSION = 2;
const std::size_t LENGTH_SIZE = 4;
const std::size_t MOST_MESSAGE_SIZE = 64 << 20;
const std::size_t MOST_CHANGES = 1 << 18;  // a short change takes more memory than bytes on the socket
const unsigned LEASE_SIZE = 1 << 16;
inline constexpr std::string_view ANY_ARRAY = "/";

struct Message {
   enum Type : std::uint8_t {
      // Requests. A guest whose connection node was removed gets a new one with each.
      HELLO = 1,  // `number` is the version; the reply's `text` is the user, and its `number` a key for JOIN
      // `text` is an array that must be served, or ANY_ARRAY. The reply's `number` is the first of LEASE_SIZE
      // numbers for new entries, in any array
      LEASE = 2,
      COMMIT = 3,  // the reply's `number` is the author; the guest repeats the changes in its replica itself
      FOLLOW = 4,  // the reply holds the keep-alive values, and updates tell of them from then on
      SYNC = 5,    // asks for a reply and nothing else
      // From the tree's process.
      REPLY = 6,
      UPDATE = 7,    // one commit, as far as the guest may see it; with a `result`, the end of a refused POST
      UNSERVED = 8,  // an array may have lost its server
      // Requests too.
      POST = 9,  // a COMMIT without a reply, which the guest has repeated already
      JOIN = 10  // in place of HELLO: this socket is a line of the connection that has the key `number`
   };

   Type type;
   std::int32_t result = 0;
   Number number = 0;
   std::string text = {};
   Changes changes = {};
};

bool FitInMessage(const Changes& changes);
std::uint64_t GetMessageSize(const Message& message);
void AppendMessage(const Message& message, std::string& out);

// The size of the message that `bytes` begin with. There must be at least LENGTH_SIZE of them.
std::uint64_t PeekMessageSize(std::string_view bytes);
// False when the bytes are not exactly one message whose paths are plain.
bool ReadMessage(std::string_view bytes, Message& out);

}  // namespace Dorn
}  // namespace Lumarin
