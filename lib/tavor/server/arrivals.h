#pragma once

// Objects that somebody looked for in vain, and the listeners that want to hear when they come.
//
// First wait, then look once more: whoever finds nothing then is told. Any thread may call; no lock is held
// while a listener is told.

#include <string>

#include <tavor/propertyProvider.h>

namespace Tavor {

// The listener hears of it once, as of a change, when an object with this id is registered with a server.
void AwaitObject(const std::string& id, ChangeListener* listener);
void StopAwaitingObject(const std::string& id, ChangeListener* listener);

// It can be found from now on.
void AnnounceObject(MoRef* object);

}  // namespace Tavor
