#pragma once

#include "base/foreign_call.h"

namespace boost {
namespace asio {
class io_context;
}
}  // namespace boost

namespace Lumarin {

// An event loop for a new socket or timer. There are a few, each with a thread of its own, and they take
// turns. The threads only move bytes: whatever belongs to others is queued on the thread pool.
//
// The loops stay with the process that first asked for one. Throws InvalidStateException in its children.
//
// A loop survives what a handler throws. But then the handler's work is not done, and somebody may wait for
// it for ever. So a handler that can run out of memory ends its own connection when it does.
boost::asio::io_context& GetIoContext();

inline constexpr const char* LOOP_ERROR = "Unhandled exception in an event loop: %1";

// Says in the log what a loop has survived, from a pool thread: log sinks may block.
void ReportLoopError(const char* error, const char* format = LOOP_ERROR);

// Runs one step of an event loop, which goes on whatever the step throws. It does for a step under a lock
// too: the log sink may want that lock.
template<class F>
void RunLoopStep(const F& step, const char* format = LOOP_ERROR) {
   ContainExceptions(step, [format](const char* error) { ReportLoopError(error, format); });
}

}  // namespace Lumarin
