#pragma once

// The request context that a thread adds to all its calls.

#include <tavor/stub.h>

namespace Tavor {

// Null when the thread has none.
RequestContext* FindThreadContext();

// The thread has no context while it lives, and then the one that it had.
class NoThreadContextScope {
public:
   NoThreadContextScope();
   NoThreadContextScope(const NoThreadContextScope&) = delete;
   ~NoThreadContextScope();

private:
   const Lumarin::Ref<RequestContext> _hidden;
};

}  // namespace Tavor
