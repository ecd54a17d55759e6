#pragma once

#include <tavor/array.h>
#include <tavor/field.h>

namespace Tavor {

// What a host does with a value whose links may go round, before it lets go.
inline void UnsetLinks(Any* value) {
   if (auto array = dynamic_cast<DataArrayBase*>(value)) {
      for (int i = 0; i < array->GetLength(); i++)
         UnsetLinks(array->GetAt(i));
   } else if (auto object = dynamic_cast<DataObject*>(value)) {
      for (DataProperty* property : object->_GetDataType()->GetProperties()) {
         Lumarin::Ref<Any> held;
         if (property->IsLink())
            property->SetObject(object, nullptr);
         else if (!property->IsPrimitive() && property->IsSet(object))
            property->GetAny(object, held);
         UnsetLinks(held);
      }
   }
}

}  // namespace Tavor
