#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <map>
#include <stdexcept>
#include <string>

#include <lumarin/string_util.h>

// One answer as it came over the wire. Chunks are joined; header names are in small letters.
struct WireResponse {
   int status = 0;
   std::string reason;
   std::map<std::string, std::string> headers;
   std::string body;
   bool isWhole = true;  // false when the connection ended before the body did
};

// A client that sends exactly the bytes it is given, and never waits longer than a minute.
class RawClient {
public:
   // The system takes some `buffer` bytes of answers that nobody reads, or else a lot.
   explicit RawClient(int port, int buffer = 0) : _socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      if (buffer > 0)
         setsockopt(_socket, SOL_SOCKET, SO_RCVBUF, &buffer, sizeof buffer);
      const timeval patience = {60, 0};
      setsockopt(_socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
      sockaddr_in address = {};
      address.sin_family = AF_INET;
      address.sin_port = htons(port);
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      if (connect(_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
         close(_socket);
         throw std::runtime_error("connection refused");
      }
   }
   RawClient(const RawClient&) = delete;
   ~RawClient() { close(_socket); }

   void Send(const std::string& text) {
      for (std::size_t sent = 0; sent < text.size();) {
         const ssize_t count = send(_socket, text.data() + sent, text.size() - sent, MSG_NOSIGNAL);
         if (count <= 0)
            throw std::runtime_error("the server takes nothing any more");
         sent += count;
      }
   }
   void EndSending() { shutdown(_socket, SHUT_WR); }

   // Once it is closed, the system forgets the connection after a second instead of a minute.
   void HurryToVanish() {
      const int seconds = 1;
      setsockopt(_socket, IPPROTO_TCP, TCP_LINGER2, &seconds, sizeof seconds);
   }

   // Reads the next answer; `toHead` for one to a HEAD request.
   WireResponse Receive(bool toHead = false) {
      WireResponse response;
      const std::string statusLine = TakeLine();
      if (statusLine.compare(0, 9, "HTTP/1.1 ") != 0)
         throw std::runtime_error("no status line: \"" + statusLine + "\"");
      response.status = std::stoi(statusLine.substr(9, 3));
      response.reason = statusLine.substr(13);
      for (std::string line = TakeLine(); !line.empty(); line = TakeLine()) {
         const std::size_t colon = line.find(": ");
         std::string& value = response.headers[Lumarin::StringUtil::ToLower(line.substr(0, colon))];
         value += (value.empty() ? "" : "\n") + line.substr(colon + 2);
      }
      if (toHead || response.status == 304 || response.status == 100)
         return response;
      if (response.headers.count("transfer-encoding"))
         ReceiveChunks(response);
      else if (response.headers.count("content-length"))
         response.isWhole = Take(std::stoul(response.headers["content-length"]), response.body);
      else
         response.body = ReceiveRest();
      return response;
   }

   // The next bytes as they are; fewer at the end of the connection.
   std::string ReceiveBytes(std::size_t length) {
      std::string text;
      Take(length, text);
      return text;
   }

   // All that comes until the server closes the connection.
   std::string ReceiveRest() {
      while (ReceiveMore()) {
      }
      return std::exchange(_received, std::string());
   }

   // Whether something has come. Doesn't wait.
   bool HasAnswer() {
      char byte;
      return !_received.empty() || recv(_socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
   }

   // Whether the server has closed the connection, or does so soon.
   bool IsClosed() { return _received.empty() && !ReceiveMore(); }

private:
   // False at the end of the connection.
   bool ReceiveMore() {
      char buffer[65536];
      const ssize_t count = recv(_socket, buffer, sizeof buffer, 0);
      if (count < 0) {
         throw std::runtime_error(errno == EAGAIN ? "the server is silent"
                                                  : "the server broke the connection");
      }
      if (count > 0)
         _received.append(buffer, count);
      return count > 0;
   }

   std::string TakeLine() {
      std::size_t end;
      while ((end = _received.find("\r\n")) == std::string::npos)
         if (!ReceiveMore())
            throw std::runtime_error("the connection ended without an answer: \"" + _received + "\"");
      const std::string line = _received.substr(0, end);
      _received.erase(0, end + 2);
      return line;
   }

   bool Take(std::size_t length, std::string& out) {
      while (_received.size() < length && ReceiveMore()) {
      }
      const bool isWhole = _received.size() >= length;
      out += _received.substr(0, length);
      _received.erase(0, length);
      return isWhole;
   }

   void ReceiveChunks(WireResponse& response) {
      try {
         while (const std::size_t length = std::stoul(TakeLine(), nullptr, 16))
            response.isWhole = Take(length, response.body) && TakeLine().empty();
         TakeLine();
      } catch (const std::runtime_error&) {
         response.isWhole = false;
      }
   }

   const int _socket;
   std::string _received;
};
