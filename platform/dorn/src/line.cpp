#include "line.h"

#include <poll.h>
#include <sys/socket.h>

namespace Lumarin {
namespace Dorn {
namespace {

const std::size_t CHUNK_SIZE = 64 << 10;
const long long JOIN_TIMEOUT = 1000000;
const long long LOOK_INTERVAL = 1000000;

}  // namespace

bool Line::Join(Number key) {
   Message reply{};
   const Deadline deadline = Deadline::After(JOIN_TIMEOUT);
   return Send({Message::JOIN, 0, key}, deadline) && Receive(reply, deadline) == 0;
}

// The waiter knows of all that ends a call in another way, such as the loss of the connection. That may take
// effect a little later.
std::optional<int> Line::Call(const Message& call, Waiter& waiter, const Deadline& deadline,
                              Changes& answer) {
   const std::string& entry = call.changes[0].path;
   if (!Send(call, deadline))
      return DORN_TREE_GONE;
   Changes changes;
   while (deadline.GetRest() > 0) {
      Message update{};
      const int result = Receive(update, std::min(deadline, Deadline::After(LOOK_INTERVAL)));
      if (result < 0 || update.result < 0)
         return std::min(result, update.result);
      if (result == 1)
         if (const std::optional<int> given = waiter.Wait(Deadline::After(0)))
            return given;
      changes.insert(changes.end(), update.changes.begin(), update.changes.end());
      if (!changes.empty() && changes.back().kind == Change::REMOVE && changes.back().path == entry) {
         answer = std::move(changes);
         return 0;
      }
   }
   return std::nullopt;
}

bool Line::Send(const Message& message, const Deadline& deadline) {
   std::string output;
   AppendMessage(message, output);
   for (std::size_t sent = 0; sent < output.size();) {
      const ssize_t count =
         send(_socket.Get(), &output[sent], output.size() - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
      if (count >= 0)
         sent += count;
      else if (errno != EAGAIN || !Await(POLLOUT, deadline))
         return false;
   }
   return true;
}

int Line::Receive(Message& out, const Deadline& deadline) {
   while (_input.size() < LENGTH_SIZE || _input.size() < PeekMessageSize(_input)) {
      if (!Await(POLLIN, deadline))
         return 1;
      char chunk[CHUNK_SIZE];
      const ssize_t count = recv(_socket.Get(), chunk, sizeof chunk, MSG_DONTWAIT);
      if (count == 0 || (count < 0 && errno != EAGAIN))
         return DORN_TREE_GONE;
      _input.append(chunk, std::max<ssize_t>(count, 0));
   }
   const std::string input = std::exchange(_input, {});
   const std::size_t size = PeekMessageSize(input);
   _input = input.substr(size);
   return ReadMessage(std::string_view(input).substr(0, size), out) ? 0 : DORN_TREE_GONE;
}

// False when the time is over.
bool Line::Await(short event, const Deadline& deadline) {
   pollfd socket = {_socket.Get(), event, 0};
   const long long rest = std::min(deadline.GetRest(), Deadline::LONGEST_SLEEP);
   return poll(&socket, 1, static_cast<int>((rest + 999) / 1000)) != 0;
}

}  // namespace Dorn
}  // namespace Lumarin
