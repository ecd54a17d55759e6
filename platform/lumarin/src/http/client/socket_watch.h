#pragma once

#include <lumarin/object.h>

// Tells clients when their sockets have news, on one thread of its own.
//
// The loops of io_context.h wake for every byte that comes to a socket of theirs. A client's thread mostly
// waits for its answer itself, and a loop that wakes beside it would cost a third of the call. Here a socket
// can be left alone for a while.

namespace Lumarin {

class SocketListener : public virtual Object {
public:
   // Called again and again while there is news, so take it or change the interest. It is a hint: there may
   // be none, and it may come after UnwatchSocket. Only moves bytes, and throws nothing.
   virtual void OnSocketEvent() = 0;
};

// Each includes those before it.
enum class SocketInterest { Nothing, End, Input, Room };

// Holds the listener until UnwatchSocket, which comes before the socket is closed. Throws
// InternalErrorException when the system has no room.
void WatchSocket(int socket, SocketInterest interest, SocketListener* listener);
void ChangeSocketInterest(int socket, SocketInterest interest);
void UnwatchSocket(int socket);

}  // namespace Lumarin
