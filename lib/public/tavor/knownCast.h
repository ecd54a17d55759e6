#pragma once

// Casts of served objects, on the way of every call. Hosts have no use for this header.
//
// A served object has a dozen virtual bases, and `dynamic_cast` takes longer to search them than a short call
// takes altogether. These search once for each class. They know a class by the address of its code, so a
// library stays loaded once its objects were served; its types are registered for good anyway.

#include <lumarin/object.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

namespace Detail {
// What `cast` gives for the object, which is not null.
void* CastLikeBefore(void* object, void* (*cast)(void*));

template<class T, class U>
void* CastDynamically(void* object) {
   return dynamic_cast<T*>(static_cast<U*>(object));
}
}  // namespace Detail

// As `dynamic_cast`.
template<class T, class U>
T* KnownCast(U* object) {
   return object ? static_cast<T*>(Detail::CastLikeBefore(object, Detail::CastDynamically<T, U>)) : nullptr;
}

// As `Lumarin::NarrowToType`.
template<class T, class U>
T* KnownNarrow(U* object) {
   T* narrowed = KnownCast<T>(object);
   return narrowed ? narrowed : Lumarin::NarrowToType<T>(object);
}

}  // namespace Tavor
