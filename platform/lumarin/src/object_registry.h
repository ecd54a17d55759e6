#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string>
#include <unordered_map>

#include <lumarin/object.h>

namespace Lumarin {

// Objects by name, for many look-ups at once and few changes.
//
// The lock is a row of mutexes: a look-up takes one of them, mostly one that no other thread uses, and a
// change takes all. So look-ups don't slow each other down, and changes get their turn however many there
// are.
class ObjectRegistry {
public:
   // False when the name is taken.
   bool Add(const std::string& name, Object* object) {
      const Ref<Object> held(object);
      const WholeLock lock(_locks);
      return _objects.emplace(name, held).second;
   }

   void Remove(const std::string& name) {
      Ref<Object> removed;  // released after the lock
      const WholeLock lock(_locks);
      const auto found = _objects.find(name);
      if (found != _objects.end()) {
         removed = found->second;
         _objects.erase(found);
      }
   }

   // Null when the name is unknown.
   Ref<Object> Find(const std::string& name) const {
      const std::lock_guard<std::mutex> lock(GetOwnLock());
      const auto found = _objects.find(name);
      return found == _objects.end() ? Ref<Object>() : found->second;
   }

private:
   struct alignas(64) Lock {  // a cache line each
      std::mutex mutex;
   };
   typedef std::array<Lock, 16> Locks;

   class WholeLock {
   public:
      explicit WholeLock(Locks& locks) : _locks(locks) {
         for (Lock& lock : _locks)
            lock.mutex.lock();
      }
      ~WholeLock() {
         for (Lock& lock : _locks)
            lock.mutex.unlock();
      }

   private:
      Locks& _locks;
   };

   std::mutex& GetOwnLock() const {
      static std::atomic<unsigned> threads(0);
      static thread_local const unsigned place = threads++ % std::tuple_size<Locks>::value;
      return _locks[place].mutex;
   }

   mutable Locks _locks;
   std::unordered_map<std::string, Ref<Object>> _objects;  // guarded by _locks
};

}  // namespace Lumarin
