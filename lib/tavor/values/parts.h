#pragma once

#include <tavor/array.h>
#include <tavor/field.h>
#include <tavor/knownCast.h>
#include "tavor/types/kinds.h"

namespace Tavor {

// Calls `take(property, part)` for each value that `value` holds or links to, itself but not those within it.
// The property is null for an item of an array; the part is null where a property is unset or an item is.
// Primitive properties are left out.
template<class Take>
void ForEachPart(Any* value, Take take) {
   if (auto* array = KnownCast<DataArrayBase>(value)) {
      for (int i = 0; i < array->GetLength(); i++)
         take(nullptr, array->GetAt(i));
   } else if (auto* object = KnownCast<DataObject>(value)) {
      for (DataProperty* property : object->_GetDataType()->GetProperties()) {
         if (IsPrimitiveKind(property->GetType()->GetKind()))
            continue;
         Lumarin::Ref<Any> part;
         property->GetAny(object, part);
         take(property, part.Get());
      }
   }
}

}  // namespace Tavor
