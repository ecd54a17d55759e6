#pragma once

#include <map>
#include <string>
#include <vector>

namespace Qadel {

constexpr size_t MAX_COLUMNS = 110;

// The text with each $name replaced by its value. The first line break, which a raw literal begins with, is
// dropped. A line that holds nothing but a name takes as many lines as the value has, which may be none.
std::string Fill(const std::string& text, const std::map<std::string, std::string>& values);

// Breaks lines that are too long, behind commas and operators.
std::string WrapLines(const std::string& text);

std::string Join(const std::vector<std::string>& parts, const std::string& separator);

// "createFilter" as "CreateFilter".
std::string Capitalize(std::string name);

// "enter" as "ENTER".
std::string ToUpper(std::string name);

// The comment as // lines in front of a declaration.
std::string FormatComment(const std::string& comment, const std::string& indent);

}  // namespace Qadel
