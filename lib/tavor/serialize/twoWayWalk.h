#pragma once

// What the two directions of the two-way walk share.

#include <string>

#include <tavor/serializeVisitor.h>
#include "valueDepth.h"

namespace Tavor {

// What a stored value must keep to. Reading holds texts from outside to it; writing refuses what could not be
// read back, and so comes to an end where links lead round in a circle.
class WalkLimits {
public:
   // This many items of arrays may be absent: a short text must not become a huge value.
   static constexpr int MAX_ABSENT_ITEMS = 100000;

   explicit WalkLimits(int mostAbsentItems = MAX_ABSENT_ITEMS) : _mostAbsentItems(mostAbsentItems) {}

   // These two throw `InvalidArgumentException`.
   ValueDepth Descend() { return ValueDepth(_depth); }
   void CheckLength(int length) const;
   void CheckItem(bool isPresent);  // throws `NotInitializedException`

private:
   const int _mostAbsentItems;
   int _depth = 0;
   int _absentItems = 0;
};

// The public operation of that name has the usual limits.
void DeserializeObject(Lumarin::Ref<Any>& result, SerializeVisitor* visitor, ResultFilter* filter,
                       Version* version, const WalkLimits& limits);

// For a visitor that needs more than the names of the properties: the writing walk tells it where it is.
class PropertyObserver {
public:
   // False passes over the property, without its end.
   virtual bool BeginProperty(DataObject* object, DataProperty* property) = 0;
   virtual void EndProperty() = 0;

protected:
   ~PropertyObserver() {}
};

// `type`, or its nearest base that the version knows. Throws `TypeMismatchException` when there is none.
Type* GetCompatible(Type* type, Version* version);

// Throws `NotInitializedException` for a value of `type` that should stand at `referrer`.
[[noreturn]] void FailAsMissing(Type* type, const Referrer& referrer);

// Names and paths are stored as plain strings.
inline std::string& AsStored(TypeName& value) {
   return value;
}
inline std::string& AsStored(MethodName& value) {
   return value;
}
inline std::string& AsStored(PropertyPath& value) {
   return value;
}
template<class T>
T& AsStored(T& value) {
   return value;
}

}  // namespace Tavor
