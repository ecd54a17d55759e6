/*
 * Pins down the exact text that FormatObject and PrintValue make of values, down to blanks and
 * line breaks. The tests build objects by hand, format them under different flags and compare the
 * whole text, so a change of layout shows up here at once. They cover nested objects, single
 * values, links, secrets and objects with required fields missing. FormatObject throws on the last
 * of these, whereas PrintValue puts the failure into its text.
 */
#include <gtest/gtest.h>

#include <lumarin/exception.h>
#include <lumarin/format.h>

#include <links.h>
#include <qadel/core/propertyCollector.h>
#include <store.h>
#include <tavor/managedType.h>
#include <tavor/printValue.h>
#include <tavor/simpleText.h>

namespace Test {
namespace {

using namespace Tavor;
using Lumarin::PrintFormatter;
using Lumarin::Ref;
typedef Core::PropertyCollector Collector;

// Nests an array of objects in an object, so that one value shows two levels of indentation and
// both kinds of bracket.
Ref<Any> MakeObjectSpec() {
   Collector::SelectionSpec* selection = new Collector::SelectionSpec();
   selection->SetName(std::string("abc"));
   Ref<Collector::ObjectSpec> spec = new Collector::ObjectSpec();
   spec->SetObj(new MoRef(GetMoType<Collector::Filter>(), "filter-1"));
   spec->SetSkip(false);
   spec->SetSelectSet(NewDataArray(selection));
   return spec;
}

TEST(SimpleText, ShowsObjectsInLinesOrInOne) {
   Ref<Any> spec = MakeObjectSpec();
   // Each field ends with a comma and a blank, even the last one in its object, while the items of
   // an array have commas only between them.
   EXPECT_EQ(FormatObject(spec, 0),
             "(qadel.query.PropertyCollector.ObjectSpec) {\n"
             "   dynamicType = <unset>, \n"
             "   obj = 'qadel.query.PropertyCollector.Filter:filter-1', \n"
             "   skip = false, \n"
             "   selectSet = (qadel.query.PropertyCollector.SelectionSpec) [\n"
             "      (qadel.query.PropertyCollector.SelectionSpec) {\n"
             "         dynamicType = <unset>, \n"
             "         name = \"abc\", \n"
             "      }\n"
             "   ], \n"
             "}");
   // One line keeps the commas and blanks and drops only the breaks and the indentation, which is
   // why a blank stands before the closing brace.
   EXPECT_EQ(FormatObject(spec, F_ONE_LINE),
             "(qadel.query.PropertyCollector.ObjectSpec) {dynamicType = <unset>, "
             "obj = 'qadel.query.PropertyCollector.Filter:filter-1', skip = false, "
             "selectSet = (qadel.query.PropertyCollector.SelectionSpec) "
             "[(qadel.query.PropertyCollector.SelectionSpec) {dynamicType = <unset>, name = \"abc\", }], }");
   // Type names before values go away, but the one inside the quotes of obj stays, as it is part
   // of the reference.
   EXPECT_EQ(FormatObject(spec, F_ONE_LINE | F_NO_TYPE_NAMES),
             "{dynamicType = <unset>, obj = 'qadel.query.PropertyCollector.Filter:filter-1', skip = false, "
             "selectSet = [{dynamicType = <unset>, name = \"abc\", }], }");
}

TEST(SimpleText, ShowsSingleValues) {
   // Seventeen bytes are one more than a row of sixteen, so the last one, 10 in hex, goes to a
   // second row. With F_ONE_LINE it follows 0c0d0e0f directly, without even a blank.
   Binary bytes;
   for (int i = 0; i < 17; i++)
      bytes.push_back(static_cast<unsigned char>(i));
   DataArray<Any>* anys = new DataArray<Any>();
   anys->Append(new Primitive<int>(1));
   // A null among values of any type prints as <unset>, while in an array of a data object type it
   // prints as null after the type name, as the last case shows.
   anys->Append(nullptr);
   // Quotes inside a string are not escaped. F_HEX_INTEGERS widens a signed char to 64 bits with
   // its sign, so -1 becomes sixteen times f, and it leaves the float alone.
   const struct {
      Any* value;
      unsigned flags;
      const char* text;
   } cases[] = {
      {new Primitive<std::string>("a\"b"), 0, "\"a\"b\""},
      {new Primitive<int>(255), 0, "255"},
      {new Primitive<int>(255), F_HEX_INTEGERS, "0xff"},
      {new Primitive<signed char>(-1), F_HEX_INTEGERS, "0xffffffffffffffff"},
      {new Primitive<float>(1.5f), F_HEX_INTEGERS, "1.500000"},
      {new Primitive<Store::Mood>(Store::Mood::Wild), 0, "\"wild\""},
      {new Primitive<Uri>(Uri("urn:a")), 0, "\"urn:a\""},
      {new Primitive<Binary>(Binary()), 0, ""},
      {new Primitive<Binary>(bytes), 0, "00010203 04050607 08090a0b 0c0d0e0f\n10"},
      {new Primitive<Binary>(bytes), F_ONE_LINE, "00010203 04050607 08090a0b 0c0d0e0f10"},
      {new Array<int>(), 0, "(int) []"},
      {new Array<int>({7, 8}), 0, "(int) [\n   7, \n   8\n]"},
      {anys, 0, "(anyType) [\n   1, \n   <unset>\n]"},
      {NewDataArray<Net::Stranger>(nullptr), 0, "(net.Stranger) [\n   (net.Stranger) null\n]"},
   };
   for (const auto& [value, flags, text] : cases)
      EXPECT_EQ(FormatObject(Ref<Any>(value), flags), text);
}

TEST(SimpleText, ShowsFieldsOfEveryKind) {
   // As a field, bytes start on a line of their own below the name, one level deeper, and the
   // seventeenth again takes a new row.
   Binary bytes(17, 0xab);
   Store::Optionals* optionals = new Store::Optionals();
   optionals->SetBytes(bytes);
   // Only room is given. The fault still shows msg as an empty string, not as unset, and its
   // missing cause as null.
   optionals->SetFault(new Store::Full("attic", {}));
   optionals->SetAnything(new Array<int>({1}));
   // Two kinds of absence are told apart: box, which would hold an object, is null, and the other
   // empty fields are <unset>.
   EXPECT_EQ(FormatObject(Ref<Any>(optionals), F_NO_TYPE_NAMES),
             "{\n"
             "   dynamicType = <unset>, \n"
             "   truth = <unset>, \n"
             "   tiny = <unset>, \n"
             "   small = <unset>, \n"
             "   number = <unset>, \n"
             "   big = <unset>, \n"
             "   rough = <unset>, \n"
             "   fine = <unset>, \n"
             "   text = <unset>, \n"
             "   moment = <unset>, \n"
             "   address = <unset>, \n"
             "   bytes = \n"
             "      abababab abababab abababab abababab\n"
             "      ab, \n"
             "   type = <unset>, \n"
             "   method = <unset>, \n"
             "   path = <unset>, \n"
             "   mood = <unset>, \n"
             "   owner = <unset>, \n"
             "   box = null, \n"
             "   fault = {\n"
             "      dynamicType = <unset>, \n"
             "      faultCause = null, \n"
             "      room = \"attic\", \n"
             "      left = <unset>, \n"
             "      msg = \"\", \n"
             "   }, \n"
             "   anything = [\n"
             "      1\n"
             "   ], \n"
             "}");
}

TEST(SimpleText, ShowsStringLinksWithTheirType) {
   Ref<Net::Node> node = new Net::Node();
   // Here peer and peers hold bare keys, and no node b or c exists. The type in <net.Node:b>
   // therefore has to come from the declaration of the field.
   node->SetKey("a");
   node->SetPeer(std::string("b"));
   node->SetPeers(new Array<std::string>({"c"}));
   EXPECT_EQ(FormatObject(node, F_ONE_LINE),
             "(net.Node) {dynamicType = <unset>, key = \"a\", label = <unset>, next = (net.Node) null, "
             "inner = (net.Node) null, peer = <net.Node:b>, peers = (net.Node) [<net.Node:c>], }");
}

TEST(SimpleText, ShowsLinkedObjectsByKey) {
   Ref<Net::Node> node = new Net::Node();
   node->SetKey("a");
   Ref<Net::Team> team = new Net::Team();
   // The team has no members, so the links lead to nothing within it. Formatting does not mind: it
   // takes the key from the linked node and does not print the node's other fields.
   team->SetLeader(node);
   team->SetDeputies(NewDataArray(node.Get()));
   EXPECT_EQ(
      FormatObject(team, F_ONE_LINE),
      "(net.Team) {dynamicType = <unset>, leader = <net.Node:a>, deputies = (net.Node) [<net.Node:a>], }");
}

TEST(SimpleText, HidesSecretsOnDemand) {
   Ref<Net::Login> login = new Net::Login();
   login->SetUser("eve");
   login->SetUserPassword("p1");
   login->SetToken("p2");
   login->SetChapSecretMutual(Binary({0x17}));
   // Secrecy passes down into an object: the key of this node is hidden, although a key is shown
   // elsewhere. What is unset or null is still shown as such.
   login->SetOldPasswords(new Net::Node("p3", {}, nullptr, nullptr, nullptr, {}, nullptr));
   // The name pass does not make a secret, so the 5 stays visible.
   login->SetPass(5);
   EXPECT_EQ(FormatObject(login, F_ONE_LINE | F_NO_TYPE_NAMES | F_HIDE_SECRETS),
             "{dynamicType = <unset>, user = \"eve\", userPassword = (not shown), token = \"(not shown)\", "
             "chapSecretMutual = (not shown), oldPasswords = {dynamicType = <unset>, key = (not shown), "
             "label = <unset>, next = null, inner = null, }, pass = 5, }");
   // Without F_HIDE_SECRETS the same fields are open. The token is bare here but has quotes around
   // its replacement above, and the byte 0x17 prints as 17.
   const std::string open = FormatObject(login, F_ONE_LINE | F_NO_TYPE_NAMES);
   EXPECT_NE(open.find("userPassword = \"p1\", token = p2, chapSecretMutual = 17, "), std::string::npos)
      << open;
}

TEST(SimpleText, RequiredFieldsMustBeSet) {
   Ref<Collector::FilterSpec> spec = new Collector::FilterSpec();
   const auto format = [&] { return FormatObject(spec, F_ONE_LINE); };
   // The last one is named.
   try {
      format();
      // FAIL returns from the test and is no NotInitializedException, so the handler below cannot
      // mistake it for the expected outcome.
      FAIL();
   } catch (const Lumarin::NotInitializedException& e) {
      EXPECT_EQ(e.GetMessage(), "Not initialized: qadel.query.PropertyCollector.ObjectSpec[] objectSet");
   }
}

TEST(PrintValue, CutsAndNeverThrows) {
   Ref<Any> text = new Primitive<std::string>("0123456789");
   // Its required val is never set, so formatting it fails halfway through.
   Ref<Any> incomplete = new DynamicArray();
   const std::string fault = "(qadel.DynamicArray) {\n\nFormat Fault Not initialized: anyType[] val";
   // The limit counts quotes too: 12 just fits ten digits and two quotes, and 10 leaves the
   // opening quote and nine digits. A limit of -1 cuts nothing, and (null) is printed whole even
   // at 2. After a failure the text so far is kept, the message follows, and the limit applies to
   // both together.
   const struct {
      const Any* value;
      int limit;
      std::string text;
   } cases[] = {
      {text, -1, "\"0123456789\""},
      {text, 12, "\"0123456789\""},
      {text, 10, "\"012345678"},
      {text, 0, ""},
      {nullptr, 2, "(null)"},
      {incomplete, -1, fault},
      {incomplete, 40, fault.substr(0, 40)},
   };
   for (const auto& [value, limit, expected] : cases)
      EXPECT_EQ(PrintFormatter::PrintToString(PrintValue(value, limit)), expected);
}

}  // namespace
}  // namespace Test
