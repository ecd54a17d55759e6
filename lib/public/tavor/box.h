#pragma once

// Plain C++ values where a value of any type stands, and back:
//
//    setting->SetValue(Box(8080));
//    int port = Unbox<int>(setting->GetValue());

#include <string>
#include <type_traits>

#include <lumarin/exception.h>

#include <tavor/Primitive.h>

namespace TAVOR_PUBLIC Tavor {

// Primitives and enumerations go into a `Primitive`; what is a value already stays itself; an unset optional
// gives null.
template<class T>
Lumarin::Ref<Any> Box(T value) {
   if constexpr (std::is_convertible_v<T, Lumarin::Ref<Any>>)
      return value;
   else
      return new Primitive<T>(std::move(value));
}
inline Lumarin::Ref<Any> Box(const char* text) {
   return Box(std::string(text));
}
template<class T>
Lumarin::Ref<Any> Box(const Lumarin::Optional<T>& value) {
   return value.IsSet() ? Box(value.Get()) : nullptr;
}

template<class T>
struct Unboxer {
   static constexpr bool TAKES_NULL = std::is_pointer_v<T>;

   static T Unbox(Any* value) {
      if constexpr (std::is_pointer_v<T>)
         return Lumarin::NarrowToType<std::remove_pointer_t<T>>(value);
      else if (Primitive<T>* box = Lumarin::NarrowToType<Primitive<T>>(value))
         return box->GetValue();
      else
         throw Lumarin::TypeMismatchException(GetType<T>()->GetName());
   }
};
template<class T>
struct Unboxer<Lumarin::Optional<T>> {
   static constexpr bool TAKES_NULL = true;

   static Lumarin::Optional<T> Unbox(Any* value) {
      return value ? Lumarin::Optional<T>(Unboxer<T>::Unbox(value)) : Lumarin::Optional<T>();
   }
};

// The other way round: T is a primitive type, an `Optional` of one, or a pointer, which is borrowed. A value
// of another class throws `TypeMismatchException`, and so does null where T has no way to say "none".
template<class T>
T Unbox(Any* value) {
   return Unboxer<T>::Unbox(value);
}

}  // namespace Tavor
