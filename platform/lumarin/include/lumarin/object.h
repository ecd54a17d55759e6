#pragma once

#include <atomic>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <type_traits>
#include <typeinfo>
#include <utility>
#include <vector>

#include <boost/unordered_map.hpp>

#include <lumarin/visibility.h>

// Counted objects and the references that keep them alive.
//
// Whatever is shared derives from Object. It lives as long as somebody counts a reference to it, and Ref does
// the counting: keep a Ref for what must stay, pass a raw pointer for what is only used during a call.
//
// Interfaces and mixins derive from Object virtually and leave the count to the one ObjectImpl of the
// complete class. Counting is safe on any thread; a single Ref, like any variable, is not shared without a
// lock, while an AtomicRef is. A constructor must not make a Ref to its own object: the count would go 0, 1,
// 0 and the object delete itself.

namespace LUMARIN_PUBLIC Lumarin {

class RequestContext;  // foreign; only null is ever passed

// What every interface inherits. Types that live for ever override the count to do nothing.
class Object {
public:
   virtual void IncRef() const = 0;
   virtual void DecRef() const = 0;
   virtual std::string ToString() const = 0;
   virtual int GetRefCount() const = 0;

protected:
   ~Object() {}
};

// The count itself. A new object and a copy start at 0; the first reference calls FirstIncRef, the release of
// the last one FinalDecRef, which deletes the object.
class ObjectImpl : public virtual Object {
public:
   ObjectImpl() : _refCount(0) {}
   ObjectImpl(const ObjectImpl&) : Object(), _refCount(0) {}
   ObjectImpl& operator=(const ObjectImpl&) { return *this; }
   void IncRef() const override;
   void DecRef() const override;
   std::string ToString() const override;  // the class's name
   int GetRefCount() const override;
   virtual ~ObjectImpl() {}
   virtual void FirstIncRef() const;
   virtual void FinalDecRef() const;

protected:
   // Takes a reference unless none is left. The caller makes sure that the object's memory still stands.
   bool TryIncRef() const;

   // A cheaper count, for classes without weak links: nobody races with the first reference, nor with the
   // only one. Each tells whether it was the first, or the last.
   bool CountUp() const {
      if (_refCount.load(std::memory_order_relaxed) != 0)
         return _refCount.fetch_add(1, std::memory_order_relaxed) == 0;
      _refCount.store(1, std::memory_order_relaxed);
      return true;
   }
   bool CountDown() const {
      return _refCount.load(std::memory_order_acquire) == 1 ||
             _refCount.fetch_sub(1, std::memory_order_acq_rel) == 1;
   }

private:
   friend class WeakLinkImpl;
   mutable std::atomic<int> _refCount;
};

// For what lives for ever, or as long as its one owner. References to it keep nothing alive, and threads that
// take them don't wait for each other at a count.
template<class Base = ObjectImpl>
class Uncounted : public Base {
public:
   using Base::Base;
   void IncRef() const override {}
   void DecRef() const override {}
   int GetRefCount() const override { return 1; }
};

template<class T>
class AtomicRef;

// A counted reference, null allowed. It is one pointer wide and nothing else, so its address serves as a T**.
template<class T>
class Ref {
public:
   Ref(T* p = nullptr) : _p(p) { Acquire(); }
   Ref(const Ref& other) : _p(other._p) { Acquire(); }
   Ref(Ref&& other) noexcept : _p(std::exchange(other._p, nullptr)) {}
   template<class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
   Ref(const Ref<U>& other) : _p(other.Get()) {
      Acquire();
   }
   ~Ref() {
      if (_p)
         _p->DecRef();
   }
   // The new reference is held before the old one goes.
   Ref& operator=(Ref other) noexcept {
      std::swap(_p, other._p);
      return *this;
   }
   T* Get() const { return _p; }
   T* operator->() const { return _p; }
   operator T*() const { return _p; }

private:
   friend class AtomicRef<T>;
   void Acquire() {
      if (_p)
         _p->IncRef();
   }

   T* _p;
};

// Equal references lead to the same address. Types whose identity is another overload these and hash_value.
template<class T, class U>
bool operator==(const Ref<T>& a, const Ref<U>& b) {
   return a.Get() == b.Get();
}
template<class T, class U>
bool operator==(const Ref<T>& a, U* b) {
   return a.Get() == b;
}
template<class T, class U>
bool operator==(U* a, const Ref<T>& b) {
   return a == b.Get();
}
template<class T>
bool operator==(const Ref<T>& a, std::nullptr_t) {
   return a.Get() == nullptr;
}
template<class T, class U>
bool operator!=(const Ref<T>& a, const Ref<U>& b) {
   return !(a == b);
}
template<class T, class U>
bool operator!=(const Ref<T>& a, U* b) {
   return !(a == b);
}
template<class T, class U>
bool operator!=(U* a, const Ref<T>& b) {
   return !(a == b);
}
template<class T>
bool operator!=(const Ref<T>& a, std::nullptr_t) {
   return !(a == nullptr);
}
template<class T>
std::size_t hash_value(const Ref<T>& ref) {
   return boost::hash<T*>()(ref.Get());
}

// A reference that several threads may fill at once without a lock; for fields that are made on first use.
// What Get and InstallIfNull return is borrowed from the slot. Every change is a full memory barrier.
template<class T>
class AtomicRef {
public:
   AtomicRef() : _p(nullptr) {}
   explicit AtomicRef(T* p) : _p(p) {
      if (p)
         p->IncRef();
   }
   AtomicRef(const AtomicRef&) = delete;
   ~AtomicRef() {
      if (T* p = Get())
         p->DecRef();
   }

