/*
 * Sends a blocking call over its socket and waits on the calling thread until an update removes
 * the call's entry. Call queues the message in `_output`; each Ask sends what is left there before
 * it receives one message. A timeout loses nothing, since `_output`, `_sent` and `_input` keep
 * what is half done for the next Ask.
 */
#include "line.h"

#include <poll.h>
#include <sys/socket.h>

namespace Lumarin {
namespace Dorn {
namespace {

const std::size_t CHUNK_SIZE = 64 << 10;
const long long LOOK_INTERVAL = 1000000;

}  // namespace

bool Line::Join(Number key, const Deadline& deadline) {
   AppendMessage({Message::JOIN, 0, key}, _output);
   Message reply{};
   return Ask(reply, deadline) == 0;
}

// The waiter is told of everything else that ends a call, such as the loss of the connection. It is asked now
// and then, so that may take effect a little later.
std::optional<int> Line::Call(const Message& call, Waiter& waiter, const Deadline& deadline,
                              Changes& answer) {
   const std::string& entry = call.changes[0].path;
   AppendMessage(call, _output);
   Changes changes;
   do {
      Message update{};
      const int result = Ask(update, std::min(deadline, Deadline::After(LOOK_INTERVAL)));
      // After a look that timed out, `result` is 1 and `update` is still empty, so nothing is
      // added to `changes` below. A refusal comes as `result` 0 with a negative `update.result`,
      // and the smaller of the two is that error.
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
   } while (deadline.GetRest() > 0);
   return std::nullopt;
}

int Line::Ask(Message& answer, const Deadline& deadline) {
   const int result = Send(deadline);
   return result == 0 ? Receive(answer, deadline) : result;
}

int Line::Send(const Deadline& deadline) {
   while (_sent < _output.size()) {
      const ssize_t count =
         send(_socket.Get(), &_output[_sent], _output.size() - _sent, MSG_NOSIGNAL | MSG_DONTWAIT);
      if (count >= 0)
         _sent += count;
      else if (errno != EAGAIN)
         return DORN_TREE_GONE;
      else if (!Await(POLLOUT, deadline))
         return 1;
   }
   std::string().swap(_output);
   _sent = 0;
   return 0;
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
      if (_input.size() >= LENGTH_SIZE)
         ReserveText(_input, std::min<std::uint64_t>(PeekMessageSize(_input), MOST_MESSAGE_SIZE));
   }
   // More than one message may have come. Of 150 bytes that begin with a message of 100, 50 go
   // back to `_input` for the next Receive.
   const std::string input = std::exchange(_input, {});
   const std::size_t size = PeekMessageSize(input);
   _input = input.substr(size);
   return ReadMessage(std::string_view(input).substr(0, size), out) ? 0 : DORN_TREE_GONE;
}

// False when the time is over.
bool Line::Await(short event, const Deadline& deadline) {
   pollfd socket = {_socket.Get(), event, 0};
   const long long rest = std::min(deadline.GetRest(), Deadline::LONGEST_SLEEP);
   // Rounds up to poll's milliseconds: a rest of 1 gives 1, where 0 would end the wait early. An
   // interrupted poll gives -1, which counts as true, so the caller tries its socket again.
   return poll(&socket, 1, static_cast<int>((rest + 999) / 1000)) != 0;
}

}  // namespace Dorn
}  // namespace Lumarin
