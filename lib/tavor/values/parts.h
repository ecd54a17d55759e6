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

// Lets a link that is set lead to `find(target)`, or each of its targets if it has several.
template<class Find>
void RedirectLink(DataObject* holder, DataProperty* link, Find find) {
   Lumarin::Ref<Any> target;
   link->GetObject(holder, target);
   if (auto* targets = KnownCast<DataArrayBase>(target.Get())) {
      Lumarin::Ref<Any> found;
      Lumarin::NarrowToType<ArrayType>(link->GetType())->CreateInstance(found);
      for (int i = 0; i < targets->GetLength(); i++)
         Lumarin::NarrowToType<DataArrayBase>(found)->CheckedAppend(find(targets->GetAt(i)));
      target = found;
   } else {
      target = find(target);
   }
   link->SetObject(holder, target);
}

}  // namespace Tavor
