#pragma once

#include <new>

namespace Lumarin {

// The one T of the process. It is never destroyed, since threads may need it while the process exits, and not
// on the heap: who first asks for it may have no memory left, or be unable to say so.
template<class T>
T& GetLasting() {
   alignas(T) static char place[sizeof(T)];
   static T* const object = new (place) T;
   return *object;
}

}  // namespace Lumarin
