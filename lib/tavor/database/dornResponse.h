#pragma once

// Writes the outcome of a served call into its command entry, in one transaction, from any thread.
//
// It throws only faults. Once the adapter has stopped it writes nothing: the caller has had its answer then.
// A response that is released without an answer tells the caller that the call failed, or the caller might
// wait for ever.

#include <atomic>

#include <lumarin/log.h>
#include <lumarin/stats.h>

#include <tavor/server.h>
#include "dornWire.h"

namespace Tavor {

// What responses need of their adapter.
class DornOutlet : public virtual Lumarin::Object {
public:
   virtual Lumarin::Ref<Lumarin::Dorn::DornSvc> GetSvc() = 0;  // null once it has stopped
   virtual Lumarin::PerfCounter::MeterAccumulator* GetSetDoneMeter() = 0;
};

class DornActivationResponse final : public virtual ActivationResponse, public Lumarin::ObjectImpl {
public:
   // `invocationPath` is the entry's "op/invoke/".
   DornActivationResponse(DornOutlet* adapter, const std::string& invocationPath, ManagedMethod* method)
      : _adapter(adapter), _invocationPath(invocationPath), _method(method) {}
   ~DornActivationResponse() override;

   // Throws a `SystemError` when the result can't be written; that is then the outcome to set.
   void SetDone(Any* result) override;
   void SetError(MethodFault* fault) override;
   // False when the calls under way hold too much together. A call that holds more than half of it all may go
   // on.
   bool AddHeldBytes(long long bytes) override;

private:
   void SendResult(Lumarin::Dorn::DornSvc* svc, Any* result);

   const Lumarin::Ref<DornOutlet> _adapter;
   const std::string _invocationPath;
   const Lumarin::Ref<ManagedMethod> _method;
   std::atomic<bool> _isAnswered{false};
   std::atomic<long long> _heldBytes{0};
};

// Writes the outcome of a command that has failed. When the fault can't be written, that is logged, and an
// internal error takes its place. Throws `bad_alloc` when there is no memory for either. False when the
// second one can't be written either: the caller may wait for ever.
bool SendSomeFault(Lumarin::Dorn::DornSvc* svc, const std::string& invocationPath, MethodFault* fault,
                   Lumarin::Service::Logger* logger);

}  // namespace Tavor
