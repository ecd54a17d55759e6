#pragma once

// How a call lies in the tree, and what both adapters do with calls that nobody will answer.
//
// Below the adapter's path:
//
//    cmd/#N/op                          "invoke"
//    cmd/#N/op/invoke/in/moRef          the target
//    cmd/#N/op/invoke/in/method         its name in the type, not that on the wire
//    cmd/#N/op/invoke/in/args/#NAME     each argument that has a value
//    cmd/#N/op/invoke/out/#NAME         the result, if it has a value; of a task method always, as "#result"
//    cmd/#N/status                      "done" or "error"; unset while the call runs
//    cmd/#N/status/error/type           the name of the fault's type
//    cmd/#N/status/error/data/#fault
//    cmd/keepalive                      set to 1 now and then by adapters that wait for answers
//
// The request is one transaction, and so is the outcome. caller.cpp writes the one and reads the other;
// serverAdapter.cpp and dornResponse.cpp do the opposite. tests/database/entries_test.cpp holds each end
// against entries that are written by hand.

#include <string>
#include <vector>

#include <lumarin/log.h>

#include <tavor/managedType.h>
#include "dornWire.h"

namespace Tavor {

inline constexpr const char* CONNECTION_ERRORS = "/db/connection/#/lastError";
inline constexpr const char* TASK_RESULT = "#result";

// Throws `InvalidArgumentException` for what can't be an adapter's path.
void CheckAdapterPath(const std::string& path);
// Throws the same when calls can't be served there.
void DeclSchema(Lumarin::Dorn::DornSvc* svc, const std::string& adapterPath);

// The fault that tells a caller no details. The log has them.
Lumarin::Ref<MethodFault> MakeInternalError();

// Whether anything may stand below "out/".
bool HasResult(ManagedMethod* method);

bool CheckConnection(Lumarin::Dorn::DornSvc* svc, const std::string& connection);  // true when it is healthy

// For a notice about CONNECTION_ERRORS: calls `handle` for each connection that is not healthy. A database
// error is logged, and the others get their turn.
void ForEachLostConnection(Lumarin::Dorn::DornSvc* svc, DornUpdateInfo* records,
                           const Lumarin::Functor<void, const std::string&>& handle);

std::vector<std::string> ListCommands(Lumarin::Dorn::DornSvc* svc, const std::string& adapterPath);

// Gives `HostNotReachable` to those of the entries that have no status, which ends their callers' waits.
void FailOpenCommands(Lumarin::Dorn::DornSvc* svc, const std::vector<std::string>& entries);

}  // namespace Tavor
