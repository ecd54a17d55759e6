#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <string>

#include <tavor/str.h>

extern "C" int StringFunctionsWorkFromC(void);

namespace {

TEST(Str, IsUsableFromC) {
   EXPECT_EQ(StringFunctionsWorkFromC(), 0) << "the line that failed";
}

TEST(Str, CopiesAndAppendsWhatFits) {
   char text[5];
   EXPECT_STREQ(Str_Strcpy(text, "ab", 3), "ab");
   EXPECT_STREQ(Str_Strcat(text, "cd", 5), "abcd");
   Str_Strcpy(text, "ab", 5);
   EXPECT_STREQ(Str_Strncat(text, 5, "cdef", 2), "abcd");
   Str_Strcpy(text, "ab", 5);
   EXPECT_STREQ(Str_Strncat(text, 5, "cd", 3), "abcd");
   wchar_t wide[5];
   EXPECT_STREQ(Str_Wcscpy(wide, L"ab", 5), L"ab");
   EXPECT_STREQ(Str_Wcscat(wide, L"c", 5), L"abc");
   EXPECT_STREQ(Str_Wcsncat(wide, 5, L"def", 1), L"abcd");
}

TEST(StrDeathTest, StopsBeforeABufferOverflows) {
   const char* message = "lib/string/str:[0-9]+ Buffer too small 0x[0-9a-f]+";
   char text[5] = "ab";
   wchar_t wide[5] = L"ab";
   EXPECT_DEATH(Str_Strcpy(text, "abc", 3), message);
   EXPECT_DEATH(Str_Strcpy(text, "", 0), message);
   EXPECT_DEATH(Str_Strcat(text, "cd", 4), message);
   EXPECT_DEATH(Str_Strncat(text, 5, "cdef", 3), message);
   EXPECT_DEATH(Str_Wcscat(wide, L"cd", 4), message);
   EXPECT_DEATH(Str_Sprintf(text, 5, "%s", "abcde"), message);
   EXPECT_DEATH(Str_Swprintf(wide, 5, L"%ls", L"abcde"), message);
   EXPECT_DEATH(Str_SafeAswprintf(nullptr, L"%2147483648d", 1), "NOT_IMPLEMENTED lib/string/str:[0-9]+");
}

TEST(StrDeathTest, PanicCutsItsMessage) {
   EXPECT_DEATH(Panic("%s", std::string(2000, 'x').c_str()), "^x{1023}\n");
}

TEST(Str, SearchesWithinBounds) {
   const char* hello = "hello";
   EXPECT_EQ(Str_Strlen("abc", 2), 2U);
   EXPECT_EQ(Str_Strlen("abc", 10), 3U);
   EXPECT_EQ(Str_Strnstr(hello, "ll", 4), hello + 2);
   EXPECT_EQ(Str_Strnstr(hello, "lo", 4), nullptr);
   EXPECT_EQ(Str_Strnstr(hello, "", 4), hello);
}

TEST(Str, ChangesAsciiLettersOnly) {
   char text[] = "aZ1éÉ[";
   EXPECT_STREQ(Str_ToUpper(text), "AZ1éÉ[");
   EXPECT_STREQ(Str_ToLower(text), "az1éÉ[");
}

TEST(Str, CutsBetweenCharacters) {
   const struct {
      const char* text;
      size_t size;
      const char* expected;
      int result;
   } CASES[] = {{"abcdef", 5, "abcd", -1}, {"abcdef", 7, "abcdef", 6}, {"abcdef", 6, "abcde", -1},
                {"abcé", 5, "abc", -1},    {"abcé", 6, "abcé", 5},     {"ab€d", 5, "ab", -1},
                {"ab€d", 6, "ab€", -1},    {"a", 1, "", -1},           {"", 1, "", 0},
                {"a", 0, "unchanged", -1}};
   for (const auto& c : CASES) {
      char text[] = "unchanged";
      EXPECT_EQ(Str_Snprintf(text, c.size, "%s", c.text), c.result) << c.text;
      EXPECT_STREQ(text, c.expected) << c.size;
   }
   EXPECT_EQ(Str_Snprintf(nullptr, 0, "%d", 5), -1);
}

TEST(Str, FormatsWideText) {
   wchar_t text[5];
   EXPECT_EQ(Str_Snwprintf(text, 5, L"%d", 1234), 4);
   EXPECT_STREQ(text, L"1234");
   EXPECT_EQ(Str_Snwprintf(text, 5, L"%d", 12345), -1);
   EXPECT_STREQ(text, L"1234");
}

TEST(Str, AllocatesWhatIsNeeded) {
   size_t length = 0;
   char* text = Str_Asprintf(&length, "%d", 42);
   EXPECT_STREQ(text, "42");
   EXPECT_EQ(length, 2U);
   std::free(text);

   const std::wstring longText(100000, L'x');
   wchar_t* wide = Str_Aswprintf(&length, L"%ls", longText.c_str());
   EXPECT_EQ(std::wstring(wide), longText);
   EXPECT_EQ(length, 100000U);
   std::free(wide);
   wide = Str_Aswprintf(nullptr, L"");
   EXPECT_STREQ(wide, L"");
   std::free(wide);
}

TEST(Str, GivesUpOnTextThatCannotBeConverted) {
   size_t length = 77;
   EXPECT_EQ(Str_Aswprintf(&length, L"%s", "\xC3"), nullptr);
   EXPECT_EQ(Str_Aswprintf(&length, L"%c", 0xC3), nullptr);
   EXPECT_EQ(length, 77U);
}

TEST(Str, WritesAPointWhateverTheLocale) {
   if (!std::setlocale(LC_ALL, "de_DE.UTF-8"))
      GTEST_SKIP() << "de_DE.UTF-8 is not installed";
   char text[10];
   Str_Sprintf(text, sizeof(text), "%.1f", 1.5);
   EXPECT_STREQ(text, "1,5");
   Str_Sprintf_C_Locale(text, sizeof(text), "%.1f", 1.5);
   EXPECT_STREQ(text, "1.5");
   std::setlocale(LC_ALL, "C");
}

}  // namespace
