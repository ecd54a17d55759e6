#include "caller.h"

#include <algorithm>

#include <lumarin/panic.h>

#include <qadel/core/faults.h>
#include <tavor/printValue.h>
#include <tavor/simpleText.h>
#include "commands.h"
#include "tavor/serialize/secrets.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::RefVector;
using Lumarin::Dorn::DornCallbackRegistry;
using Lumarin::Dorn::DornSvc;
using Lumarin::Service::Logger;

const char* const SOURCE = "lib/tavor/database/caller";

const int UNREACHABLE_CODES[] = {DORN_TREE_GONE, -33, -32, -31, DORN_NOT_SERVED};

Ref<DornCallbackRegistry> GetRegistry(DornSvc* svc) {
   Ref<DornCallbackRegistry> registry;
   svc->GetCallbackRegistry(registry);
   return registry;
}

// The current path of these two is the entry's "op/invoke/".
void PutParameters(DornWire& wire, MoRef* target, ManagedMethod* method, const RefVector<Any>& args) {
   wire.PutMoRef("in/moRef", target);
   wire["in/method"] = method->GetName();
   RefVector<DataField> parameters;
   method->GetParameters(parameters);
   LUMARIN_ASSERT(parameters.size() == args.size(), "params.size() == args.size()", SOURCE);
   const DornCurrentPath current(wire, "in/args/");
   for (std::size_t i = 0; i < args.size(); i++)
      wire.PutNamed(parameters[i], args[i]);
}

void GetResult(DornWire& wire, ManagedMethod* method, Ref<Any>& result) {
   if (!HasResult(method))
      return;
   const DornCurrentPath out(wire, "out/");
   if (method->IsTask())
      wire.GetField(TASK_RESULT, method->GetTaskType(), result);
   else
      wire.GetResult(method->GetResult(), result);
}

// Never null: that would be taken for success.
Ref<MethodFault> GetFault(DornWire& wire, const std::string& entry) {
   const DornCurrentPath current(wire, entry + "status/error/");
   const std::string typeName = wire["type"];
   Ref<Any> value;
   try {
      wire.GetField("data/#fault", GetTypeMap()->GetType(typeName), value);
      if (value == nullptr)
         throw Lumarin::TypeMismatchException(typeName);
      return Lumarin::NarrowToType<MethodFault>(value);
   } catch (const Lumarin::TypeMismatchException& e) {
      return new Fault::InvalidType(PropertyPath(value != nullptr ? value->_GetType()->GetName() : e.what()));
   }
}

// PrintValue gives the same text as FormatObject, but for null, and never throws.
std::string ShowArgument(DataField* parameter, Any* value) {
   if (IsSecretField(parameter))
      return std::string(NOT_SHOWN) + '\n';
   return value != nullptr ? Lumarin::PrintFormatter::PrintToString(PrintValue(value, MOST_SHOWN))
                           : FormatObject(nullptr, F_HIDE_SECRETS);
}

}  // namespace

CallWire::CallWire(DornSvc* svc) : DornWire(svc) {
   DornError::Check(Dorn_SetCtxAsync(*this));
}

DornCaller::DornCaller(Logger* logger, DornSvc* svc, const std::string& path)
   : logger(logger), svc(svc), registry(GetRegistry(svc)), path(path) {}

std::string DornCaller::StartInvokeInt(DornWire& wire, MoRef* target, ManagedMethod* method,
                                       const RefVector<Any>& args) const {
   LUMARIN_ASSERT(method != nullptr, "method != __null", SOURCE);
   char made[DORN_PATH_SIZE];
   DornError::Check(Dorn_NewArrayIndex(wire, (path + "cmd/##/").c_str(), made));
   const std::string entry = made;  // absolute, like all that the database gives
   wire[entry + "op"] = "invoke";
   try {
      const DornCurrentPath current(wire, entry + "op/invoke/");
      PutParameters(wire, target, method, args);
   } catch (const Lumarin::NotInitializedException& e) {
      LUMARIN_LOG(logger, Logger::Error, "PutParameters failed: %1", e);
      ThrowInvalidRequest("");
   }
   return entry;
}

