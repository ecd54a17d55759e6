#pragma once

#include <array>
#include <mutex>
#include <string_view>

#include <lumarin/object.h>
#include <boost/unordered/unordered_flat_map.hpp>

namespace Lumarin {

// Sessions by a random key, spread over many locks: every request comes here, and some bring a new session.
template<class Key, class T>
class SessionShelves {
public:
   struct alignas(128) Shelf {  // processors fetch cache lines in pairs
      std::mutex mutex;
      boost::unordered_flat_map<Key, Ref<T>, std::hash<std::string_view>> sessions;  // guarded by mutex
   };

   Shelf& GetShelf(std::string_view key) {
      return _shelves[std::hash<std::string_view>()(key) % _shelves.size()];
   }
   auto begin() { return _shelves.begin(); }
   auto end() { return _shelves.end(); }

private:
   std::array<Shelf, 64> _shelves;
};

}  // namespace Lumarin
