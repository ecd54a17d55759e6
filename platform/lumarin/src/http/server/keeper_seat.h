#pragma once

#include <boost/intrusive/list_hook.hpp>

namespace Lumarin {
namespace Http {

class Connection;

// The right of a pool thread to keep a connection between its requests. It belongs to that thread.
//
// The seats are few, so that a crowd of clients doesn't take a thread each. While one is taken,
// its connection is asked every few milliseconds whether the thread is overdue.
class KeeperSeat : public boost::intrusive::list_base_hook<> {
public:
   explicit KeeperSeat(Connection* connection) : _connection(connection) {}
   ~KeeperSeat();

   // Takes a seat, or stays on it. False when none is free, or the pool needs the thread. The connection's
   // lock may be held.
   bool Take();

private:
   static void ScheduleLook();
   static void Look();

   Connection* const _connection;
   bool _isTaken = false;
};

}  // namespace Http
}  // namespace Lumarin
