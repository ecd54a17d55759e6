#pragma once

// Calls managed objects of this process through their stubs, as a client would: validators, filters and the
// session's identity all apply. Nothing is written or copied, so caller and method share the arguments and
// the result.
//
// With the default adapter server, a blocking call runs on the calling thread. The method sees its own
// activation, identity and request context, not those of its caller; only the locks that the caller holds
// stay held. Asynchronous calls run on the pool. Cancelling one ends it for the caller, with the
// `RequestCanceled` fault, while the method runs on.
//
// Any thread may use the adapter. After `Close`, calls under way go on and new ones throw
// `InvalidStateException`.

#include <lumarin/log.h>
#include <lumarin/session.h>

#include <tavor/server.h>
#include <tavor/stub.h>

namespace TAVOR_PUBLIC Tavor {

// All calls belong to `session`; for null the adapter makes one. With `closeSession`, closing the adapter
// closes the session; merely releasing it never does.
void CreateLocalMoAdapter(Lumarin::Service::Logger* logger, AdapterServer* server, Lumarin::Session* session,
                          bool closeSession, Lumarin::Ref<StubAdapter>& out);

}  // namespace Tavor
