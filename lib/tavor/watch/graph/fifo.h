#pragma once

// A queue that takes next to no memory while it is empty, as most of a filter's are for most of their time.
// An empty `std::deque` takes 600 bytes.

#include <cstddef>
#include <utility>
#include <vector>

namespace Tavor {
namespace PropertyProviderGraph {

template<class T>
class Fifo {
public:
   bool IsEmpty() const { return _items.empty(); }
   void Push(T item) { _items.push_back(std::move(item)); }

   T Take() {
      T front = std::move(_items[_taken++]);
      if (_taken == _items.size())
         Clear();
      else if (_taken > SMALL && _taken > _items.size() / 2)
         _items.erase(_items.begin(), _items.begin() + std::exchange(_taken, 0));
      return front;
   }

   void Clear() {
      if (_items.capacity() > SMALL)
         _items = std::vector<T>();
      _items.clear();
      _taken = 0;
   }

private:
   static constexpr std::size_t SMALL = 16;  // room for this many is kept

   std::vector<T> _items;
   std::size_t _taken = 0;  // from the front of `_items`
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