   T* Get() const { return _p.load(std::memory_order_acquire); }

   // Puts p into an empty slot. When another was faster, p is released, and so deleted when it is new.
   // Returns what the slot now holds.
   T* InstallIfNull(T* p) {
      Ref<T> candidate(p);
      T* current = nullptr;
      if (_p.compare_exchange_strong(current, p)) {
         candidate._p = nullptr;  // the slot has that reference now
         return p;
      }
      return current;
   }

   // Puts p, or null, into the slot and returns what it held.
   Ref<T> Exchange(T* p) {
      Ref<T> value(p);
      value._p = _p.exchange(p);
      return value;
   }

private:
   std::atomic<T*> _p;
};

template<class T>
using RefVector = std::vector<Ref<T>>;
template<class T>
using RefList = std::list<Ref<T>>;
template<class K, class T>
using RefMap = std::map<K, Ref<T>>;
// Only for keys that no stranger chooses: a stranger could make them all collide.
template<class K, class T>
using RefHashMap = boost::unordered_map<K, Ref<T>>;

namespace Detail {
[[noreturn]] void ThrowTypeMismatch(const std::type_info& expected, const std::type_info& found);
[[noreturn]] void ThrowNotSet(const char* message);

// Whether `type` leads to `base` through classes that have one public base each, and that not virtual.
bool DerivesSimply(const std::type_info& type, const std::type_info& base);

// Whether no virtual base lies between U and its subclass T.
template<class T, class U, class = void>
inline constexpr bool IS_PLAIN_SUBCLASS = false;
template<class T, class U>
inline constexpr bool IS_PLAIN_SUBCLASS<T, U, std::void_t<decltype(static_cast<T*>(std::declval<U*>()))>> =
   true;
}  // namespace Detail

// What `dynamic_cast` gives; several times as fast where a line of single bases leads from the object's class
// to T, as it does for most values.
template<class T, class U>
T* NarrowOrNull(U* object) {
   if constexpr (Detail::IS_PLAIN_SUBCLASS<T, U>)
      if (object && (&typeid(*object) == &typeid(T) || Detail::DerivesSimply(typeid(*object), typeid(T))))
         return static_cast<T*>(object);
   return dynamic_cast<T*>(object);
}

// The object as a T, borrowed; null stays null. Throws TypeMismatchException when it is none.
template<class T, class U>
T* NarrowToType(U* object) {
   T* narrowed = NarrowOrNull<T>(object);
   if (!narrowed && object)
      Detail::ThrowTypeMismatch(typeid(T), typeid(*object));
   return narrowed;
}
template<class T, class U>
T* NarrowToType(const Ref<U>& object) {
   return NarrowToType<T>(object.Get());
}

// A way to an object that does not keep it alive. Any thread may ask, also while the last reference to the
// target goes.
class WeakLink : public virtual Object {
public:
   virtual void GetTarget(Ref<Object>& out) = 0;  // null once the target is gone
};

namespace Detail {
// The link's other end, held by the target.
class TargetLink : public virtual WeakLink {
public:
   virtual void Cut() = 0;  // no GetTarget uses the target after this
};
void CreateTargetLink(const ObjectImpl* target, Ref<TargetLink>& out);
}  // namespace Detail

// Adds weak links to a class that counts references, such as System::LockableObjectImpl. An object has one
// link, however often it is asked for.
template<class Base>
class WeakLinkableImpl : public Base {
public:
   ~WeakLinkableImpl() override { CutLink(); }  // for objects that were never referenced

   void AttachWeakRef(Ref<WeakLink>& out) {
      if (!_link.Get()) {
         Ref<Detail::TargetLink> link;
         Detail::CreateTargetLink(this, link);
         _link.InstallIfNull(link);
      }
      out = _link.Get();
   }

   void FinalDecRef() const override {
      CutLink();
      Base::FinalDecRef();
   }

private:
   void CutLink() const {
      if (Detail::TargetLink* link = _link.Get())
         link->Cut();
   }

   AtomicRef<Detail::TargetLink> _link;
};

// A value that may be missing. An empty text is not a missing one.
template<class T>
class Optional {
   template<class U>
   static constexpr bool IS_MISTAKE =
      std::is_same_v<T, bool> ? std::is_convertible_v<U, const void*>
                              : std::is_base_of_v<std::string, T>&& std::is_null_pointer_v<std::decay_t<U>>;

public:
   Optional() {}
   Optional(const T& value) : _value(value) {}
   // Whatever makes a T; but no pointer becomes a bool, and null becomes no text.
   template<class U, std::enable_if_t<std::is_convertible_v<U, T> && !IS_MISTAKE<U>, int> = 0>
   Optional(U&& value) : _value(std::in_place, std::forward<U>(value)) {}
   template<class U, std::enable_if_t<IS_MISTAKE<U>, int> = 0>
   Optional(U&&) = delete;

   bool IsSet() const { return _value.has_value(); }

   // Throws NotInitializedException when there is none.
   const T& Get() const {
      if (!_value)
         Detail::ThrowNotSet(std::is_same_v<T, std::string> ? "Not initialized" : "optional value not set");
      return *_value;
   }
   void Set(const T& value) { _value = value; }
   void Unset() { _value.reset(); }
   bool operator==(const Optional& other) const { return _value == other._value; }
   bool operator!=(const Optional& other) const { return !(*this == other); }

private:
   std::optional<T> _value;
};

}  // namespace Lumarin
