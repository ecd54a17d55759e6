#pragma once

#include <mutex>

#include <tavor/server.h>

namespace Tavor {

// Stands before an activation's own response, so that every outcome passes the server's filters and only one
// gets through.
//
// Any thread may answer, also several at once: the first takes the call, and the others are dropped. Until
// then the responder holds the activation, which the filters need; afterwards it holds nothing. What fails on
// the way out is answered or logged here, and doesn't reach whoever answers.
class ActivationResponder : public virtual ActivationResponse, public Lumarin::ObjectImpl {
public:
   // The server is null when it has no filters: calls on many threads then need not count references to it.
   ActivationResponder(AdapterServer* server, Activation* activation);
   ~ActivationResponder() override;

   void SetDone(Any* result) override;
   void SetError(MethodFault* fault) override;
   void WhenGone(const Lumarin::Functor<void>& work) override;
   bool AddHeldBytes(long long bytes) override;

private:
   struct Call {
      Lumarin::Ref<Any> Filter(Any* outcome) const;
      void SendResult(Any* result) const;
      void SendFault(MethodFault* fault) const;

      Lumarin::Ref<AdapterServer> server;
      Lumarin::Ref<Activation> activation;
      Lumarin::Ref<ActivationResponse> response;
   };

   // False when another was first.
   bool Take(Call& out);
   // Null once the call is taken.
   Lumarin::Ref<ActivationResponse> GetResponse();

   std::mutex _lock;
   Call _call;  // guarded by _lock; empty once it is taken
};

// The fault that answers for the exception being handled. Logs those that are no fault.
Lumarin::Ref<MethodFault> GetFaultOfException(Activation* activation);

}  // namespace Tavor
