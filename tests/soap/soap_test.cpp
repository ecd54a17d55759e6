/*
 * Writes garden calls, responses, faults and single values as SOAP text and reads them back.
 * Requests go out through WriteCall, other texts through Written or SerializeObjectToSoap. The
 * result is compared literally with expected text or handed to the matching Deserialize function,
 * whose values are compared with the originals. The version given to both sides decides which
 * methods, fields and types may appear, which is why version1 and version2 give different texts
 * for the same object. The tests share no state, only the helpers at the top.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <lumarin/exception.h>
#include <lumarin/stream.h>
#include <quillet/saml_token.h>

#include <garden.h>
#include <qadel/core/faults.h>
#include <tavor/diff.h>
#include <tavor/moRef.h>
#include <tavor/requestContext.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>
#include "plants.h"

namespace Garden {
namespace {

using testing::HasSubstr;
using testing::Not;

// Hands the serializers the default logger, as the request and response functions take one on each
// call.
Lumarin::Service::Logger* GetLogger() {
   return Lumarin::Service::GetDefaultLogger();
}

// The raw string ends with a line break, and whole documents are compared byte by byte, so blanks
// and breaks in it count. It declares xsd and xsi, so bodies put behind it can use xsi:type
// without declaring the prefix again.
const char ENVELOPE[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<soapenv:Envelope xmlns:soapenc="http://schemas.xmlsoap.org/soap/encoding/"
 xmlns:soapenv="http://schemas.xmlsoap.org/soap/envelope/"
 xmlns:xsd="http://www.w3.org/2001/XMLSchema"
 xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">
)";

// Wraps a body the way the serializer does, without a header, so it serves both as input for the
// readers and as expected output. The parentheses make a std::string first; two character arrays
// could not be added.
std::string InEnvelope(const std::string& body) {
   return ENVELOPE + ("<soapenv:Body>\n" + body) + "\n</soapenv:Body>\n</soapenv:Envelope>";
}

// Looks only at Keeper, so each method named in these tests has to be one of its methods. The
// names given here begin with a small letter, while the wire has "plant" as "Plant".
ManagedMethod* GetMethod(const char* name) {
   return GetMoType<Keeper>()->GetMethod(name);
}

// Writes one call on a Keeper whose id holds a "<", so each request made here also shows that the
// id is escaped. With taskForm left at true, a task method is written under its longer name. A
// method that the version does not know makes this throw.
std::string WriteCall(const char* version, const char* method, Lumarin::RefVector<Any> args,
                      RequestContext* context = nullptr, bool taskForm = true) {
   Ref<MoRef> target(NewKeeperRef("k<1"));
   return Written([&](Lumarin::Writer* writer) {
      SerializeSoapRequest(writer, "", GetLogger(), taskForm, GetVersion(version), target, GetMethod(method),
                           args, context, "");
   });
}

// Fixes the exact bytes of a request with a header. The null second argument leaves no element
// behind, the array becomes one <notes> element for each entry, and the "&" of the context value
// and the "<" of the target id come out escaped.
TEST(SoapRequest, Text) {
   Ref<RequestContext> context;
   CreateRequestContext(context);
   context->SetObject("operationID", new Primitive<std::string>("7 & 8"));
   const std::string text =
      WriteCall("version1", "plant",
                {new Primitive<std::string>("rose"), nullptr, new Array<std::string>({"a", "b"})}, context);
   EXPECT_EQ(text, ENVELOPE + std::string(R"(<soapenv:Header>
<operationID xmlns:xsd="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xmlns="urn:garden" xsi:type="xsd:string">7 &amp; 8</operationID>
</soapenv:Header>
<soapenv:Body>
<Plant xmlns="urn:garden"><_this type="Keeper">k&lt;1</_this><name>rose</name><notes>a</notes><notes>b</notes></Plant>
</soapenv:Body>
</soapenv:Envelope>)"));
}

// Writes each call and reads it again. Only the text goes across, so version, target and method
// have to be found from it. The arguments are picked for what is easily lost: blanks around a
// text, an array whose one entry is empty, and methods without arguments.
TEST(SoapRequest, ReadsBack) {
   struct {
      const char* method;
      Lumarin::RefVector<Any> args;
      bool taskForm;
      bool plainForm;
   } cases[] = {
      {"plant",
       {new Primitive<std::string>(" <x> "), new Primitive<int>(3), new Array<std::string>({""})},
       true,
       true},
      {"water", {NewDataArray<MoRef>(NewKeeperRef("a"), NewKeeperRef("b"))}, true, true},
      {"remark", {}, true, true},
      {"GetBeds", {}, true, true},
   };
   for (auto& [name, args, taskForm, plainForm] : cases) {
      SCOPED_TRACE(name);
      bool isPlain = true;
      Ref<Version> version;
      Ref<MoRef> target;
      Ref<ManagedMethod> method;
      Lumarin::RefVector<Any> read;
      // The version, target, method and arguments are all results here, filled from the text. The
      // reader is not told which method to expect.
      DeserializeSoapRequest(Read(WriteCall("version1", name, args, nullptr, taskForm)), "", GetLogger(),
                             isPlain, version, target, method, read);
      EXPECT_EQ(version, GetVersion("version1"));
      EXPECT_EQ(target->GetId(), "k<1");
      EXPECT_EQ(method, GetMethod(name));
      EXPECT_EQ(isPlain, plainForm);
      // Must stop the test when the counts differ, because the loop below indexes both lists by
      // the size of args.
      ASSERT_EQ(read.size(), args.size());
      for (std::size_t i = 0; i < args.size(); i++)
         EXPECT_TRUE(AreEqualAnys(args[i], read[i]));
   }
}

// The same method is "Dig_Task" with taskForm and "Dig" without. Searching for the name together
// with " xmlns" keeps the short name from being found within the long one. It takes version2, as
// version1 refuses the method.
TEST(SoapRequest, TaskMethodHasTwoNames) {
   EXPECT_THAT(WriteCall("version2", "dig", {new Primitive<int>(2)}), HasSubstr("<Dig_Task xmlns"));
   EXPECT_THAT(WriteCall("version2", "dig", {new Primitive<int>(2)}, nullptr, false),
               HasSubstr("<Dig xmlns"));
}

// Each row is a call with one thing wrong, and the reader has to answer with InvalidRequest for
// each of them. In "required parameter left out" the count is there but the name is not; in "not a
// number" the comma makes 1,5 unreadable as a count.
TEST(SoapRequest, WhatMakesNoSenseIsRefused) {
   const std::string target = "<_this type=\"Keeper\">k</_this>";
   const std::pair<const char*, std::string> cases[] = {
      {"no target", "<Plant xmlns=\"urn:garden\"><name>x</name></Plant>"},
      {"no such method", "<Burn xmlns=\"urn:garden\">" + target + "</Burn>"},
      {"required parameter left out", "<Plant xmlns=\"urn:garden\">" + target + "<count>1</count></Plant>"},
      {"unknown parameter", "<Remark xmlns=\"urn:garden\">" + target + "<x/></Remark>"},
      {"not a number", "<Plant xmlns=\"urn:garden\">" + target + "<name>x</name><count>1,5</count></Plant>"},
      {"target without a type", "<Remark xmlns=\"urn:garden\"><_this type=\"\">k</_this></Remark>"},
      {"no such property", "<Fetch xmlns=\"urn:garden\">" + target + "<prop>trees</prop></Fetch>"}};
   for (const auto& [what, call] : cases) {
      bool isPlain;
      Ref<Version> version;
      Ref<MoRef> moRef;
      Ref<ManagedMethod> method;
      Lumarin::RefVector<Any> args;
      EXPECT_THROW(DeserializeSoapRequest(Read(InEnvelope(call)), "", GetLogger(), isPlain, version, moRef,
                                          method, args),
                   Fault::InvalidRequest::Exception)
         << what;
   }
   // The writing side refuses too: with version1 the call fails before there is any text to read.
   EXPECT_THROW(WriteCall("version1", "dig", {new Primitive<int>(2)}), Fault::InvalidRequest::Exception)
      << "unknown to the version";
}

// A context key becomes an element name, where escaping is of no help, so a key with markup in it
// has to be refused. The expected throw is caught inside the lambda, which lets Written return
// what was written until then. The empty result shows that the check comes before the opening tag
// of the header.
TEST(SoapRequest, ContextKeysAreNoWayIntoTheHeader) {
   Ref<RequestContext> context;
   CreateRequestContext(context);
   context->SetObject("a><evil/", new Primitive<std::string>("x"));
   std::string text = Written([&](Lumarin::Writer* writer) {
      EXPECT_THROW(SerializeRequestContextToSoap(context, GetVersion("version1"), writer),
                   Lumarin::InvalidArgumentException);
   });
   EXPECT_EQ(text, "");
}

// After the values comes the caller's token, and for signed requests how long they are good.
TEST(SoapHeader, HoldsTheCallersToken) {
   // Supplies a fixed XML text that must turn up unchanged, as markup and not escaped, inside the
   // Security element.
   struct Token : Quillet::SamlToken {
      std::string GetXml() const override { return "<token/>"; }
      int GetConfirmationType() const override { return 0; }
   };
   // Adds nothing of its own. It is enough that a signing key is set, since the test looks for the
   // timestamp and not for a signature.
   class Key : public Lumarin::Crypto::PrivateKey, public Lumarin::ObjectImpl {};
   auto write = [](bool isSigned, long long lifetime) {
      Ref<RequestContext> context;
      CreateRequestContext(context);
      // Set in the order b, a, but expected in the header as a, b, so the order of insertion does
      // not show in the text.
      context->SetObject("b", new Primitive<int>(2));
      context->SetObject("a", new Primitive<int>(1));
      AuthnInfo info;
      info.token.reset(new Token());
      if (isSigned)
         info.signingKey = new Key();
      info.requestLifetime = lifetime;
      context->SetAuthnInfo(info);
      return Written([&](Lumarin::Writer* writer) {
         SerializeRequestContextToSoap(context, GetVersion("version1"), writer);
      });
   };
   // Without a signing key the token stands alone in the Security element, with no timestamp. The
   // pattern has to match the whole text; "[^>]*" passes over the attributes of the tags.
   EXPECT_THAT(write(false, 0), testing::MatchesRegex("<soapenv:Header>\n<a [^>]*>1</a><b [^>]*>2</b>"
                                                      "<wsse:Security [^>]*><token/></wsse:Security>\n"
                                                      "</soapenv:Header>\n"));
   // A lifetime of 0 stands for the default of 60 seconds, while 300 is taken as it is.
   for (long long lifetime : {0, 300}) {
      const std::string text = write(true, lifetime);
      auto getTime = [&](const std::string& tag) {
         // The 6 is the length of "<wsu:" and ">" together, so begin lands behind the opening tag.
         // For "Created" that is 7 + 6 = 13 characters after the start of the tag. The time then
         // runs up to the next "<".
         const std::size_t begin = text.find("<wsu:" + tag + ">") + tag.size() + 6;
         const std::string time = text.substr(begin, text.find('<', begin) - begin);
         EXPECT_THAT(time, testing::MatchesRegex("....-..-..T..:..:..\\....Z"));
         return Lumarin::System::DateTime(time).GetUtcTime();
      };
      EXPECT_THAT(text, HasSubstr("<token/><wsu:Timestamp><wsu:Created>"));
      // The times count microseconds while the lifetime is in seconds: 300 has to give a
      // difference of 300000000.
      EXPECT_EQ(getTime("Expires") - getTime("Created"), (lifetime == 0 ? 60 : lifetime) * 1000000);
   }
}

// A fetched value says itself of what type it is, and says "string" for names and paths.
TEST(SoapResponse, FetchedNamesAreNoStrings) {
   // Pairs a method with a value of its result type, so the response can be written and then read
   // with that method's declaration.
   const std::pair<const char*, Ref<Any>> cases[] = {
      {"GetTools", new Array<TypeName>({TypeName("garden.Plant"), TypeName("spade")})},
      {"GetDuty", new Primitive<MethodName>(MethodName("garden.Keeper.water"))},
      {"GetFocus", new Primitive<PropertyPath>(PropertyPath("beds[\"a\"]"))}};
   for (const auto& [name, value] : cases) {
      // The init captures are needed because before C++20 a lambda cannot capture structured
      // bindings by a plain [&].
      const std::string text = Written([&, &name = name, &value = value](Lumarin::Writer* writer) {
         SerializeSoapResponse(writer, GetMethod(name), GetVersion("version2"), "", GetLogger(), value, "");
      });
      EXPECT_THAT(text, Not(HasSubstr("garden."))) << "names on the wire are those of the wire";
      bool isFault;
      Ref<Any> read;
      DeserializeSoapResponse(Read(text), GetMethod(name), GetVersion("version2"), "", GetLogger(), isFault,
                              read);
      // "garden.Plant" has lost its prefix in the text, yet the value read must equal the
      // original, so reading has to turn the wire name back into the full one.
      EXPECT_TRUE(AreEqualAnys(value, read)) << text;
   }
}

// Covers the three ways a response can end: with a value, without one, and with a fault. The
// reader tells a fault from a result by isFault and hands both back through the same reference.
TEST(SoapResponse, ResultsAndFaults) {
   auto read = [](const char* method, const std::string& body, bool& isFault) {
      Ref<Any> result;
      DeserializeSoapResponse(Read(InEnvelope(body)), GetMethod(method), GetVersion("version2"), "",
                              GetLogger(), isFault, result);
      return result;
   };
   bool isFault;
   Ref<Any> plant = NewPlant("rose", 3);
   const std::string text = Written([&](Lumarin::Writer* writer) {
      SerializeSoapResponse(writer, GetMethod("plant"), GetVersion("version2"), "", GetLogger(), plant, "");
   });
   // The written response equals InEnvelope around its body, so a response given an empty context
   // text has no header. The read below shows that the namespace on the response element may also
   // be left out.
   EXPECT_EQ(text, InEnvelope("<PlantResponse xmlns=\"urn:garden\"><returnval><key>rose</key>"
                              "<height>3</height></returnval></PlantResponse>"));
   EXPECT_TRUE(AreEqualAnys(
      read("plant", "<PlantResponse><returnval><key>rose</key><height>3</height></returnval></PlantResponse>",
           isFault),
      plant));
   EXPECT_FALSE(isFault);
   // An empty response is right for a method that returns nothing and is read as null. For "plant"
   // the same emptiness is an error, as the loop at the end shows.
   EXPECT_EQ(read("remark", "<RemarkResponse/>", isFault), nullptr);

   // The class of the fault comes from xsi:type on the detail element, and its message from
   // faultstring, which stands outside the detail.
   Ref<Any> fault =
      read("plant",
           "<soapenv:Fault><faultcode>ServerFaultCode</faultcode><faultstring>too cold</faultstring><detail>"
           "<FrozenFault xsi:type=\"Frozen\"><degrees>-4</degrees></FrozenFault></detail></soapenv:Fault>",
           isFault);
   EXPECT_TRUE(isFault);
   EXPECT_EQ(Lumarin::NarrowToType<Frozen>(fault)->GetDegrees(), -4);
   EXPECT_EQ(Lumarin::NarrowToType<Frozen>(fault)->GetMsg(), "too cold");

   // None of these answers a call of "plant": no return value, the response of another method, an
   // empty body, and faults without a usable detail. They raise SystemError instead of being
   // reported through isFault.
   for (const char* body : {"<PlantResponse/>", "<RemarkResponse/>", "", "<soapenv:Fault/>",
                            "<soapenv:Fault><detail><Fault/></detail></soapenv:Fault>"})
      EXPECT_THROW(read("plant", body, isFault), Fault::SystemError::Exception) << body;
}

// A host that has parsed a document for reasons of its own.
TEST(SoapDocument, HostsReadValuesAndFaultsFromIt) {
   Ref<Lumarin::Xml::XMLParser> parser;
   GetXmlParserPool()->GetParser(parser);
   Ref<Lumarin::Xml::Node> document;
   parser->Parse(
      Read("<log><plant><key>rose</key><height>3</height></plant><Fault><faultstring>cold"
           "</faultstring><detail><FrozenFault><degrees>-4</degrees></FrozenFault></detail></Fault></log>"),
      document);
   // This is a plain pointer into the tree, so the document has to stay in scope for as long as
   // log and its children are used.
   Lumarin::Xml::ElementNode* log = Lumarin::NarrowToType<Lumarin::Xml::Document>(document)->GetRootElement();

   // The <plant> element does not say its type, so the expected type is passed in. The visitor
   // starts at that child and not at the root of the document.
   Ref<SoapDeserializationVistor> reader;
   CreateSoapDeserializationVisitor(GetVersion("version2"), log->FindChild("plant"), reader, GetType<Plant>(),
                                    true);
   Ref<Any> plant;
   DeserializeObj(reader, plant);
   EXPECT_TRUE(AreEqualAnys(plant, Ref<Any>(NewPlant("rose", 3))));

   // Unlike the detail in ResultsAndFaults, this one has no xsi:type. The class Frozen has to be
   // found from the element name "FrozenFault". The Fault element needs no soapenv prefix either.
   Ref<MethodFault> fault;
   ParseFaultNode(log->FindChild("Fault"), GetVersion("version2"), fault);
   EXPECT_EQ(Lumarin::NarrowToType<Frozen>(fault)->GetDegrees(), -4);
   EXPECT_EQ(fault->GetMsg(), "cold");
}

// Fixes the text of each simple type. Control characters that XML cannot hold come out as "%" and
// two hex digits, while "%" itself, tab and line feed stay as they are and a carriage return
// becomes a character reference. A signed char is written as a number and a double with six
// decimals. The bytes 1 and 2 give "AQI=" in Base64. "garden.Keeper.water" is shortened to
// "Water", but "garden.Plant.water" is kept unchanged.
TEST(SoapObject, Text) {
   const std::pair<Ref<Any>, const char*> cases[] = {
      {new Primitive<bool>(true), "\"xsd:boolean\">true"},
      {new Primitive<signed char>(-128), "\"xsd:byte\">-128"},
      {new Primitive<short>(-3), "\"xsd:short\">-3"},
      {new Primitive<int>(1234567), "\"xsd:int\">1234567"},
      {new Primitive<long long>(1LL << 40), "\"xsd:long\">1099511627776"},
      {new Primitive<double>(-2.5), "\"xsd:double\">-2.500000"},
      {new Primitive<std::string>("\x01\x1b\t\n\r%\xC3\xA9<&>'\""),
       "\"xsd:string\">%01%1b\t\n&#13;%\xC3\xA9&lt;&amp;&gt;&apos;&quot;"},
      {new Primitive<Uri>(Uri("urn:a&b")), "\"xsd:anyURI\">urn:a&amp;b"},
      {new Primitive<Binary>({1, 2}), "\"xsd:base64Binary\">AQI="},
      {new Primitive<TypeName>(TypeName("garden.Plant")), "\"xsd:string\">Plant"},
      {new Primitive<MethodName>(MethodName("garden.Keeper.water")), "\"xsd:string\">Water"},
      {new Primitive<MethodName>(MethodName("garden.Plant.water")), "\"xsd:string\">garden.Plant.water"}};
   // A row's text begins right behind "xsi:type=" and ends before "</obj>"; the rest is the same
   // for all rows.
   for (const auto& [value, expected] : cases)
      EXPECT_EQ(SerializeObjectToSoap(value, GetVersion("version2")),
                "<obj xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\" "
                "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" xmlns=\"urn:garden\" "
                "versionId=\"2.0\" xsi:type=" +
                   std::string(expected) + "</obj>");
   // A null object gives an empty text and not an empty element.
   EXPECT_EQ(SerializeObjectToSoap(nullptr, GetVersion("version2")), "");
}

// What a version doesn't know goes by the nearest base that it knows, and so it is read.
TEST(SoapObject, OlderVersionsGetTheBase) {
   // Sets a height and rings, neither of which version1 writes: of the Tree only type Plant and
   // its key remain. In the same way Stormy becomes Frozen and loses its wind, and Gardener
   // becomes Keeper. A fault held in a data field is wrapped in LocalizedMethodFault.
   Ref<Tree> tree(new Tree());
   tree->SetKey("oak");
   tree->SetHeight(20);
   tree->SetRings(99);
   Ref<Stormy> stormy(new Stormy());
   stormy->SetDegrees(-4);
   stormy->SetWind(10);
   const struct {
      Ref<Any> note;
      const char* expected;
   } cases[] = {
      {tree, "<note xsi:type=\"Plant\"><key>oak</key></note>"},
      {stormy,
       "<note xsi:type=\"LocalizedMethodFault\"><fault xsi:type=\"Frozen\"><degrees>-4</degrees>"
       "</fault><localizedMessage></localizedMessage></note>"},
      {new MoRef(GetMoType<Gardener>(), "g"),
       "<note type=\"Keeper\" xmlns:kuv25=\"urn:kuv25\" xsi:type=\"kuv25:ManagedObjectReference\">g</note>"}};
   for (const auto& [note, expected] : cases) {
      Ref<Park> park(new Park());
      park->SetNote(note);
      const std::string text = SerializeObjectToSoap(park, GetVersion("version1"));
      EXPECT_THAT(text, HasSubstr(expected));
      Ref<Any> read;
      DeserializeSoapToObject(text, read, GetVersion("version1"), nullptr, nullptr);
      // What was read is a Plant and no longer a Tree, so the objects would differ. Comparing the
      // texts shows that nothing more is lost on the second way out.
      EXPECT_EQ(SerializeObjectToSoap(read, GetVersion("version1")), text);
   }
}

// What is a Tree now was a Plant in version1. Programs of that time read and write it as before.
TEST(SoapObject, AFieldMayGetANewerTypeThatDerivesFromItsOwn) {
   // The field now holds a Tree, so writing it for version1 names the type as Plant. The test then
   // takes that name out, to get the text in which the field's type is left unsaid, and the reader
   // still has to produce a value that fits the field.
   Ref<Park> park(new Park());
   park->SetOldest(new Tree());
   park->GetOldest()->SetKey("oak");
   std::string text = SerializeObjectToSoap(park, GetVersion("version1"));
   const std::string shownType = " xsi:type=\"Plant\"";
   // Also guards the erase below: if the attribute were not found, the position would be npos and
   // erase would throw.
   ASSERT_THAT(text, HasSubstr("<oldest" + shownType + "><key>oak</key></oldest>"));
   text.erase(text.find(shownType), shownType.size());
   Ref<Any> read;
   DeserializeSoapToObject(text, read, GetVersion("version1"), nullptr, nullptr);
   EXPECT_EQ(Lumarin::NarrowToType<Park>(read)->GetOldest()->GetKey(), "oak");
}

// Only servers among themselves say which of them holds an object.
TEST(SoapObject, ServersOfReferences) {
   // Writes one reference through a visitor that is given the server id "s<1". Whether this id is
   // used depends on the version and on the reference.
   auto write = [](MoRef* value, Version* version) {
      return Written([&](Lumarin::Writer* writer) {
         Ref<SerializationVisitor> visitor;
         CreateSoapSerializationVisitor(writer, version, "s<1", "ref", F_WRAP_ROOT_FAULT, visitor);
         SerializeObj(value, visitor, 0);
      });
   };
   // The internal counterpart of version2. The same reference is written with both, and only this
   // one brings out the serverGuid attribute.
   Version* internalVersion = FindInternalVersionByQadelName("garden.version.version2");
   Ref<MoRef> own(new MoRef(GetMoType<Keeper>(), "k", Lumarin::Optional<std::string>("s2")));
   EXPECT_EQ(write(own, GetVersion("version2")),
             "<ref versionId=\"2.0\" type=\"Keeper\" xmlns=\"urn:garden\" xmlns:kuv25=\"urn:kuv25\" "
             "xsi:type=\"kuv25:ManagedObjectReference\">k</ref>");
   // A reference that carries its own server id keeps it; one without gets that of the visitor,
   // escaped.
   EXPECT_THAT(write(own, internalVersion), HasSubstr("type=\"Keeper\" serverGuid=\"s2\""));
   EXPECT_THAT(write(Ref<MoRef>(NewKeeperRef("k")), internalVersion), HasSubstr("serverGuid=\"s&lt;1\""));
}

// The version argument is null in these calls, so namespace and versionId decide. With 2.0 a Plant
// needs its height; without a versionId the same Plant is accepted with a key alone. The texts use
// the xsi prefix without declaring it, which the reader has to put up with.
TEST(SoapObject, VersionComesFromTheText) {
   struct {
      const char* text;
      const char* problem;  // null for none
   } cases[] = {
      {"<x xmlns='urn:garden' versionId='2.0' xsi:type='Plant'><key>a</key><height>1</height></x>", nullptr},
      {"<x xmlns='urn:garden' xsi:type='Plant'><key>a</key></x>", nullptr},
      {"<x xmlns='urn:garden' versionId='3.0' xsi:type='Plant'><key>a</key></x>", "no such version"},
      {"<x xmlns='garden' xsi:type='Plant'><key>a</key></x>", "not our kind of namespace"},
      {"<x xmlns='urn:garden' versionId='2.0' xsi:type='Plant'><key>a</key></x>", "field missing"},
      {"<x xmlns='urn:garden' xsi:type='Frog'/>", "no such type"},
      {"<x xmlns='urn:garden' xsi:type='Bed'><owner type=''>k</owner></x>", "reference without a type"},
      {"<x xmlns='urn:garden'>a</x>", "no type"}};
   for (const auto& [text, problem] : cases) {
      Ref<Any> value;
      if (problem == nullptr)
         EXPECT_NO_THROW(DeserializeSoapToObject(text, value, nullptr, nullptr, nullptr)) << text;
      else
         EXPECT_THROW(DeserializeSoapToObject(text, value, nullptr, nullptr, nullptr),
                      Fault::InvalidRequest::Exception)
            << problem;
   }
   Ref<Any> value;
   // Text that is not well-formed XML fails in the parser with its own exception, and not as an
   // InvalidRequest like the rows above.
   EXPECT_THROW(DeserializeSoapToObject("<x", value, nullptr, nullptr, nullptr),
                Lumarin::Xml::XMLParseException);
}

TEST(SoapObject, MayArriveInPieces) {
   // One byte at a time, and sometimes none.
   class SlowReader : public virtual Lumarin::Reader, public Lumarin::ObjectImpl {
   public:
      explicit SlowReader(const std::string& text) : _text(text) {}
      // Flips between waiting and delivering, so each byte takes two calls. A result of 0 means
      // nothing yet and -1 means the end. A caller that took 0 for the end would stop before the
      // first byte.
      int Read(char* buffer, int) override {
         _mustWait = !_mustWait;
         if (_mustWait)
            return 0;
         if (_next == _text.size())
            return -1;
         *buffer = _text[_next++];
         return 1;
      }
      void Close() override {}

   private:
      // A copy, because the text handed to the constructor is a temporary.
      const std::string _text;
      std::size_t _next = 0;
      bool _mustWait = false;
   };
   // The values hold markup, an empty key, a negative number and a character of two bytes.
   // Delivered singly, that character and the escapes are split between reads.
   Ref<Bed> bed(new Bed());
   bed->SetPlants(NewDataArray<Plant>(NewPlant("a&b", 12), NewPlant("", -345)));
   bed->SetEdible(new Array<std::string>({"<x>", "\xC3\xA9"}));
   bed->SetVisitors(NewDataArray<MoRef>(NewKeeperRef("k-1"), NewKeeperRef("k-2")));
   Ref<Any> value;
   DeserializeSoapToObject(
      Ref<SlowReader>(new SlowReader(SerializeObjectToSoap(bed, GetVersion("version2")))), value, nullptr,
      nullptr, nullptr);
   EXPECT_TRUE(AreEqualAnys(bed, value));
}

// Version1 does not write the height, so the 3 is lost on the way and the reader reports the field
// as missing. The filter fills it with 9, a value that can only have come from there.
TEST(SoapObject, FilterCompletesWhatAnOlderServerDoesNotKnow) {
   class Filter : public ResultFilter, public Lumarin::ObjectImpl {
   public:
      void FilterResult(ManagedMethod*, Any*, MissingFields& missing, StubAdapter*) override {
         // Sets an int without looking at the property's type, which works because the height is
         // what is missing here.
         for (const auto& [property, object] : missing)
            property->SetInt(object, 9);
      }
   };
   Ref<Any> value;
   DeserializeSoapToObject(SerializeObjectToSoap(NewPlant("rose", 3), GetVersion("version1")), value,
                           GetVersion("version1"), nullptr, Ref<Filter>(new Filter()));
   EXPECT_EQ(Lumarin::NarrowToType<Plant>(value)->GetHeight(), 9);
}

// These texts have to end in an exception and not in a value. Their kinds of exception may differ,
// so the common base is expected. The last two rows name a real fault type that does not fit the
// place where it stands, so being a fault is not enough to be accepted.
TEST(SoapObject, HostileTextsAreRefused) {
   std::string deep;
   // Opens 100000 elements inside each other and closes none. A reader that called itself for each
   // level without a limit could run out of stack before it came to the end.
   for (int i = 0; i < 100000; i++)
      deep += "<val xsi:type='DynamicProperty'><name>x</name>";
   const std::string park = "<x xmlns='urn:garden' xsi:type='Park'>";
   const std::pair<const char*, std::string> cases[] = {
      {"nested without end", "<x xmlns='urn:garden' xsi:type='DynamicProperty'><name>x</name>" + deep},
      {"entities", "<!DOCTYPE x [<!ENTITY a 'aaaa'>]><x xmlns='urn:garden' xsi:type='xsd:string'>&a;</x>"},
      {"attributes that every element gets",
       "<!DOCTYPE x [<!ATTLIST x a CDATA 'aaaa'>]><x xmlns='urn:garden' xsi:type='xsd:string'>a</x>"},
      {"reference to an object of no type",
       "<x xmlns='urn:garden' xsi:type='ManagedObjectReference' type=''>a</x>"},
      {"fault of another type than the field's",
       park + "<lastFrost><fault xsi:type='InvalidRequest'/></lastFrost></x>"},
      {"fault in an array of others",
       park + "<note xsi:type='ArrayOfFrozen'><f><fault xsi:type='InvalidRequest'/></f></note></x>"}};
   for (const auto& [what, text] : cases) {
      Ref<Any> value;
      EXPECT_THROW(DeserializeSoapToObject(text, value, GetVersion("version1"), nullptr, nullptr),
                   Lumarin::Exception)
         << what;
   }
}

}  // namespace
}  // namespace Garden
