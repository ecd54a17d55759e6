#pragma once

#include <functional>

#include <lumarin/object.h>
#include <lumarin/panic.h>

// Calls that are kept for later: work items, completions, listeners.
//
// A Functor is a value. A copy has its own copy of the callable, and whatever is bound to it is released when
// the functor is cleared or destroyed. Several threads may call one functor at once
// if the callable allows it.

namespace LUMARIN_PUBLIC Lumarin {

namespace Detail {
// Callables of other libraries may be empty; a functor made from such a one is empty too.
template<class F>
auto IsEmptyCallable(const F& callable, int) -> decltype(static_cast<bool>(callable.empty())) {
   return callable.empty();
}
template<class F>
bool IsEmptyCallable(const F&, long) {
   return false;
}
}  // namespace Detail

template<class R, class... A>
class Functor {
public:
   Functor() {}
   Functor(const Functor& other) : _call(other._call) {}
   Functor(Functor&& other) noexcept { _call.swap(other._call); }
   template<class F, class = std::enable_if_t<!std::is_same_v<std::decay_t<F>, Functor>>>
   Functor(F callable) {
      if (!Detail::IsEmptyCallable(callable, 0))
         _call = std::move(callable);
   }
   Functor& operator=(Functor other) noexcept {
      _call.swap(other._call);
      return *this;
   }

   // Calling an empty functor is a fatal stop.
   R operator()(A... args) const {
      LUMARIN_ASSERT(IsSet(), "IsSet()", "platform/lumarin/functor");
      return _call(std::forward<A>(args)...);
   }
   bool IsSet() const { return static_cast<bool>(_call); }
   void Clear() { *this = Functor(); }

private:
   std::function<R(A...)> _call;
};

// A call of object->method(bound..., arguments of the call...) that keeps the object alive. Bind a Ref, not a
// pointer, for every other object that must stay.
template<class C, class M, class... B>
auto MakeFunctor(C* object, M method, B... bound) {
   return [object = Ref<C>(object), method, bound...](auto&&... args) -> decltype(auto) {
      return (object.Get()->*method)(bound..., std::forward<decltype(args)>(args)...);
   };
}

}  // namespace Lumarin
