#pragma once

// Equality of two values, decided by a walk over their type.
//
// Each operation answers true when there is no difference and stops at the first one. The first value is the
// old one: with `partial`, optional properties that the second leaves unset don't count. With `byKey`, data
// objects are compared by their keys alone, as links are.
//
// The walk copies every text that it reads. A data object's own comparison is several times as fast, and
// stricter: it also compares the messages of faults and the types of links. So with `asksValues`, the walk
// only looks at what that finds different. Partial comparisons never ask it, since there it is the less
// strict one.

#include <string>

#include <tavor/any.h>
#include <tavor/field.h>

namespace Tavor {

// What a property holds by reference. Null when it is unset; an empty array counts as unset.
Lumarin::Ref<Any> GetReferredValue(DataProperty* property, DataObject* object);

class Differ {
public:
   explicit Differ(bool partial, bool asksValues = true)
      : _partial(partial), _asksValues(asksValues && !partial) {}

   bool DiffAnyObjects(Any* a, Any* b, bool byKey) const;
   // One property of two objects of the same type.
   bool DiffProperty(DataProperty* property, DataObject* a, DataObject* b) const;

   // Links lead to the same object when the keys agree; the types may differ.
   static bool AreLinksEqual(Any* a, Any* b);
   // The key by which links refer to a data object. Throws when the object has none.
   static std::string GetKey(Any* object);

private:
   bool DiffDataObjects(DataObject* a, DataObject* b) const;  // of the same type
   bool DiffArrayObjects(Type* itemType, Any* a, Any* b, bool byKey) const;

   const bool _partial;
   const bool _asksValues;
};

}  // namespace Tavor
