#pragma once

#include <functional>

#include "support/forwardingServer.h"
#include "support/servedNetwork.h"

namespace Test {

// Finds the providers of a network. A test can do something right after each look-up.
class HookedServer : public ForwardingServer {
public:
   explicit HookedServer(TestNetwork& network) : ForwardingServer(network.GetServer()) {}

   void GetPropertyProvider(MoRef* reference, Ref<Tavor::PropertyProvider>& out) override {
      ForwardingServer::GetPropertyProvider(reference, out);
      if (afterLookup)
         afterLookup(reference->GetId());
   }

   std::function<void(const std::string& id)> afterLookup;
};

}  // namespace Test
