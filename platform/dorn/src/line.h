#pragma once

// A further socket of a guest, which carries one blocking call at a time. The thread that waits for the
// answer reads the socket itself. At the other end, a thread of the pool reads the call and runs it. So each
// call wakes only two threads.
//
// A line belongs to one thread at a time.

#include "listeners.h"
#include "message.h"
#include "unix_socket.h"

namespace Lumarin {
namespace Dorn {

class Line {
public:
   // `count` includes it while it lives.
   Line(FileDescriptor socket, std::atomic<int>& count) : _socket(std::move(socket)), _count(count) {
      ++_count;
   }
   Line(const Line&) = delete;
   ~Line() { --_count; }

   // Joins the connection that has the key. False when the tree's process doesn't want the line, or doesn't
   // reply in time.
   bool Join(Number key, const Deadline& deadline);

   // See DornDb::Call. The line can be used again only after a call that has brought an answer.
   std::optional<int> Call(const Message& call, Waiter& waiter, const Deadline& deadline, Changes& answer);

private:
   // Each of these gives 0, or 1 when the time is over and it may go on later, or DORN_TREE_GONE.
   int Ask(Message& answer, const Deadline& deadline);  // sends what is left of the output first
   int Send(const Deadline& deadline);
   int Receive(Message& out, const Deadline& deadline);
   bool Await(short event, const Deadline& deadline);

   const FileDescriptor _socket;
   std::atomic<int>& _count;
   std::string _output, _input;
   std::size_t _sent = 0;  // of _output
};

}  // namespace Dorn
}  // namespace Lumarin
