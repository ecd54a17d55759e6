#pragma once

// What a property path leads to, in a value and in a type.
//
// The path's first name is `property`, which the caller has looked up by it; the walk begins behind it. Keys
// select items by content, never by place:
//
//    items of the array                           [3]            ["k"]
//    ints                                         equals 3
//    texts, references                                           equals k, has the id k
//    data objects with a field "key" of these     its key does   its key does
//
// "length" behind any array is the number of its items. Everything else throws the InvalidProperty fault with
// the whole path. No path stops the process. The functions have no state.

#include <set>
#include <string>

#include <lumarin/exception.h>

#include <tavor/any.h>
#include <tavor/managedType.h>
#include <tavor/propertyPath.h>
#include "tavor/values/itemIndex.h"

namespace TAVOR_PUBLIC Tavor {

// The path leads through a field, or an array of a type, that the caller's version doesn't know.
class InvisiblePropertyException : public Lumarin::Exception {
public:
   explicit InvisiblePropertyException(const PropertyPath& path)
      : Exception("InvisibleProperty: " + path), _path(path) {}
   const PropertyPath& GetPath() const { return _path; }
   LUMARIN_EXCEPTION(InvisiblePropertyException)

private:
   PropertyPath _path;
};

// For callers that follow many paths into values that stay as they are.
struct PathWalks {
   ItemIndex items;
   DataField* field = nullptr;  // the last one that the latest path went through
};

// The part of `value`, the value of `property`, that the path names. Fields of subtypes are found, and where
// any value is declared, the value's own type decides. An unset array reads as an empty one, a link as the
// key of its target. A part keeps the whole alive as long as the thread's current activation lives.
//
// False when the walk ends early: at a key that no item has, with `result` as it was; at an unset value, with
// that in `result`.
bool ExtractValueAtPropertyPath(Any* value, ManagedProperty* property, const PropertyPath& path,
                                Lumarin::Ref<Any>& result, PathWalks* walks = nullptr);

// The same for a caller that speaks `version`; throws `InvisiblePropertyException`. Null sees everything.
bool ExtractVisibleValueAtPropertyPath(Any* value, ManagedProperty* property, const PropertyPath& path,
                                       Version* version, Lumarin::Ref<Any>& result);

// With `pathOnly` it only throws what the walk throws: `result` is left alone, and the answer is false.
bool ExtractVisibleValueAtPropertyPathInt(Any* value, ManagedProperty* property, const PropertyPath& path,
                                          Version* version, Lumarin::Ref<Any>& result, bool pathOnly,
                                          PathWalks* walks = nullptr);

// The type of an array that stands in the field; null when the value is none. Arrays of run-time objects say
// that they hold any data objects, and the field knows better.
ArrayType* GetArrayType(Any* value, DataField* field);

// Values of run-time enumerations are plain ints, and only their field knows better. By itself such a value,
// or an array of them, would be sent as numbers. This gives it the type along that was declared, and leaves
// all others as they are.
Lumarin::Ref<Any> TakeTypeAlong(Any* value, DataField* field);

// Checks a client's path, its keys included, and gives the declared type at its end; null when `version`
// doesn't know a type on the way. A null `property` is refused like any wrong path, and so is a path that
// goes on behind a link. `isLink` tells whether it ends at one.
Type* GetTypeAtPropertyPath(ManagedProperty* property, const PropertyPath& path, Version* version,
                            bool& isLink);

// The text by which links name a data object. False, with `key` as it was, for a value without a key.
bool GetLinkKey(Any* value, std::string& key);

// Parts of a value that a client gets by themselves. Links are read together with what they lead to: so none
// may lead out of a part, or from the rest into one.
class ToldParts {
public:
   // Adds the value of a field, or an item of it. False when a link leads out of it.
   bool Add(Any* part, DataField* field);
   // Whether a link in the value, but in none of the parts, leads into one of them.
   bool AreLinkedFrom(Any* value, DataField* field) const;

private:
   std::set<Any*> _parts;
   std::set<std::string> _linkables;  // the keys in them that links may have
};

}  // namespace Tavor
