#pragma once

#include <atomic>

#include <boost/intrusive/list_hook.hpp>

#include "connection.h"

namespace Lumarin {
namespace Http {

// What one connection has of what all clients need: a descriptor, and memory. When either runs out, the
// connection gives way whose client has been stuck longest.
//
// A client is stuck from when the server begins to wait for it, until it has moved another kilobyte: a byte
// now and then keeps nothing. While a large request waits for its answer, its client counts as stuck too.
// What an ordinary one holds is not worth counting, however long it waits.
//
// The connection's lock guards a claim. What makes others give way is called without any connection's lock.
inline const char DESCRIPTORS[] = "file descriptors";
inline const char MEMORY[] = "memory for clients";

class Claim : public boost::intrusive::list_base_hook<boost::intrusive::tag<struct ForDescriptor>>,
              public boost::intrusive::list_base_hook<boost::intrusive::tag<struct ForMemory>>,
              public boost::intrusive::list_base_hook<boost::intrusive::tag<struct Waiting>> {
public:
   // The memory of all claims together stays below the ceiling. None counts for more than half of it: what
   // the host's own limits allow is never too large by itself.
   Claim(Connection* connection, long long ceiling);
   ~Claim();

   enum class Awaits { Nothing, Client, LongAnswer };

   // Says what the connection holds from now on. `moved` is how many bytes have passed through it so far.
   void Update(Awaits awaits, long long heldBytes, long long moved);

   // The connection has ended, but who works on its request holds so much until this object is gone.
   void End(long long heldBytes);

   // Whether it has to give way, and its client hasn't moved since that was decided.
   bool IsForfeited() const { return _isForfeited; }

   // Makes connections give way until the memory of all is below the ceiling. While no client is stuck this
   // one does so itself, unless it holds little: else large requests would drive each other out for ever. It
   // also does while ended connections still hold a lot: to end more of them would free nothing soon.
   void KeepCeiling();

   // Make the one give way that has been stuck longest. False when none has been for a second: what its
   // client is to send may be on its way.
   static bool FreeDescriptor();
   static bool FreeMemory();  // when the system gives none, though the ceiling isn't reached

   // The last resort when descriptors run out: the request gives way that has waited longest for its answer.
   // Not while new clients come in: each of them gives way before it, as soon as it has been stuck for a
   // second.
   static bool FreeLongAnswer();

private:
   struct Rows;
   static Rows& GetRows();
   template<class Row>
   static bool FreeFirst(Row& row, const char* shortage);

   Rows& _rows;
   Connection* const _connection;
   const long long _ceiling;
   bool _isEmpty = true;  // what the last update said

   // These change under the rows' lock too.
   std::atomic<bool> _isForfeited{false};
   long long _bytes = 0;
   long long _endedBytes = 0;
   long long _stuckSince = 0;
   long long _movedBefore = 0;
};

}  // namespace Http
}  // namespace Lumarin
