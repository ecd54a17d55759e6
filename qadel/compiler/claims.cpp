#include "claims.h"

#include "cppNames.h"
#include "reservedNames.h"

namespace Qadel {

void Claims::Claim(const std::string& name, const std::string& owner, const Position& position) {
   if (IsReservedForCalls(GetLastName(name)))
      ThrowTaken(name, owner, position, "is a word of C++ or a macro of its headers");
   ClaimConstant(name, owner, position);
}

void Claims::ClaimConstant(const std::string& name, const std::string& owner, const Position& position) {
   const auto [first, isNew] = _owners.emplace(name, owner);
   if (!isNew && first->second != owner)
      ThrowTaken(name, owner, position, first->second + " has");
}

void ThrowTaken(const std::string& name, const std::string& owner, const Position& position,
                const std::string& reason) {
   throw Error(position, owner + " needs the C++ name " + name + ", which " + reason +
                            ". Rename it; behind a type or method, 'as' keeps the name on the wire");
}

}  // namespace Qadel
