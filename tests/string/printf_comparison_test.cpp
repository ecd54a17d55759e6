/*
 * Gives the same formats and values to Str_Snprintf and std::snprintf and notes where length or
 * text differ. Compare handles one format, and CompareAll builds many of them and passes each to
 * Compare. The test bodies assert nothing themselves: the differences gather in the fixture, and
 * TearDown judges them after the body has run. One run can thus show several differences at once.
 */
#include <gmock/gmock.h>

#include <climits>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include <tavor/str.h>

// Our printf against the C library's, over all combinations of flags, widths and precisions for which both
// promise the same text.

namespace {

class PrintfComparison : public testing::Test {
protected:
   // The buffers hold the longest text asked for: "%.1100f" of the lowest double takes a sign, 309
   // digits, a point and 1100 decimals, 1411 characters in all.
   template<class... T>
   void Compare(const std::string& format, T... values) {
      char ours[2048];
      char theirs[2048];
      int ourLength = Str_Snprintf(ours, sizeof(ours), format.c_str(), values...);
      int theirLength = std::snprintf(theirs, sizeof(theirs), format.c_str(), values...);
      _count++;
      // The length is compared as well because strcmp stops at the first zero, which "%c" with 0
      // puts into the text.
      if (ourLength != theirLength || std::strcmp(ours, theirs) != 0)
         _differences.push_back(format + ": \"" + ours + "\" for \"" + theirs + "\"");
   }

   // Formats the value with every set of the flags, widths and precisions.
   template<class T>
   void CompareAll(const std::string& flags, const std::string& conversion, T value) {
      // Each bit of set stands for one flag. With "-0#" there are 8 sets, and set 5, binary 101,
      // gives "%-#". Each set meets 4 widths and 7 precisions, so one value takes 224 comparisons.
      for (unsigned set = 0; set < 1U << flags.size(); set++) {
         std::string start = "%";
         for (size_t i = 0; i < flags.size(); i++)
            if (set & 1U << i)
               start += flags[i];
         for (const char* width : {"", "1", "9", "40"})
            for (const char* precision : {"", ".", ".0", ".1", ".3", ".17", ".30"})
               Compare(start + width + precision + conversion, value);
      }
   }

