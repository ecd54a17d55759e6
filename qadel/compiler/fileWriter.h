#pragma once

#include <string>

#include "cppNames.h"
#include "model.h"

namespace Qadel {

// The C++ header and source of one description. With `registersItself`, the types are registered when the
// program or library that holds the source is loaded.
std::string WriteHeader(const File& file, const CppNames& names);
std::string WriteSource(const File& file, const CppNames& names, bool registersItself);

}  // namespace Qadel
