/*
 * Counts references to objects and lets weak links reach them without keeping them alive. The
 * release that brings the count to 0 calls FinalDecRef, which deletes the object unless a class
 * overrides it. A WeakLinkImpl gives out a Ref only while TryIncRef finds a count above 0 and Cut
 * has not yet taken its pointer away.
 */
#include <lumarin/object.h>

#include <cstdlib>
#include <memory>
#include <mutex>

#include <cxxabi.h>

#include <lumarin/exception.h>

namespace Lumarin {

namespace {

std::string GetClassName(const std::type_info& type) {
   int status = 0;
   const std::unique_ptr<char, void (*)(void*)> name(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, &status), std::free);
   return name ? name.get() : type.name();
}

}  // namespace

void ObjectImpl::IncRef() const {
   if (_refCount.fetch_add(1, std::memory_order_relaxed) == 0)
      FirstIncRef();
}

void ObjectImpl::DecRef() const {
   // Release publishes what this thread wrote to the object; acquire lets the thread that drops
   // the last reference see all of it before it deletes.
   if (_refCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
      FinalDecRef();
}

std::string ObjectImpl::ToString() const {
   return GetClassName(typeid(*this));
}

int ObjectImpl::GetRefCount() const {
   return _refCount.load(std::memory_order_relaxed);
}

void ObjectImpl::FirstIncRef() const {}

void ObjectImpl::FinalDecRef() const {
   delete this;
}

bool ObjectImpl::TryIncRef() const {
   int count = GetRefCount();
   // A count of 0 must not rise again, since the object may already be on its way to deletion. A
   // failed exchange loads the present count, which is then tested anew.
   while (count != 0)
      if (_refCount.compare_exchange_weak(count, count + 1, std::memory_order_relaxed))
         return true;
   return false;
}

// The target outlives every use of it here: its last release waits for the mutex before it deletes.
class WeakLinkImpl : public Detail::TargetLink, public ObjectImpl {
public:
   explicit WeakLinkImpl(const ObjectImpl* target) : _target(target) {}

   void GetTarget(Ref<Object>& out) override {
      Ref<Object> target;
      {
         const std::lock_guard<std::mutex> lock(_mutex);
         if (_target && _target->TryIncRef()) {
            target = const_cast<ObjectImpl*>(_target);
            // The Ref holds its own reference by now, so the one from TryIncRef goes back. The
            // count cannot reach 0 here, under the mutex.
            _target->DecRef();
         }
      }
      // Outside the lock, because this may drop the last reference to what `out` held before, and
      // that release can need the same mutex.
      out = target;
   }

   void Cut() override {
      const std::lock_guard<std::mutex> lock(_mutex);
      _target = nullptr;
   }

private:
   std::mutex _mutex;
   const ObjectImpl* _target;  // guarded by _mutex
};

namespace Detail {

void CreateTargetLink(const ObjectImpl* target, Ref<TargetLink>& out) {
   out = new WeakLinkImpl(target);
}

bool DerivesSimply(const std::type_info& type, const std::type_info& base) {
   typedef abi::__si_class_type_info SingleBaseInfo;
   for (const std::type_info* step = &type; step->name() != base.name();) {
      // This type describes a class with a single public, non-virtual base at offset 0. Anything
      // else on the way, also a class without a base, ends the walk with false.
      if (&typeid(*step) != &typeid(SingleBaseInfo))
         return false;
      step = static_cast<const SingleBaseInfo*>(step)->__base_type;
   }
   return true;
}

void ThrowTypeMismatch(const std::type_info& expected, const std::type_info& found) {
   throw TypeMismatchException("Expected " + GetClassName(expected) + " found " + GetClassName(found));
}

void ThrowNotSet(const char* message) {
   throw NotInitializedException(message);
}

}  // namespace Detail

}  // namespace Lumarin
