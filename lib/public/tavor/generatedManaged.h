#pragma once

// What the managed types that qadelc writes are made of: how calls pack their arguments into values, and how
// they get them out again. Hosts include the generated headers and have no other use for this one.

#include <type_traits>

#include <tavor/array.h>
#include <tavor/managedType.h>
#include <tavor/stub.h>
#include <tavor/typeInfo.h>

namespace TAVOR_PUBLIC Tavor {

// A value as an argument or result of a call.
template<class T>
Lumarin::Ref<Any> Box(const T& value) {
   if constexpr (std::is_pointer_v<T>)
      return value;
   else
      return new Primitive<T>(value);
}
template<class T>
Lumarin::Ref<Any> Box(const Lumarin::Optional<T>& value) {
   return value.IsSet() ? Box(value.Get()) : nullptr;
}

// The other way round: T is what Box took. A value of another class throws `TypeMismatchException`, and so
// does null where T has no way to say "none".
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

template<class T>
T Unbox(Any* value) {
   return Unboxer<T>::Unbox(value);
}

// An empty array in place of null.
template<class A>
Lumarin::Ref<A> UnboxArray(Any* value) {
   return value ? Lumarin::NarrowToType<A>(value) : new A;
}

// Whether a dispatched call lacks an argument that its parameter cannot do without.
template<class T>
bool IsArgumentMissing(const Lumarin::RefVector<Any>& args, size_t position) {
   return position >= args.size() || (!args[position] && !Unboxer<T>::TAKES_NULL);
}

// The argument for the parameter of this position and name. Without it, the first form throws
// `TypeMismatchException`, the second the InvalidArgument fault, which tells the caller the name.
template<class T>
T TakeArgument(const Lumarin::RefVector<Any>& args, size_t position, const char* parameter) {
   if (IsArgumentMissing<T>(args, position))
      throw Lumarin::TypeMismatchException(std::string("Missing argument: ") + parameter);
   return Unbox<T>(args[position]);
}

[[noreturn]] void ThrowInvalidArgument(const char* parameter);

template<class T>
T DemandArgument(const Lumarin::RefVector<Any>& args, size_t position, const char* parameter) {
   if (IsArgumentMissing<T>(args, position))
      ThrowInvalidArgument(parameter);
   return Unbox<T>(args[position]);
}

template<class T>
Stub* NewStub(const std::string& moId, StubAdapter* adapter, RequestContext* context) {
   return new T(moId, adapter, context);
}

// Calls a method through a stub.
template<class... Args>
Lumarin::Ref<Any> CallMethod(Stub* stub, ManagedMethod* method, const Args&... values) {
   Lumarin::RefVector<Any> args = {Box(values)...};
   Lumarin::Ref<Any> result;
   stub->_Invoke_Task(method, args, result);
   return result;
}
template<class... Args>
void StartMethod(Stub* stub, ManagedMethod* method, const InvokeCompletion& completion,
                 Lumarin::Ref<Lumarin::System::ScheduledItem>& item, const Args&... values) {
   Lumarin::RefVector<Any> args = {Box(values)...};
   stub->_StartInvoke_Task(method, args, completion, item);
}

}  // namespace Tavor
