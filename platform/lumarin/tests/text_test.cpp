/*
 * Checks how the library turns values into text and text into values: message formatting, number
 * parsing, Base64 and hex, UUIDs, and dates. Most tests walk a table of inputs and expected
 * results through small helpers that bring different functions into one form. Where writing and
 * reading are both at hand, the result of one is fed to the other, so that the two must agree.
 * Failing input is checked as closely as good input, down to the exact exception type and to
 * output that must stay untouched.
 */
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <limits>
#include <set>

#include <gmock/gmock.h>

#include <lumarin/date_time.h>
#include <lumarin/format.h>
#include <lumarin/stream.h>
#include <lumarin/string_util.h>

namespace Lumarin {

namespace {

const double INFINITE = std::numeric_limits<double>::infinity();

std::string ToText(const PrintFormatter& value) {
   return PrintFormatter::PrintToString(value);
}

// Its text looks like a placeholder, so a formatter that expanded it again would show.
class Speaker : public ObjectImpl {
public:
   std::string ToString() const override { return "%1 speaks"; }
};

TEST(MessageFormatter, PutsArgumentsInTheirPlaces) {
   // The arguments are "%1%%" and "b". In the second case "%%" becomes one percent sign, "%1"
   // brings in its four characters as they are, and the last "%%" adds one more, which gives "100%
   // of %1%%%". A percent sign before anything else stays, and a number without an argument gives
   // nothing.
   const std::pair<const char*, std::string> cases[] = {
      {"%2%1%2", "b%1%%b"},  // inserted text is not looked at again
      {"100%% of %1%%", "100% of %1%%%"},
      {"width=\"100%\"", "width=\"100%\""},
      {"%0 %x %", "%0 %x %"},
      {"[%9]", "[]"},
      {"", ""},
   };
   for (const auto& [format, text] : cases)
      EXPECT_EQ(MessageFormatter::ASPrint(format, "%1%%", "b"), text) << format;
   EXPECT_EQ(MessageFormatter::ASPrint("%9%8%7%6%5%4%3%2%1", 1, 2, 3, 4, 5, 6, 7, 8, 9), "987654321");
}

TEST(PrintFormatter, PrintsEveryKindOfValue) {
   const InvalidArgumentException exception;
   const Ref<Speaker> speaker = new Speaker;
   // A null character pointer prints as nothing but an empty Ref as "(null)". The float must print
   // as "0.1" and not with the further digits that it shows once widened to double.
   const std::pair<PrintFormatter, std::string> cases[] = {
      {PrintFormatter(), ""},
      {static_cast<const char*>(nullptr), ""},
      {true, "true"},
      {'x', "x"},
      {-42, "-42"},
      {4294967295U, "4294967295"},
      {std::numeric_limits<long long>::min(), "-9223372036854775808"},
      {std::numeric_limits<unsigned long long>::max(), "18446744073709551615"},
      {static_cast<std::size_t>(-1), std::to_string(static_cast<std::size_t>(-1))},
      {0.1F, "0.1"},
      {0.1, "0.1"},
      {1e300, "1e+300"},
      {-INFINITE, "-INF"},
      {exception, "Invalid argument"},
      {speaker, "%1 speaks"},
      {Ref<Speaker>(), "(null)"},
   };
   for (const auto& [value, text] : cases)
      EXPECT_EQ(ToText(value), text);
}

TEST(PrintFormatter, WritesNumbersAsPrintfDoes) {
   // The width in "%02x" is a minimum, so -1 still prints its eight digits. Infinity and NaN have
   // spellings of their own here, whatever the format asks for.
   const std::pair<PrintFormatter, std::string> cases[] = {
      {PrintFormatter::FormatChar(-128, "%d"), "-128"},
      {PrintFormatter::FormatInt(-7, "%hd"), "-7"},
      {PrintFormatter::FormatInt(10, "%02x"), "0a"},
      {PrintFormatter::FormatInt(-1, "%02x"), "ffffffff"},
      {PrintFormatter::FormatLong(-1234567890123, "%Ld"), "-1234567890123"},
      {PrintFormatter::FormatLong(-1, "%Lx"), "ffffffffffffffff"},
      {PrintFormatter::FormatDouble(0.0000015, "%lf"), "0.000002"},
      {PrintFormatter::FormatDouble(-2.5, "%lf"), "-2.500000"},
      {PrintFormatter::FormatDouble(INFINITE, "%lf"), "INF"},
      {PrintFormatter::FormatDouble(std::nan(""), "%lf"), "NaN"},
   };
   for (const auto& [value, text] : cases)
      EXPECT_EQ(ToText(value), text);
   const std::string largest =
      ToText(PrintFormatter::FormatDouble(-std::numeric_limits<double>::max(), "%lf"));
   // One minus sign, 309 digits before the point, and seven characters for the point and six
   // decimals: 317 in all. A fixed buffer sized for ordinary numbers would not do.
   EXPECT_EQ(largest.size(), 1 + 309 + 7U);
}

// A renderer gets both slots untouched, whatever they hold, and may keep the writer while it runs.
TEST(PrintFormatter, LetsOthersRender) {
   const PrintFormatter::Render render = [](Writer* out, const PrintFormatter::FormatValue& value,
                                            const char* argument) {
      // Holding a Ref to a writer that came in as a plain pointer must not destroy it when the Ref
      // goes, as the caller goes on using it.
      const Ref<Writer> target = out;
      MessageFormatter::Print(target, "%1 %2", value.pointer == nullptr,
                              static_cast<long long>(reinterpret_cast<intptr_t>(argument)));
   };
   // The second slot holds -1, which is no address of a text. Code that read it as one before
   // calling the renderer would crash.
   const PrintFormatter value(render, nullptr, reinterpret_cast<const char*>(intptr_t(-1)));
   EXPECT_EQ(MessageFormatter::ASPrint("<%1>", value), "<true -1>");
}

// The caller names Error, and T comes from the parser. The handler takes NumberFormatException by
// reference, so typeid sees the type that was really thrown: a range error where a format error is
// due fails the test, and so does the reverse.
template<class Error, class T>
void ExpectFailure(T (*parse)(const std::string&), std::initializer_list<const char*> texts) {
   for (const char* text : texts) {
      try {
         parse(text);
         ADD_FAILURE() << "\"" << text << "\" was read";
      } catch (const NumberFormatException& e) {
         EXPECT_EQ(typeid(e), typeid(Error)) << text;
      }
   }
}

TEST(StringUtil, ReadsIntegers) {
   EXPECT_EQ(StringUtil::ParseByte("-128"), -128);
   EXPECT_EQ(StringUtil::ParseShort("+32767"), 32767);
   // Leading zeros do not make the number octal.
   EXPECT_EQ(StringUtil::ParseInt("0010"), 10);
   EXPECT_EQ(StringUtil::ParseLong("-9223372036854775808"), std::numeric_limits<long long>::min());
   // The last text has too many digits and a stray letter. It counts as malformed, so a parser may
   // not report the range before it has looked at the whole text.
   ExpectFailure<NumberFormatException>(
      StringUtil::ParseInt, {"", " 1", "1 ", "+", "-", "+-1", "--1", "0x1", "1_2", "1.0", "99999999999x"});
   ExpectFailure<NumberRangeException>(StringUtil::ParseByte, {"128", "-129"});
   ExpectFailure<NumberRangeException>(StringUtil::ParseInt, {"2147483648", "99999999999999999999999"});
}

TEST(StringUtil, ReadsRealNumbers) {
   // A number too small for a double quietly becomes zero, while one too large is an error further
   // down. 4e-324 lies between the two and reads as the smallest positive double.
   const std::pair<const char*, double> cases[] = {
      {"1", 1},          {"+1.5E+3", 1500},       {".5", 0.5},        {"1.", 1},      {"-INF", -INFINITE},
      {"inf", INFINITE}, {"+Infinity", INFINITE}, {"4e-324", 4e-324}, {"1e-999", 0.0}};
   for (const auto& [text, value] : cases)
      EXPECT_EQ(StringUtil::ParseDouble(text), value) << text;
   EXPECT_TRUE(std::isnan(StringUtil::ParseDouble("NaN")));
   EXPECT_EQ(StringUtil::ParseFloat("1e-60"), 0.0F);
   // Some of these, such as "0x10" and "nan(1)", are read by strtod, so a parser built on it has
   // to check the text itself.
   ExpectFailure<NumberFormatException>(StringUtil::ParseDouble,
                                        {"", ".", "1,5", "1e", "0x10", "nan(1)", "1 ", "e5", "infinite"});
   ExpectFailure<NumberRangeException>(StringUtil::ParseDouble, {"1e999", "-1e999"});
   // Within the range of a double, but above the largest float of about 3.4e38.
   ExpectFailure<NumberRangeException>(StringUtil::ParseFloat, {"1e39"});
}

TEST(StringUtil, ReadsWhatPrintFormatterWrites) {
   // Values that need many digits, one below the normal range, the largest double, and 2^53 + 1,
   // which the compiler already rounds to 2^53. NaN cannot be in this list because it does not
   // equal itself.
   for (const double value : {0.1, -1e-320, 1.0 / 3, 1.7976931348623157e308, 9007199254740993.0, INFINITE}) {
      EXPECT_EQ(StringUtil::ParseDouble(ToText(value)), value);
      EXPECT_EQ(StringUtil::ParseFloat(ToText(static_cast<float>(value))), static_cast<float>(value));
   }
}

// Both decoders have this signature, so one table can hold them.
typedef void (*Decoder)(const std::string&, std::vector<unsigned char>&);

std::string Decode(Decoder decoder, const std::string& text) {
   // The old content tells two things: success must replace it, so an empty text gives an empty
   // result, and failure must leave it as it was.
   std::vector<unsigned char> bytes(3, 'x');
   try {
      decoder(text, bytes);
   } catch (const InvalidArgumentException&) {
      return std::string(bytes.begin(), bytes.end()) == "xxx" ? "malformed"
                                                              : "malformed, but bytes were lost";
   }
   return std::string(bytes.begin(), bytes.end());
}

TEST(StringUtil, DecodesBase64AndHex) {
   // Base64 may have white space anywhere, even before the padding, but the padding itself must be
   // complete and come last. Hex allows a blank between two bytes and not inside one, so "66 6F6f"
   // is read and "6 6" is not.
   const std::tuple<Decoder, std::string, std::string> cases[] = {
      {StringUtil::Base64Decode, "", ""},
      {StringUtil::Base64Decode, " Zm9v\r\n\tYmE = ", "fooba"},
      {StringUtil::Base64Decode, "Zg==", "f"},
      {StringUtil::Base64Decode, "Zg", "malformed"},
      {StringUtil::Base64Decode, "Zg=", "malformed"},
      {StringUtil::Base64Decode, "Z===", "malformed"},
      {StringUtil::Base64Decode, "Zg==Zg==", "malformed"},
      {StringUtil::Base64Decode, "Zm9*", "malformed"},
      {StringUtil::ParseBytesFromHexString, "", ""},
      {StringUtil::ParseBytesFromHexString, "66 6F6f", "foo"},
      {StringUtil::ParseBytesFromHexString, "666", "malformed"},
      {StringUtil::ParseBytesFromHexString, "6 6", "malformed"},
      {StringUtil::ParseBytesFromHexString, "6g", "malformed"},
   };
   for (const auto& [decoder, text, bytes] : cases)
      EXPECT_EQ(Decode(decoder, text), bytes) << text;
}

TEST(StringUtil, EncodesEveryByteInBase64) {
   std::vector<unsigned char> bytes;
   // The check comes before the push, so the lengths run from 0 to 255 and meet each of the three
   // padding cases many times. The values go down from 255 to 1; the zero pushed last is not
   // encoded here but stands in the fixed example below.
   for (int i = 0; i < 256; ++i) {
      std::vector<unsigned char> decoded;
      StringUtil::Base64Decode(StringUtil::Base64Encode(bytes), decoded);
      ASSERT_EQ(decoded, bytes);
      bytes.push_back(255 - i);
   }
   // The bits of fb ff 00 split into 62, 63, 60 and 0, that is "+/8A", which covers both
   // characters that are neither letter nor digit.
   EXPECT_EQ(StringUtil::Base64Encode({0xfb, 0xff, 0, 1}), "+/8AAQ==");
}

TEST(StringUtil, MakesUuids) {
   const std::string uuid = StringUtil::GenerateUuid();
   // The fixed 4 is the version for random UUIDs, and the digit from 8 to b carries the variant
   // bits.
   EXPECT_THAT(uuid,
               testing::MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
   std::set<std::string> all = {uuid};
   for (int i = 0; i < 100; i++)
      EXPECT_TRUE(all.insert(StringUtil::GenerateUuid()).second);
}

// Cookies are made the same way, from random bytes that were fetched ahead.
TEST(StringUtil, AChildProcessMakesUuidsOfItsOwn) {
   for (int round = 0; round < 2; round++) {  // in one of them such bytes are left
      // Lets the parent fetch its random bytes before the fork, so that the child starts with a
      // copy of them.
      StringUtil::GenerateUuid();
      int ends[2];
      ASSERT_EQ(0, pipe(ends));
      const pid_t child = fork();
      // Both processes run this line. If the child went on with the copied bytes, the two results
      // would be equal.
      const std::string own = StringUtil::GenerateUuid();
      if (child == 0)
         _exit(write(ends[1], own.data(), own.size()) < 0);
      // Without this the parent would hold a writing end itself, and its read would hang if the
      // child died before it wrote.
      close(ends[1]);
      std::string childs(own.size(), ' ');
      EXPECT_EQ(static_cast<ssize_t>(own.size()), read(ends[0], childs.data(), childs.size()));
      EXPECT_NE(own, childs);
      close(ends[0]);
      waitpid(child, nullptr, 0);
   }
}

TEST(StringUtil, KnowsOnlyAsciiLetters) {
   // The bytes of "Ä" lie outside ASCII and stay as they are, while the Z after them changes.
   EXPECT_EQ(StringUtil::ToLower("Straße ÄZ"), "straße Äz");
   EXPECT_EQ(StringUtil::Trim(" \t\r\n a b \v\f"), "a b");
   EXPECT_EQ(StringUtil::Trim(" \n"), "");
   EXPECT_TRUE(StringUtil::StartsWith("abc", "ab") && !StringUtil::StartsWith("a", "ab"));
   EXPECT_TRUE(StringUtil::EndsWith("abc", "bc") && !StringUtil::EndsWith("c", "bc"));
   const StringUtil::CaseInsensitiveStringLess isLess{};
   EXPECT_TRUE(isLess("a", "B") && isLess("A", "b") && isLess("ab", "ABC"));
   // Texts that differ in case alone are less in neither direction, so an ordered container takes
   // them for the same key.
   EXPECT_FALSE(isLess("ABC", "abc") || isLess("abc", "ABC"));
}

TEST(DateTime, ReadsAndWritesItsText) {
   // Text to read, text to write back, and microseconds since 1970 in UTC. An offset is
   // subtracted: +02:00 takes 7200 seconds from 1362492429 and leaves 1362485229. A text without
   // an offset counts as UTC, and digits after the sixth decimal are cut off, not rounded, so the
   // last moment of 1969 is -1.
   const std::tuple<const char*, const char*, long long> cases[] = {
      {"1970-01-01T00:00:00Z", "1970-01-01T00:00:00Z", 0},
      {"2013-03-05T14:07:09", "2013-03-05T14:07:09Z", 1362492429000000},
      {"2013-03-05T14:07:09.5+02:00", "2013-03-05T14:07:09.500000+02:00", 1362485229500000},
      {"2013-03-05T14:07:09-03:30", "2013-03-05T14:07:09-03:30", 1362505029000000},
      {"1969-12-31T23:59:59.9999999Z", "1969-12-31T23:59:59.999999Z", -1},
      {"2000-02-29T00:00:00-00:00", "2000-02-29T00:00:00Z", 951782400000000},
      {"0001-01-01T00:00:00Z", "0001-01-01T00:00:00Z", -62135596800000000},
      {"9999-12-31T23:59:59Z", "9999-12-31T23:59:59Z", 253402300799000000},
      {"10000-01-01T00:00:00Z", "10000-01-01T00:00:00Z", 253402300800000000},
      {"0000-02-29T00:00:00Z", "0000-02-29T00:00:00Z", -62162121600000000},
      {"-0004-02-29T00:00:00Z", "-0004-02-29T00:00:00Z", -62288352000000000},
   };
   for (const auto& [text, written, utcTime] : cases) {
      const System::DateTime value{std::string(text)};
      EXPECT_EQ(value.ToString(), written);
      EXPECT_EQ(ToText(DateTimePrintFormatter(value)), written);
      EXPECT_EQ(value.GetUtcTime(), utcTime) << text;
   }
   EXPECT_EQ(System::DateTime("2013-03-05T14:07:09-03:30").ToShortStringBias(), "-03:30");
   EXPECT_EQ(System::DateTime().ToShortStringBias(), "Z");
}

TEST(DateTime, RefusesWhatIsNoDateAndTime) {
   // The two long years with fractions lie one microsecond outside what a signed 64-bit count can
   // hold, at either end. Others have a leap day in a common year, a second of 60, an offset
   // beyond 14 hours, or a year that is too short or has a needless zero in front.
   for (const std::string text :
        {"", "2013-03-05", "2013-03-05T14:07", "2013-02-29T00:00:00Z", "1900-02-29T00:00:00Z",
         "2013-13-01T00:00:00Z", "-001-01-01T00:00:00Z", "02013-01-01T00:00:00Z", "2013-01-01T24:00:00Z",
         "294247-01-10T04:00:54.775808Z", "-290308-12-21T19:59:05.224191Z", "99999999999-01-01T00:00:00Z",
         "2013-01-01T00:00:60Z", "2013-01-01T00:00:00.Z", "2013-01-01T00:00:00+2:00",
         "2013-01-01T00:00:00+14:01", "2013-01-01T00:00:00Zx", "2013-01-01 00:00:00Z"})
      EXPECT_THROW(System::DateTime{text}, InvalidArgumentException) << text;
}

// "Never" is often the last time of all.
TEST(DateTime, EveryTimeReadsBack) {
   const long long last = std::numeric_limits<long long>::max();
   for (int bits = 0; bits < 64; ++bits)
      for (const long long time : {last >> bits, (last >> bits) - 1, ~(last >> bits)}) {
         const std::string text = System::DateTimeFromUtc(time).ToString();
         EXPECT_EQ(System::DateTime(text).GetUtcTime(), time) << text;
      }
}

// Every day of 400 years on both sides of 1970 follows the one before it.
TEST(DateTime, CountsDaysThroughTheCalendar) {
   const long long day = 86400000000;
   // The day before the loop's first one. It comes from the code under test, so the loop shows
   // just that weekdays follow on; the fixed numbers after it are needed as well.
   int weekday = System::DateTimeFromUtc(-146098 * day).weekday;
   for (long long i = -146097; i <= 146097; ++i) {
      // One microsecond past midnight. Before 1970 the division into days must round down, or this
      // moment would land on the wrong day.
      const System::DateTime value = System::DateTimeFromUtc(i * day + 1);
      weekday = (weekday + 1) % 7;
      ASSERT_EQ(value.weekday, weekday);
      ASSERT_EQ(value.GetUtcTime(), i * day + 1);
      ASSERT_EQ(System::DateTime(value.ToString()).weekday, weekday) << value.ToString();
   }
   EXPECT_EQ(System::DateTime().weekday, 4);
   // 2^31 seconds, the first that a signed 32-bit count cannot hold.
   EXPECT_EQ(System::DateTimeFromUtc(2147483648000000).ToString(), "2038-01-19T03:14:08Z");
}

TEST(Clocks, AgreeOnTheirUnits) {
   const long long before = System::GetMonotonicTime();
   const long long fine = System::Get100NsTime();
   const long long after = System::GetMonotonicTime();
   // Tenths of a microsecond divided by ten must fall between the two readings, so both clocks
   // need the same starting point and not just matching units.
   EXPECT_TRUE(before <= fine / 10 && fine / 10 <= after);
   EXPECT_GT(System::GetRealTime(), System::DateTime("2020-01-01T00:00:00Z").GetUtcTime());
}

}  // namespace

}  // namespace Lumarin
