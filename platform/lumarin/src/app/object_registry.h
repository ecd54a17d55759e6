#pragma once

#include <shared_mutex>
#include <string>
#include <unordered_map>

#include <lumarin/object.h>
#include <lumarin/striped_lock.h>

namespace Lumarin {

// Objects by name, for many look-ups at once and few changes.
class ObjectRegistry {
public:
   // False when the name is taken.
   bool Add(const std::string& name, Object* object) {
      const Ref<Object> held(object);
      const std::unique_lock lock(_lock);
      return _objects.emplace(name, held).second;
   }

   void Remove(const std::string& name) {
      Ref<Object> removed;  // released after the lock
      const std::unique_lock lock(_lock);
      const auto found = _objects.find(name);
      if (found != _objects.end()) {
         removed = found->second;
         _objects.erase(found);
      }
   }

   // Null when the name is unknown.
   Ref<Object> Find(const std::string& name) const {
      const std::shared_lock lock(_lock);
      const auto found = _objects.find(name);
      return found == _objects.end() ? Ref<Object>() : found->second;
   }

private:
   mutable System::StripedLock _lock;
   std::unordered_map<std::string, Ref<Object>> _objects;  // guarded by _lock
};

}  // namespace Lumarin
