/*
 * Lets a test play the server side of TCP connections on the loopback address. One thread accepts;
 * each connection gets a detached thread that wraps the socket in a Peer, hands it to the script
 * and closes it once the script returns. The set of open sockets, guarded by the lock, ties these
 * threads to the destructor, which ends the accepting first, then wakes the scripts and waits
 * until the last connection has gone.
 */
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>

// For thousands of connections.
inline void AllowAllFiles() {
   // Raises the soft limit to the hard one, which needs no privilege.
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   files.rlim_cur = files.rlim_max;
   setrlimit(RLIMIT_NOFILE, &files);
}

// Each line in `headers` must bring its own "\r\n", as Content-Length follows directly after them.
inline std::string MakeResponse(const std::string& body, const std::string& status = "200 OK",
                                const std::string& headers = "") {
   return "HTTP/1.1 " + status + "\r\n" + headers + "Content-Length: " + std::to_string(body.size()) +
          "\r\n\r\n" + body;
}

// A port of the loopback address that nobody else gets. Connections to it are refused until somebody listens.
class ReservedPort {
public:
   ReservedPort() : _socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      const int on = 1;
      setsockopt(_socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
      _address.sin_family = AF_INET;
      _address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      socklen_t length = sizeof _address;
      sockaddr* const address = reinterpret_cast<sockaddr*>(&_address);
      // The port is still 0 here, so the system chooses one; getsockname writes it back for
      // GetPort.
      if (bind(_socket, address, length) != 0 || getsockname(_socket, address, &length) != 0)
         throw std::runtime_error("no port");
   }
   ReservedPort(const ReservedPort&) = delete;
   ~ReservedPort() { close(_socket); }

   int GetPort() const { return ntohs(_address.sin_port); }
   void Listen() { listen(_socket, SOMAXCONN); }
   int Accept() { return accept4(_socket, nullptr, nullptr, SOCK_CLOEXEC); }
   // On Linux this makes a blocked Accept return with an error, which closing the descriptor from
   // another thread wouldn't do reliably.
   void StopListening() { shutdown(_socket, SHUT_RDWR); }

private:
   const int _socket;
   sockaddr_in _address = {};
};

// The server's end of a connection.
class Peer {
public:
   explicit Peer(int socket) : _socket(socket) {
      const int on = 1;
      setsockopt(_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
   }
   Peer(const Peer&) = delete;
   ~Peer() { close(_socket); }

   // These give "" when the connection ends first.
   std::string ReadBytes(std::size_t count) {
      while (_received.size() < count)
         if (!ReceiveMore())
            return "";
      const std::string bytes = _received.substr(0, count);
      _received.erase(0, count);
      return bytes;
   }
   std::string ReadHead() { return ReadBytes(FindHeadEnd()); }
   std::string ReadRequest() {
      // A head of 60 bytes with "Content-Length: 5" makes a request of 65. A match beyond the head
      // belongs to what follows and doesn't count, and the name must be spelled exactly like this.
      // When the connection ends within the head, `head` is 0 and so the result is "".
      const std::size_t head = FindHeadEnd();
      const std::size_t length = _received.find("Content-Length: ");
      return ReadBytes(head + (length < head ? std::stoul(_received.substr(length + 16, 12)) : 0));
   }

   void Send(const std::string& text) { send(_socket, text.data(), text.size(), MSG_NOSIGNAL); }

   void EndSending() { shutdown(_socket, SHUT_WR); }

   // Says nothing until the client goes.
   void Stall() {
      while (ReceiveMore()) {
      }
   }

   // The connection will end with a reset.
   void Break() {
      const linger atOnce = {1, 0};
      // Takes effect only when the destructor closes the socket; data not yet sent is then
      // dropped.
      setsockopt(_socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
   }

private:
   std::size_t FindHeadEnd() {
      while (_received.find("\r\n\r\n") == std::string::npos)
         if (!ReceiveMore())
            return 0;
      return _received.find("\r\n\r\n") + 4;
   }

   bool ReceiveMore() {
      char buffer[16384];
      ssize_t count;
      while ((count = recv(_socket, buffer, sizeof buffer, 0)) < 0 && errno == EINTR) {
      }
      if (count > 0)
         _received.append(buffer, count);
      return count > 0;
   }

   const int _socket;
   std::string _received;
};

// Runs a script for each connection, on a thread of its own, and then closes the connection.
class ScriptedServer {
public:
   typedef std::function<void(Peer&)> Script;

   // The script that answers each request with what `answer` gives for it.
   static Script Answering(std::function<std::string(const std::string&)> answer) {
      return [answer](Peer& peer) {
         for (std::string request; !(request = peer.ReadRequest()).empty();)
            peer.Send(answer(request));
      };
   }

   explicit ScriptedServer(Script script) : _script(std::move(script)) {
      _port.Listen();
      _accepting = std::thread([this] {
         // A test may leave its process no descriptors for a moment.
         const std::set<int> passing = {EINTR, ECONNABORTED, EMFILE};
         // errno counts only after a failed Accept. The error that StopListening brings about
         // isn't in the set, so it ends the loop.
         for (int socket; (socket = _port.Accept()) >= 0 || passing.count(errno);)
            if (socket >= 0)
               Start(socket);
      });
   }

   ~ScriptedServer() {
      _port.StopListening();
      _accepting.join();
      std::unique_lock<std::mutex> lock(_lock);
      // No socket can join the set any more, as the accepting thread has ended. The shutdown ends
      // reads that scripts are blocked in; a script that waits for something else holds up the
      // destructor.
      for (int socket : _open)
         shutdown(socket, SHUT_RDWR);
      _ended.wait(lock, [this] { return _open.empty(); });
   }

   int GetPort() const { return _port.GetPort(); }
   int GetAccepted() const { return _accepted; }
   int GetOpen() {
      const std::lock_guard<std::mutex> lock(_lock);
      return static_cast<int>(_open.size());
   }

private:
   void Start(int socket) {
      const std::lock_guard<std::mutex> lock(_lock);
      _open.insert(socket);
      ++_accepted;
      std::thread([this, socket] {
         // Declared before the peer and so destroyed after it: the socket is closed while the lock
         // is still held, and the server's destructor can't go on before that.
         std::unique_lock<std::mutex> lock(_lock, std::defer_lock);
         Peer peer(socket);  // closes under the lock, before its number can come again
         _script(peer);
         lock.lock();
         _open.erase(socket);
         _ended.notify_all();
      }).detach();
   }

   const Script _script;
   ReservedPort _port;
   std::atomic<int> _accepted{0};
   std::mutex _lock;
   std::set<int> _open;  // guarded by _lock
   std::condition_variable _ended;
   std::thread _accepting;
};
