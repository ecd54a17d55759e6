#pragma once

#include <string>

#include "cppNames.h"
#include "model.h"

namespace Qadel {

// What a type exports outside all namespaces: its type record and, when it is managed, its method objects.
std::string DeclareRecords(const Type& type);
std::string DefineRecords(const Type& type);

// GetType of the type's class: the function that builds the type, with the records that it is built from.
std::string DefineGetType(const Type& type, const CppNames& names);

// "F_ARRAY | F_OPTIONAL", or "0".
std::string FormatFlags(unsigned flags);

// A text literal, or nullptr for an empty text.
std::string Quote(const std::string& text);

}  // namespace Qadel
