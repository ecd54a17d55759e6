#pragma once

#include <string>

#include "cppNames.h"
#include "model.h"

namespace Qadel {

// The class of a data type or fault: its declaration for the header, its definition for the source.
std::string DeclareData(const Type& type, const CppNames& names);
std::string DefineData(const Type& type, const CppNames& names);

// The function that builds the type from its records.
std::string DescribeData(const Type& type, const CppNames& names);

// An enumeration with the constants that hold its tags. It stands in a class or, when it has no outer type,
// in a namespace.
std::string DeclareEnum(const Type& type);
std::string DescribeEnum(const Type& type, const CppNames& names);

// What a class declares of the types that its description encloses.
std::string DeclareNested(const Type& type);

// The rows of a property list, its end included.
std::string ListProperties(const Type& type);

// "F_ARRAY | F_OPTIONAL", or "0".
std::string FormatFlags(unsigned flags);

// A text literal, or nullptr for an empty text.
std::string Quote(const std::string& text);

// The full name of the version that introduced something.
std::string GetVersionName(const Reference<Version>& version);

}  // namespace Qadel
