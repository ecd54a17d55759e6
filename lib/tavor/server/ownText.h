#pragma once

#include <tavor/any.h>
#include "tavor/types/kinds.h"

namespace Tavor {

// What a call holds with a value that it was given: a long text is its own. A short one need not be counted,
// and objects are often there without the call.
inline unsigned GetOwnTextSize(Any* value) {
   const unsigned longText = 64 << 10;
   if (value == nullptr || !IsPrimitiveKind(value->_GetType()->GetKind()))
      return 0;
   const unsigned size = value->_GetSize([](unsigned size) { return size; });
   return size >= longText ? size : 0;
}

}  // namespace Tavor
