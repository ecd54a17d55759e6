#pragma once

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <lumarin/session.h>

namespace Lumarin {

// One end of a TCP connection, as the system's calls take and give it.
struct SocketAddress {
   sockaddr_storage storage;
   socklen_t length = sizeof storage;

   sockaddr* Get() { return reinterpret_cast<sockaddr*>(&storage); }
   const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&storage); }

   int GetPort() const {
      return ntohs(storage.ss_family == AF_INET6 ? reinterpret_cast<const sockaddr_in6&>(storage).sin6_port
                                                 : reinterpret_cast<const sockaddr_in&>(storage).sin_port);
   }
   Ref<System::BindingInfo> Describe() const {
      char host[NI_MAXHOST] = "";
      getnameinfo(Get(), length, host, sizeof host, nullptr, 0, NI_NUMERICHOST);
      return new System::TCPBindingInfo(host, GetPort());
   }
};

}  // namespace Lumarin
