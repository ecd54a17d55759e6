/*
 * Tests a configuration that holds values under slash-separated paths, is read and changed through
 * views, and is saved as a strict XML text. The fixture ties the configuration to a string: Save
 * writes that string and Load reads it, so tests edit it between calls to play the stored form.
 */
#include <lumarin/config.h>

#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include <lumarin/exception.h>

using namespace Lumarin;
using namespace Lumarin::Service;

namespace {

class ConfigTest : public testing::Test {
protected:
   ConfigTest() {
      CreateXmlStringConfig(text, config);
      config->GetView(view);
   }
   std::string Get(const std::string& key) {
      // Stays in place when the key is missing, which sets a missing key apart from an empty
      // value.
      std::string value = "(none)";
      view->GetString(key, value);
      return value;
   }

   // Declared before the configuration, and so destroyed after it, because Load and Save keep
   // using it.
   std::string text;
   Ref<XmlStringConfig> config;
   Ref<Config::View> view;
};

}  // namespace

TEST_F(ConfigTest, ReadsAndWritesEachType) {
   int small = 3;
   long long large = 3;
   bool flag = true;
   double real = 3;
   // Each call runs only if those before it returned false, so a false result covers all four.
   EXPECT_FALSE(view->GetInt("a", small) || view->GetLong("a", large) || view->GetBool("a", flag) ||
                view->GetDouble("a", real));
   EXPECT_TRUE(small == 3 && large == 3 && flag && real == 3) << "a missing key leaves the default";

   view->SetInt("int", -7);
   view->SetLong("long", std::numeric_limits<long long>::min());
   view->SetBool("bool", false);
   EXPECT_TRUE(view->GetInt("int", small) && view->GetLong("long", large) && view->GetBool("bool", flag));
   EXPECT_EQ(small, -7);
   EXPECT_EQ(large, std::numeric_limits<long long>::min());
   EXPECT_FALSE(flag);
   // The smallest and largest positive finite doubles and an infinity must come back exactly, not
   // just nearly.
   for (const double value : {0.1, 5e-324, 1.7976931348623157e308, -HUGE_VAL}) {
      view->SetDouble("double", value);
      EXPECT_TRUE(view->GetDouble("double", real));
      EXPECT_EQ(real, value);
   }
   // NaN is not equal to itself, so it cannot join the loop above.
   view->SetDouble("double", std::nan(""));
   EXPECT_TRUE(view->GetDouble("double", real) && std::isnan(real));

   view->SetString("int", "4 apples");
   EXPECT_THROW(view->GetInt("int", small), NumberFormatException);
   EXPECT_THROW(view->GetBool("int", flag), NumberFormatException);
   // The key holds the smallest long long, which does not fit an int.
   EXPECT_THROW(view->GetInt("long", small), NumberFormatException);
   EXPECT_EQ(small, -7);
}

TEST_F(ConfigTest, ATextWithTooManyKeysIsRefused) {
   // The limit is two keys: the first text just meets it, and the inserted third key goes over.
   CreateXmlStringConfig(text, config, 2);
   text = R"(<config><v k="a">1</v><v k="b">2</v></config>)";
   EXPECT_NO_THROW(config->Load());
   text.insert(text.find("</config>"), R"(<v k="c">3</v>)");
   EXPECT_THROW(config->Load(), InvalidArgumentException);
}

TEST_F(ConfigTest, EmptyComponentsDoNotCount) {
   // Only "store" and "x[3]" count as components here.
   view->SetString("//store///x[3]/", "one");
   EXPECT_EQ(Get("store/x[3]"), "one");
   EXPECT_EQ(Get("/store/x[3]"), "one");
   EXPECT_EQ(Get("store"), "(none)");
}

TEST_F(ConfigTest, SectionsAreViewsOfTheSameTree) {
   Ref<Config::View> section;
   view->SetString("store", "value of its own");
   // A value at the path itself does not make a section; there must be keys below it.
   EXPECT_FALSE(view->GetSection("store", section));
   config->GetView("store", section);
   EXPECT_FALSE(section);

   view->SetString("store/a/b", "");
   // Shares its first letters with "store", to show that Remove goes by whole components.
   view->SetString("store2", "neighbour");
   ASSERT_TRUE(view->GetSection("/store/", section));
   std::string value = "default";
   EXPECT_TRUE(section->GetString("a/b", value));
   EXPECT_EQ(value, "");
   section->SetString("c", "new");
   EXPECT_EQ(Get("store/c"), "new");

   section->Remove("a");
   EXPECT_EQ(Get("store/a/b"), "(none)");
   view->Remove("store");
   EXPECT_EQ(Get("store"), "(none)");
   EXPECT_EQ(Get("store/c"), "(none)");
   EXPECT_EQ(Get("store2"), "neighbour");
   // A path without components is the root, so everything goes.
   view->Remove("/");
   EXPECT_EQ(Get("store2"), "(none)");
}

TEST_F(ConfigTest, TravelsAsText) {
   // The length is given because the text starts with a null byte, which would otherwise end it.
   view->SetString("b", std::string("\0\n\x7F\xC3\xA4", 5));
   view->SetString("a/<&>", "50% of \"a\"");
   view->SetString("a", "");
   config->Save();
   // Keys come out sorted, though "b" was set first. The percent sign is escaped as well, so that
   // it can be told from the start of an escape.
   EXPECT_EQ(text,
             "<config><v k=\"a\"></v><v k=\"a/%3C%26%3E\">50%25 of %22a%22</v>"
             "<v k=\"b\">%00%0A%7F%C3%A4</v></config>");
   view->Remove("");
   // Not in the saved text, so its absence after Load shows that loading replaces the values
   // instead of merging them.
   view->SetString("old", "value");
   config->Load();
   EXPECT_EQ(Get("old"), "(none)");
   EXPECT_EQ(Get("b"), std::string("\0\n\x7F\xC3\xA4", 5));
   EXPECT_EQ(Get("a/<&>"), "50% of \"a\"");
   EXPECT_EQ(Get("a"), "");

   text = "";
   config->Load();
   EXPECT_EQ(Get("a"), "(none)");
   // White space is accepted between elements, whereas a bare newline inside a value is refused in
   // the next test.
   text = "<config> \r\n<v k=\"a\">1</v>\n\t</config>";
   config->Load();
   EXPECT_EQ(Get("a"), "1");
}

TEST_F(ConfigTest, RefusesAnyOtherText) {
   // Many of these are well-formed XML, yet differ from what Save writes: single quotes, an
   // entity, lower-case hex digits, a leading slash or a repeated key.
   const char* const texts[] = {
      "<config>",
      "<config/>",
      "<config></config>x",
      "<?xml version=\"1.0\"?><config></config>",
      "<config><v k=\"a\">1</config>",
      "<config><v k='a'>1</v></config>",
      "<config><v k=\"a\">&lt;</v></config>",
      "<config><v k=\"a\">\n</v></config>",
      "<config><v k=\"a\">%0a</v></config>",
      "<config><v k=\"a\">%0",
      "<config><v k=\"a\"><v k=\"b\">1</v></v></config>",
      "<config><v k=\"/a\">1</v></config>",
      "<config><v k=\"a\">1</v><v k=\"a\">2</v></config>",
   };
   // Set once and checked after each failure: a refused text must leave the earlier values as they
   // were.
   view->SetString("kept", "value");
   for (const char* const other : texts) {
      text = other;
      EXPECT_THROW(config->Load(), InvalidArgumentException) << other;
      EXPECT_EQ(Get("kept"), "value") << other;
   }
}
