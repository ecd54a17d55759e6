#pragma once

namespace Lumarin {

// For who is about to fall asleep over a lock: most are held for less time than that takes, and to be woken.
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
