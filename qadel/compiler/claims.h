#pragma once

#include <map>
#include <string>

#include "error.h"

namespace Qadel {

// The C++ names of one scope, and what has each.
class Claims {
public:
   // Notes what has the name, perhaps not for the first time.
   void Note(const std::string& name, const std::string& owner) { _owners.emplace(name, owner); }

   // Throws when something else has the name, or when it means something else in C++.
   void Claim(const std::string& name, const std::string& owner, const Position& position);

   // The same for a constant. It may be called like a macro that takes arguments.
   void ClaimConstant(const std::string& name, const std::string& owner, const Position& position);

private:
   std::map<std::string, std::string> _owners;
};

[[noreturn]] void ThrowTaken(const std::string& name, const std::string& owner, const Position& position,
                             const std::string& reason);

}  // namespace Qadel
