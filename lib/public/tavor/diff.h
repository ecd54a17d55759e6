#pragma once

// Equality and difference of values.
//
// The first value is always the old one and the second the new one. All operations only read the values; the
// caller keeps them unchanged meanwhile.

#include <deque>
#include <string>

#include <lumarin/object.h>

#include <tavor/propertyPath.h>
#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

class Any;
class DataArrayBase;
class ManagedProperty;

// Deep equality. Null equals only null.
bool AreEqualAnys(const Any* a, const Any* b);

// Whether `newValue` changes anything that it sets: optional fields that it leaves unset don't count.
bool IsAnyUpdated(const Any* oldValue, const Any* newValue);

// What changed between two values. Items of arrays with keys are `added` and `deleted`; all else is
// `modified`.
//
// References and string links are their own keys. Data objects are matched by a field that is named exactly
// `key` and holds a `string`, an `int` or a reference. Every other array is one value: any change in it
// modifies its own path. So is the whole, where long keys would make paths of more than 20 MB.
struct PropertyDiffSet {
   std::deque<PropertyPath> added;
   std::deque<PropertyPath> deleted;
   std::deque<PropertyPath> modified;
};

// Replaces `diffSet` with the differences, as paths below `prefix`. That is the path of the values
// themselves, such as the name of their property: with "", paths begin with "." or "[", and
// `CheckPropertyPath` refuses them.
void DiffAnys(const std::string& prefix, const Any* oldValue, const Any* newValue, PropertyDiffSet& diffSet);

// The same for two values of a managed property, or of the part of it that `basePath` names (null: the
// whole). Throws `TypeMismatchException` when a value doesn't fit, the InvalidArgument fault for a wrong
// path. After an exception the lists are empty. An array whose keys don't name one item each is one value.
void DiffManagedProperty(ManagedProperty* property, Any* oldValue, Any* newValue,
                         std::deque<PropertyPath>& added, std::deque<PropertyPath>& deleted,
                         std::deque<PropertyPath>& modified, const PropertyPath* basePath);

// Two algorithms can answer: one walks the types (the default), the other asks the values field by field.
// With the first one off and validation on, both run, and a disagreement is logged.
void SetUseDiffVisitor(bool use);
bool SetValidateDiffResults(bool validate);  // returns the previous setting

// The field-wise algorithm, on which the generated classes build. `flags` are the field's `F_ARRAY`,
// `F_OPTIONAL`, `F_LINK` and `F_STRING_LINK`.
bool AreEqualAnysInt(Any* a, Any* b, unsigned flags, bool partial);
bool AreEqualArraysInt(const DataArrayBase* a, const DataArrayBase* b, unsigned flags, bool partial);
void DiffAnyPropertiesInt(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags,
                          PropertyDiffSet& diffSet);
void DiffArrayPropertiesInt(const DataArrayBase* oldArray, const DataArrayBase* newArray,
                            const std::string& prefix, unsigned flags, PropertyDiffSet& diffSet);

template<class T>
void DiffPrimitiveProperties(const T& oldValue, const T& newValue, const std::string& path,
                             PropertyDiffSet& diffSet) {
   if (!(oldValue == newValue))
      diffSet.modified.push_back(path);
}

}  // namespace Tavor
