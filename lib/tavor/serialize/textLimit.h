#pragma once

#include <cstddef>

#include <lumarin/exception.h>

#include <tavor/any.h>
#include <tavor/type.h>

namespace Tavor {

// Counts the text that a value takes beyond its own: each part repeats the path to it, and a link is written
// as the whole object that it leads to. Without a limit, a short request could make gigabytes of that.
class TextLimit {
public:
   static const unsigned long long FREE = 200000000;

   explicit TextLimit(Any* value) : _value(value) {}

   // Throws `InvalidArgumentException` beyond `FREE` and four times the memory of the value.
   void Count(std::size_t size) {
      _size += size;
      if (_size <= _most)
         return;
      _most = FREE + 4ull * _value->_GetSize([](unsigned size) { return size; });
      if (_size > _most)
         throw Lumarin::InvalidArgumentException("a value of type " + _value->_GetType()->GetName() +
                                                 " has too much that lies deep, or that links lead to");
   }
   unsigned long long GetSize() const { return _size; }

private:
   Any* const _value;
   unsigned long long _most = FREE;
   unsigned long long _size = 0;
};

}  // namespace Tavor
