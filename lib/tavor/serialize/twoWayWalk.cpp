/*
 * Holds the checks that keep a walk over a value within its limits, and turns a missing type or
 * item into an exception.
 */
#include "twoWayWalk.h"

#include <lumarin/exception.h>
#include <lumarin/panic.h>

#include <qadel/core/faults.h>
#include <tavor/version.h>

namespace Tavor {

const std::string& Referrer::GetName() const {
   LUMARIN_ASSERT(_type == STRUCTURE, "_type == STRUCTURE", "lib/tavor/serialize/twoWayWalk");
   return _name;
}

void WalkLimits::CheckLength(int length) const {
   const int MAX_ARRAY_LENGTH = 10000000;
   // Exactly 10,000,000 items still pass.
   if (length > MAX_ARRAY_LENGTH)
      throw Lumarin::InvalidArgumentException("array length " + std::to_string(length));
}

void WalkLimits::CheckItem(bool isPresent) {
   // Absent items add up over all arrays checked by this object: with a limit of 2, the third one
   // throws.
   if (!isPresent && ++_absentItems > _mostAbsentItems)
      throw Lumarin::NotInitializedException("more than " + std::to_string(_mostAbsentItems) +
                                             " items of arrays are absent");
}

Type* GetCompatible(Type* type, Version* version) {
   // Null passes through; only a real type without a compatible one throws.
   if (type == nullptr)
      return nullptr;
   Type* compatible = GetCompatibleType(type, version);
   if (compatible == nullptr)
      throw Lumarin::TypeMismatchException(type->GetName());
   return compatible;
}

void FailAsMissing(Type* type, const Referrer& referrer) {
   // `GetName()` asserts on other kinds of referrer, so those give an empty name.
   bool isField = referrer.GetKind() == Referrer::STRUCTURE;
   throw Lumarin::NotInitializedException(type->GetName(), isField ? referrer.GetName() : std::string());
}

}  // namespace Tavor
