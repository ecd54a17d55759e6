#pragma once

#include <string>

#include "model.h"

namespace Qadel {

// Whether the name is a word of C++, or a macro of the standard headers.
bool IsReserved(const std::string& name);
// The same, or a macro that takes arguments: such a name can't stand in front of a bracket.
bool IsReservedForCalls(const std::string& name);

// What has a member of this name in the class of every type of the kind: "every fault". Null when nothing
// has. The classes of a managed type are also its stub, and a host's that serves it. What can't override
// a managed object's member (`mayOverride` is false) may stand beside it.
const char* FindInheritedMember(Type::Kind kind, const std::string& name, bool mayOverride = true);
// Whether the name means something of the library's in such a class, mostly one of its bases, and yet can be
// given once more.
bool IsSharedName(Type::Kind kind, const std::string& name);

}  // namespace Qadel
