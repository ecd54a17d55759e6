#pragma once

#include "tavor/server/activationScope.h"

namespace Tavor {

// While it lives, the thread works for a session, though no method is called: validators and the host's
// callbacks ask the current activation who is reading.
class WebCall : private ActivationScope {
public:
   WebCall(Lumarin::Session* session, Version* version)
      : ActivationScope(Lumarin::Ref<Activation>(
           new Activation(nullptr, nullptr, {}, session, nullptr, nullptr, version))) {}
};

}  // namespace Tavor
