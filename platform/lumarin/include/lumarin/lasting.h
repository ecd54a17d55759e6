#pragma once

#include <new>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

// The one T of the process, made by the first call. It is never destroyed, since threads may need it while
// the process exits. If the first caller has no memory left, it finds a place all the same.
//
// It lies on the heap, since fork() copies the heap first and the libraries' data last. A thread that changes
// something on the heap meanwhile has to wait. If it held a lock in the data, the child would get that
// locked, for ever.
//
// T is a type that exists for this one object. With a `std::mutex`, others who ask for one would get the
// same. If T is hidden, each library has its own.
//
// What is made from arguments can't come from here: `static T& object = *new T(...)`.
template<class T>
T& GetLasting() {
   alignas(T) static char place[sizeof(T)];
   static void* const memory = ::operator new(sizeof(T), std::align_val_t(alignof(T)), std::nothrow);
   static T* const object = new (memory ? memory : place) T();
   return *object;
}

}  // namespace Lumarin