   void TearDown() override {
      // Keeps the report readable when a fault shows in thousands of formats. The count below
      // fails a test that compared nothing.
      if (_differences.size() > 20)
         _differences.resize(20);
      EXPECT_THAT(_differences, testing::IsEmpty());
      EXPECT_GT(_count, 0);
   }

private:
   std::vector<std::string> _differences;
   int _count = 0;
};

// Values around digit boundaries and the ends of the type. T(-1) has all bits set, which the
// unsigned conversions print as their highest number.
template<class T>
std::vector<T> Edges() {
   const T highest = std::numeric_limits<T>::max();
   const T lowest = std::numeric_limits<T>::min();
   return {0, 1, 7, 8, 10, 99, 100, 127, T(-1), T(-12345), T(1234567890), T(highest - 1), highest, lowest};
}

TEST_F(PrintfComparison, Integers) {
   // The second parameter only carries a type. "hh" and "h" are given int, as smaller arguments
   // are promoted anyway, so the printer has to cut the value down: 1234567890 ends in the byte
   // 0xD2 and prints as -46 with "%hhd".
   auto compareSize = [this](const std::string& size, auto type) {
      for (auto value : Edges<decltype(type)>()) {
         CompareAll("-+ 0", size + "d", value);
         CompareAll("-0", size + "u", value);
         CompareAll("-0#", size + "o", value);
         CompareAll("-0#", size + "x", value);
         CompareAll("-0#", size + "X", value);
      }
   };
   compareSize("hh", int());
   compareSize("h", int());
   compareSize("", int());
   compareSize("l", long());
   compareSize("ll", static_cast<long long>(0));
   compareSize("j", intmax_t());
   compareSize("z", ssize_t());
   compareSize("t", ptrdiff_t());
}

// Includes exact ties such as 0.5, 2.5 and 0.125, values on both sides of 1e-4, where "%g" changes
// its notation, and subnormal numbers. 1e22 is the last power of ten that a double holds exactly.
const double REALS[] = {0.0,        -0.0,
                        1,          -1,
                        0.1,        0.5,
                        1.5,        2.5,
                        0.125,      0.115,
                        9.5,        9.995,
                        99.9999995, 1e-4,
                        9.9999e-5,  1e-5,
                        1.0 / 3,    2e-310,
                        5e-324,     123456,
                        1234567,    1e15,
                        1e16,       1e22,
                        1e23,       -1.7976931348623157e308,
                        M_PI,       INFINITY,
                        -INFINITY,  NAN,
                        -NAN};

TEST_F(PrintfComparison, Reals) {
   for (double value : REALS) {
      for (const char* conversion : {"e", "E", "f", "F", "g", "G"})
         CompareAll("-+ 0#", conversion, value);
      Compare("%Lf %Lg", static_cast<long double>(value), static_cast<long double>(value));
      // Asks for more decimals than the smallest double has, which is 1074, so the text must end
      // in zeros.
      Compare("%.1100f", value);
   }
}

// Rounding 999999.5 to six digits carries through all the nines and gives 1e+06, one digit place
// more than before rounding.
TEST_F(PrintfComparison, RealsThatRoundUpToTheNextPowerOfTen) {
   // Without "#", for which the C library loses the zeros ("1.e+06").
   for (const char* conversion : {"e", "f", "g"})
      CompareAll("-+ 0", conversion, 999999.5);
}

TEST_F(PrintfComparison, RandomReals) {
   // The fixed seed repeats the same numbers on each run. Copying random bits into a double
   // reaches all exponents, with infinities and NaN among them.
   std::mt19937_64 random(1);
   for (int i = 0; i < 20000; i++) {
      const uint64_t bits = random();
      double value;
      std::memcpy(&value, &bits, sizeof(value));
      Compare("%.17g %e %.3f", value, value, value);
   }
}

TEST_F(PrintfComparison, Texts) {
   for (const char* text : {"", "a", "a longer text that is wider than any width"})
      CompareAll("-", "s", text);
   CompareAll("-", "c", int('x'));
   CompareAll("-", "c", 0);
   Compare("%d%% of %s, %c%5s|%-5s|", 12, "it", 'x', "ab", "cd");
   // A negative width from an argument means left-aligned, and a negative precision counts as none
   // given.
   Compare("%*d|%-*d|%*d|%.*f|%.*f", 5, 1, 5, 2, -5, 3, 2, 1.0, -1, 1.0);
   Compare("%2$s %1$s %2$s", "a", "b");
   Compare("%2$*1$d|%2$.*1$d|%%", 6, 42);
   Compare("%3$*1$d %2$s %3$d", 6, "text", 42);
   // The arguments are named from last to first and differ in type, so the printer must know the
   // types of all before it can fetch the ninth.
   Compare("%9$d %8$f %7$s %6$lld %5$d %4$d %3$d %2$d %1$d", 1, 2, 3, 4, 5, 6LL, "7", 8.0, 9);
}

TEST_F(PrintfComparison, GroupedNumbers) {
   // Prefers the Indian locale, which groups by three and then by two; the American one groups by
   // three throughout.
   if (!std::setlocale(LC_ALL, "en_IN.UTF-8") && !std::setlocale(LC_ALL, "en_US.UTF-8"))
      GTEST_SKIP() << "this machine has no locale that groups digits";
   for (long long value : Edges<long long>()) {
      CompareAll("'-+", "lld", value);
      CompareAll("'-", "llu", value);
   }
   for (double value : REALS) {
      CompareAll("'-+", "f", value);
      CompareAll("'-+", "g", value);
   }
   // The locale belongs to the whole process, so it is set back for the tests that follow.
   std::setlocale(LC_ALL, "C");
}

}  // namespace
