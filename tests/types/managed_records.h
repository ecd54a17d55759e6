#pragma once

#include <tavor/managedType.h>

// Ends of record lists.

namespace Tavor {

const ParamTypeInfo NO_PARAMS[] = {{nullptr, nullptr, nullptr, -1, nullptr}};
const PropertyTypeInfo NO_PROPERTIES[] = {{nullptr, nullptr, nullptr, nullptr, -1, nullptr}};
const MethodTypeInfo NO_METHODS[] = {{}};

}  // namespace Tavor
