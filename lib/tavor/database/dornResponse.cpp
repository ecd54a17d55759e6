#include "dornResponse.h"

#include <lumarin/insist.h>

#include <qadel/core/faults.h>
#include "commands.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace {

using Lumarin::Insist;
using Lumarin::Ref;
using Lumarin::Dorn::DornSvc;
using Lumarin::Service::GetDefaultLogger;
using Lumarin::Service::Logger;

const char* const ENTRY_OF_INVOCATION = "../../";
const char* const UNWRITTEN = "Failed to write the outcome of command %1: %2";

// Bytes, for all calls that are under way: as much as for those over HTTP.
const long long MOST_HELD = sizeof(void*) == 4 ? 512 << 20 : 1024 << 20;
std::atomic<long long> allHeldBytes{0};

void PutResult(DornWire& wire, ManagedMethod* method, Any* result) {
   if (!HasResult(method))
      return;
   const DornCurrentPath out(wire, "out/");
   if (method->IsTask())
      wire.PutField(TASK_RESULT, method->GetTaskType(), result);
   else
      wire.PutNamed(method->GetResult(), result);
}

void SendFault(DornWire& wire, const std::string& invocationPath, MethodFault* fault) {
   const std::string entry = wire.GetAbsPath(invocationPath + ENTRY_OF_INVOCATION);
   DornTransaction transaction(wire);
   wire.PutFault(entry, fault);
   DornError::Check(Dorn_LocalArrayUnset(wire, entry.c_str(), 0));
   transaction.Commit();
}

bool TrySendFault(DornSvc* svc, const std::string& invocationPath, MethodFault* fault, Logger* logger) {
   try {
      DornWire wire(svc);
      SendFault(wire, invocationPath, fault);
      return true;
   } catch (const std::bad_alloc&) {
      throw;
   } catch (const DornError& error) {
      LUMARIN_LOG(logger, Logger::Error, UNWRITTEN, invocationPath, error.GetFullDescription());
   } catch (const std::exception& e) {
      LUMARIN_LOG(logger, Logger::Error, "Unexpected exception: %1", e.what());
   }
   return false;
}

}  // namespace

bool SendSomeFault(DornSvc* svc, const std::string& invocationPath, MethodFault* fault, Logger* logger) {
   try {
      if (TrySendFault(svc, invocationPath, fault, logger))
         return true;
   } catch (const std::bad_alloc&) {  // the plain one takes less
   }
   return TrySendFault(svc, invocationPath, MakeInternalError(), logger);
}

bool DornActivationResponse::AddHeldBytes(long long bytes) {
   const long long own = _heldBytes += bytes, all = allHeldBytes += bytes;
   if (all <= MOST_HELD || own > all / 2)
      return true;
   allHeldBytes -= _heldBytes.exchange(0);  // about to be freed, so that the others go on
   return false;
}

DornActivationResponse::~DornActivationResponse() {
   allHeldBytes -= _heldBytes;
   if (!_isAnswered)
      Insist([this] { SetError(MakeInternalError()); });
}

void DornActivationResponse::SetDone(Any* result) {
   const Lumarin::PerfCounter::ScopedTime time(_adapter->GetSetDoneMeter(), 1000);
   try {
      if (const Ref<DornSvc> svc = _adapter->GetSvc())
         SendResult(svc, result);
      _isAnswered = true;
   } catch (const DornError& error) {
      LUMARIN_LOG(GetDefaultLogger(), Logger::Error, UNWRITTEN, _invocationPath, error.GetFullDescription());
      ThrowSystemError("unknown internal error");
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(GetDefaultLogger(), Logger::Warning, "Failed to serialize result of method %1: %2",
                  _method->GetFullyQualifiedName(), e);
      ThrowSystemError("Failed to serialize result");
   }
}

void DornActivationResponse::SendResult(DornSvc* svc, Any* result) {
   DornWire wire(svc);
   DornError::Check(Dorn_SetCurrentPath(wire, _invocationPath.c_str()));
   DornTransaction transaction(wire);
   PutResult(wire, _method, result);
   const std::string entry = wire.GetAbsPath(ENTRY_OF_INVOCATION);
   wire[entry + "status/"] = "done";
   DornError::Check(Dorn_LocalArrayUnset(wire, entry.c_str(), 0));
   transaction.Commit();
}

void DornActivationResponse::SetError(MethodFault* fault) {
   _isAnswered = true;
   if (const Ref<DornSvc> svc = _adapter->GetSvc())
      Insist([&] { SendSomeFault(svc, _invocationPath, fault, GetDefaultLogger()); });
}

}  // namespace Tavor
