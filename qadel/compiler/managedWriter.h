#pragma once

#include <string>

#include "cppNames.h"
#include "model.h"

namespace Qadel {

// The interface of a managed type and its client stub: their declarations for the header; for the source the
// stub's definition and the function that turns a dispatched call into one of the interface.
std::string DeclareManaged(const Type& type, const CppNames& names);
std::string DefineManaged(const Type& type, const CppNames& names);

}  // namespace Qadel
