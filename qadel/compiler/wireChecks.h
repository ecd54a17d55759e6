#pragma once

#include <vector>

#include "model.h"

namespace Qadel {

// Throws for what peers would stumble over: names that lead to something else in one of the versions,
// versions that can't be told apart, and what a version sees without its type. `files` are all that were
// read, the one to check last; each was checked when it was the last.
void CheckWire(const std::vector<const File*>& files);

}  // namespace Qadel
