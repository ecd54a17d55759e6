// The form of the query service: references are links.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavor/diff.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include "plants.h"

namespace Garden {
namespace {

using testing::HasSubstr;

// A link in an untyped field says what it leads to.
TEST(QueryForm, UntypedLinksReadBack) {
   // The links end in a colon because the server name passed below is empty. For arrays the
   // expected piece is the end of the text, so it shows the last item; the mixed array is really
   // checked by reading it back.
   const std::pair<Ref<Any>, const char*> cases[] = {
      {new Primitive<Uri>(Uri("urn:x")),
       "<note xsi:type=\"qs:Link\" xlink:type=\"simple\" xlink:href=\"urn:x\"/>"},
      {NewKeeperRef("k"),
       "<note xsi:type=\"qs:ManagedObjectLink\" xlink:type=\"simple\" "
       "xlink:href=\"urn:tavor:Keeper:k:\"/>"},
      {new Array<Uri>({Uri("urn:x"), Uri("urn:y")}), "xlink:href=\"urn:y\"/></note>"},
      {NewDataArray<MoRef>(NewKeeperRef("k"), NewKeeperRef("l")),
       "xlink:href=\"urn:tavor:Keeper:l:\"/></note>"},
      {NewDataArray<Any>(new Primitive<Uri>(Uri("urn:x")), NewKeeperRef("l")), "</note>"}};
   DataProperty* property = GetDoType<Park>()->GetProperty("note");
   for (const auto& [value, expected] : cases) {
      // A lambda cannot portably capture a structured binding by name before C++20, hence the new
      // reference to value.
      const std::string text = Written([&, &value = value](Lumarin::Writer* writer) {
         SerializeDataFieldQs(writer, property, value, GetVersion("version2"), "");
      });
      EXPECT_THAT(text, HasSubstr(expected));
      Ref<Any> read;
      // The written field uses the prefixes xlink, qs and xsi without declaring them, so the
      // element around it has to.
      DeserializeDataFieldQs(Read("<r xmlns:xlink='http://www.w3.org/1999/xlink' xmlns:qs='urn:qs' "
                                  "xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance'>" +
                                  text + "</r>"),
                             property, GetVersion("version2"), read, nullptr);
      EXPECT_TRUE(AreEqualAnys(value, read)) << text;
   }
}

// Every item has links of its own, also where it has none.
TEST(QueryForm, LinksOfItemsStayApart) {
   Park park;
   Ref<Bed> first(new Bed()), second(new Bed());
   first->SetEdible(new Array<std::string>({"x"}));
   first->SetPicture(Uri("http://host/a"));
   first->SetVisitors(NewDataArray<MoRef>(NewKeeperRef("k-1")));
   second->SetEdible(new Array<std::string>({"y"}));
   second->SetVisitors(NewDataArray<MoRef>(NewKeeperRef("k-2")));
   park.SetBeds(NewDataArray<Bed>(first.Get(), second.Get()));
   DataProperty* property = GetDoType<Park>()->GetProperty("beds");
   Ref<Any> value, read;
   property->GetAny(&park, value);
   const std::string text = Written([&](Lumarin::Writer* writer) {
      SerializeDataFieldQs(writer, property, value, GetVersion("version2"), "");
   });
   DeserializeDataFieldQs(Read("<r xmlns:xlink='http://www.w3.org/1999/xlink'>" + text + "</r>"), property,
                          GetVersion("version2"), read, nullptr);
   // Both sides are written in the ordinary SOAP form, so a link that is lost or lands in the
   // wrong bed shows up as a difference in the text.
   EXPECT_EQ(SerializeObjectToSoap(read, GetVersion("version2")),
             SerializeObjectToSoap(value, GetVersion("version2")));
}

TEST(QueryForm, LinksReadBack) {
   Bed bed;
   // The key has a space and a colon because the colon also parts type from key in
   // "Plant:a%20b%3Ac"; unescaped, the key could not be told apart.
   bed.SetPlants(NewDataArray<Plant>(NewPlant("a b:c", 1)));
   bed.SetTallest(std::string("a b:c"));
   // No plant in the bed has the key "x" or "y/z", and each field is written alone, so reading a
   // link must take the key from the link itself and not look for the plant.
   bed.SetEdible(new Array<std::string>({"x", "y/z"}));
   bed.SetPicture(Uri("http://host/a?b=c&d"));
   bed.SetOwner(NewKeeperRef("k-1"));
   bed.SetVisitors(NewDataArray<MoRef>(NewKeeperRef("k-2"), NewKeeperRef("k-3")));
   // Keys are escaped as parts of a link, so "/" becomes %2F, while the address in picture keeps
   // its own characters and only "&" is escaped for XML. For visitors the second link is expected,
   // which shows that writing goes past the first.
   const std::pair<const char*, const char*> cases[] = {
      {"plants", "qs:id=\"Plant:a%20b%3Ac\""},
      {"tallest", "xlink:href=\"#Plant:a%20b%3Ac\""},
      {"edible", "xlink:href=\"#Plant:y%2Fz\""},
      {"picture", "xlink:href=\"http://host/a?b=c&amp;d\""},
      {"owner", "xlink:href=\"urn:tavor:Keeper:k-1:server\""},
      {"visitors", "xlink:href=\"urn:tavor:Keeper:k-3:server\""}};
   for (const auto& [name, expected] : cases) {
      // Names the field in each failure, as the checks below are the same for all of them.
      SCOPED_TRACE(name);
      DataProperty* property = GetDoType<Bed>()->GetProperty(name);
      Ref<Any> value, read;
      property->GetAny(&bed, value);
      // The last argument ends up as the last part of the links to managed objects, as in
      // "urn:tavor:Keeper:k-1:server".
      const std::string text = Written([&](Lumarin::Writer* writer) {
         SerializeDataFieldQs(writer, property, value, GetVersion("version2"), "server");
      });
      EXPECT_THAT(text, HasSubstr(expected));
      const std::string document =
         "<r xmlns:xlink='http://www.w3.org/1999/xlink' xmlns:qs='urn:qs'>" + text + "</r>";
      DeserializeDataFieldQs(Read(document), property, GetVersion("version2"), read, nullptr);
      // The references were made without a server name and must still equal those read from links
      // that carry one.
      EXPECT_TRUE(AreEqualAnys(value, read)) << text;
   }
}

}  // namespace
}  // namespace Garden
