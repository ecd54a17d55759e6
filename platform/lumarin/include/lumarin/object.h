#pragma once

#include <atomic>
#include <list>
#include <map>
#include <string>
#include <type_traits>
#include <vector>

#include <boost/unordered_map.hpp>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

class RequestContext;  // foreign type; only null is ever passed

class Object {  // every interface inherits it virtually
public:
   virtual void IncRef() const = 0;
   virtual void DecRef() const = 0;
   virtual std::string ToString() const = 0;
   virtual int GetRefCount() const = 0;

protected:
   ~Object() {}  // not virtual: it has no slot
};

class ObjectImpl : public virtual Object {
public:
   ObjectImpl();
   ObjectImpl(const ObjectImpl&);
   ObjectImpl& operator=(const ObjectImpl&);
   void IncRef() const override;
   void DecRef() const override;
   std::string ToString() const override;
   int GetRefCount() const override;
   virtual ~ObjectImpl();
   virtual void FirstIncRef() const;
   virtual void FinalDecRef() const;

protected:
   bool TryIncRef() const;

private:
   mutable std::atomic<int> _refCount;
};

template<class T>
class Ref {
public:
   Ref(T* p = nullptr);
   Ref(const Ref& other);
   Ref(Ref&& other) noexcept;
   template<class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
   Ref(const Ref<U>& other);
   ~Ref();
   Ref& operator=(Ref other) noexcept;  // by value: swap, then release
   T* Get() const;
   T* operator->() const;
   operator T*() const;  // so a Ref serves as a T* argument and in conditions
private:
   T* _p;
};

template<class T, class U>
bool operator==(const Ref<T>& a, const Ref<U>& b);  // by address
template<class T, class U>
bool operator==(const Ref<T>& a, U* b);
template<class T, class U>
bool operator==(U* a, const Ref<T>& b);
template<class T>
bool operator==(const Ref<T>& a, std::nullptr_t);
// and the same four for != as the negation of ==
template<class T>
std::size_t hash_value(const Ref<T>& ref);  // by address

template<class T>
class AtomicRef {
public:
   AtomicRef();
   explicit AtomicRef(T* p);
   AtomicRef(const AtomicRef&) = delete;
   ~AtomicRef();
   T* Get() const;
   T* InstallIfNull(T* p);
   Ref<T> Exchange(T* p);

private:
   std::atomic<T*> _p;
};

template<class T>
using RefVector = std::vector<Ref<T>>;
template<class T>
using RefList = std::list<Ref<T>>;
template<class K, class T>
using RefMap = std::map<K, Ref<T>>;
template<class K, class T>
using RefHashMap = boost::unordered_map<K, Ref<T>>;

template<class T, class U>
T* NarrowToType(U* object);
template<class T, class U>
T* NarrowToType(const Ref<U>& object);
class WeakLink : public virtual Object {
public:
   virtual void GetTarget(Ref<Object>& out) = 0;  // null once the target is gone
};

template<class Base>
class WeakLinkableImpl : public Base {  // Base: LockableObjectImpl
public:
   void AttachWeakRef(Ref<WeakLink>& out);
   void FinalDecRef() const override;
};

template<class T>
class Optional {
public:
   Optional();
   Optional(const T& value);
   bool IsSet() const;
   const T& Get() const;
   void Set(const T& value);
   void Unset();
   bool operator==(const Optional& other) const;
   bool operator!=(const Optional& other) const;
};

}  // namespace Lumarin
