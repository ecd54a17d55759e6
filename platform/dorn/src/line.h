#pragma once

// A guest's further socket, which carries one blocking call at a time. The thread that waits for the answer
// reads it itself, and at the other end a thread of the pool reads the call and runs it. So each call wakes
// two threads.
//
// It belongs to one thread at a time.

#include "listeners.h"
#include "message.h"
#include "unix_socket.h"

namespace Lumarin {
namespace Dorn {

class Line {
public:
   // Counts itself while it lives.
   Line(FileDescriptor socket, std::atomic<int>& count) : _socket(std::move(socket)), _count(count) {
      ++_count;
   }
   Line(const Line&) = delete;
   ~Line() { --_count; }

   // Makes it one of the connection that has the key. False when the tree's process doesn't want it, or says
   // nothing in time.
   bool Join(Number key, const Deadline& deadline);

   // See DornDb::Call. Afterwards only a line that has brought an answer can be used again.
   std::optional<int> Call(const Message& call, Waiter& waiter, const Deadline& deadline, Changes& answer);

private:
   // Each gives 0, 1 when the time is over and it may go on later, or DORN_TREE_GONE.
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
