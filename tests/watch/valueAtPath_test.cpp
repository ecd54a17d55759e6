/*
 * Checks the walk along a path such as `setup.ports["a"].speed`, once through the values of a
 * layout and once through declared types alone. Extract and TypeAt turn each outcome, faults
 * included, into a short text, so one table of paths can serve both. The constructor fills the
 * layout with arrays of several kinds of key, links and a null item. The last tests go into
 * objects of run-time types, pass values through SOAP into a client's cache, and check what keeps
 * a value alive.
 */
#include "tavor/watch/valueAtPath.h"

#include <tavor/box.h>
#include <tavor/propertyCache.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>
#include "rackFixture.h"
#include "support/dynamicTypes.h"

namespace Test {
namespace {

using testing::HasSubstr;

class ValueAtPathTest : public WatchTest {
protected:
   ValueAtPathTest() {
      const Ref<UplinkPort> uplink = new UplinkPort();
      uplink->SetKey("b");
      uplink->SetPeer(std::string("core"));
      Port* const none = nullptr;
      // The second a and the null item are traps: the walk must step over null and take the first
      // a, so the speed is 10 and not 20, while the length still counts all 5. The last key holds
      // a quote and a bracket, which must not end it early.
      _setup->SetPorts(
         NewDataArray(NewPort("a", 10), none, uplink.Get(), NewPort("a", 20), NewPort("q\"]", 30)));
      _setup->SetSlots(NewDataArray(new Slot(-7, std::string("left"))));
      _setup->SetCables(NewDataArray(new Cable(NewDevice("d1"), std::string("red"))));
      _setup->SetNotes(NewDataArray(new Note("dusty")));
      _setup->SetTags(new Array<std::string>{"x", "y"});
      _setup->SetExtra(NewDataArray(NewDevice("d2")));
      _setup->SetUplink(uplink);
      _setup->SetTrunk(NewDataArray<Port>(uplink));
      _setup->SetLocation(std::string("hall"));
   }

   // The value in brief; behind "false" where the walk ended early.
   std::string Extract(const std::string& path, Version* version = nullptr, bool pathOnly = false) {
      // Still there afterwards if the walk never wrote a result.
      Ref<Any> result = Text("untouched");
      try {
         const bool found =
            ExtractVisibleValueAtPropertyPathInt(_setup, _property, path, version, result, pathOnly);
         return (found ? "" : "false ") + Brief(result);
      } catch (const Core::InvalidProperty::Exception& e) {
         // The fault must name the whole path, not the part where the walk stopped.
         EXPECT_EQ(Lumarin::NarrowToType<Core::InvalidProperty>(e.GetFault())->GetName(), path);
         return "invalid";
      } catch (const InvisiblePropertyException& e) {
         return e.GetMessage();
      }
   }

   std::string TypeAt(const std::string& path, Version* version = nullptr) {
      try {
         bool isLink = false;
         Type* type = GetTypeAtPropertyPath(_property, path, version, isLink);
         // No type at all means that the version can't see the part, which differs from a path
         // that is invalid.
         return !type ? "unknown" : (isLink ? "link " : "") + type->GetWsdlName();
      } catch (const Core::InvalidProperty::Exception&) {
         return "invalid";
      }
   }

