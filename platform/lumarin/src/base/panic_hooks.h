#pragma once

#include <atomic>
#include <string>
#include <vector>

// What a fatal stop asks of the components above it. Each slot is null until its component has something to
// tell: the logger sets its hook when a sink is installed, the threads theirs with the first state label.
// The slots are ready before any constructor runs. Hooks run on the stopping thread, once, and may throw.

namespace Lumarin {

// Hands the line to the log sink, at level Dump.
typedef void (*PanicLogHook)(const std::string& line);
extern std::atomic<PanicLogHook> panicLogHook;

// Adds the calling thread's state labels, the outermost first.
typedef void (*PanicStateHook)(std::vector<std::string>& labels);
extern std::atomic<PanicStateHook> panicStateHook;

}  // namespace Lumarin
