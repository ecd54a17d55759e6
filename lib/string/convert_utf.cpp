/*
 * Converts text between UTF-8, UTF-16 and UTF-32. Each conversion joins a reader, which decodes
 * and judges one character, with a writer, which encodes it, and Convert runs the loop between
 * them. The caller's source and target pointers move only past finished characters, so a call that
 * ran out of source or target can be continued from where they stand. The flags decide how
 * surrogates without a partner are treated; conversions from UTF-8 ignore them and stop at illegal
 * input.
 */
#include <tavor/convert_utf.h>

#include "string/utf8.h"

namespace {

constexpr uint32_t REPLACEMENT = 0xFFFD;
constexpr uint32_t LAST_CODE_POINT = 0x10FFFF;

bool IsSurrogate(uint32_t c) {
   return c >= 0xD800 && c <= 0xDFFF;
}
bool IsHighSurrogate(uint32_t c) {
   return c >= 0xD800 && c <= 0xDBFF;
}
bool IsLowSurrogate(uint32_t c) {
   return c >= 0xDC00 && c <= 0xDFFF;
}

// What a reader found at the source's current place.
enum class Found {
   Character,         // convert it
   IllegalCharacter,  // convert it and report the source as illegal
   IllegalToSkip,     // go on behind it and report the source as illegal
   SourceEndsInside,  // stop
   IllegalSoStop,
};

// Runs a conversion: `read` takes one character from the source, `write` puts it whole or not at all.
template<class From, class To, class Read, class Write>
int Convert(const From** source, const From* sourceEnd, To** target, To* targetEnd, Read read, Write write) {
   // An illegal character that was passed over is remembered here until the end of the source.
   // Stopping early returns the reason for the stop instead.
   int result = ConvertUTF_Ok;
   while (*source < sourceEnd) {
      // The reader advances this copy. *source follows only after the write, so a full target
      // leaves it at the character that did not fit.
      const From* next = *source;
      uint32_t c = 0;
      switch (read(next, sourceEnd, c)) {
         case Found::SourceEndsInside: return ConvertUTF_SourceExhausted;
         case Found::IllegalSoStop: return ConvertUTF_SourceIllegal;
         case Found::IllegalToSkip:
            result = ConvertUTF_SourceIllegal;
            *source = next;
            continue;
         case Found::IllegalCharacter: result = ConvertUTF_SourceIllegal; break;
         case Found::Character: break;
      }
      if (!write(*target, targetEnd, c))
         return ConvertUTF_TargetFull;
      *source = next;
   }
   return result;
}

bool IsLegalUtf8(const uint8_t* s, int length) {
   // Second bytes that these leads narrow down: 0xE0 and 0xF0 exclude values that a shorter
   // sequence could hold, 0xED excludes the surrogates, 0xF4 what lies above 0x10FFFF.
   static const struct {
      uint8_t lead, secondMin, secondMax;
   } NARROWER[] = {{0xE0, 0xA0, 0xBF}, {0xED, 0x80, 0x9F}, {0xF0, 0x90, 0xBF}, {0xF4, 0x80, 0x8F}};

   // Continuation bytes cannot lead, 0xC0 and 0xC1 could only spell ASCII in two bytes, and leads
   // above 0xF4 exceed the last code point.
   if ((s[0] >= 0x80 && s[0] < 0xC2) || s[0] > 0xF4)
      return false;
   for (int i = 1; i < length; i++)
      if (!Tavor::IsUtf8Continuation(s[i]))
         return false;
   for (const auto& rule : NARROWER)
      if (s[0] == rule.lead && (s[1] < rule.secondMin || s[1] > rule.secondMax))
         return false;
   return true;
}

Found ReadUtf8(const uint8_t*& source, const uint8_t* end, uint32_t& c) {
   int length = Tavor::Utf8SequenceLength(*source);
   // Checked first, since IsLegalUtf8 reads all bytes of the sequence. A cut-off sequence thus
   // counts as incomplete even if its bytes so far are illegal.
   if (length > end - source)
      return Found::SourceEndsInside;
   if (!IsLegalUtf8(source, length))
      return Found::IllegalSoStop;
   // The mask keeps the lead's payload, 0x0F for three bytes. E2 82 AC gives 2, then 0x82, then
   // 0x20AC.
   c = length == 1 ? *source : *source & (0x7F >> length);
   for (int i = 1; i < length; i++)
      c = c << 6 | (source[i] & 0x3F);
   source += length;
   return Found::Character;
}

struct ReadUtf16 {
   bool strict;

