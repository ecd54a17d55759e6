/*
 * Turns a server's host and port into socket addresses. A host written as a numeric address is
 * resolved once, in the constructor; for a name that yields nothing, and LookUp asks the system on
 * a thread of its own. Requests that come meanwhile gather in _asking, and RunLookUp gives them
 * all one result.
 */
#include "tcp_connection_spec.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include "base/file_descriptor.h"
#include "threads/thread_record.h"

namespace Lumarin {
namespace Http {
namespace {

std::string JoinHostAndPort(const std::string& host, int port) {
   // A colon marks an IPv6 address, which needs brackets to set it off from the port: "::1" and 80
   // become "[::1]:80".
   const bool needsBrackets = host.find(':') != std::string::npos;
   return (needsBrackets ? "[" + host + "]" : host) + ":" + std::to_string(port);
}

}  // namespace

TcpConnectionSpec::TcpConnectionSpec(const std::string& host, int port)
   : _host(host), _port(port), _name(JoinHostAndPort(host, port)) {
   std::string isAName;
   _fixed = Resolve(AI_NUMERICHOST, isAName);
}

TcpConnectionSpec::Addresses TcpConnectionSpec::Resolve(int flags, std::string& failure) const {
   addrinfo wanted = {};
   wanted.ai_flags = flags | AI_NUMERICSERV;
   // Without a socket type, the system would list an address once for each type.
   wanted.ai_socktype = SOCK_STREAM;
   addrinfo* first = nullptr;
   if (const int error = getaddrinfo(_host.c_str(), std::to_string(_port).c_str(), &wanted, &first)) {
      failure = error == EAI_SYSTEM ? DescribeSystemError(errno) : gai_strerror(error);
      return {};
   }
   const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(first, freeaddrinfo);
   Addresses addresses;
   for (const addrinfo* found = first; found; found = found->ai_next) {
      SocketAddress& address = addresses.emplace_back();
      std::memcpy(&address.storage, found->ai_addr, found->ai_addrlen);
      address.length = found->ai_addrlen;
   }
   return addresses;
}

void TcpConnectionSpec::LookUp(const LookUpDone& done) {
   const std::lock_guard<std::mutex> lock(_lock);
   // Under the lock, the new thread can't empty the list before `done` is in it. If starting it
   // throws, the list stays empty, and the next call tries again.
   if (_asking.empty()) {
      NoteServingThread();  // later requests wait for it, too
      StartThread(MakeFunctor(this, &TcpConnectionSpec::RunLookUp));
   }
   _asking.push_back(done);
}

void TcpConnectionSpec::RunLookUp() {
   std::string failure;
   Addresses addresses;
   try {
      addresses = Resolve(0, failure);
   } catch (const std::bad_alloc&) {
      failure = "Out of memory";
   }
   std::vector<LookUpDone> asking;
   {
      const std::lock_guard<std::mutex> lock(_lock);
      // From here on a new request starts a new thread. The callbacks run without the lock, so one
      // of them may call LookUp again.
      asking.swap(_asking);
   }
   for (const LookUpDone& done : asking)
      done(addresses, failure);
}

void CreateTcpConnectionSpec(const std::string& host, int port, Ref<ConnectionSpec>& out) {
   // Unsigned, so that bytes from 128 up don't count as negative, and thus as blanks.
   if (host.empty() || std::any_of(host.begin(), host.end(), [](unsigned char c) { return c <= ' '; }))
      throw InvalidArgumentException("host \"" + host + "\"");
   if (port < 1 || port > 65535)
      throw InvalidArgumentException("port " + std::to_string(port));
   out = new TcpConnectionSpec(host, port);
}

}  // namespace Http
}  // namespace Lumarin
