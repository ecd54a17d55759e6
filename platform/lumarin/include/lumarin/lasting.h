#pragma once

#include <new>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

// The one T of the process, made by the first call. It is never destroyed, since threads may need it while
// the process exits, and not on the heap: the first caller may have no memory left, or be unable to say so.
//
// T is a type that exists for this one object. With a `std::mutex`, others who ask for one would get the
// same. If T is hidden, each library has its own.
//
// What is made from arguments can't come from here: `static T& object = *new T(...)`.
template<class T>
T& GetLasting() {
   alignas(T) static char place[sizeof(T)];
   static T* const object = new (place) T;
   return *object;
}

}  // namespace Lumarin