   Found operator()(const uint16_t*& source, const uint16_t* end, uint32_t& c) const {
      c = *source++;
      if (IsHighSurrogate(c)) {
         // The partner may come with the next piece of text, so this is no error, strict or not.
         if (source == end)
            return Found::SourceEndsInside;
         if (IsLowSurrogate(*source)) {
            // Each half carries ten bits: D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600.
            c = 0x10000 + ((c - 0xD800) << 10) + (*source++ - 0xDC00);
            return Found::Character;
         }
      }
      // When not strict, a lone surrogate passes as a character of its own. The unit behind it has
      // not been consumed and is read next.
      return strict && IsSurrogate(c) ? Found::IllegalSoStop : Found::Character;
   }
};

bool WriteUtf8(uint8_t*& target, uint8_t* end, uint32_t c) {
   static const uint8_t LEAD[] = {0, 0, 0xC0, 0xE0, 0xF0};
   int length = c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
   if (length > end - target)
      return false;
   // Fills from the back, six bits at a time, until what is left fits the lead: 0x20AC gives AC,
   // 82 and finally E2. The readers deliver at most 0x10FFFF, so four bytes suffice.
   for (int i = length - 1; i > 0; i--) {
      target[i] = 0x80 | (c & 0x3F);
      c >>= 6;
   }
   target[0] = LEAD[length] | c;
   target += length;
   return true;
}

bool WriteUtf16(uint16_t*& target, uint16_t* end, uint32_t c) {
   int length = c < 0x10000 ? 1 : 2;
   if (length > end - target)
      return false;
   if (length == 2) {
      *target++ = 0xD800 + ((c - 0x10000) >> 10);
      // Subtracting 0x10000 would not change the low ten bits. 0x1F600 becomes D83D DE00.
      c = 0xDC00 + (c & 0x3FF);
   }
   *target++ = c;
   return true;
}

bool WriteUtf32(uint32_t*& target, uint32_t* end, uint32_t c) {
   if (target == end)
      return false;
   *target++ = c;
   return true;
}

}  // namespace

int ConvertUTF8toUTF16(const uint8_t** source, const uint8_t* sourceEnd, uint16_t** target,
                       uint16_t* targetEnd, int) {
   return Convert(source, sourceEnd, target, targetEnd, ReadUtf8, WriteUtf16);
}

int ConvertUTF8toUTF32(const uint8_t** source, const uint8_t* sourceEnd, uint32_t** target,
                       uint32_t* targetEnd, int) {
   return Convert(source, sourceEnd, target, targetEnd, ReadUtf8, WriteUtf32);
}

int ConvertUTF16toUTF8(const uint16_t** source, const uint16_t* sourceEnd, uint8_t** target,
                       uint8_t* targetEnd, int flags) {
   return Convert(source, sourceEnd, target, targetEnd, ReadUtf16{flags == ConvertUTF_Strict}, WriteUtf8);
}

int ConvertUTF16toUTF32(const uint16_t** source, const uint16_t* sourceEnd, uint32_t** target,
                        uint32_t* targetEnd, int flags) {
   return Convert(source, sourceEnd, target, targetEnd, ReadUtf16{flags == ConvertUTF_Strict}, WriteUtf32);
}

int ConvertUTF32toUTF8(const uint32_t** source, const uint32_t* sourceEnd, uint8_t** target,
                       uint8_t* targetEnd, int flags) {
   bool strict = flags == ConvertUTF_Strict;
   auto read = [strict](const uint32_t*& from, const uint32_t*, uint32_t& c) {
      c = *from++;
      // Replaced in either mode. The conversion goes on but reports the source as illegal at its
      // end.
      if (c > LAST_CODE_POINT) {
         c = REPLACEMENT;
         return Found::IllegalCharacter;
      }
      return strict && IsSurrogate(c) ? Found::IllegalSoStop : Found::Character;
   };
   return Convert(source, sourceEnd, target, targetEnd, read, WriteUtf8);
}

int ConvertUTF32toUTF16(const uint32_t** source, const uint32_t* sourceEnd, uint16_t** target,
                        uint16_t* targetEnd, int flags) {
   bool strict = flags == ConvertUTF_Strict;
   auto read = [strict](const uint32_t*& from, const uint32_t*, uint32_t& c) {
      c = *from++;
      if (c <= LAST_CODE_POINT && !IsSurrogate(c))
         return Found::Character;
      // Strict stops at a surrogate but drops a value that is too large and goes on, reporting it
      // at the end.
      if (strict)
         return IsSurrogate(c) ? Found::IllegalSoStop : Found::IllegalToSkip;
      // When not strict, both kinds are replaced and the result stays ConvertUTF_Ok, unlike in
      // ConvertUTF32toUTF8.
      c = REPLACEMENT;
      return Found::Character;
   };
   return Convert(source, sourceEnd, target, targetEnd, read, WriteUtf16);
}

bool isLegalUTF8Sequence(const uint8_t* lead, const uint8_t* end) {
   // For an empty range the length of 1 exceeds the 0 bytes there, which gives false without
   // reading anything.
   int length = lead < end ? Tavor::Utf8SequenceLength(*lead) : 1;
   return length <= end - lead && IsLegalUtf8(lead, length);
}