   ManagedProperty* const _property = GetMoType<Rack>()->GetProperty("setup");
   const Ref<Layout> _setup = new Layout();
};

TEST_F(ValueAtPathTest, PathsLeadToValuesAndTypes) {
   // `setup.name` is reached and unset, giving -, while `setup.port.speed` stops at the unset port
   // and gives false. What is left in the result then varies: the empty array for `lanes[1]`,
   // nothing written for key z.
   const struct {
      const char* path;
      const char* value;
      const char* type;
   } cases[] = {
      {"setup", "Layout", "Layout"},
      {"setup.name", "-", "string"},
      {"setup.port.speed", "false -", "int"},
      {"setup.ports.length", "5", "int"},
      {R"(setup.ports["a"].speed)", "10", "int"},
      {R"(setup.ports["q\"]"].speed)", "30", "int"},
      {R"(setup.ports["z"].speed)", "false untouched", "int"},
      {R"(setup.ports["a"].lanes)", "[0]", "ArrayOfInt"},
      {R"(setup.ports["a"].lanes[1])", "false [0]", "int"},
      {"setup.slots[-7].label", "left", "string"},
      {"setup.slots[0]", "false untouched", "Slot"},
      {R"(setup.cables["d1"].label)", "red", "string"},
      {R"(setup.tags["y"])", "y", "string"},
      {"setup.notes.length", "1", "int"},
      // Only the value knows its own type.
      {R"(setup.ports["b"].peer)", "core", "invalid"},
      {R"(setup.extra["d2"])", "d2", "invalid"},
      {"setup.uplink", "b", "link Port"},
      {"setup.uplink.key", "b", "invalid"},
      {"setup.trunk", "[1]", "link ArrayOfPort"},
      {R"(setup.trunk["b"])", "b", "invalid"},
   };
   for (const auto& each : cases) {
      EXPECT_EQ(Extract(each.path), each.value) << each.path;
      EXPECT_EQ(TypeAt(each.path), each.type) << each.path;
   }
}

TEST_F(ValueAtPathTest, WrongPathsAreRefusedByBoth) {
   for (const char* path : {"",
                            "setup.",
                            "setup..name",
                            "setup.colour",
                            "setup[1]",
                            "setup.location.x",
                            "setup.location[1]",
                            "setup.ports.key",
                            "setup.ports[1]",
                            "setup.ports.length.x",
                            "setup.ports[\"a",
                            "setup.ports[\"a\"]x",
                            "setup.ports[",
                            "setup.slots[\"1\"]",
                            "setup.slots[x]",
                            "setup.slots[]",
                            "setup.slots[99999999999]",
                            "setup.slots[-7][1]",
                            "setup.notes[1]",
                            "setup.tags[1]",
                            "setup.extra[1]"}) {
      EXPECT_EQ(Extract(path), "invalid") << path;
      EXPECT_EQ(Extract(path, nullptr, true), "invalid") << path;
      EXPECT_EQ(TypeAt(path), "invalid") << path;
   }
   // With pathOnly the path is checked but no item is looked up: slot -7 exists and slot 1
   // doesn't, yet both give the same.
   EXPECT_EQ(Extract("setup.slots[1]", nullptr, true), "false untouched");
   EXPECT_EQ(Extract("setup.slots[-7]", nullptr, true), "false untouched");
}

TEST_F(ValueAtPathTest, OlderVersionsDontSeeNewerParts) {
   Version* const first = GetVersionMap()->GetVersion("test.watch.version1");
   Version* const second = GetVersionMap()->GetVersion("test.watch.version2");
   // A hidden part is reported with an exception of its own by the walk through values, and as no
   // type by the walk through types.
   EXPECT_EQ(Extract("setup.location", first), "InvisibleProperty: setup.location");
   EXPECT_EQ(Extract("setup.location", second), "hall");
   EXPECT_EQ(TypeAt("setup.fan.speed", first), "unknown");
   EXPECT_EQ(TypeAt("setup.fan.speed", second), "int");
}

// Its properties all have the same value.
class Panel : public ManagedObjectImpl {
public:
   Panel(Type* type, Any* value) : _type(type), _value(value) {}
   Type* _GetType() override { return _type; }
   // Ignores the method, so a getter of the type yields `_value` without code for it.
   void _Invoke(ManagedMethod*, Lumarin::RefVector<Any>&, Ref<Any>& result) override { result = _value; }

private:
   Type* const _type;
   const Ref<Any> _value;
};

TEST_F(ValueAtPathTest, PathsLeadIntoObjectsOfRunTimeTypes) {
   const DynamicTypes types("test.watch.", "test.watch.version1");
   const Ref<DynamicEnumObjectType> mode = types.CreateEnumeration("Mode", {"off", "on"});
   const Ref<DynamicDataObjectType> socketType = types.CreateDataType(
      "Socket", {types.DescribeProperty("key", GetType<std::string>()), types.DescribeProperty("mode", mode),
                 types.DescribeProperty("modes", mode, F_ARRAY)});
   const Ref<DynamicDataObjectType> boardType =
      types.CreateDataType("Board", {types.DescribeProperty("sockets", socketType, F_ARRAY)});

   Ref<Any> board, sockets;
   boardType->CreateInstance(board);
   // Hands out the board's own array, so the sockets appended to it below are found by the paths
   // later.
   boardType->GetProperty("sockets")->GetObject(Unbox<DataObject*>(board), sockets);
   for (const char* key : {"a", "b"}) {
      Ref<Any> socket;
      socketType->CreateInstance(socket);
      socketType->GetProperty("key")->SetString(Unbox<DataObject*>(socket), key);
      socketType->GetProperty("mode")->SetEnum(Unbox<DataObject*>(socket), "on");
      // Numbers by the order of the tags, off 0 and on 1, so this array reads on, off.
      socketType->GetProperty("modes")->SetObject(Unbox<DataObject*>(socket), Ints({1, 0}));
      Unbox<DataArrayBase*>(sockets)->CheckedAppend(socket);
   }
   _setup->SetExtra(board);
   EXPECT_EQ(Extract(R"(setup.extra.sockets["b"].key)"), "b");
   EXPECT_EQ(Extract("setup.extra.sockets[1]"), "invalid");

   // By itself, a value of an enumeration is still sent as its tag.
   const auto send = [](Any* value) {
      return SerializeObjectToSoap(value, GetVersionMap()->GetVersion("test.watch.version1"));
   };
   Ref<Any> value;
   ExtractValueAtPropertyPath(_setup, _property, R"(setup.extra.sockets["b"].mode)", value);
   EXPECT_THAT(send(value), HasSubstr("xsi:type=\"Mode\">on<"));
   ExtractValueAtPropertyPath(_setup, _property, R"(setup.extra.sockets["b"].modes)", value);
   EXPECT_THAT(send(value), HasSubstr("xsi:type=\"Mode\">on</Mode><Mode xsi:type=\"Mode\">off<"));

   // A client's cache finds the same item, and takes the tag.
   typedef Core::PropertyCollector::Change Change;
   typedef Core::PropertyCollector::ObjectUpdate Update;
   const PropertyPath path = R"(setup.extra.sockets["b"].mode)";
   ExtractValueAtPropertyPath(_setup, _property, path, value);
   Ref<Any> on, socket;
   // Turns the value into what a client would receive before it goes to the cache.
   DeserializeSoapToObject(send(value), on, GetVersionMap()->GetVersion("test.watch.version1"), nullptr,
                           nullptr);
   ExtractValueAtPropertyPath(_setup, _property, R"(setup.extra.sockets["b"])", socket);
   // Must follow the reads above. With the socket now off, the on that is checked below can only
   // have come through the cache.
   socketType->GetProperty("mode")->SetEnum(Unbox<DataObject*>(socket), "off");
   Ref<PropertyCache> cache;
   CreatePropertyCache(false, cache);
   // `setup` has to come first, since the second change is applied inside it. The cache works on
   // this very layout, not a copy, so the result can be read from `socket`.
   Ref<DataArray<Update>> batch(
      NewDataArray(new Update(Update::Kind::Enter, new MoRef(GetMoType<Rack>(), "rack"),
                              NewDataArray(new Change(PropertyPath("setup"), Change::Op::Assign, _setup),
                                           new Change(path, Change::Op::Assign, on)),
                              nullptr)));
   cache->ApplyUpdates(batch);
   EXPECT_EQ(socketType->GetProperty("mode")->GetEnum(Unbox<DataObject*>(socket)), "on");

   const Ref<DynamicManagedObjectType> panelType =
      types.CreateManagedType("Panel", {types.DescribeProperty("mode", mode, F_READONLY)});
   Ref<Core::PropertyCollector::ObjectContent> content;
   // The getter returns the plain number 1; the property's declared type makes it go out as the
   // tag on.
   Ref<Panel>(new Panel(panelType, Ref<Any>(new Primitive<int>(1))))->_RetrieveContents({"mode"}, content);
   EXPECT_THAT(send(content->GetPropSet()->GetAt(0)->GetVal()), HasSubstr("xsi:type=\"Mode\">on<"));
}

TEST_F(ValueAtPathTest, APartKeepsTheWholeAliveForTheCall) {
   Extract("setup");
   // Extracting the whole adds no lasting reference: the one left is the fixture's.
   EXPECT_EQ(_setup->GetRefCount(), 1);
   Extract("setup.ports");
   // For a part, the activation holds the whole, so that the array stays valid while the
   // activation lives, even if the property is replaced.
   EXPECT_EQ(_caller.activation->_keptAlive.count(_setup), 1u);
}

}  // namespace
}  // namespace Test
