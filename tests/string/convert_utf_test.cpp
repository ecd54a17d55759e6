/*
 * Converts short sequences between UTF-8, UTF-16 and UTF-32 and checks how far each conversion
 * came. Convert runs one converter and packs its result code, the units written and the units read
 * into an Outcome, which the tests compare as a whole. The codes seen here are 0 for success, 1
 * for a source that ends within a character, 2 for a full target and 3 for illegal input.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include <tavor/convert_utf.h>

namespace {

// The converter gets the addresses of both positions and moves them forward, which is how a caller
// learns where it stopped. The last parameter takes the strict or lenient flag.
template<class From, class To>
using Converter = int(const From**, const From*, To**, To*, int);

template<class To>
struct Outcome {
   int result;
   std::vector<To> written;
   size_t read;

   bool operator==(const Outcome& other) const {
      return result == other.result && written == other.written && read == other.read;
   }
};

// Found by GoogleTest through its name when a comparison fails. The cast is needed because a
// uint8_t would be printed as a character.
template<class To>
void PrintTo(const Outcome<To>& outcome, std::ostream* out) {
   *out << "result " << outcome.result << ", read " << outcome.read << ", written" << std::hex;
   for (To unit : outcome.written)
      *out << " " << static_cast<unsigned>(unit);
   *out << std::dec;
}

// Gives the converter room for the stated number of units and then cuts the target down to what
// was written, so unused units do not disturb the comparison.
template<class From, class To>
Outcome<To> Convert(Converter<From, To>* converter, const std::vector<From>& source, int flags,
                    size_t room = 16) {
   std::vector<To> target(room);
   const From* read = source.data();
   To* written = target.data();
   int result = converter(&read, read + source.size(), &written, written + room, flags);
   target.resize(written - target.data());
   return {result, target, static_cast<size_t>(read - source.data())};
}

typedef std::vector<uint8_t> U8;
typedef std::vector<uint16_t> U16;
typedef std::vector<uint32_t> U32;

constexpr int STRICT = ConvertUTF_Strict;
constexpr int LENIENT = ConvertUTF_Lenient;

// The four characters take 1, 2, 3 and 4 bytes in UTF-8. The last shows the surrogate pair:
// 0x1F600 - 0x10000 = 0xF600, whose upper ten bits 0x3D give 0xD83D and whose lower ten bits 0x200
// give 0xDE00.
TEST(ConvertUtf, CarriesEveryLengthThroughAllForms) {
   const U8 utf8 = {'a', 0xC3, 0xA9, 0xE2, 0x82, 0xAC, 0xF0, 0x9F, 0x98, 0x80};
   const U16 utf16 = {'a', 0xE9, 0x20AC, 0xD83D, 0xDE00};
   const U32 utf32 = {'a', 0xE9, 0x20AC, 0x1F600};
   EXPECT_EQ(Convert(ConvertUTF8toUTF16, utf8, STRICT), (Outcome<uint16_t>{0, utf16, 10}));
   EXPECT_EQ(Convert(ConvertUTF8toUTF32, utf8, STRICT), (Outcome<uint32_t>{0, utf32, 10}));
   EXPECT_EQ(Convert(ConvertUTF16toUTF8, utf16, STRICT), (Outcome<uint8_t>{0, utf8, 5}));
   EXPECT_EQ(Convert(ConvertUTF16toUTF32, utf16, STRICT), (Outcome<uint32_t>{0, utf32, 5}));
   EXPECT_EQ(Convert(ConvertUTF32toUTF8, utf32, STRICT), (Outcome<uint8_t>{0, utf8, 4}));
   EXPECT_EQ(Convert(ConvertUTF32toUTF16, utf32, STRICT), (Outcome<uint16_t>{0, utf16, 4}));
}

// A character is written whole or not at all, and the source position stays before it. With room
// for 2 bytes, 'a' leaves one, too few for 0xE9, so one unit counts as read.
TEST(ConvertUtf, StopsBeforeWhatDoesNotFit) {
   EXPECT_EQ(Convert(ConvertUTF32toUTF8, U32{'a', 0xE9}, STRICT, 2), (Outcome<uint8_t>{2, {'a'}, 1}));
   EXPECT_EQ(Convert(ConvertUTF8toUTF16, U8{0xF0, 0x9F, 0x98, 0x80}, STRICT, 1),
             (Outcome<uint16_t>{2, {}, 0}));
}

// A high surrogate at the end counts as unfinished, not as illegal, even in lenient mode.
TEST(ConvertUtf, StopsBeforeAHalfCharacterAtTheEnd) {
   EXPECT_EQ(Convert(ConvertUTF8toUTF16, U8{'a', 0xC3}, STRICT), (Outcome<uint16_t>{1, {'a'}, 1}));
   EXPECT_EQ(Convert(ConvertUTF16toUTF32, U16{'a', 0xD83D}, LENIENT), (Outcome<uint32_t>{1, {'a'}, 1}));
}

// In turn: an overlong zero, a continuation byte without a start, an encoded surrogate, and a
// start byte followed by a letter.
TEST(ConvertUtf, RefusesBrokenUtf8InBothModes) {
   for (const U8& broken : {U8{0xC0, 0x80}, U8{0x80}, U8{0xED, 0xA0, 0x80}, U8{0xC3, 'a'}})
      for (int flags : {STRICT, LENIENT})
         EXPECT_EQ(Convert(ConvertUTF8toUTF32, broken, flags), (Outcome<uint32_t>{3, {}, 0}));
}

// Lenient mode treats a lone surrogate by target: UTF-32 gets it unchanged, UTF-16 gets the
// replacement 0xFFFD, and UTF-8 gets three bytes, which the UTF-8 reader above would refuse.
TEST(ConvertUtf, TreatsLoneSurrogatesByMode) {
   EXPECT_EQ(Convert(ConvertUTF16toUTF32, U16{0xDE00}, STRICT), (Outcome<uint32_t>{3, {}, 0}));
   EXPECT_EQ(Convert(ConvertUTF16toUTF32, U16{0xDE00}, LENIENT), (Outcome<uint32_t>{0, {0xDE00}, 1}));
   EXPECT_EQ(Convert(ConvertUTF32toUTF16, U32{0xD800}, STRICT), (Outcome<uint16_t>{3, {}, 0}));
   EXPECT_EQ(Convert(ConvertUTF32toUTF16, U32{0xD800}, LENIENT), (Outcome<uint16_t>{0, {0xFFFD}, 1}));
   EXPECT_EQ(Convert(ConvertUTF32toUTF8, U32{0xD800}, STRICT), (Outcome<uint8_t>{3, {}, 0}));
   EXPECT_EQ(Convert(ConvertUTF32toUTF8, U32{0xD800}, LENIENT), (Outcome<uint8_t>{0, {0xED, 0xA0, 0x80}, 1}));
}

// 0x110000 is one past the last code point. Unlike a strict lone surrogate it does not stop the
// conversion: the 'a' behind it is still written, even where the result is 3.
TEST(ConvertUtf, GoesOnBehindValuesThatAreNoCharacters) {
   const U32 source = {0x110000, 'a'};
   EXPECT_EQ(Convert(ConvertUTF32toUTF16, source, STRICT), (Outcome<uint16_t>{3, {'a'}, 2}));
   EXPECT_EQ(Convert(ConvertUTF32toUTF16, source, LENIENT), (Outcome<uint16_t>{0, {0xFFFD, 'a'}, 2}));
   for (int flags : {STRICT, LENIENT}) {
      EXPECT_EQ(Convert(ConvertUTF32toUTF8, source, flags),
                (Outcome<uint8_t>{3, {0xEF, 0xBF, 0xBD, 'a'}, 2}));
   }
}

// The refused rows include 0xF4 0x90, which would be 0x110000, and overlong forms such as 0xE0
// 0x9F 0x80, which would hold only 0x7C0. An empty sequence is not legal either.
TEST(ConvertUtf, TellsLegalSequences) {
   const struct {
      U8 text;
      bool legal;
   } CASES[] = {{{0xF0, 0x9F, 0x98, 0x80}, true},
                {{0xED, 0xA0, 0x80}, false},
                {{0xF4, 0x90, 0x80, 0x80}, false},
                {{0xE2, 0x82}, false},
                {{0xE0, 0x9F, 0x80}, false},
                {{0xF0, 0x8F, 0x80, 0x80}, false},
                {{0xF8, 0x88, 0x80, 0x80, 0x80}, false},
                {{}, false}};
   for (const auto& c : CASES) {
      EXPECT_EQ(isLegalUTF8Sequence(c.text.data(), c.text.data() + c.text.size()), c.legal)
         << testing::PrintToString(c.text);
   }
}

}  // namespace
