/*
 * Feeds fixed strings to the HTTP library's text helpers and compares the whole result, with no
 * server and no state shared between tests.
 */
#include <lumarin/http.h>

#include <gtest/gtest.h>
#include <lumarin/format.h>

namespace Lumarin {
namespace Http {
namespace {

TEST(HttpTest, StatusesPrintWithTheirReason) {
   const ResponseCode::Info standard = ResponseCode::NotFound;
   const ResponseCode::Info own(403, "Forbidden: Possible Cross-Site Request Forgery");
   EXPECT_EQ("404 Not Found", MessageFormatter::ASPrint("%1", ResponseCode::Formatter(standard)));
   EXPECT_EQ("403 Forbidden: Possible Cross-Site Request Forgery",
             MessageFormatter::ASPrint("%1", ResponseCode::Formatter(own)));
}

TEST(HttpTest, EncodesForAddressesAndBack) {
   const struct {
      std::string text, encoded;
   } cases[] = {
      {"device[4000]", "device%5B4000%5D"},
      {"a b+c", "a%20b%2Bc"},
      {"-._~09azAZ", "-._~09azAZ"},
      {":#/?&=%\"<", "%3A%23%2F%3F%26%3D%25%22%3C"},
      {std::string("\0\xc3\xa4", 3), "%00%C3%A4"},
   };
   for (const auto& item : cases) {
      EXPECT_EQ(item.encoded, URLEncode(item.text));
      EXPECT_EQ(item.text, URLDecode(item.encoded));
   }
   // A percent sign counts when two hex digits follow, so %zz and the cut-off %4 pass through. A
   // plus stays a plus here, unlike in a form.
   EXPECT_EQ("a+b%zz%4", URLDecode("a+b%zz%4")) << "what is not encoded stays";
   EXPECT_EQ("Jj", URLDecode("%4a%6A"));
}

TEST(HttpTest, ReadsFormsIntoNamesAndValues) {
   std::map<std::string, std::string> params = {{"old", "gone"}};
   // Names are decoded too, so %61b becomes ab, and the first equals sign ends the name. The later
   // a=2 replaces a=1, and the old entry goes.
   ParseParams("&a=1&&b+c=x%3D+y=z&flag&a=2&%61b=&", params);
   const std::map<std::string, std::string> expected = {
      {"a", "2"}, {"ab", ""}, {"b c", "x= y=z"}, {"flag", ""}};
   EXPECT_EQ(expected, params);
}

TEST(HttpTest, EscapesForPages) {
   EXPECT_EQ("&amp;&lt;b&gt; &quot;it&#39;s&quot;", HTMLEscape("&<b> \"it's\""));
   // A space after a letter stays breakable; one after another space or a line break does not. The
   // tab becomes four.
   EXPECT_EQ("a b &nbsp;<br />&nbsp;&nbsp;c&lt;&nbsp;&nbsp;&nbsp;&nbsp;d",
             HTMLEscapePreserveWhitespace("a b  \n  c<\td"));
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
