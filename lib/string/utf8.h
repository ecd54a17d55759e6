#pragma once

#include <cstddef>

namespace Tavor {

// The number of bytes that a UTF-8 lead byte announces, itself included. Bytes that can't lead count as one.
inline int Utf8SequenceLength(unsigned char lead) {
   return lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : lead < 0xFC ? 5 : 6;
}

inline bool IsUtf8Continuation(unsigned char byte) {
   return (byte & 0xC0) == 0x80;
}

// How much of a text stays when its last character, if incomplete, is dropped.
inline size_t WholeUtf8Length(const char* text, size_t length) {
   if (length == 0)
      return 0;
   size_t last = length - 1;
   while (last > 0 && IsUtf8Continuation(text[last]))
      last--;
   unsigned char lead = text[last];
   bool whole = lead < 0x80 || (lead >= 0xC0 && last + Utf8SequenceLength(lead) == length);
   return whole ? length : last;
}

}  // namespace Tavor
