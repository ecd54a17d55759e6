#pragma once

#include <functional>

#include "support/servedNetwork.h"

namespace Test {

// Finds the providers of a network. A test can do something right after each look-up.
class HookedServer : public virtual Tavor::AdapterServer, public Lumarin::ObjectImpl {
public:
   explicit HookedServer(TestNetwork& network) : _network(network) {}

   void GetPropertyProvider(MoRef* reference, Ref<Tavor::PropertyProvider>& out) override {
      _network.GetServer()->GetPropertyProvider(reference, out);
      if (afterLookup)
         afterLookup(reference->GetId());
   }

   // The graph calls nothing else.
   void Invoke(Tavor::Activation*) override {}
   void Invoke_Task(Tavor::Activation*) override {}
   bool ValidateActivation(Tavor::Activation*) override { return false; }
   void FilterResponse(Tavor::Activation*, Any*, Ref<Any>&) override {}
   void AddActivationValidator(Tavor::ActivationValidator*) override {}
   void AddActivationResponseFilter(Tavor::ActivationResponseFilter*) override {}
   void RegisterManagedObject(Tavor::ManagedObject*) override {}
   void UnregisterManagedObject(Tavor::ManagedObject*) override {}

   std::function<void(const std::string& id)> afterLookup;

private:
   TestNetwork& _network;
};

}  // namespace Test
