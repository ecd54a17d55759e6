#pragma once

// The system's Unix sockets, as far as Dorn needs them.

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/file_descriptor.h"

namespace Lumarin {
namespace Dorn {

// A socket that no child program inherits. Throws Exception when the system refuses.
FileDescriptor OpenUnixSocket();
// These give 0 or the system's error. Connecting waits some seconds for room in the listener's queue.
int BindUnixSocket(int socket, const std::string& path);
int ConnectUnixSocket(int socket, const std::string& path);

// Tells when a socket is ready, on an event loop. It owns the socket.
class SocketWatcher {
public:
   explicit SocketWatcher(FileDescriptor socket);
   ~SocketWatcher();

   int GetSocket() const { return _socket; }
   // Each calls once, also when the socket has failed or was shut down.
   void WhenReadable(std::function<void()> ready);
   void WhenWritable(std::function<void()> ready);

private:
   struct Descriptor;  // keeps the network library out of this header

   const int _socket;
   std::mutex _lock;
   const std::unique_ptr<Descriptor> _descriptor;  // guarded by _lock
};

}  // namespace Dorn
}  // namespace Lumarin
