#pragma once

#include <tavor/any.h>
#include "tavor/types/kinds.h"

namespace Tavor {

// How much memory a call holds by a value that it was given. Only a long text counts: a short one takes next
// to nothing, and objects are often there without the call.
inline unsigned GetOwnTextSize(Any* value) {
   const unsigned longText = 64 << 10;
   if (value == nullptr || !IsPrimitiveKind(value->_GetType()->GetKind()))
      return 0;
   const unsigned size = value->_GetSize([](unsigned size) { return size; });
   return size >= longText ? size : 0;
}

}  // namespace Tavor
