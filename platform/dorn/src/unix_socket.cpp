/*
 * Opens, binds and connects Unix stream sockets by path, and lets callers wait for a socket on the
 * event loop. SocketWatcher makes its Descriptor on the first wait and drops it in LeaveLoop,
 * while the FileDescriptor stays the owner throughout. _lock guards the Descriptor, as these calls
 * may come from different threads.
 */
#include "unix_socket.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <lumarin/exception.h>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>

namespace Lumarin {
namespace Dorn {
namespace {

// Calls `bind` or `connect`.
template<class Call>
int CallWithAddress(Call call, int socket, const std::string& path) {
   sockaddr_un address = {AF_UNIX, {}};
   if (path.empty() || path.find('\0') != std::string::npos)
      return EINVAL;  // such a socket would have no file, and so no mode that keeps others out
   // One byte must stay zero, since copy() writes no end mark: of the 108 bytes on Linux, a path
   // may fill 107.
   if (path.size() >= sizeof address.sun_path)
      return ENAMETOOLONG;
   path.copy(address.sun_path, path.size());
   while (call(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
      if (errno != EINTR)
         return errno;
   return 0;
}

}  // namespace

FileDescriptor OpenUnixSocket(int flags) {
   FileDescriptor opened(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
   if (!opened.IsOpen())
      throw Exception("No socket can be opened: " + DescribeSystemError(errno));
   return opened;
}

int BindUnixSocket(int socket, const std::string& path) {
   return CallWithAddress(bind, socket, path);
}

int ConnectUnixSocket(int socket, const std::string& path, const Deadline& deadline) {
   // A timeout of 0 would mean none.
   const long long rest = std::min(std::max(deadline.GetRest(), 1LL), Deadline::LONGEST_SLEEP);
   // A rest of 2500000 microseconds becomes 2 s and 500000 us. The timeout stays on the socket and
   // holds for later sends too.
   const timeval timeout = {static_cast<time_t>(rest / 1000000), static_cast<suseconds_t>(rest % 1000000)};
   setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
   return CallWithAddress(connect, socket, path);
}

struct SocketWatcher::Descriptor
   : boost::asio::posix::basic_stream_descriptor<boost::asio::io_context::executor_type> {
   using basic_stream_descriptor::basic_stream_descriptor;
   // The base class would close the socket, which the SocketWatcher owns. release() gives it up
   // and ends pending waits with an error.
   ~Descriptor() { release(); }
};

SocketWatcher::SocketWatcher(FileDescriptor socket) : _socket(std::move(socket)), _loop(GetIoContext()) {}

SocketWatcher::~SocketWatcher() = default;

SocketWatcher::Descriptor& SocketWatcher::EnterLoopNoLock() {
   if (!_descriptor)
      _descriptor = std::make_unique<Descriptor>(_loop, _socket.Get());
   return *_descriptor;
}

void SocketWatcher::WhenReadable(std::function<void()> ready) {
   const std::lock_guard<std::mutex> lock(_lock);
   // The error is ignored, so `ready` runs for a cancelled wait too. It is never called from
   // inside async_wait, so it may itself call WhenReadable.
   EnterLoopNoLock().async_wait(Descriptor::wait_read, [ready = std::move(ready)](const auto&) { ready(); });
}

void SocketWatcher::WhenWritable(std::function<void()> ready) {
   const std::lock_guard<std::mutex> lock(_lock);
   EnterLoopNoLock().async_wait(Descriptor::wait_write, [ready = std::move(ready)](const auto&) { ready(); });
}

void SocketWatcher::LeaveLoop() {
   const std::lock_guard<std::mutex> lock(_lock);
   _descriptor.reset();
}

}  // namespace Dorn
}  // namespace Lumarin
