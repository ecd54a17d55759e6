#pragma once

#include <string>

namespace Lumarin {

const char32_t REPLACEMENT = 0xFFFD;

// Reads one code point of UTF-8 and moves on. A broken sequence gives `REPLACEMENT`, and ends before the
// first byte that can't belong to it.
char32_t ReadCodePoint(const std::string& text, std::size_t& position);

}  // namespace Lumarin
