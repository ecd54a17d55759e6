/*
 * Calls the bsd_vsnprintf functions directly and checks the text, the returned length and the
 * buffer they leave. Text passes a null output pointer through Print, so that the printer
 * allocates the buffer, and frees it after copying; a failure shows as "<error -1>". Tests about
 * limited room pass a buffer of their own instead. The tests from Digits on go to the parts below:
 * digit generation, widening of bytes and copying of pieces.
 */
#include <gtest/gtest.h>

#include <climits>
#include <clocale>
#include <cmath>
#include <cstring>
#include <string>

#include <tavor/bsd_vsnprintf.h>

// What the C library's printf does not do, or does differently. printf_comparison_test.cpp has the rest.

namespace {

// One signature for all printers, so Text can take a library function, a wrapper or a lambda
// without captures.
typedef int Printer(char** output, size_t size, const char* format, va_list arguments);

// With en_US punctuation, whatever the machine has.
int PrintGrouped(char** output, size_t size, const char* format, va_list arguments) {
   // The grouping string holds group sizes as bytes, counted from the right; the last one repeats,
   // so "\3" alone gives groups of three.
   return bsd_vsnprintf_core(output, "\3", ',', ".", size, format, arguments);
}

int Print(Printer* printer, char** output, size_t size, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   int length = printer(output, size, format, arguments);
   va_end(arguments);
   return length;
}

// The text of a format that is expected to work.
template<class... T>
std::string Text(Printer* printer, const char* format, T... values) {
   // Stays null when the printer fails, which is how failure is told from an empty text.
   char* text = nullptr;
   int length = Print(printer, &text, 0, format, values...);
   if (!text)
      return "<error " + std::to_string(length) + ">";
   std::string result(text, length);
   std::free(text);
   return result;
}

template<class... T>
std::string Text(const char* format, T... values) {
   return Text(bsd_vsnprintf_c_locale, format, values...);
}

// "%D" reads a long. 1 << 40 is a 1 with ten zeros in hex. "%a" prints just its letter and takes
// no argument, so the 5 goes to "%d". A "%" takes a width, and a lone one at the end prints
// nothing.
TEST(Printf, KnowsOlderLettersAndPrefixes) {
   EXPECT_EQ(Text("%D %O %U", -1L, 8L, 7L), "-1 10 7");
   EXPECT_EQ(Text("%qd %I64x %I32d %Zu %Id", 1LL << 40, 1LL << 40, -5, size_t(6), ptrdiff_t(-7)),
             "1099511627776 10000000000 -5 6 -7");
   EXPECT_EQ(Text("%a%d", 5), "a5");
   EXPECT_EQ(Text("%5%|%-3%|"), "    %|%  |");
   EXPECT_EQ(Text("100%"), "100");
}

TEST(Printf, PrintsPointersAsPlainUpperCaseDigits) {
   EXPECT_EQ(Text("%p %p", reinterpret_cast<void*>(0x12AB), nullptr), "12AB 0");
}

// The expected text depends on the width of size_t: 4294967295 is -1 when read as signed 32 bits,
// but an ordinary number in 64.
TEST(Printf, ReadsSizeTypesInTheirOwnWidth) {
   const bool narrow = sizeof(size_t) == 4;
   EXPECT_EQ(Text("%zd", size_t(4294967295U)), narrow ? "-1" : "4294967295");
   EXPECT_EQ(Text("%tu", ptrdiff_t(-1)), narrow ? "4294967295" : "18446744073709551615");
}

// Only decimal digits with the "'" flag are grouped, hex digits not even then, and the C locale
// has no separator. "\3\2" gives one group of three and then pairs. "\177" ends the grouping, so
// what is left stays in one piece.
TEST(Printf, GroupsOnlyWhereAsked) {
   EXPECT_EQ(Text(PrintGrouped, "%'d %d %'x", -1234567, 1234567, 0x1234567), "-1,234,567 1234567 1234567");
   EXPECT_EQ(Text(PrintGrouped, "%'.2f %.2f", 1234.5, 1234.5), "1,234.50 1234.50");
   EXPECT_EQ(Text("%'d", 1234567), "1234567");
   auto indian = [](char** output, size_t size, const char* format, va_list arguments) {
      return bsd_vsnprintf_core(output, "\3\2", ',', ".", size, format, arguments);
   };
   EXPECT_EQ(Text(indian, "%'d", INT_MAX), "2,14,74,83,647");
   auto once = [](char** output, size_t size, const char* format, va_list arguments) {
      return bsd_vsnprintf_core(output, "\3\177", ' ', ",", size, format, arguments);
   };
   EXPECT_EQ(Text(once, "%'d %'.1f", INT_MAX, 12345.5), "2147483 647 12 345,5");
}

// A separator can take several bytes in UTF-8, and a single one of them would be broken text.
TEST(Printf, PrintsNoHalfPunctuationCharacter) {
   if (!std::setlocale(LC_ALL, "fr_FR.UTF-8"))
      GTEST_SKIP() << "fr_FR.UTF-8 is not installed";
   EXPECT_EQ(Text(bsd_vsnprintf, "%'.1f", 1234567.5), "1 234 567,5");
   std::setlocale(LC_ALL, "C");
}

// The precision counts bytes, also for wide texts, but a character that would be cut is left out:
// "é" takes two, so "%.3s" keeps only "ab". The array without a terminator shows that reading
// stops once the precision is used up.
TEST(Printf, CutsTextsBetweenUtf8Characters) {
   EXPECT_EQ(Text("%.3s|%.4s|%.9s", "abé", "abé", "abé"), "ab|abé|abé");
   EXPECT_EQ(Text("%.3ls|%.4ls|%S", L"éé", L"éé", L"€😀"), "é|éé|€😀");
   const wchar_t endless[] = {L'a', L'b'};
   EXPECT_EQ(Text("%.2ls", endless), "ab");
   EXPECT_EQ(Text("%s %ls", nullptr, nullptr), "(null) (null)");
}

// "%n" stores what has been written up to its place: 3 after "abc", then 8 after five more
// columns. With "hh" only a single byte is stored.
TEST(Printf, StoresTheLengthSoFar) {
   int whole = 0;
   signed char small = 0;
   EXPECT_EQ(Text("abc%n%5d%hhn", &whole, 1, &small), "abc    1");
   EXPECT_EQ(whole, 3);
   EXPECT_EQ(small, 8);
}

// A size of 5 leaves four characters and the terminator, while the result is the full length of 8.
// With size 0 the buffer is not touched at all.
TEST(Printf, CountsWhatDoesNotFit) {
   char buffer[6] = "xxxxx";
   char* output = buffer;
   EXPECT_EQ(Print(bsd_vsnprintf, &output, 5, "%s", "abcdefgh"), 8);
   EXPECT_STREQ(buffer, "abcd");
   EXPECT_EQ(Print(bsd_vsnprintf, &output, 0, "%d", 12345), 5);
   EXPECT_STREQ(buffer, "abcd");
}

// An empty text must still give a buffer, or Text would report an error. The second text of 1300
// characters comes in two large parts.
TEST(Printf, GrowsItsOwnBuffer) {
   EXPECT_EQ(Text(""), "");
   EXPECT_EQ(Text("%s%300d", std::string(1000, 'x').c_str(), 7),
             std::string(1000, 'x') + std::string(299, ' ') + "7");
}

// Widths and argument positions at or beyond the highest int must give -1 and leave the output
// pointer null.
TEST(Printf, FailsWithoutLeavingABuffer) {
   EXPECT_EQ(Text("%lc", wint_t(0x20AC)), "<error -1>");  // the C locale has no such character
   EXPECT_EQ(Text("%2147483647d", 1), "<error -1>");
   EXPECT_EQ(Text("%99999999999999999999d", 1), "<error -1>");
   EXPECT_EQ(Text("%2147483647$d", 1), "<error -1>");
}

// In mode 2 the count is of digits, in mode 3 of decimals. The point gives the place of the
// decimal point: 0.00123 with 4 decimals becomes "12" with point -2, that is 0.12e-2. The end
// pointer leaves out padding zeros, so "1500" has 2 significant digits.
TEST(Digits, ComeRoundedWithTheirPlace) {
   const struct {
      double value;
      int mode;
      int count;
      const char* digits;
      int point;
      int significant;
   } CASES[] = {{1.5, 2, 4, "1500", 1, 2},    {1234.567, 2, 5, "12346", 4, 5},
                {0.00123, 3, 4, "12", -2, 2}, {1234.567, 3, 1, "12346", 4, 5},
                {0.001, 3, 2, "", -2, 0},     {-INFINITY, 3, 2, "-inf", 9999, 4}};
   for (const auto& c : CASES) {
      int point = 0;
      // Starts at a value that is neither 0 nor 1, so a sign that was not set would be noticed.
      int sign = -1;
      char* end = nullptr;
      char* digits = dtoa(c.value, c.mode, c.count, &point, &sign, &end);
      EXPECT_STREQ(digits, c.digits);
      EXPECT_EQ(point, c.point) << c.digits;
      EXPECT_EQ(sign, std::signbit(c.value)) << c.digits;
      EXPECT_EQ(end - digits, c.significant) << c.digits;
      freedtoa(digits);
   }
}

// 0xC3 only begins a UTF-8 character and means nothing alone, so it gives WEOF, as EOF does.
TEST(Printf, WidensSingleBytes) {
   EXPECT_EQ(bsd_btowc(EOF), WEOF);
   EXPECT_EQ(bsd_btowc('A'), wint_t('A'));
   EXPECT_EQ(bsd_btowc(0), 0U);
   EXPECT_EQ(bsd_btowc(0xC3), WEOF);
}

// The pieces have 7 characters, but of the 6 places one is kept free, so 5 are copied. The call
// still returns 0 and empties the list. The text is read by its length and not by a terminator.
TEST(Pieces, AreCopiedAsFarAsTheyFit) {
   char text[6];
   BSDFmt_Buffer output = {false, false, text, sizeof(text), 0};
   BSDFmt_PieceList list = {{{"abc", 3}, {zeroes, 4}}, 2, 7};
   EXPECT_EQ(BSDFmt_SPrint(&output, &list), 0);
   EXPECT_EQ(std::string(text, output.length), "abc00");
   EXPECT_EQ(list.count, 0);
   EXPECT_EQ(list.length, 0U);
}

}  // namespace
