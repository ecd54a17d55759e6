#pragma once

// Serves an object that lives elsewhere: each call, those that fetch properties too, goes on through a stub,
// and its result or fault comes back.
//
//    CreateStubBackedManagedObject("rack-2/device-7", stub, object);
//    server->RegisterManagedObject(object);
//
// Whoever may call the object here acts in the other process with the stub's session and all its rights.
// References in arguments and results pass as they are. Changes over there are not reported to clients that
// watch the object here. Nothing logs in again when the session over there ends or that host restarts.

#include <string>

#include <tavor/stub.h>

namespace TAVOR_PUBLIC Tavor {

// The object has the stub's type and is served as `moId`, which need not be the stub's id. It holds the stub,
// and never closes the stub's adapter.
void CreateStubBackedManagedObject(const std::string& moId, Stub* stub, Lumarin::Ref<ManagedObject>& out);

}  // namespace Tavor
