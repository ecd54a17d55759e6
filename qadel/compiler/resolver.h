#pragma once

#include "model.h"

namespace Qadel {

class Catalogue;

// Finds what the names in a file mean, fills in what may be left out, and refuses what makes no sense.
// Everything that the file imports is resolved already.
void Resolve(Catalogue& catalogue, File& file);

}  // namespace Qadel
