#pragma once

#include <tavor/any.h>

namespace Tavor {

// Whether a link stands anywhere in the value.
bool HoldsLink(Any* value);

// For a value of which the caller lets go, and holds one reference. Where links lead round in a circle,
// nobody would ever free it, so all its links are unset; not if others hold it too, or anything in it.
void UnsetLastLinks(Any* value);

// A copy that shares nothing with the value: its links lead to copies too, where those of `_Clone` lead into
// the original.
Lumarin::Ref<Any> CopyWithLinks(Any* value);

}  // namespace Tavor
