#pragma once

#include <tavor/any.h>

namespace Tavor {

// Whether a link stands anywhere in the value.
bool HoldsLink(Any* value);

// For a value to which the caller holds one reference, which it is about to release. Links that lead round in
// a circle would keep the value for ever, so all its links are unset. They stay if anything else still holds
// the value, or a part of it.
void UnsetLastLinks(Any* value);

// A copy that shares nothing with the value: its links lead to copies too, where those of `_Clone` lead into
// the original.
Lumarin::Ref<Any> CopyWithLinks(Any* value);

}  // namespace Tavor
