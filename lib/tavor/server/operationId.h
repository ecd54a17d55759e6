#pragma once

#include <string>

#include <tavor/requestContext.h>

namespace Tavor {

// What a call goes by in the log: the caller's own "operationID", or else a number that no other call has.
// The context may be null.
std::string MakeOperationId(RequestContext* context);

// While it lives, the thread's log lines carry the operation id.
class OperationIdScope {
public:
   explicit OperationIdScope(const std::string& id);
   OperationIdScope(const OperationIdScope&) = delete;
   ~OperationIdScope();

private:
   std::string _previous;
};

}  // namespace Tavor
