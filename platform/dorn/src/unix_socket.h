#pragma once

// The system's Unix sockets, as far as Dorn needs them.

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/deadline.h"
#include "base/file_descriptor.h"
#include "threads/io_context.h"

namespace Lumarin {
namespace Dorn {

// A socket that no child program inherits. Throws Exception when the system refuses.
FileDescriptor OpenUnixSocket(int flags = 0);
// These give 0 or the system's error. Connecting waits for room in the listener's queue.
int BindUnixSocket(int socket, const std::string& path);
int ConnectUnixSocket(int socket, const std::string& path, const Deadline& deadline);

// Tells on an event loop when a socket is ready. It owns the socket, which may be read and written at any
// time without waiting. The loop watches the socket from the first call of WhenReadable or WhenWritable on.
// Throws InvalidStateException in a forked child, which has no loop.
class SocketWatcher {
public:
   explicit SocketWatcher(FileDescriptor socket);
   ~SocketWatcher();

   int GetSocket() const { return _socket.Get(); }
   // Each calls `ready` once, also when the socket has failed or was shut down.
   void WhenReadable(std::function<void()> ready);
   void WhenWritable(std::function<void()> ready);
   // Until the next call of these two, the loop doesn't wake for the socket. Calls that are still due are
   // made now.
   void LeaveLoop();

private:
   struct Descriptor;  // keeps the network library out of this header
   Descriptor& EnterLoopNoLock();

   const FileDescriptor _socket;
   boost::asio::io_context& _loop;
   std::mutex _lock;
   std::unique_ptr<Descriptor> _descriptor;  // borrows the socket while the loop watches it; guarded by _lock
};

}  // namespace Dorn
}  // namespace Lumarin