void DornCaller::CompleteInvoke(DornWire& wire, const std::string& entry, ManagedMethod* method,
                                Ref<Any>& result, Ref<MethodFault>& fault) const {
   const std::string status = wire[entry + "status/"];
   if (status == "error") {
      fault = GetFault(wire, entry);
   } else if (status == "done") {
      try {
         const DornCurrentPath current(wire, entry + "op/invoke/");
         GetResult(wire, method, result);
      } catch (const DornError& error) {
         LUMARIN_LOG(logger, Logger::Error, "GetResult failed: DornError %1", error.GetFullDescription());
         fault = new Fault::SystemError("Internal error");
      } catch (const Lumarin::Exception& e) {
         LUMARIN_LOG(logger, Logger::Error, "GetResult failed: %1", e);
         fault = new Fault::SystemError("Internal error");
      }
   }
   // Also when the entry has gone while it was read: half an outcome looks like a whole one.
   if (!wire.IsSet(entry + "status/") || (status != "error" && status != "done"))
      throw Fault::HostNotReachable::Exception(new Fault::HostNotReachable());
   DornError::Check(Dorn_LocalArrayUnset(wire, entry.c_str(), 1));
}

void DornCaller::KeepAlive() const {
   try {
      const DornWire wire(svc);
      wire[path + "cmd/keepalive"] = 1;
   } catch (const DornError& error) {
      LUMARIN_LOG(logger, Logger::Verbose, "dorn keepalive failed for %1: %2", path,
                  error.GetFullDescription());
   }
}

void DornCaller::EndCallsOf(const std::set<std::string>& connections) const {
   std::vector<std::string> entries;
   for (std::string& entry : ListCommands(svc, path)) {
      char publisher[DORN_PATH_SIZE];
      if (DornError::Check(Dorn_GetPubConnection(svc->GetDb(), entry.c_str(), publisher)) == 0 &&
          connections.count(publisher) != 0)
         entries.push_back(std::move(entry));
   }
   for (const std::string& connection : connections)
      DornError::Check(Dorn_RemoveConnection(svc->GetDb(), connection.c_str()));
   FailOpenCommands(svc, entries);
}

Ref<MethodFault> GetFaultOfDornError(const DornError& error) {
   if (std::count(std::begin(UNREACHABLE_CODES), std::end(UNREACHABLE_CODES), error.GetCode()) != 0)
      return new Fault::HostNotReachable();
   return MakeInternalError();
}

// There is one argument for each parameter, or the call would not have been written.
void DumpFailedCall(MoRef* target, ManagedMethod* method, const RefVector<Any>& args, MethodFault* fault) {
   const bool isCanceled = dynamic_cast<Fault::RequestCanceled*>(fault) != nullptr;
   const Logger::LogLevel level = isCanceled ? Logger::Verbose : Logger::Warning;
   const char* const outcome = isCanceled ? "CANCELED" : "FAILED";
   Logger* logger = Lumarin::Service::GetDefaultLogger();
   LUMARIN_LOG(logger, level, "Calling [%1] on [%2] gave the fault %3", method->GetName(), target,
               fault->_GetType()->GetName());
   LUMARIN_LOG(logger, level, "============BEGIN %1 METHOD CALL DUMP============", outcome);
   LUMARIN_LOG(logger, level, "Invoking [%1] on [%2]", method->GetName(), target);
   RefVector<DataField> parameters;
   method->GetParameters(parameters);
   for (std::size_t i = 0; i < args.size(); i++)
      LUMARIN_LOG(logger, level, "Arg %1:\n%2", parameters[i]->GetName(),
                  ShowArgument(parameters[i], args[i]));
   if (fault->GetMsg().empty())
      LUMARIN_LOG(logger, level, "Fault has an empty message");
   else
      LUMARIN_LOG(logger, level, "Fault Msg: \"%1\"", fault->GetMsg());
   LUMARIN_LOG(logger, level, "============END %1 METHOD CALL DUMP============", outcome);
}

}  // namespace Tavor
