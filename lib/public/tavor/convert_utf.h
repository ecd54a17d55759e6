#pragma once

#include <stdbool.h>
#include <stdint.h>

// Conversions between UTF-8, UTF-16 and UTF-32, for C and C++.
//
// Each converter reads from *source to sourceEnd and writes from *target to targetEnd. Both pointers are
// moved past what was read and written. A conversion that stops early leaves *source at the first character
// that it did not convert, so that the caller can go on from there. No character is ever written in part.
//
// UTF-8 is accepted in its shortest form only, up to four bytes a character. Any thread may call.

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

// What a converter returns.
enum {
   ConvertUTF_Ok,               // all of the source was converted
   ConvertUTF_SourceExhausted,  // the source ends inside a character
   ConvertUTF_TargetFull,
   ConvertUTF_SourceIllegal  // the source holds a value or a sequence that is no character
};

// How lone surrogates and values above 0x10FFFF are met: strict refuses them, lenient passes them on or
// writes U+FFFD in their place. Broken UTF-8 is refused by both.
enum { ConvertUTF_Strict, ConvertUTF_Lenient };

int ConvertUTF8toUTF16(const uint8_t** source, const uint8_t* sourceEnd, uint16_t** target,
                       uint16_t* targetEnd, int flags);
int ConvertUTF8toUTF32(const uint8_t** source, const uint8_t* sourceEnd, uint32_t** target,
                       uint32_t* targetEnd, int flags);
int ConvertUTF16toUTF8(const uint16_t** source, const uint16_t* sourceEnd, uint8_t** target,
                       uint8_t* targetEnd, int flags);
int ConvertUTF16toUTF32(const uint16_t** source, const uint16_t* sourceEnd, uint32_t** target,
                        uint32_t* targetEnd, int flags);
int ConvertUTF32toUTF8(const uint32_t** source, const uint32_t* sourceEnd, uint8_t** target,
                       uint8_t* targetEnd, int flags);
int ConvertUTF32toUTF16(const uint32_t** source, const uint32_t* sourceEnd, uint16_t** target,
                        uint16_t* targetEnd, int flags);

// Whether the character that begins at `lead` is legal and ends before `end`.
bool isLegalUTF8Sequence(const uint8_t* lead, const uint8_t* end);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
