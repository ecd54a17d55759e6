#pragma once

#include <stdexcept>
#include <string>

namespace Qadel {

struct Position {
   std::string file;
   int line = 0;
};

// What is wrong with a description, and where: "types/shop.qadel:12: unknown type Prise".
class Error : public std::runtime_error {
public:
   Error(const Position& position, const std::string& message)
      : std::runtime_error(position.file + ":" + std::to_string(position.line) + ": " + message) {}
};

}  // namespace Qadel
