#pragma once

#include <tavor/server.h>

namespace Test {

// The base of servers that a host might put before the one that serves its objects. It hides that this one
// can run a call on its caller's thread, so every call goes through the pool.
class ForwardingServer : public virtual Tavor::AdapterServer, public Lumarin::ObjectImpl {
public:
   explicit ForwardingServer(AdapterServer* next) : _next(next) {}

   void Invoke(Tavor::Activation* call) override { _next->Invoke(call); }
   void Invoke_Task(Tavor::Activation* call) override { _next->Invoke_Task(call); }
   bool ValidateActivation(Tavor::Activation* call) override { return _next->ValidateActivation(call); }
   void FilterResponse(Tavor::Activation* call, Tavor::Any* in, Lumarin::Ref<Tavor::Any>& out) override {
      _next->FilterResponse(call, in, out);
   }
   void AddActivationValidator(Tavor::ActivationValidator* added) override {
      _next->AddActivationValidator(added);
   }
   void AddActivationResponseFilter(Tavor::ActivationResponseFilter* added) override {
      _next->AddActivationResponseFilter(added);
   }
   void GetPropertyProvider(Tavor::MoRef* object, Lumarin::Ref<Tavor::PropertyProvider>& out) override {
      _next->GetPropertyProvider(object, out);
   }
   void RegisterManagedObject(Tavor::ManagedObject* object) override { _next->RegisterManagedObject(object); }
   void UnregisterManagedObject(Tavor::ManagedObject* object) override {
      _next->UnregisterManagedObject(object);
   }

private:
   const Lumarin::Ref<AdapterServer> _next;
};

}  // namespace Test
