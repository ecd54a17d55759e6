#pragma once

#include <atomic>
#include <mutex>

#include <lumarin/object.h>

namespace Lumarin {

// A place where the host installs an object of its own, which many threads then read without a lock. What was
// replaced stays referenced for good: others may have kept the pointer.
template<class T>
class Installed {
public:
   explicit Installed(T* builtIn = nullptr) : _builtIn(builtIn), _current(builtIn) {}

   T* Get() const { return _current.load(std::memory_order_acquire); }

   // Null brings the built-in object back.
   void Set(T* object) {
      std::lock_guard<std::mutex> lock(_mutex);
      _kept.push_back(object);
      _current.store(object ? object : _builtIn.Get(), std::memory_order_release);
   }

private:
   const Ref<T> _builtIn;
   std::atomic<T*> _current;
   std::mutex _mutex;
   RefVector<T> _kept;  // guarded by _mutex
};

}  // namespace Lumarin
