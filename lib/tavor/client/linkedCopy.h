#pragma once

#include <tavor/any.h>

namespace Tavor {

// Whether a link stands anywhere in the value.
bool HoldsLink(Any* value);

// A copy that shares nothing with the value: its links lead to copies too. (Those of `_Clone` lead into the
// original.)
Lumarin::Ref<Any> CopyWithLinks(Any* value);

}  // namespace Tavor
