#pragma once

#include <string>

namespace Lumarin {

// 128 random bits as hex digits: what nobody can guess.
std::string MakeSecret();

}  // namespace Lumarin
