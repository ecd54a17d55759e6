#pragma once

// What the two directions of the two-way walk share.

#include <string>

#include <tavor/serializeVisitor.h>

namespace Tavor {

// For a visitor that needs more than the names of the properties: the writing walk tells it where it is.
class PropertyObserver {
public:
   virtual void BeginProperty(DataObject* object, DataProperty* property) = 0;
   virtual void EndProperty() = 0;

protected:
   ~PropertyObserver() {}
};

// `type`, or its nearest base that the version knows. Throws `TypeMismatchException` when there is none.
Type* GetCompatible(Type* type, Version* version);

// Raises the InvalidType fault.
[[noreturn]] void ThrowInvalidType(const std::string& typeName);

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
