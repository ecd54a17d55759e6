#pragma once

#include <string>

#include <lumarin/exception.h>

namespace Tavor {

// How deeply values from outside may be nested. Real ones stay far below; and reading, comparing and
// releasing a value take stack for each level.
const int MAX_VALUE_DEPTH = 200;

// One level of a value that is being read, while it lives.
class ValueDepth {
public:
   explicit ValueDepth(int& depth) : _depth(depth) {
      if (_depth >= MAX_VALUE_DEPTH)
         throw Lumarin::InvalidArgumentException("value nested deeper than " +
                                                 std::to_string(MAX_VALUE_DEPTH));
      _depth++;
   }
   ValueDepth(const ValueDepth&) = delete;
   ~ValueDepth() { _depth--; }

private:
   int& _depth;
};

}  // namespace Tavor
