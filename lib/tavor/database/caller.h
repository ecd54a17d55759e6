#pragma once

// The client's half of the protocol in commands.h: writes a call as an entry, and reads its outcome.

#include <set>

#include <lumarin/log.h>

#include <tavor/managedType.h>
#include "dornWire.h"

namespace Tavor {

// The wire of a call. It never waits for the server's process, which may have stopped.
class CallWire : public DornWire {
public:
   explicit CallWire(Lumarin::Dorn::DornSvc* svc);
};

// What a stub adapter gives up when it is terminated. Each call holds it from its start to its end, so no
// call loses the database while it runs. It doesn't change, and any thread may use it.
class DornCaller : public Lumarin::ObjectImpl {
public:
   DornCaller(Lumarin::Service::Logger* logger, Lumarin::Dorn::DornSvc* svc, const std::string& path);

   // Writes the call into the wire's transaction, and returns its entry. Throws `DornError`, and the fault
   // `InvalidRequest` when a required argument is missing.
   std::string StartInvokeInt(DornWire& wire, MoRef* target, ManagedMethod* method,
                              const Lumarin::RefVector<Any>& args) const;

   // Gives the result or else a fault, and removes the entry. Without an outcome it throws the fault
   // `HostNotReachable` and leaves the entry.
   void CompleteInvoke(DornWire& wire, const std::string& entry, ManagedMethod* method,
                       Lumarin::Ref<Any>& result, Lumarin::Ref<MethodFault>& fault) const;

   void KeepAlive() const;  // logs its failure

   // Drops the connections, and ends the calls that they have made. It looks at all calls.
   void EndCallsOf(const std::set<std::string>& connections) const;

   const Lumarin::Ref<Lumarin::Service::Logger> logger;
   const Lumarin::Ref<Lumarin::Dorn::DornSvc> svc;
   const Lumarin::Ref<Lumarin::Dorn::DornCallbackRegistry> registry;
   const std::string path;
};

// What a caller gets for an error of the database.
Lumarin::Ref<MethodFault> GetFaultOfDornError(const DornError& error);

// Logs a blocking call that ended in a fault, with its arguments but for their secrets.
void DumpFailedCall(MoRef* target, ManagedMethod* method, const Lumarin::RefVector<Any>& args,
                    MethodFault* fault);

}  // namespace Tavor
