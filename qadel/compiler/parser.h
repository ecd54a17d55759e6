#pragma once

#include <string>

#include "model.h"

namespace Qadel {

// Reads the text of one description into file. Names stay names: what they mean is found out afterwards,
// by the Resolver. The language is told in qadel/README.md.
void Parse(const std::string& path, const std::string& text, File& file);

}  // namespace Qadel
