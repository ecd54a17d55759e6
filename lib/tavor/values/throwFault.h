#pragma once

// The standard faults that the library raises in many places.

#include <string>

namespace Tavor {

[[noreturn]] void ThrowSystemError(const std::string& reason);
[[noreturn]] void ThrowInvalidRequest(const std::string& message);
[[noreturn]] void ThrowInvalidType(const std::string& typeName);

}  // namespace Tavor
