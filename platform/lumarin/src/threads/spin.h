#pragma once

namespace Lumarin {

// Tries for a moment, for a thread that would otherwise sleep until a lock is free. Most locks are held for
// less time than it takes to fall asleep and be woken.
template<class F>
bool SpinUntil(const F& isDone, int tries = 50, int pauses = 1) {
   for (int i = 0; i < tries; ++i) {
      if (isDone())
         return true;
      for (int j = 0; j < pauses; ++j)
         __builtin_ia32_pause();
   }
   return false;
}

}  // namespace Lumarin
