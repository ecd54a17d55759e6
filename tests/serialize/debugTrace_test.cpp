#include <gtest/gtest.h>

#include <lumarin/exception.h>
#include <lumarin/stream.h>

#include <links.h>
#include <store.h>
#include <tavor/debugSerialize.h>
#include <tavor/managedType.h>

namespace Test {
namespace {

using namespace Tavor;
using Lumarin::Ref;

std::string Trace(Any* value) {
   Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   SerializeObjectDebug(writer, value);
   return writer->ToString();
}

// The trace shows the calls of the walk, so this is also what every other visitor gets.
TEST(DebugTrace, ShowsEachCall) {
   Ref<Net::Node> node = new Net::Node();
   node->SetKey("a");
   node->SetPeer(std::string("b"));
   node->SetPeers(new Array<std::string>({"c"}));
   node->SetNodes(NewDataArray<Net::Node>(nullptr));
   EXPECT_EQ(Trace(node),
             "Begin(type=net.Node set=true)\n"
             "BeginDataObject(type=net.Node referrer=anonymous set=true)\n"
             "   Value(type=string referrer=field{dynamicType} value=null set=false)\n"
             "   Value(type=string referrer=field{key} value=a set=true)\n"
             "   Value(type=string referrer=field{label} value=null set=false)\n"
             "   BeginDataObject(type=net.Node referrer=field{next} set=false)\n"
             "   EndDataObject(type=net.Node referrer=field{next})\n"
             "   BeginArray(type=net.Node referrer=field{nodes} length=1)\n"
             "      BeginDataObject(type=net.Node referrer=array[0] set=false)\n"
             "      EndDataObject(type=net.Node referrer=array[0])\n"
             "   EndArray(type=net.Node referrer=field{nodes})\n"
             "   BeginDataObject(type=net.Node referrer=field{inner} set=false)\n"
             "   EndDataObject(type=net.Node referrer=field{inner})\n"
             "   Value(type=Link referrer=field{peer} value=net.Node:b set=true)\n"
             "   BeginArray(type=net.Node referrer=field{peers} length=1)\n"
             "      Value(type=Link referrer=array[0] value=net.Node:c set=true)\n"
             "   EndArray(type=net.Node referrer=field{peers})\n"
             "EndDataObject(type=net.Node referrer=anonymous)\n"
             "End(type=net.Node)\n");
   EXPECT_EQ(Trace(nullptr), "");
}

TEST(DebugTrace, ShowsValuesOfEachKind) {
   DataArray<Any>* values = new DataArray<Any>();
   const std::pair<Any*, const char*> cases[] = {
      {new Primitive<bool>(true), "boolean|bool referrer=anonymous value=true"},
      {new Primitive<signed char>('x'), "byte|Char referrer=anonymous value=x"},
      {new Primitive<short>(-2), "short|short referrer=anonymous value=-2"},
      {new Primitive<long long>(1LL << 40), "long|Long referrer=anonymous value=1099511627776"},
      {new Primitive<double>(0.5), "double|double referrer=anonymous value=0.5"},
      {new Primitive<Store::Mood>(Store::Mood::Calm), "store.Mood|string referrer=anonymous value=calm"},
      {new Primitive<Uri>(Uri("urn:a")), "qadel.URI|Uri referrer=anonymous value=urn:a"},
      {new Primitive<Binary>({1, 2, 3, 4, 5, 6}),
       "qadel.Binary|Binary referrer=anonymous value=01020304 0506"},
      {new MoRef(GetMoType<Store::Shelf>(), "s-1"),
       "ManagedObjectReference|MoRef referrer=anonymous value=store.Shelf:s-1"},
   };
   std::string expected;
   for (const auto& [value, text] : cases) {
      const std::string place = "referrer=array[" + std::to_string(values->GetLength()) + "]";
      const std::string line = text;
      const std::string type = line.substr(0, line.find('|'));
      expected += "   BeginAny(type=" + type + " " + place +
                  " set=true)\n      Value(type=" + line.substr(line.find('|') + 1) +
                  " set=true)\n   EndAny(type=" + type + " " + place + ")\n";
      values->Append(value);
   }
   EXPECT_EQ(Trace(Ref<Any>(values)),
             "Begin(type=anyType[] set=true)\n"
             "BeginArray(type=anyType referrer=anonymous length=" +
                std::to_string(std::size(cases)) + ")\n" + expected +
                "EndArray(type=anyType referrer=anonymous)\n"
                "End(type=anyType[])\n");
}

TEST(DebugTrace, FaultsEndWithTheirMessageAndSecretsStayHidden) {
   Ref<Store::Full> fault = new Store::Full("attic", {});
   fault->SetMsg("no room");
   const std::string text = Trace(fault);
   EXPECT_NE(text.find("   Value(type=string referrer=field{msg} value=no room set=true)\n"
                       "EndDataObject(type=store.Full referrer=anonymous)\n"),
             std::string::npos)
      << text;
   Ref<Net::Login> login = new Net::Login();
   login->SetToken("p1");
   EXPECT_NE(Trace(login).find("Value(type=string<secret> referrer=field{token} value=(not shown) set=true)"),
             std::string::npos);
}

TEST(DebugTrace, StopsAtMissingValues) {
   Ref<Any> array = new DynamicArray();
   EXPECT_THROW(Trace(array), Lumarin::NotInitializedException);
}

}  // namespace
}  // namespace Test
