#include "commands.h"

#include <lumarin/panic.h>

#include <qadel/core/faults.h>

namespace Tavor {
namespace {

using Lumarin::Dorn::DornSvc;
using Lumarin::Service::Logger;

const char* const SOURCE = "lib/tavor/database/commands";

// Each adapter path leaves room for this, or a call there could not even be refused.
const std::string_view LONGEST_FIXED_PATH = "cmd/#18446744073709551615/status/error/data/#fault/";

enum TypeCode { INNER = 0, STRING = 1, INT = 2, CHOICE = 6 };
const int TOP_FLAGS = 1;
const int COMMAND_FLAGS = 7;

struct Declaration {
   int depth;
   const char* name;
   TypeCode typeCode;
   const char* defaultValue = nullptr;
};

// clang-format off
const Declaration SCHEMA[] = {
   {0, "cmd", INNER},
   {1,   "##", INNER},
   {2,     "op", CHOICE},
   {3,       "invoke", INNER},
   {4,         "in", INNER},
   {5,           "moRef", STRING},
   {5,           "method", STRING},
   {5,           "args", INNER},
   {6,             "#", STRING},
   {4,         "out", INNER},
   {5,           "#", STRING},
   {2,     "status", CHOICE},
   {3,       "done", INNER},
   {3,       "error", INNER},
   {4,         "type", STRING},
   {4,         "data", INNER},
   {5,           "#", STRING},
   {1,   "keepalive", INT, "0"},
};
// clang-format on

void CheckDeclared(int result, int line) {
   _DorndeclError(SOURCE, line, result);
   if (result == DORN_NOT_ALLOWED)
      throw Lumarin::InvalidArgumentException("a server adapter needs a tree of its own process");
   LUMARIN_ASSERT(result >= 0, "((ret) >= 0)", SOURCE);
}

void LogDornError(const DornError& error) {
   LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error, "Failed to end calls through dorn: %1",
               error.GetFullDescription());
}

}  // namespace

void CheckAdapterPath(const std::string& path) {
   if (path.empty() || path.front() != '/' || path.back() != '/' || path.size() >= DORN_PATH_SIZE ||
       path.find('\0') != std::string::npos)
      throw Lumarin::InvalidArgumentException(path);
}

void DeclSchema(DornSvc* svc, const std::string& adapterPath) {
   if (adapterPath.size() + LONGEST_FIXED_PATH.size() >= DORN_PATH_SIZE)
      throw Lumarin::InvalidArgumentException(adapterPath);
   DorndeclState state = {{}, 0, {TOP_FLAGS}, 0};
   adapterPath.copy(state.path, adapterPath.size());
   const char* previous = nullptr;
   for (const Declaration& node : SCHEMA) {
      if (node.depth > state.depth) {
         CheckDeclared(_DorndeclPushKey(&state, previous), __LINE__);
         state.flags[state.depth] = COMMAND_FLAGS;
      }
      while (node.depth < state.depth)
         CheckDeclared(_DorndeclPopKey(&state), __LINE__);
      CheckDeclared(_DorndeclTuple(svc->GetDb(), &state, node.name, state.flags[state.depth], node.typeCode,
                                   node.defaultValue),
                    __LINE__);
      previous = node.name;
   }
   while (state.depth > 0)
      CheckDeclared(_DorndeclPopKey(&state), __LINE__);
}

Lumarin::Ref<MethodFault> MakeInternalError() {
   return new Fault::SystemError("internal error");
}

bool HasResult(ManagedMethod* method) {
   return method->IsTask() || (method->GetResult() != nullptr && method->GetResult()->GetType() != nullptr);
}

bool CheckConnection(DornSvc* svc, const std::string& connection) {
   const DornContext context(svc->GetDb());
   try {
      return context.IsSet(connection) && static_cast<int>(context[connection + "lastError/"]) == 0;
   } catch (const DornGetError& error) {
      if (error.GetCode() != DORN_NO_NUMBER)
         throw;
      return false;  // it has just gone, or has written something that is not 0
   }
}

void ForEachLostConnection(DornSvc* svc, DornUpdateInfo* records,
                           const Lumarin::Functor<void, const std::string&>& handle) {
   LUMARIN_ASSERT(records != nullptr, "update != __null", SOURCE);
   for (; records != nullptr; records = records->next) {
      LUMARIN_ASSERT(Dorn_CheckPath(nullptr, records->path.c_str(), CONNECTION_ERRORS),
                     "Dorn_CheckPath(__null, update->path, \"/db/connection/#/lastError/\")", SOURCE);
      try {
         char connection[DORN_PATH_SIZE];
         DornError::Check(DornUtil_GetParentPath(records->path.c_str(), connection));
         if (!CheckConnection(svc, connection))
            handle(connection);
      } catch (const DornError& error) {
         LogDornError(error);
      }
   }
}

std::vector<std::string> ListCommands(DornSvc* svc, const std::string& adapterPath) {
   const DornContext context(svc->GetDb());
   const DornCurrentPath current(context, adapterPath);
   std::vector<std::string> entries;
   char child[DORN_PATH_SIZE] = "cmd/##";
   while (DornError::Check(Dorn_GetNextSibling(context, child, child)) == 0)
      if (DornUtil_IsPathArrayIndex(child))
         entries.push_back(context.GetAbsPath(child));
   return entries;
}

// An entry that has vanished meanwhile drops the fault.
void FailOpenCommands(DornSvc* svc, const std::vector<std::string>& entries) {
   const Lumarin::Ref<MethodFault> fault(new Fault::HostNotReachable());
   DornWire wire(svc);
   for (const std::string& entry : entries) {
      try {
         DornTransaction transaction(wire);
         if (!wire.IsSet(entry + "status"))
            wire.PutFault(entry, fault);
         transaction.Commit();
      } catch (const DornError& error) {
         LogDornError(error);
      }
   }
}

}  // namespace Tavor
