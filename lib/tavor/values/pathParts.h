#pragma once

// What the parts of a path mean in a type, and where paths part: the rules that all walks over paths share.

#include <string>
#include <string_view>

#include <tavor/field.h>
#include <tavor/propertyPath.h>

namespace Tavor {

// Throws the InvalidProperty fault.
[[noreturn]] void RefusePath(const PropertyPath& path);

// The property of a data type or a managed type; null when there is none, or when `type` is neither.
DataField* FindProperty(Type* type, const std::string& name);

// How a path names an item of this type: an int, a text or a reference by itself, a data object by its field
// "key" of one of these kinds. For a reference the text is its id.
enum class KeyForm { None, Int, Text };
KeyForm GetKeyForm(Type* itemType);

// How many characters two paths begin with alike. It is quick, because a journal compares long ones a lot.
// Exported for tests; no host sees this header.
TAVOR_PUBLIC std::size_t CountCommonStart(std::string_view a, std::string_view b);

}  // namespace Tavor
