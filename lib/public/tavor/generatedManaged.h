#pragma once

// What the managed types that qadelc writes are made of: how calls pack their arguments into values, and how
// they get them out again. Hosts include the generated headers and have no other use for this one.

#include <tavor/array.h>
#include <tavor/box.h>
#include <tavor/managedType.h>
#include <tavor/stub.h>
#include <tavor/typeInfo.h>

namespace TAVOR_PUBLIC Tavor {

// An empty array in place of null.
template<class A>
Lumarin::Ref<A> UnboxArray(Any* value) {
   return value ? Lumarin::NarrowToType<A>(value) : new A;
}

// The argument for the parameter of this position and name. Throws `TypeMismatchException` when the call
// lacks it; but where T is a pointer, null is passed on.
template<class T>
T TakeArgument(const Lumarin::RefVector<Any>& args, size_t position, const char* parameter) {
   if (position >= args.size() || (!args[position] && !Unboxer<T>::TAKES_NULL))
      throw Lumarin::TypeMismatchException(std::string("Missing argument: ") + parameter);
   return Unbox<T>(args[position]);
}

[[noreturn]] void ThrowInvalidArgument(const char* parameter);

// The same for a parameter that is marked with "!": never null. The InvalidArgument fault tells the caller
// what is missing.
template<class T>
T DemandArgument(const Lumarin::RefVector<Any>& args, size_t position, const char* parameter) {
   if (position >= args.size() || !args[position])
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
