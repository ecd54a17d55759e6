/*
 * Tests property paths, the dotted texts with keys in brackets that lead to a value inside an
 * object. Walk turns a path into a short text by way of a visitor, so that a table can hold what
 * parsing should give. The other tests cover the order and ancestry of paths, the messages for
 * paths that do not fit the type Hall, and the filling of empty brackets. A misfit shows as an
 * exception that carries a fault or, in Validate, as the end of the process.
 */
#include <algorithm>

#include <gmock/gmock.h>
#include <lumarin/exception.h>

#include <qadel/core/propertyCollector.h>
#include <tavor/propertyPath.h>
#include "fixture.h"

namespace Test {
namespace {

using Tavor::PropertyPath;

// The components of a path as a visitor sees them, and "!" where it is malformed.
std::string Walk(const std::string& path) {
   // Each kind of component leaves its own mark, so a key "2" and an index 2 stay apart: <2> and
   // #2.
   struct Visitor : Tavor::PropertyPathVisitor {
      void PropName(const std::string& name) override { seen += "." + name; }
      void StringKey(const std::string& key) override { seen += "<" + key + ">"; }
      void IntKey(int key) override { seen += "#" + std::to_string(key); }
      std::string seen;
   } visitor;
   try {
      Tavor::WalkPropertyPath(path, &visitor);
   } catch (const Tavor::Core::InvalidProperty::Exception& e) {
      // The fault names the whole path, not just the part that could not be read.
      EXPECT_EQ(static_cast<Tavor::Core::InvalidProperty*>(e.GetFault())->GetName(), path);
      // What was visited before the fault stays in front: "a[0]x" gives ".a#0!".
      visitor.seen += "!";
   }
   return visitor.seen;
}

TEST(PropertyPath, IsReadComponentByComponent) {
   // Keys arrive without their escapes. A name is reported only once something usable follows it,
   // so "a." and "a[" give a bare "!", while "a[0" has already given ".a". The index 99999999999
   // does not fit an int and counts as malformed.
   const std::pair<const char*, const char*> cases[] = {
      {"a", ".a"},
      {"a.b", ".a.b"},
      {"a[\"k\"][2].b", ".a<k>#2.b"},
      {"[0]", ".#0"},
      {"a..b", ".a..b"},
      {"a[\"x\\\"y\\\\\"]", ".a<x\"y\\>"},
      {"a[-12]", ".a#-12"},
      {"", "!"},
      {"a.", "!"},
      {"a[", "!"},
      {"a[0", ".a!"},
      {"a[0]x", ".a#0!"},
      {"a[]", ".a!"},
      {"a[1x]", ".a!"},
      {"a[99999999999]", ".a!"},
      {"a[\"k]", ".a!"},
      {"a[\"k\"x", ".a<k>!"},
      {"a[\"k\\", ".a!"},
   };
   for (const auto& [path, expected] : cases)
      EXPECT_EQ(Walk(path), expected) << path;
}

// They come from outside. With a look at all that stands before each component, this would take minutes.
TEST(PropertyPath, MayHaveVeryManyComponents) {
   std::string path = "a";
   // Ends at 8000001 characters, which are 4000001 names.
   while (path.size() < 8000000)
      path += ".a";
   // Compared inside EXPECT_TRUE, so that a failure does not print millions of characters.
   EXPECT_TRUE(Walk(path) == "." + path);
}

TEST(PropertyPath, SortsRightBeforeWhatStandsBelowIt) {
   // This is not plain character order: '[' has a higher code than 'A', yet "a[0]" stands before
   // "aA". It still comes after the digit in "a1.b".
   const std::vector<PropertyPath> sorted = {"Z", "_", "a", "a.b", "a1.b", "a[0]", "aA", "a_", "aa"};
   // Starts in reverse, so that the sort has to move things.
   std::vector<PropertyPath> paths(sorted.rbegin(), sorted.rend());
   std::sort(paths.begin(), paths.end());
   EXPECT_EQ(paths, sorted);
   // NextSibling is an upper bound for all that stands below "a", however deep.
   EXPECT_LT(PropertyPath("a.z[3].z").Compare(PropertyPath("a").NextSibling()), 0);
}

TEST(PropertyPath, SortsByTheFirstCharacterThatDiffersHoweverLongItIs) {
   for (std::size_t length = 1; length <= 50; length++)
      for (std::size_t first = 0; first < length; first++) {
         // The character after the difference points the other way: for length 3 and first 0,
         // "mmm" meets "nam". A comparison that lets a later character outweigh an earlier one
         // fails here.
         PropertyPath low = std::string(length, 'm'), high = low;
         high[first] = 'n';
         if (first + 1 < length)
            high[first + 1] = 'a';
         EXPECT_LT(low.Compare(high), 0) << high;
         EXPECT_GT(high.Compare(low), 0) << high;
      }
}

TEST(PropertyPath, KnowsItsAncestors) {
   const PropertyPath path = "a.b[2].c";
   EXPECT_EQ(path.Parent(), "a.b[2]");
   EXPECT_EQ(path.Parent().Parent(), "a.b");
   // A single name has nothing above it, which is an error and not an empty path.
   EXPECT_THROW(PropertyPath("a").Parent(), Tavor::Core::InvalidProperty::Exception);
   // Position 4 lies within the brackets, and the result runs on to the end of that component.
   EXPECT_EQ(path.PrefixPath(4), "a.b[2]");
   EXPECT_TRUE(path.IsPrefix("a.b"));
   EXPECT_TRUE(path.IsPrefix(path));
   // A common beginning is not enough, it must end where a component ends.
   EXPECT_FALSE(PropertyPath("ab").IsPrefix("a"));
}

TEST(CheckPropertyPath, TellsWhyAPathDoesNotFit) {
   struct Case {
      const char* path;
      bool allowLength;
      const char* error;  // the last part of the message's key; null when the path fits
      const char* message;
   };
   // The type before '#' is the one reached when the check stopped. For a key that is the type of
   // the items, "test.values.Part" for parts[1], and for "length" that of the array itself,
   // "test.values.Part[]".
   const Case cases[] = {
      {"machine.parts[\"k\"].label", false, nullptr, nullptr},
      {"machine.slots[3].text", false, nullptr, nullptr},
      {"machine.cables[\"id\"].text", false, nullptr, nullptr},
      {"guests[\"id\"]", false, nullptr, nullptr},
      {"machine.parts.length", true, nullptr, nullptr},
      {"machine.nothing", false, "notFound",
       "Property 'nothing' not found in path 'test.values.Machine#machine.nothing'"},
      {"owner.name", false, "managedObjectInPath",
       "Property name 'name' cannot traverse managed object for 'qadel.ManagedObject#owner.name'"},
      {"machine.name.x", false, "notAnObject",
       "Property name 'name' must refer to data or managed object for 'string#machine.name.x'"},
      {"machine.parts.length", false, "unexpectedArray",
       "Path component 'parts' not expecting an array in path 'test.values.Part[]#machine.parts.length'"},
      {"machine.parts.length.x", true, "lenghAlreadySeen",
       "A property name cannot follow 'length' for 'test.values.Part[]#machine.parts.length.x'"},
      {"machine.name[1]", false, "notAnArray",
       "Path component 'name' not an array in path 'string#machine.name[1]'"},
      {"guests[1]", false, "intKeyTypeMismatch",
       "Path component 'guests' is not a data object with a key for 'qadel.ManagedObject#guests[1]'"},
      {"machine.parts[1]", false, "intKeyTypeMismatch.data",
       "Path component 'parts' is not a data object with an INT key for 'test.values.Part#machine.parts[1]'"},
      {"machine.numbers[\"1\"]", false, "stringKeyTypeMismatch",
       "Path component 'numbers' is not a data object or MOREF for 'int#machine.numbers[\"1\"]'"},
      {"machine.slots[\"1\"]", false, "stringKeyTypeMismatch.data",
       "Path component 'slots' is not a data object with a STRING or MOREF key for "
       "'test.values.Slot#machine.slots[\"1\"]'"},
   };
   for (const Case& c : cases) {
      SCOPED_TRACE(c.path);
      try {
         Tavor::CheckPropertyPath(Tavor::GetType<Hall>(), c.path, c.allowLength);
         // Reached only when nothing was thrown, so a case that expects an error fails here.
         EXPECT_EQ(c.error, nullptr);
      } catch (const Tavor::Core::InvalidProperty::Exception& e) {
         // ASSERT leaves the test at once, before a null error is added to a string below.
         ASSERT_NE(c.error, nullptr);
         ASSERT_EQ(e.GetFault()->GetFaultMessage()->GetLength(), 1);
         Tavor::LocalizableMessage* message = e.GetFault()->GetFaultMessage()->GetAt(0);
         EXPECT_EQ(message->GetKey(), std::string("com.halden.kuv.propertyPath.error.") + c.error);
         EXPECT_EQ(message->GetMessage().Get(), c.message);
         EXPECT_EQ(message->GetArg()->GetAt(2)->GetKey(), "propPath");
      }
   }
}

TEST(CheckedPropertyPath, FillsInKeysFromLeftToRight) {
   EXPECT_EQ(PropertyPath(Tavor::CheckedPropertyPath("a.b[].c")[3]), "a.b[3].c");
   // A string key is quoted and escaped on its way in: x"y becomes "x\"y".
   EXPECT_EQ(PropertyPath(Tavor::CheckedPropertyPath("a[].b[]")["x\"y"][1]), "a[\"x\\\"y\"].b[1]");
   EXPECT_EQ(PropertyPath(Tavor::CheckedPropertyPath("a.b")), "a.b");
   // With no empty brackets left there is no place for a key.
   EXPECT_THROW(Tavor::CheckedPropertyPath("a.b")[1], Lumarin::InvalidArgumentException);
}

TEST(CheckedPropertyPathDeathTest, ASchemaThatDoesNotFitStopsTheProcess) {
   Tavor::CheckedPropertyPath::Validate(Tavor::GetType<Hall>(), "machine.parts[].tags");
   // The pattern is matched against what the dying child process prints. GCC and Clang expand NULL
   // to __null, hence the spelling.
   EXPECT_DEATH(Tavor::CheckedPropertyPath::Validate(Tavor::GetType<Hall>(), "machine.gone"),
                "prop != __null");
   EXPECT_DEATH(Tavor::CheckedPropertyPath::Validate(Tavor::GetType<Hall>(), "machine[].name"),
                "arType != __null");
}

}  // namespace
}  // namespace Test
