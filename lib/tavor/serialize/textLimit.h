#pragma once

#include <cstddef>

#include <tavor/any.h>
#include <tavor/version.h>

namespace Tavor {

// How much text a value may become where each part of it has the path to it, and where links are written as
// what they lead to. A short request could make endlessly much of that.
class TextLimit {
public:
   TextLimit(Any* value, Version* version) : _value(value), _version(version) {}

   // Throws `InvalidArgumentException` beyond 8 MB and 30 times what the value takes in a request.
   void Count(std::size_t size) {
      _size += size;
      if (_size > _most)
         Extend();
   }

private:
   void Extend();

   Any* const _value;
   Version* const _version;
   bool _isExtended = false;
   unsigned long long _most = 8000000;
   unsigned long long _size = 0;
};

}  // namespace Tavor
