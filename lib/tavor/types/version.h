#pragma once

#include <tavor/type.h>

namespace Tavor {

// Throws `AlreadyExistsException` when a method that `type` declares has a wire name that is taken in the
// method's version. `VersionMap::AddTypeVersionInfo` then does not fail.
void CheckMethodWireNames(Type* type);

// Takes out the wire names that lead to this very type and to its methods.
void RemoveWireNames(Type* type);

}  // namespace Tavor
