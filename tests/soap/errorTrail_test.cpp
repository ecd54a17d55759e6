// What readers say about a text that they refuse: what is wrong, then each open element, the innermost first.

#include <gtest/gtest.h>

#include <lumarin/exception.h>

#include <tavor/soapDeserialize.h>
#include "plants.h"

namespace Garden {
namespace {

// The error that reading a field of a park ends with.
std::string GetError(const char* field, Lumarin::Reader* reader) {
   // The value that was read is dropped, as callers want only the text of the error.
   Ref<Any> value;
   try {
      DeserializeDataFieldQs(reader, GetDoType<Park>()->GetProperty(field), GetVersion("version2"), value,
                             nullptr);
   } catch (const Lumarin::Exception& e) {
      // An exception that does not derive from Lumarin::Exception passes through here and ends the
      // test.
      return e.what();
   }
   // A text that reads without an error gives "none", which matches no expected message, so a
   // reader that grows too lenient fails the tests.
   return "none";
}

// The Ref that Read returns lives until the whole return expression is done, so the raw pointer
// stays valid while the overload above reads.
std::string GetError(const char* field, const std::string& text) {
   return GetError(field, Read(text));
}

TEST(ErrorTrail, NamesEachOpenElementAndItsPlace) {
   EXPECT_EQ(GetError("beds", R"(<r>
<beds>
  <plants><key>a</key><height>tall</height></plants>
</beds></r>)"),
             R"(
Cannot parse "tall" as an int value

while parsing serialized value of type int
at line 3, column 22

while parsing property "height" of static type int

while parsing serialized DataObject of type garden.Plant
at line 3, column 2

while parsing property "plants" of static type ArrayOfPlant

while parsing serialized DataObject of type garden.Bed
at line 2, column 0

while parsing serialized object of type garden.Bed[]
at line 1, column 0

while parsing serialized object of type garden.Bed[]
at line 1, column 0)");
}

TEST(ErrorTrail, TellsOfSourcesThatFail) {
   class BrokenReader : public virtual Lumarin::Reader, public Lumarin::ObjectImpl {
   public:
      // Hands out one byte whatever the size of the buffer, which must hold at least one. A
      // newline ahead of the root element is legal in XML, so the parser has nothing to complain
      // about before the second call throws.
      int Read(char* buffer, int) override {
         if (_wasRead)
            throw Lumarin::Exception("line cut");
         _wasRead = true;
         *buffer = '\n';
         return 1;
      }
      void Close() override {}

   private:
      bool _wasRead = false;
   };
   // The message of the reader's own exception, "line cut", has to survive inside the reported
   // text, followed by the usual trail.
   EXPECT_EQ(GetError("note", Ref<BrokenReader>(new BrokenReader())),
             "\nUnexpected exception reading serialized object: line cut\n"
             "\nwhile parsing serialized object of type anyType\nat line 1, column 0");
}

TEST(ErrorTrail, BeginsWithWhatIsWrong) {
   // Opens <r>, so each text that starts with it must close that element itself.
   const std::string xsi = "<r xmlns:i='http://www.w3.org/2001/XMLSchema-instance'>";
   // Each error is only the start of the expected message. The leading newline counts: messages
   // about namespace prefixes and about entity or attribute definitions have none, the others do.
   struct {
      const char* field;
      std::string text;
      const char* error;
   } cases[] = {
      {"beds", "<beds", "\nError returned by expat parser: unclosed token"},
      {"beds", "<beds><x:picture/></beds>", "Element tag x:picture uses an undefined namespace prefix x"},
      {"beds", "<beds xmlns:x=''/>", "Definition for namespace prefix \"x\" has empty value"},
      {"beds", xsi + "<beds i:nil='0'/></r>",
       "\nAttribute i:nil not allowed on element beds, which is not nillable."},
      {"beds", "<!DOCTYPE r [<!ENTITY e 'x'>]><r/>",
       "entity definition rejected for e - no entity definitions are allowed"},
      {"beds", "<!DOCTYPE r [<!ATTLIST r a CDATA 'x'>]><r/>",
       "attribute definition rejected for a - no attribute definitions are allowed"},
      {"beds", "<beds><plants><height>1</height></plants></beds>",
       "\nRequired property key is missing from data object of type Plant"},
      {"beds", "<beds><plants><key/><key/></plants></beds>", "\nSingle property key provided multiple times"},
      {"beds", "<beds><plants><key><b/></key></plants></beds>", "\nUnexpected element tag \"b\" seen"},
      {"beds", xsi + "<beds i:type='p:Plant'/></r>", "\nSpecified dynamic type Plant is not a Bed."},
      {"beds", xsi + "<beds i:type='Pond'/></r>",
       "\nUnable to find specified dynamic type \"Pond\"\nSpecified dynamic type Pond is not a DataObject "
       "type."},
      {"lastFrost", "<lastFrost/>", "\nrequired <fault> tag not seen\n\nwhile processing MethodFault"},
      {"lastFrost", "<lastFrost/><lastFrost/>", "\nrequired <fault> tag not seen"},
      {"note", "<note/>", "\nUnable to determine type of Any\n\nerror parsing Any value"},
      {"note", xsi + "<note i:type='xsd:boolean'>yes</note></r>",
       "\nCannot parse \"yes\" as a bool value\n\nwhile parsing serialized value of type boolean"
       "\nerror parsing Any with xsiType boolean"},
   };
   // Cuts the message to the length of the expected start, so the trail after it is not compared
   // here. A shorter message stays whole and fails.
   for (const auto& [field, text, error] : cases)
      EXPECT_EQ(GetError(field, text).substr(0, std::string(error).size()), error) << text;
}

// The parser keeps the first few declarations in another way than the rest.
TEST(ErrorTrail, PrefixesHoldWithinTheirElementHoweverManyThereAre) {
   // The quotes are part of the string, so it can directly follow "xmlns:i=" or "xmlns=".
   const std::string xsi = "'http://www.w3.org/2001/XMLSchema-instance'";
   // Each text holds a harmless use before the refused one, and the element named in the error
   // proves which binding was in force. In the first, i:nil on d means nothing special, since b
   // binds i to urn:other; once b closes, i is the schema instance again and e is refused. The
   // third does the same with the default namespace, which b empties for c.
   const struct {
      std::string content;
      const char* error;
   } cases[] = {
      {"<a xmlns:i=" + xsi + "><b xmlns:i='urn:other'><c xmlns:i=" + xsi +
          "/><d i:nil='0'/></b><e i:nil='0'/></a>",
       "\nAttribute i:nil not allowed on element e,"},
      {"<a xmlns:p='urn:p'><b xmlns:p='urn:q'><p:c/></b><p:d/></a><p:e/>",
       "Element tag p:e uses an undefined namespace prefix p"},
      {"<a xmlns=" + xsi + "><b xmlns=''><c nil='0'/></b><d nil='0'/></a>",
       "\nAttribute nil not allowed on element d,"},
   };
   std::string others;
   // Each round checks all cases with count extra declarations on <r>, from 0 to 11, so the range
   // must reach beyond the number that the parser keeps in its first way.
   for (int count = 0; count < 12; count++) {
      for (const auto& [content, error] : cases) {
         const std::string text = "<r" + others + ">" + content + "</r>";
         EXPECT_EQ(GetError("beds", text).substr(0, std::string(error).size()), error) << text;
      }
      // Added after the checks, so round 2 has n0 and n1. The names must differ, because XML
      // forbids the same attribute twice on an element.
      others += " xmlns:n" + std::to_string(count) + "='urn:n'";
   }
}

}  // namespace
}  // namespace Garden
