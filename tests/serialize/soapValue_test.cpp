/*
 * Checks what SOAP text keeps of a value, mostly by sending it through both PassByStream and
 * PassByDocument and looking at what comes back. Links are written as keys, so many tests are
 * about which object a key finds again when several objects share it. Others feed handwritten text
 * to the readers through InResponse, Alone and GetRefusals. The rest deal with values that must
 * not be written, the types of array items, bytes that XML cannot carry, and secrets in error
 * messages.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <lumarin/log.h>
#include <lumarin/stream.h>

#include <links.h>
#include <qadel/core/faults.h>
#include <store.h>
#include <tavor/simpleText.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include "passBySoap.h"

namespace Test {
namespace {

using Tavor::GetType;
using testing::HasSubstr;
using testing::Not;

// An element with the value of a type, for each of the two readers.
std::string InResponse(const std::string& type, const std::string& content) {
   // The type goes into single quotes and the content is inserted as it is, so callers pass
   // finished XML.
   return "<Envelope xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance'><Body><EchoResponse><returnval "
          "xsi:type='" +
          type + "'>" + content + "</returnval></EchoResponse></Body></Envelope>";
}

std::string Alone(const std::string& type, const std::string& content) {
   return "<obj xsi:type='" + type + "'>" + content + "</obj>";
}

// Why each reader refuses a value.
std::vector<std::string> GetRefusals(const std::string& type, const std::string& content) {
   // A reader that accepts the value adds nothing, so a list of two proves that both refused. The
   // document reader's reason comes first.
   std::vector<std::string> refusals;
   try {
      ReadDocument(InResponse(type, content));
   } catch (const Tavor::Fault::SystemError::Exception& e) {
      // The reason is in the fault that the exception carries, so the fault is narrowed to its
      // type to get at it.
      refusals.push_back(Lumarin::NarrowToType<Tavor::Fault::SystemError>(e.GetFault())->GetReason());
   }
   try {
      Ref<Lumarin::Reader> reader;
      Lumarin::CreateStringReader(InResponse(type, content), reader);
      Ref<Any> value;
      // The field is described by hand under the name of the element that InResponse writes. Its
      // declared type is any, which leaves the choice to xsi:type.
      const Tavor::PropertyTypeInfo field = {"returnval",          nullptr, nullptr,
                                             &Tavor::gAnyTypeInfo, 0,       "store.version.version1"};
      Tavor::DeserializeDataFieldQs(reader, Tavor::CreateDataField(&field), GetVersion(), value, nullptr);
   } catch (const Lumarin::Exception& e) {
      refusals.push_back(e.what());
   }
   return refusals;
}

TEST(SoapValue, LinksLeadToTheObjectsOfTheValue) {
   Ref<Net::Node> a = new Net::Node(), b = new Net::Node();
   a->SetKey("a");
   b->SetKey("b");
   Ref<Net::Team> team = new Net::Team();
   team->SetMembers(Tavor::NewDataArray(a.Get(), b.Get()));
   team->SetLeader(b);
   // The deputies are in the opposite order to the members, so a link resolved by position instead
   // of by key would be noticed.
   team->SetDeputies(Tavor::NewDataArray(b.Get(), a.Get()));
   for (auto pass : {PassByStream, PassByDocument}) {
      Ref<Any> value = pass(team);
      Net::Team* result = Lumarin::NarrowToType<Net::Team>(value);
      auto members = result->GetMembers();
      // The very same object is expected, not an equal copy: b is the second member, so the leader
      // must be that member.
      EXPECT_EQ(result->GetLeader(), members->GetAt(1));
      EXPECT_EQ(result->GetDeputies()->GetAt(0), members->GetAt(1));
      EXPECT_EQ(result->GetDeputies()->GetAt(1), members->GetAt(0));
   }

   // Without b among the members, the leader and one deputy name a key that nothing has. Each
   // reader refuses that with an exception of its own type.
   team->SetMembers(Tavor::NewDataArray(a.Get()));
   EXPECT_THROW(PassByDocument(team), Tavor::Fault::SystemError::Exception);
   EXPECT_THROW(PassByStream(team), Tavor::Fault::InvalidRequest::Exception);
}

// As in an answer about several managed objects: each has a value of its own, and the keys may be the same.
TEST(SoapValue, LinksPreferTheObjectsOfTheirOwnValue) {
   // Every team made here has a member with the key a and is led by it, so the key alone does not
   // tell the teams apart.
   const auto makeTeam = [] {
      Ref<Net::Node> node = new Net::Node();
      node->SetKey("a");
      Ref<Net::Team> team = new Net::Team();
      team->SetMembers(Tavor::NewDataArray(node.Get()));
      team->SetLeader(node);
      return team;
   };
   // A dynamic property nests one value in another, which gives a link an inner and an outer place
   // to look.
   const auto addInner = [](Net::Team* team, Any* inner) {
      team->SetDynamicProperty(
         Tavor::NewDataArray(new Tavor::DynamicProperty(Tavor::PropertyPath("inner"), inner)));
   };
   const auto getTeam = [](Any* value) { return Lumarin::NarrowToType<Net::Team>(value); };
   const auto getInner = [&](Net::Team* team) {
      return getTeam(team->GetDynamicProperty()->GetAt(0)->GetVal());
   };
   const Ref<Net::Team> first = makeTeam(), second = makeTeam(), memberless = makeTeam();
   // Only the leader is left, so the key a has to be found in the team around it. The inner team
   // of second keeps its own member, which must win over the outer one.
   memberless->SetMembers(nullptr);
   addInner(first, memberless);
   addInner(second, makeTeam());
   // Both teams travel in one text, so a reader that kept one table of keys for all of it would
   // mix them up.
   const Ref<Tavor::DynamicArray> both(
      new Tavor::DynamicArray({}, Tavor::NewDataArray<Any>(first.Get(), second.Get())));
   for (auto pass : {PassByStream, PassByDocument}) {
      const Ref<Any> value = pass(both);
      const auto* teams = Lumarin::NarrowToType<Tavor::DynamicArray>(value)->GetVal();
      Net::Team *a = getTeam(teams->GetAt(0)), *b = getTeam(teams->GetAt(1));
      EXPECT_EQ(a->GetLeader(), a->GetMembers()->GetAt(0));
      EXPECT_EQ(getInner(a)->GetLeader(), a->GetLeader()) << "it has no member of its own";
      EXPECT_EQ(b->GetLeader(), b->GetMembers()->GetAt(0));
      EXPECT_EQ(getInner(b)->GetLeader(), getInner(b)->GetMembers()->GetAt(0));
   }
}

// A collector tells of each device in an object of its own, and each has a port of that name.
TEST(SoapValue, LinksOutOfAPropertyLeadToAnotherPropertyOfTheSameDevice) {
   const Ref<Tavor::DataArray<Net::Team>> devices = new Tavor::DataArray<Net::Team>();
   // With cables first, the link is read before the port it names, so it can only be resolved
   // later. Mixing the orders also shows that the wait ends with the right device, as all three
   // ports are called eth0.
   for (const bool isLinkFirst : {true, false, true}) {
      const Ref<Net::Node> port = new Net::Node();
      port->SetKey("eth0");
      // The layout holds the port as a member, whereas cables only link to it. The key has to be
      // found across two properties of one device.
      const Ref<Net::Team> layout = new Net::Team(Tavor::NewDataArray(port.Get()), nullptr, nullptr);
      const Ref<Net::Team> cables = new Net::Team(nullptr, port, nullptr);
      const Ref<Net::Team> device = new Net::Team();
      device->SetDynamicProperty(Tavor::NewDataArray(
         new Tavor::DynamicProperty(isLinkFirst ? "cables" : "layout", isLinkFirst ? cables : layout),
         new Tavor::DynamicProperty(isLinkFirst ? "layout" : "cables", isLinkFirst ? layout : cables)));
      devices->Append(device);
   }
   for (auto pass : {PassByStream, PassByDocument}) {
      const Ref<Any> value = pass(devices);
      for (int i = 0; i < devices->GetLength(); i++) {
         // Sorted by name, because the position of the two differs from device to device.
         std::map<std::string, Net::Team*> properties;
         const auto* read = Lumarin::NarrowToType<Tavor::DataArray<Net::Team>>(value)->GetAt(i);
         for (int j = 0; j < 2; j++) {
            const auto* property = read->GetDynamicProperty()->GetAt(j);
            properties[property->GetName()] = Lumarin::NarrowToType<Net::Team>(property->GetVal());
         }
         EXPECT_EQ(properties["cables"]->GetLeader(), properties["layout"]->GetMembers()->GetAt(0)) << i;
      }
   }
}

TEST(SoapValue, EachItemOfALinkIsLookedUpByItself) {
   const auto newNode = [](const char* key) {
      Ref<Net::Node> node = new Net::Node();
      node->SetKey(key);
      return node;
   };
   // The inner team has a of its own but no b, and the outer team has both. The deputies a and b
   // must therefore come from different teams: a from the inner one, though the outer has its
   // like, and b from the outer.
   const Ref<Net::Node> own = newNode("a"), alike = newNode("a"), outer = newNode("b");
   const Ref<Net::Team> inner =
      new Net::Team(Tavor::NewDataArray(own.Get()), nullptr, Tavor::NewDataArray(own.Get(), outer.Get()));
   const Ref<Net::Team> team = new Net::Team(Tavor::NewDataArray(alike.Get(), outer.Get()), nullptr, nullptr);
   team->SetDynamicProperty(Tavor::NewDataArray(new Tavor::DynamicProperty("inner", inner)));
   for (auto pass : {PassByStream, PassByDocument}) {
      const Ref<Any> value = pass(team);
      const auto* read = Lumarin::NarrowToType<Net::Team>(value);
      const auto* readInner =
         Lumarin::NarrowToType<Net::Team>(read->GetDynamicProperty()->GetAt(0)->GetVal());
      EXPECT_EQ(readInner->GetDeputies()->GetAt(0), readInner->GetMembers()->GetAt(0));
      EXPECT_EQ(readInner->GetDeputies()->GetAt(1), read->GetMembers()->GetAt(1));
   }
}

// The circle that is made before the wrong link is met must be opened again: the sanitizer sees to that.
TEST(SoapValue, WrongLinksAreRefused) {
   // The first rack names itself as its parent, which closes a circle. The second is left open,
   // for each case to end with its own wrong link.
   const std::string start =
      "<key>hall</key><racks><key>a</key><parent>a</parent></racks><racks><key>b</key>";
   // No rack has the key c. Only the wording of the second reader is checked; the first merely has
   // to refuse.
   EXPECT_THAT(GetRefusals("Rack", start + "<parent>c</parent></racks>"),
               testing::ElementsAre(testing::_, HasSubstr("Unable to resolve link 'c'")));
   // The key a exists this time, but it belongs to a rack, which is not what uplinks takes.
   EXPECT_THAT(GetRefusals("Rack", start + "<uplinks>a</uplinks></racks>"),
               testing::ElementsAre(testing::_, HasSubstr("Link to an object of the wrong type")));
}

TEST(SoapValue, WhatHoldsItselfIsNotWritten) {
   Ref<Net::Node> a = new Net::Node(), b = new Net::Node(), top = new Net::Node();
   top->SetInner(a);
   a->SetInner(b);
   // Closes the circle from a to b and back to a. It starts below top, so comparing with the
   // outermost object alone would not find it.
   b->SetNodes(Tavor::NewDataArray(a.Get()));
   EXPECT_THROW(Tavor::SerializeObjectToSoap(top, GetVersion()), Lumarin::InvalidArgumentException);
   EXPECT_THROW(Tavor::FormatObject(top, 0), Lumarin::InvalidArgumentException);
   // Opens the circle, so that the objects no longer hold each other and the next check starts
   // from a sound value.
   b->SetNodes(nullptr);

   // One object in two places is no circle.
   top->SetNext(a);
   EXPECT_NO_THROW(Tavor::SerializeObjectToSoap(top, GetVersion()));

   // Nor are links, though their array is the one that they stand in.
   Ref<Net::Rack> hall = new Net::Rack(), rack = new Net::Rack();
   rack->SetKey("a");
   hall->SetRacks(Tavor::NewDataArray(rack.Get()));
   // The row is the array that holds the rack itself. It is written as links, so the writer does
   // not descend into it again.
   rack->SetRow(hall->GetRacks());
   EXPECT_NO_THROW(Tavor::SerializeObjectToSoap(hall, GetVersion()));
   // In memory it was a circle all the same, so it is opened before the end.
   rack->SetRow(nullptr);
}

TEST(SoapValue, IsWrittenAsDeepAsItCanBeRead) {
   Ref<Net::Node> top = new Net::Node();
   // Puts a new node around the current one: the exchange hands out the old top before the new one
   // takes it as its inner node.
   const auto deepen = [&] {
      Ref<Net::Node> inner = std::exchange(top, new Net::Node());
      top->SetInner(inner);
   };
   // The loop runs 198 times and makes 199 nested nodes, so the innermost key is at level 200.
   // That still passes both ways.
   for (int depth = 2; depth < 200; depth++)  // the innermost key is an element too
      deepen();
   EXPECT_NO_THROW(PassByStream(top));
   // One more node puts that key at level 201, and the writer must refuse what the reader could
   // not take.
   deepen();
   EXPECT_THROW(Tavor::SerializeObjectToSoap(top, GetVersion()), Lumarin::InvalidArgumentException);
}

// Typed clients know the items of an array only by the name of their type.
TEST(SoapValue, ItemsOfAnArrayAmongAnysGoByTheirType) {
   Ref<Store::Box> box = new Store::Box();
   box->SetKey("k");
   Ref<Store::Arrays> value = new Store::Arrays();
   value->SetAnything(
      Tavor::NewDataArray<Any>(new Tavor::Array<int>({1, 2}), Tavor::NewDataArray(box.Get())));
   // Only the end is compared, as the opening tag is of no interest here. The array of int
   // declares a prefix of its own for its type and items, while the array of Box needs none.
   EXPECT_THAT(Tavor::SerializeObjectToSoap(value, GetVersion()),
               testing::EndsWith("<anything xsi:type=\"kuv25:ArrayOfInt\" xmlns:kuv25=\"urn:kuv25\">"
                                 "<kuv25:int xsi:type=\"xsd:int\">1</kuv25:int>"
                                 "<kuv25:int xsi:type=\"xsd:int\">2</kuv25:int></anything>"
                                 "<anything xsi:type=\"ArrayOfBox\"><Box xsi:type=\"Box\"><key>k</key></Box>"
                                 "</anything></obj>"));

   // As typed clients write them, and as older peers do.
   for (const char* content :
        {"<anything xsi:type='ArrayOfInt'><int>1</int><int>2</int></anything>"
         "<anything xsi:type='ArrayOfBox'><Box><key>k</key></Box></anything>",
         "<anything xsi:type='ArrayOfInt'><anything>1</anything><anything>2</anything></anything>"
         "<anything xsi:type='ArrayOfBox'><anything xsi:type='Box'><key>k</key></anything></anything>"}) {
      // The name of the item element must not matter, be it int or anything. Items without a type
      // of their own take it from the name of the array type.
      EXPECT_TRUE(value->_IsEqual(ReadStream(Alone("Arrays", content)), false)) << content;
      EXPECT_TRUE(value->_IsEqual(ReadDocument(InResponse("Arrays", content)), false)) << content;
   }
}

TEST(SoapValue, EmptyArraysAmongAnysStay) {
   const Ref<Store::Arrays> value = new Store::Arrays();
   // With no items to go by, only the type on the array itself can tell an empty array of int from
   // one of Box.
   value->SetAnything(Tavor::NewDataArray<Any>(new Tavor::Array<int>(), new Tavor::DataArray<Store::Box>()));
   for (auto pass : {PassByStream, PassByDocument})
      EXPECT_TRUE(value->_IsEqual(pass(value), false));
}

TEST(SoapValue, BytesThatXmlCannotCarrySpoilNothingElse) {
   // Puts the bad byte far from both ends, so that a long sound run before and after it must come
   // through unchanged.
   const std::string large(20000, 'x');
   // Each byte that does not belong to a permitted character becomes a percent sign and two
   // lowercase hex digits. In C3 C3 A9 only the first is replaced, as the other two form a letter.
   // F4 90 80 80 would be 110000 in hex, just past the last code point, while F4 8F BF BF is that
   // last one and stays.
   const std::pair<std::string, std::string> cases[] = {
      {"caf\xE9 <", "caf%e9 <"},
      {"cut \xE2\x82", "cut %e2%82"},
      {"\xC3\xC3\xA9", "%c3\xC3\xA9"},
      {"too long \xC0\xAF", "too long %c0%af"},
      {"surrogate \xED\xA0\x80", "surrogate %ed%a0%80"},
      {"no characters \xEF\xBF\xBE\xEF\xBF\xBF", "no characters %ef%bf%be%ef%bf%bf"},
      {"beyond \xF4\x90\x80\x80", "beyond %f4%90%80%80"},
      {"sound \x7F\xC2\x80\xEF\xBF\xBD\xF4\x8F\xBF\xBF", "sound \x7F\xC2\x80\xEF\xBF\xBD\xF4\x8F\xBF\xBF"},
      {large + "\xFF" + large, large + "%ff" + large}};
   for (const auto& [text, expected] : cases)
      for (auto pass : {PassByStream, PassByDocument}) {
         const Ref<Any> read = pass(Ref<Any>(new Tavor::Primitive<std::string>(text)));
         EXPECT_EQ(Lumarin::NarrowToType<Tavor::Primitive<std::string>>(read)->GetValue(), expected);
      }
}

TEST(SoapValue, RefusalsQuoteNoSecret) {
   // In each case s3cret stands where the readers cannot accept it, at different depths below a
   // secret field or name. In the list of pairs the first item is in order, as its link a finds a
   // member. The refusal comes from the second, whose unresolved key would otherwise be quoted.
   const std::pair<const char*, const char*> cases[] = {
      {"Vault", "<number>s3cret</number>"},
      {"Vault", "<bytes>s3cret!</bytes>"},
      {"Vault", "<numbers>1</numbers><numbers>s3cret</numbers>"},
      {"Vault", "<lock><key/><turns>s3cret</turns></lock>"},
      {"Vault", "<anything xsi:type='Mood'>s3cret</anything>"},
      {"Vault", "<anything xsi:type='ArrayOfInt'><int>s3cret</int></anything>"},
      {"Vault", "<anything xsi:type='Team'><leader>s3cret</leader></anything>"},
      {"Vault", "<fault><fault xsi:type='Full'><room/><left>s3cret</left></fault></fault>"},
      {"Vault", "<number>a<s3cret/></number>"},
      {"ArrayOfKeyAnyValue",
       "<a><key>team</key><value "
       "xsi:type='Team'><members><key>a</key></members><leader>a</leader></value></a>"
       "<a><key>password</key><value xsi:type='Team'><leader>s3cret</leader></value></a>"},
      {"KeyAnyValue", "<key>rootPassword</key><value xsi:type='xsd:int'>s3cret</value>"}};
   // Two refusals are demanded as well, since a reader that accepted the text would have no
   // message to check.
   for (const auto& [type, content] : cases)
      EXPECT_THAT(GetRefusals(type, content),
                  testing::AllOf(testing::SizeIs(2), testing::Each(Not(HasSubstr("s3cret")))))
         << content;
   // The field shown is no secret, so both messages do quote its bad value. Silence is thus a
   // matter of the field, not of the whole object.
   EXPECT_THAT(GetRefusals("Vault", "<number>1</number><shown>seven</shown>"),
               testing::ElementsAre(HasSubstr("seven"), HasSubstr("seven")));
}

TEST(SoapValue, SecretArgumentsOfEveryKindAreHidden) {
   Tavor::DataObjectType* vault = Tavor::GetDoType<Net::Vault>();
   const Ref<Any> number = new Tavor::Primitive<int>(7);
   // The same 7 is passed for both fields, so the field decides and not the value. A hidden one
   // comes with quotes although it is a number.
   EXPECT_EQ(Tavor::ParamToString(vault->GetProperty("number"), number), "\"(not shown)\"");
   EXPECT_THAT(Tavor::ParamToString(vault->GetProperty("shown"), number), HasSubstr("7"));
}

}  // namespace
}  // namespace Test
