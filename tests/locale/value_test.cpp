/*
 * Checks how single values become text in the sizes x, l, m, s and none, and how numbered
 * placeholders draw on a variable argument list. The value tests call LocaleImpl directly, while
 * the last two go through the fixture's Format. The constructor selects en_US, and a test that
 * needs other conventions calls SetLocale before it formats.
 */
#include <cfloat>
#include <climits>

#include "locale_fixture.h"
#include "tavor/locale/localeImpl.h"

using testing::ElementsAre;

namespace {

class ValueTest : public LocaleFixture {
protected:
   ValueTest() {
      InitFromSamples();
      SetLocale("en_US");
   }

   void SetLocale(const std::string& name) {
      _reference = CreateLocale(name);
      // The bare pointer lives only as long as _reference. A second SetLocale replaces both, so a
      // pointer copied earlier must not be used afterwards.
      locale = dynamic_cast<LocaleImpl*>(_reference.Get());
   }

   LocaleImpl* locale;

private:
   Lumarin::Ref<Tavor::Locale> _reference;
};

TEST_F(ValueTest, WritesIntegersInEverySize) {
   const struct {
      long long value;
      char size;
      const char* number;
      const char* field;
      // The three functions differ in width: for -1 in hex, FormatNumber shows 32 bits and the
      // others 64. Size m counts hundredths of a percent and cuts towards zero, so -5099 gives
      // -50%. FormatLongNumber pads size l to 19 digits, as many as the largest long long has,
      // with the sign in front.
      const char* longNumber;
   } CASES[] = {{255, 'x', "0xff", "0xff", "FF"},
                {-1, 'x', "0xffffffff", "0xffffffffffffffff", "FFFFFFFFFFFFFFFF"},
                {5025, 'm', "50%", "50%", "5,025"},
                {-5099, 'm', "-50%", "-50%", "-5,099"},
                {1234567, 's', "1234567", "1234567", "1234567"},
                {999, 'l', "999", "999", "0000000000000000999"},
                {-123, 'l', "-123", "-123", "-0000000000000000123"},
                {-123456, 'l', "-123,456", "-123,456", "-0000000000000123456"},
                {1234567, 0, "1,234,567", "1,234,567", "1234567"}};
   for (const auto& c : CASES) {
      EXPECT_EQ(locale->FormatNumber(c.value, c.size), c.number);
      EXPECT_EQ(locale->FormatFieldValue(c.value, c.size), c.field);
      EXPECT_EQ(locale->FormatLongNumber(c.value, c.size), c.longNumber);
   }
   // The smallest value has no positive counterpart in a long long, so simply negating it would
   // overflow.
   EXPECT_EQ(locale->FormatFieldValue(LLONG_MIN, 'l'), "-9,223,372,036,854,775,808");
}

TEST_F(ValueTest, WritesDecimalsInEverySize) {
   EXPECT_EQ(locale->FormatDecimal(-1234.567, 'l'), "-1,234.57");
   EXPECT_EQ(locale->FormatDecimal(1234.5, 's'), "1234.50");
   // 502500 hundredths are 5025 percent, here with six decimals.
   EXPECT_EQ(locale->FormatDecimal(502500, 'm'), "5,025.000000%");
   SetLocale("de_DE");
   EXPECT_EQ(locale->FormatDecimal(1234.5, 'x'), "1.234,50");
   EXPECT_EQ(locale->FormatDecimal(1234.5, 's'), "1234,50");
}

TEST_F(ValueTest, WritesHugeDecimalsWhole) {
   // Only the last 18 of the 23 digits are grouped, by six separators. The five digits left over
   // stay together in front.
   EXPECT_EQ(locale->FormatDecimal(1e22, 'l'), "10000,000,000,000,000,000,000.00");
   // The largest double has 309 digits before the point, and the point with two decimals adds 3.
   EXPECT_EQ(locale->FormatDecimal(DBL_MAX, 's').size(), 309U + 3);
   EXPECT_EQ(locale->FormatDecimal(DBL_MAX, 'l').size(), 309U + 3 + 6) << "at most six separators";
}

TEST_F(ValueTest, RepeatsTheLastGroupSize) {
   SetLocale("en_IN");
   // The group next to the point has three digits, and the size of two after it repeats to the
   // front.
   EXPECT_EQ(locale->FormatNumber(1234567890, 'l'), "1,23,45,67,890");
}

TEST_F(ValueTest, WritesTimesInEverySize) {
   const Lumarin::System::DateTime time("2013-03-05T14:07:09Z");
   const struct {
      char size;
      const char* date;
      const char* time;
   } CASES[] = {{'l', "Tuesday, 05 March, 2013", "02:07:09 PM"},
                {'m', "03/05/2013", "14:07:09"},
                {'s', "03/05/2013", "14:07"}};
   for (const auto& c : CASES) {
      EXPECT_EQ(locale->FormatDate(time, c.size), c.date);
      EXPECT_EQ(locale->FormatTime(time, c.size), c.time);
   }
}

TEST_F(ValueTest, FillsInArgumentsByNumber) {
   EXPECT_EQ(Format(locale, "{2} before {1}", "a", "b"), "b before a");
   // The arguments can only be read in order, so the second must be stepped over although no
   // placeholder names it.
   EXPECT_EQ(Format(locale, "{1}{3}", "a", 0, "b"), "ab");
   EXPECT_EQ(Format(locale, "{ 1 , I , s }|{2,Int,short}|{3,L,s}", 1234, 5678, 9LL), "1234|5678|9");
   // Size m in the first placeholder would give 12% on its own.
   EXPECT_EQ(Format(locale, "{1,I,m} {1,I}", 1234), "1,234 1,234") << "the last placeholder decides";
   EXPECT_EQ(Format(locale, "{{1} a}b {{{1}", "x"), "{1} a}b {x");
   EXPECT_EQ(Format(locale, "{9}{8}{7}{6}{5}{4}{3}{2}{1}", "1", "2", "3", "4", "5", "6", "7", "8", "9"),
             "987654321");
   EXPECT_EQ(log.size(), 0U);
}

TEST_F(ValueTest, LeavesOutWhatItCannotFillIn) {
   // Numbers run from 1 to 9, so the first four placeholders are dropped with one log line each.
   EXPECT_EQ(Format(locale, "a{0}b{10}c{-3}d{}e{1}", "x"), "abcdex");
   EXPECT_EQ(log.size(), 4U);
   EXPECT_EQ(Format(locale, "[{1}{2,D}{3,T}]", nullptr, nullptr, nullptr), "[]");
   log.clear();
   // An argument with an unknown type is skipped but still read, or the text in third place would
   // not be found.
   EXPECT_EQ(Format(locale, "[{1,}{2,q}{3}]", 1, 2, "x"), "[x]");
   EXPECT_THAT(log, ElementsAre("Invalid format parameter  in format [{1,}{2,q}{3}]. Arg#1 (0x1) skipped.",
                                "Invalid format parameter q in format [{1,}{2,q}{3}]. Arg#2 (0x2) skipped."));
   log.clear();
   // No arguments are passed, so the brace must be noticed before one is read.
   EXPECT_EQ(Format(locale, "{1} and {1,I"), "{1} and {1,I");
   EXPECT_THAT(log, ElementsAre("Unbalanced '{' in format specification in {1} and {1,I"));
}

}  // namespace
