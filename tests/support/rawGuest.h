/*
 * Builds length-prefixed messages byte by byte, sends them over a Unix stream socket and picks the
 * replies out of whatever comes back. The static functions only make strings, so a test can alter
 * or cut a message before Send puts it on the wire. Greet, Lease and Commit go through Ask, which
 * sends one message and blocks until the next reply. What AwaitReply reads on the way also piles
 * up in the log that GetAllReceived shows.
 */
#pragma once

// A process at Dorn's socket that has none of our code: it writes the messages of platform/dorn/src/message.h
// by hand, and whatever else it likes.

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace Test {

class RawGuest {
public:
   enum Type { HELLO = 1, LEASE, COMMIT, FOLLOW, SYNC, REPLY, UPDATE, UNSERVED, POST, JOIN };
   static constexpr std::uint64_t VERSION = 2;
   enum Kind { CREATE = 1, SET, REMOVE, DECLARE };
   struct Change {
      int kind;
      std::string path;
      std::string text = "";
      std::uint64_t author = 0;
   };
   struct Reply {
      int result;
      std::uint64_t number;
   };

   // Lowest byte first, whatever the machine's own order: 258 in width 4 gives the bytes 2, 1, 0,
   // 0. Higher bytes that don't fit are dropped.
   static std::string Number(std::uint64_t number, int width) {
      std::string bytes;
      for (int i = 0; i < width; ++i)
         bytes += static_cast<char>(number >> 8 * i);
      return bytes;
   }
   static std::string Counted(const std::string& bytes) { return Number(bytes.size(), 4) + bytes; }
   static std::string Message(int type, std::uint64_t number = 0, const std::string& text = "",
                              const std::vector<Change>& changes = {}) {
      // The four zero bytes stand where a reply carries its result, which AwaitReply reads at
      // offset 1, with the number after it at offset 5.
      std::string rest = Number(type, 1) + Number(0, 4) + Number(number, 8) + Counted(text);
      rest += Number(changes.size(), 4);
      for (const Change& change : changes)
         rest +=
            Number(change.kind, 1) + Number(change.author, 8) + Counted(change.path) + Counted(change.text);
      return Counted(rest);
   }

   explicit RawGuest(const std::string& path) : _socket(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      sockaddr_un address = {AF_UNIX, {}};
      path.copy(address.sun_path, sizeof address.sun_path - 1);
      if (connect(_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
         throw std::runtime_error("cannot connect to " + path);
   }
   RawGuest(const RawGuest&) = delete;
   ~RawGuest() { close(_socket); }

   bool Send(const std::string& bytes) {
      // False also when the socket took only part of the bytes; the rest isn't tried again.
      // MSG_NOSIGNAL makes a hung-up peer a failed call instead of a SIGPIPE.
      return send(_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(bytes.size());
   }
   void StopSending() { shutdown(_socket, SHUT_WR); }

   // Skips what is no reply. Nothing when the other side has hung up.
   std::optional<Reply> AwaitReply() {
      for (std::string length, rest; Receive(4, length) && Receive(ToNumber(length), rest);)
         if (rest[0] == REPLY)
            return Reply{static_cast<int>(ToNumber(rest.substr(1, 4))), ToNumber(rest.substr(5, 8))};
      return std::nullopt;
   }
   // Reads that many bytes and forgets them. False when the other side has hung up before.
   bool Skip(std::size_t size) {
      std::vector<char> bytes(64 << 10);
      ssize_t count = 1;
      for (; size > 0 && count > 0; size -= std::max<ssize_t>(count, 0))
         count = TEMP_FAILURE_RETRY(recv(_socket, bytes.data(), std::min(size, bytes.size()), 0));
      return size == 0;
   }
   // Takes the next reply as the answer without matching the two, so earlier replies must have
   // been awaited before. Throws std::bad_optional_access when the other side hangs up first.
   Reply Ask(const std::string& message) {
      Send(message);
      return AwaitReply().value();
   }

   void Greet() { Ask(Message(HELLO, VERSION)); }
   std::uint64_t Lease(const std::string& array) { return Ask(Message(LEASE, 0, array)).number; }
   int Commit(const std::vector<Change>& changes) { return Ask(Message(COMMIT, 0, "", changes)).result; }

   const std::string& GetAllReceived() const { return _received; }

private:
   static std::uint64_t ToNumber(const std::string& bytes) {
      std::uint64_t number = 0;
      for (std::size_t i = bytes.size(); i-- > 0;)
         number = number << 8 | static_cast<unsigned char>(bytes[i]);
      return number;
   }

   bool Receive(std::size_t size, std::string& out) {
      out.assign(size, '\0');
      for (std::size_t filled = 0; filled < size;) {
         const ssize_t count = TEMP_FAILURE_RETRY(recv(_socket, &out[filled], size - filled, 0));
         if (count <= 0)
            return false;
         filled += count;
      }
      // Only complete pieces get here, length prefixes among them; one that the end of the
      // connection cuts short isn't logged.
      _received += out;
      return true;
   }

   const int _socket;
   std::string _received;
};

}  // namespace Test
