#pragma once

#include "tavor/values/parts.h"

namespace Tavor {

// What a host does with a value whose links may go round, before it lets go.
inline void UnsetLinks(Any* value) {
   ForEachPart(value, [&](DataProperty* property, Any* part) {
      if (property != nullptr && property->IsLink())
         property->SetObject(static_cast<DataObject*>(value), nullptr);
      else
         UnsetLinks(part);
   });
}

}  // namespace Tavor
