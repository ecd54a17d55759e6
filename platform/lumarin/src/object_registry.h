#pragma once

#include <shared_mutex>
#include <string>
#include <unordered_map>

#include <lumarin/object.h>

namespace Lumarin {

// Objects by name.
class ObjectRegistry {
public:
   // False when the name is taken.
   bool Add(const std::string& name, Object* object) {
      Ref<Object> held(object);
      const std::lock_guard<std::shared_mutex> lock(_lock);
      return _objects.emplace(name, held).second;
   }

   void Remove(const std::string& name) {
      Ref<Object> removed;  // released after the lock
      const std::lock_guard<std::shared_mutex> lock(_lock);
      const auto found = _objects.find(name);
      if (found != _objects.end()) {
         removed = found->second;
         _objects.erase(found);
      }
   }

   // Null when the name is unknown.
   Ref<Object> Find(const std::string& name) const {
      const std::shared_lock<std::shared_mutex> lock(_lock);
      const auto found = _objects.find(name);
      return found == _objects.end() ? Ref<Object>() : found->second;
   }

private:
   mutable std::shared_mutex _lock;
   std::unordered_map<std::string, Ref<Object>> _objects;  // guarded by _lock
};

}  // namespace Lumarin
