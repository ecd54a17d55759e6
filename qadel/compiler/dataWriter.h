#pragma once

#include <string>

#include "cppNames.h"
#include "model.h"

namespace Qadel {

// The class of a data type or fault: its declaration for the header, its definition for the source.
std::string DeclareData(const Type& type, const CppNames& names);
std::string DefineData(const Type& type, const CppNames& names);

// An enumeration with the constants that hold its tags. It stands in a class or, when it has no outer type,
// in a namespace.
std::string DeclareEnum(const Type& type);

// What a class declares of the types that its description encloses.
std::string DeclareNested(const Type& type);

}  // namespace Qadel
