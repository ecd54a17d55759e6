#pragma once

#include "claims.h"
#include "model.h"

namespace Qadel {

// Throws for members that would fail later: in the C++ compiler, because two things get one name in the
// class, or while the program runs, because a link has no key to go by. All types that they name must be
// resolved. `globalNames` are those of all types.
void CheckMembers(const Type& type, Claims& globalNames);

}  // namespace Qadel
