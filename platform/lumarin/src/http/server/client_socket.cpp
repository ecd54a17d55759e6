/*
 * Moves bytes between a client's socket and memory, without waiting except in AwaitInput. Received
 * bytes go to the caller's buffer; output queues up as a list of pieces, which Flush sends as far
 * as the system takes them. EnterLoop and LeaveLoop switch the socket between the event loop and
 * blocking reads, and Close takes it out of the loop before closing it.
 */
#include "client_socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include "threads/io_context.h"

namespace Lumarin {
namespace Http {
namespace {

// A client whose machine answers none of this many probes is gone.
const int PROBES = 9;

// The size comes from the type of `value`, so that must be exactly what the option expects: an
// int, a timeval or a linger.
template<class T>
void SetOption(const FileDescriptor& socket, int level, int name, const T& value) {
   setsockopt(socket.Get(), level, name, &value, sizeof value);
}

}  // namespace

ClientSocket::ClientSocket(FileDescriptor socket, long long probeTime)
   : _socket(std::move(socket)), _watch(GetIoContext()) {
   // With 30000000 microseconds, the first probe goes out after 30 silent seconds. Nine unanswered
   // ones, 30 seconds apart, end the connection after about 300.
   const int probeSeconds = static_cast<int>(probeTime / 1000000);
   SetOption(_socket, IPPROTO_TCP, TCP_NODELAY, 1);
   SetOption(_socket, IPPROTO_TCP, TCP_KEEPIDLE, probeSeconds);
   SetOption(_socket, IPPROTO_TCP, TCP_KEEPINTVL, probeSeconds);
   SetOption(_socket, IPPROTO_TCP, TCP_KEEPCNT, PROBES);
   SetOption(_socket, SOL_SOCKET, SO_KEEPALIVE, 1);
}

bool ClientSocket::EnterLoop() {
   boost::system::error_code error;
   if (!_watch.is_open())
      _watch.assign(_socket.Get(), error);
   _blocks = false;  // the loop sees to that
   return !error;
}

// A read with a time-out, because a poll before each read takes a fifth more of the system's time for a call.
void ClientSocket::LeaveLoop(int patience) {
   if (_blocks)
      return;
   // Gives the descriptor back without closing it. Pending waits end as aborted, which Watch
   // doesn't pass on.
   if (_watch.is_open())
      _watch.release();
   // Must be from 1 to 999999: this field holds less than a second, and zero would mean no
   // time-out at all.
   SetOption(_socket, SOL_SOCKET, SO_RCVTIMEO, timeval{0, patience});
   int returnsAtOnce = 0;
   ioctl(_socket.Get(), FIONBIO, &returnsAtOnce);
   _blocks = true;
}

ClientSocket::Transfer ClientSocket::Receive(Input& input, std::size_t wanted) {
   return Receive(input, wanted, MSG_DONTWAIT);
}

ClientSocket::Transfer ClientSocket::AwaitInput(Input& input, std::size_t wanted) {
   return Receive(input, wanted, 0);
}

ClientSocket::Transfer ClientSocket::Receive(Input& input, std::size_t wanted, int flags) {
   const auto room = input.prepare(wanted);
   const ssize_t count = recv(_socket.Get(), room.data(), room.size(), flags);
   // Zero bytes mean that the client has closed its sending side, so `wanted` must not be 0. A
   // time-out that runs out also shows as EAGAIN, and becomes NotNow.
   if (count <= 0)
      return count < 0 && (errno == EAGAIN || errno == EINTR) ? Transfer::NotNow : Transfer::Ended;
   input.commit(count);
   _moved += count;
   return Transfer::Done;
}

void ClientSocket::AddOutput(std::list<std::string>&& pieces) {
   for (const std::string& piece : pieces) {
      _unsent += piece.size();
      _held += piece.capacity();
   }
   // Moves the nodes without touching the strings, so DropSent later subtracts the same capacities
   // that were added above.
   _output.splice(_output.end(), pieces);
}

ClientSocket::Transfer ClientSocket::Flush() {
   while (!_output.empty()) {
      iovec pieces[8];
      msghdr message = {};
      message.msg_iov = pieces;
      // Only the first piece can be partly sent; the others start at their beginning.
      std::size_t skipped = _sent;
      for (std::string& piece : _output) {
         pieces[message.msg_iovlen++] = {&piece[skipped], piece.size() - skipped};
         skipped = 0;
         if (message.msg_iovlen == std::size(pieces))
            break;
      }
      // Without MSG_NOSIGNAL, writing to a broken connection would raise SIGPIPE, which ends the
      // process by default.
      const ssize_t count = sendmsg(_socket.Get(), &message, MSG_NOSIGNAL | MSG_DONTWAIT);
      if (count >= 0)
         DropSent(count);
      else if (errno != EINTR)
         return errno == EAGAIN ? Transfer::NotNow : Transfer::Ended;
   }
   return Transfer::Done;
}

void ClientSocket::DropSent(std::size_t count) {
   _unsent -= count;
   _sent += count;
   _moved += count;
   // If 120 bytes went out of pieces of 100 and 50, the first is dropped and _sent becomes 20,
   // where the next call continues.
   while (!_output.empty() && _sent >= _output.front().size()) {
      _sent -= _output.front().size();
      _held -= _output.front().capacity();
      _output.pop_front();
   }
}

bool ClientSocket::HasEvent(short events) const {
   pollfd state = {_socket.Get(), events, 0};
   // The system reports POLLERR and POLLHUP unasked, so the mask is needed to answer only for
   // `events`.
   return poll(&state, 1, 0) > 0 && (state.revents & events);
}

void ClientSocket::EndSending() {
   shutdown(_socket.Get(), SHUT_WR);
}

void ClientSocket::ResetOnClose() {
   // Lingering for zero seconds makes close discard unsent data and send a reset.
   SetOption(_socket, SOL_SOCKET, SO_LINGER, linger{1, 0});
}

void ClientSocket::Close() {
   if (_watch.is_open())
      _watch.release();
   _socket.Close();
   _output.clear();
   _unsent = _held = 0;
}

}  // namespace Http
}  // namespace Lumarin
