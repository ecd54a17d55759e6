#pragma once

#include <tavor/server.h>

namespace Tavor {

// An adapter server with short ways for callers that can use them.
class DirectAdapterServer : public virtual AdapterServer {
public:
   // Runs the call on this thread, and returns when the method has returned; false when the call was refused
   // before it came to its object. For transports that are on a pool thread already and have nothing else to
   // do there: the way through the pool's queue takes longer than a short call. The caller holds no lock.
   virtual bool InvokeHere(Activation* activation) = 0;
   // `GetPropertyProvider`, but null where that throws: an exception takes longer than all the rest.
   virtual Lumarin::Ref<PropertyProvider> FindPropertyProvider(MoRef* reference) = 0;
};

// The same for any server, and null whatever is wrong with the object.
Lumarin::Ref<PropertyProvider> FindPropertyProvider(AdapterServer* server, MoRef* reference);

}  // namespace Tavor
