#pragma once

#include <typeinfo>

namespace Lumarin {

// The object as a T, if that is its very class; else null. Every call asks, and the complete object is found
// many times as fast as a base on the way to it.
template<class T, class Base>
T* CastToFinalClass(Base* object) {
   const bool isOne = object && typeid(*object) == typeid(T);
   return isOne ? static_cast<T*>(dynamic_cast<void*>(object)) : nullptr;
}

}  // namespace Lumarin
