#pragma once

#include <string>

#include <tavor/type.h>

namespace Tavor {

// What `TypeMap::GetType` answers, but static types can still be added afterwards. Descriptors find their
// bases and the types of their fields with it, also while the program is still loading.
Type* FindRegisteredType(const std::string& name);

// Whether the registration of static types is closed.
bool AreStaticTypesFinalized();

}  // namespace Tavor
