#pragma once

#include <lumarin/object.h>

namespace LUMARIN_PUBLIC Lumarin {

template<class R, class... A>
class Functor {
public:
   Functor();
   Functor(const Functor& other);
   Functor(Functor&& other) noexcept;  // other is empty afterwards
   template<class F, class = std::enable_if_t<!std::is_same_v<std::decay_t<F>, Functor>>>
   Functor(F callable);  // lambda, boost::function, result of MakeFunctor
   Functor& operator=(Functor other) noexcept;
   R operator()(A... args) const;
   bool IsSet() const;
   void Clear();
};

template<class C, class M, class... B>
auto MakeFunctor(C* object, M method, B... bound);

}  // namespace Lumarin
