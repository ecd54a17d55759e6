#pragma once

#include <tavor/server.h>

namespace Tavor {

// An adapter server that can run a call on the calling thread.
//
// For transports that are on a pool thread already and have nothing else to do there: that spares the way
// through the pool's queue, which takes longer than a short call.
class DirectAdapterServer : public virtual AdapterServer {
public:
   // Returns when the method has returned; false when the call was refused before it came to its object. The
   // caller holds no lock.
   virtual bool InvokeHere(Activation* activation) = 0;
};

}  // namespace Tavor
