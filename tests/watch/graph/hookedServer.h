#pragma once

#include <functional>

#include "support/servedNetwork.h"

namespace Test {

// Finds the providers of a network, never in the moment between an object and its successor. A test can do
// something right after each look-up.
class HookedServer : public virtual Tavor::AdapterServer, public Lumarin::ObjectImpl {
public:
   explicit HookedServer(TestNetwork& network) : _network(network) {}

   void GetPropertyProvider(MoRef* reference, Ref<Tavor::PropertyProvider>& out) override {
      {
         const std::lock_guard<std::recursive_mutex> lock(_network.registration);
         _network.GetServer()->GetPropertyProvider(reference, out);
      }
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
