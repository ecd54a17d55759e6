#pragma once

#include <atomic>

#include <boost/intrusive/list_hook.hpp>

#include "giving_way.h"

namespace Lumarin {
namespace Http {

class Connection;
class ConnectionOwner;

// What one connection has of what all clients need, and how its client gets on. When something runs short,
// giving_way.h decides by these figures which clients give way.
//
// The connection writes them under its own lock, and others read them without it. So requests don't wait for
// each other here: only connections that come or go, and those that find no room, take the lock of all
// claims.
class Claim : public boost::intrusive::list_base_hook<> {
public:
   // The memory of all claims together stays below the ceiling.
   Claim(Connection* connection, long long ceiling) : _connection(connection), _ceiling(ceiling) {}
   ~Claim();

   // From now on the connection may be asked to give way.
   void Begin();

   struct Figures {
      Turn turn;
      bool hasHungUp;
      bool keepsThread;   // of the pool, which waits for the client
      bool keepsSession;  // though nobody has logged in, and no thread works
      long long heldBytes;
      long long moved;  // bytes that have passed so far
   };
   void Update(const Figures& figures);

   // The connection has ended, but whoever works on its request still holds this much: until this object is
   // gone, or until AddEndedBytes makes it less.
   void End(long long heldBytes);
   void AddEndedBytes(long long bytes);

   // Whether its client has got on since `lastMove`, when it was stuck or had no request.
   bool HasGotOnSince(long long lastMove) const;

   // Makes connections give way until the memory of all is below the ceiling. Half as much again may be about
   // to be freed; beyond that, this one gives way itself if it holds a lot.
   void KeepCeiling();

   // Makes some give way, so that there is room for the next, or the memory of all is below the ceiling.
   // False when none does. `newcomers` of `service` wait for a descriptor; 0 if nobody knows how many.
   static bool MakeRoom(Shortage what, long long ceiling = 0, long long newcomers = 0,
                        const ConnectionOwner* service = nullptr);

private:
   struct Crowd;
   long long GetShare(Shortage what) const;

   Connection* const _connection;
   const long long _ceiling;
   long long _came = 0;
   long long _bytesThen = 0;  // that had passed at the last move
   long long _endedBytes = 0;
   std::atomic<long long> _bytes{0}, _lastMove{0}, _moveBefore{0};
   std::atomic<Turn> _turn{Turn::Client};
   std::atomic<bool> _hasHungUp{false}, _keepsThread{false}, _keepsSession{false};
};

}  // namespace Http
}  // namespace Lumarin
