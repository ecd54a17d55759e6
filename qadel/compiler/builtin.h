#pragma once

#include <vector>

#include "model.h"

namespace Qadel {

// The types that the library defines by hand. They live as long as the program.
const std::vector<Type*>& GetBuiltInTypes();

}  // namespace Qadel
