#pragma once

#include <tavor/server.h>

namespace Tavor {

// Makes an activation, or none, the thread's current one while it lives, and then the one from before.
class ActivationScope {
public:
   explicit ActivationScope(Activation* activation) : _previous(GetCurrentActivation()) {
      SetCurrentActivation(activation);
   }
   ActivationScope(const ActivationScope&) = delete;
   ~ActivationScope() { SetCurrentActivation(_previous); }

private:
   const Lumarin::Ref<Activation> _previous;
};

}  // namespace Tavor
