#pragma once

#include <boost/intrusive/list_hook.hpp>

#include "connection.h"

// What all connections of the process share, whichever service they belong to: descriptors, threads and
// memory. Each class here is one connection's claim on one of them.
//
// A connection may call them with its lock held. They call connections only with no lock of their own held.
namespace Lumarin {
namespace Http {

// A place in the row of connections that wait for a request, which go first when descriptors run out. The
// connection's lock guards it, and it leaves the row before it goes.
class IdlePlace : public boost::intrusive::list_base_hook<> {
public:
   explicit IdlePlace(Connection* connection) : _connection(connection) {}

   // Goes to the end of the row.
   void Enter(long long now);
   void Leave();
   bool IsIdleSince(long long time) const { return _isInRow && _since <= time; }

   // Closes the connection that has been idle longest. False when none has been idle for a second: the
   // request of such a one may be on its way.
   static bool CloseLongestIdle();

private:
   Connection* const _connection;
   long long _since = 0;  // changes under both locks
   bool _isInRow = false;
};

// The right of a pool thread to keep a connection between its requests. It belongs to that thread.
//
// There are only so many seats, so that a crowd of clients doesn't take a thread each. While one is taken,
// its connection is asked every few milliseconds whether the thread is overdue.
class KeeperSeat : public boost::intrusive::list_base_hook<> {
public:
   explicit KeeperSeat(Connection* connection) : _connection(connection) {}
   ~KeeperSeat();

   // Takes a seat, or stays on it. False when none is free, or the pool needs the thread.
   bool Take();

private:
   static void ScheduleLook();
   static void Look();

   Connection* const _connection;
   bool _isTaken = false;
};

// The memory that an unfinished request holds. The connection's lock guards it.
//
// All shares together stay below a ceiling. Its last quarter is left to small requests, so that ordinary
// calls get through while large ones are refused. No share counts for more than half of it: a request that
// the host's own limits allow is never too large by itself.
class MemoryShare {
public:
   ~MemoryShare() { Clear(); }

   // False, with the share as it was, when there is no room.
   bool Resize(long long bytes, long long ceiling);
   void Clear();

private:
   long long _bytes = 0;
};

}  // namespace Http
}  // namespace Lumarin
