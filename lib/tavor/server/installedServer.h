#pragma once

#include <tavor/server.h>

namespace Tavor {

// The process-wide server, or null. Whoever uses it on a thread of the library holds it like this: a host
// that ends takes it away while calls are still running.
Lumarin::Ref<AdapterServer> HoldAdapterServer();

// Whether there is one that has neither validators nor filters. Then nobody needs to be asked about a read.
bool IsAdapterServerOpen();

}  // namespace Tavor
