/*
 * Checks how properties of data objects take, give and refuse values, in boxes, as typed values
 * and as text. Sample is a data object written by hand: static tables describe its type, and its
 * static functions are the callbacks that reach a field by the index of its property. The type is
 * built once, on first use, while each DataPropertyTest gets a fresh Sample. The DataFieldTest
 * cases need no object and make their fields straight from a description.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bitset>
#include <locale>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

#include <lumarin/exception.h>

#include <tavor/array.h>
#include <tavor/enumType.h>
#include <tavor/managedType.h>
#include <tavor/version.h>

namespace Tavor {
namespace {

const char* const VERSION = "qadel.version.version0";

// A data object with one field for each way in which values pass between a property and its object. Every
// field exists twice: first optional, then required.
class Sample : public DataObject {
public:
   // The order must match the rows of `properties` in _GetType, because one index serves both. The
   // enum "color" is kept as an int, and the last four fields hold the any, object, reference and
   // array values.
   typedef std::tuple<bool, signed char, short, int, long long, float, double, std::string,
                      Lumarin::System::DateTime, Uri, Binary, std::string, std::string, std::string, int,
                      Lumarin::Ref<Any>, Lumarin::Ref<Any>, Lumarin::Ref<Any>, Lumarin::Ref<Any>>
      Fields;
   // There are 19 fields, so indexes 0 to 18 are the optional properties and 19 to 37 the required
   // ones.
   static constexpr int COUNT = std::tuple_size_v<Fields>;

   Type* _GetType() const override;
   DataObjectType* _GetDataType() const override { return Lumarin::NarrowToType<DataObjectType>(_GetType()); }
   // Copies the fields and the marks of what is set. The copies of the Ref fields point to the
   // same objects as before.
   Any* _Clone() const override { return new Sample(*this); }

   // `out` must point to a variable of the field's own type, which for an object is a Ref that
   // then shares in holding it.
   static void Get(DataObject* object, int index, void* out) {
      Lumarin::NarrowToType<Sample>(object)->Visit(
         index, [out](auto& field) { *static_cast<std::remove_reference_t<decltype(field)>*>(out) = field; });
   }
   static void Set(DataObject* object, int index, void* in) {
      Sample* self = Lumarin::NarrowToType<Sample>(object);
      self->Visit(index, [in](auto& field) {
         typedef std::remove_reference_t<decltype(field)> Field;
         // Objects come in differently from how they go out: `in` points to a plain Any*, not to a
         // Ref. For index 3 it is read as an int*, for index 15 as an Any**.
         typedef std::conditional_t<std::is_same_v<Field, Lumarin::Ref<Any>>, Any*, Field> Passed;
         field = *static_cast<Passed*>(in);
      });
      self->_isSet.set(index);
   }
   static bool IsSet(DataObject* object, int index) { return static_cast<Sample*>(object)->_isSet[index]; }
   // Only the mark is cleared; the old value stays in the field until the next Set.
   static void Unset(DataObject* object, int index) { static_cast<Sample*>(object)->_isSet.reset(index); }

private:
   template<class Visitor, std::size_t... I>
   void VisitField(std::size_t index, const Visitor& visit, std::index_sequence<I...>) {
      ((I == index           ? visit(std::get<I>(_fields[0]))
        : I + COUNT == index ? visit(std::get<I>(_fields[1]))
                             : void()),
       ...);
   }
   template<class Visitor>
   void Visit(int index, const Visitor& visit) {
      VisitField(index, visit, std::make_index_sequence<COUNT>());
   }

   // The first tuple holds the optional values, the second the required ones. The bits below use
   // the property index, without this split.
   Fields _fields[2];
   std::bitset<2 * COUNT> _isSet;
};

const TypeInfo COLOR = {Type::KIND_ENUM, "sample.Color", "SampleColor", VERSION};

Type* Sample::_GetType() const {
   static const TypeInfo type = {Type::KIND_DATA_OBJECT, "sample.Sample", "Sample", VERSION};
   // Only the optional half is written out. The other rows start as zeros and are filled in when
   // the type is made, which is why the table is not const.
   static PropertyTypeInfo properties[2 * COUNT + 1] = {
      {"bool", nullptr, nullptr, &gBoolTypeInfo, F_OPTIONAL, VERSION},
      {"byte", nullptr, nullptr, &gByteTypeInfo, F_OPTIONAL, VERSION},
      {"short", nullptr, nullptr, &gShortTypeInfo, F_OPTIONAL, VERSION},
      {"int", nullptr, nullptr, &gIntTypeInfo, F_OPTIONAL, VERSION},
      {"long", nullptr, nullptr, &gLongTypeInfo, F_OPTIONAL, VERSION},
      {"float", nullptr, nullptr, &gFloatTypeInfo, F_OPTIONAL, VERSION},
      {"double", nullptr, nullptr, &gDoubleTypeInfo, F_OPTIONAL, VERSION},
      {"string", nullptr, nullptr, &gStringTypeInfo, F_OPTIONAL, VERSION},
      {"dateTime", nullptr, nullptr, &gDateTimeTypeInfo, F_OPTIONAL, VERSION},
      {"uri", nullptr, nullptr, &gUriTypeInfo, F_OPTIONAL, VERSION},
      {"binary", nullptr, nullptr, &gBinaryTypeInfo, F_OPTIONAL, VERSION},
      {"typeName", nullptr, nullptr, &gTypeNameTypeInfo, F_OPTIONAL, VERSION},
      {"methodName", nullptr, nullptr, &gMethodNameTypeInfo, F_OPTIONAL, VERSION},
      {"path", nullptr, nullptr, &gPropertyPathTypeInfo, F_OPTIONAL, VERSION},
      {"color", nullptr, nullptr, &COLOR, F_OPTIONAL, VERSION},
      {"any", nullptr, nullptr, &gAnyTypeInfo, F_OPTIONAL, VERSION},
      {"object", nullptr, nullptr, &gQadelDataObjectTypeInfo, F_OPTIONAL, VERSION},
      {"reference", nullptr, nullptr, &gMoRefTypeInfo, F_OPTIONAL, VERSION},
      {"ints", nullptr, nullptr, &gIntTypeInfo, F_OPTIONAL | F_ARRAY, VERSION}};
   static const DataTypeInfo info = {&type,         nullptr,       properties, Sample::Get, Sample::Set,
                                     Sample::IsSet, Sample::Unset, nullptr,    nullptr};
   // The initializer of a static runs once, so the tables are completed and Color is registered a
   // single time, however many samples there are.
   static Type* const made = [] {
      static const char* const tags[] = {"red", "green", nullptr};
      static const EnumTypeInfo color = {&COLOR, tags};
      // Color is no built-in type, so it goes into the type map, where the "color" property can
      // find it. A tag's place is its value: 1 is "green".
      GetTypeMap()->AddDynamicType(CreateEnumType<int>(&color));
      // The rows keep pointers into these strings, so they must live as long as the type. The
      // array has a fixed size, so the strings do not move.
      static std::string requiredNames[COUNT];
      for (int i = 0; i < COUNT; i++) {
         requiredNames[i] = std::string("required ") + properties[i].name;
         properties[COUNT + i] = properties[i];
         properties[COUNT + i].name = requiredNames[i].c_str();
         // Clears this one flag and leaves the others, so that "required ints" is still an array.
         properties[COUNT + i].flags &= ~F_OPTIONAL;
      }
      // The last row, index 38, ends the table, which is passed on without a length.
      properties[2 * COUNT].flags = -1;
      return CreateDataObjectType(&info);
   }();
   return made;
}

class DataPropertyTest : public testing::Test {
protected:
   // The required twin of a property has "required " before its name, as in "required int".
   DataProperty* Find(const std::string& name) { return sample->_GetDataType()->GetProperty(name); }

   Lumarin::Ref<Sample> sample = new Sample;
};

// Gives the message of a type mismatch, so that a test can compare it. An action that succeeds
// gives "no exception", which fails such a comparison; exceptions of other types pass through.
template<class Action>
std::string GetMismatch(Action&& action) {
   try {
      action();
   } catch (const Lumarin::TypeMismatchException& e) {
      return e.GetMessage();
   }
   return "no exception";
}

TEST_F(DataPropertyTest, EveryKindPassesInABoxAndAsText) {
   // The literals show the rules for text: a byte is a character, so 65 is "A"; a double keeps six
   // digits, so 1234567 is "1.23457e+06"; an enum shows its tag, though its box holds an int.
   // Binary, any and array values have no text and give an empty string.
   const struct {
      const char* name;
      Lumarin::Ref<Any> value;
      const char* literal;
   } cases[] = {{"bool", new Primitive<bool>(true), "1"},
                {"byte", new Primitive<signed char>(65), "A"},
                {"short", new Primitive<short>(-3), "-3"},
                {"int", new Primitive<int>(70000), "70000"},
                {"long", new Primitive<long long>(5000000000), "5000000000"},
                {"float", new Primitive<float>(0.5f), "0.5"},
                {"double", new Primitive<double>(1234567.0), "1.23457e+06"},
                {"string", new Primitive<std::string>("text"), "text"},
                {"uri", new Primitive<Uri>(Uri("urn:a")), "urn:a"},
                {"binary", new Primitive<Binary>({1, 2}), ""},
                {"typeName", new Primitive<TypeName>("a.B"), "a.B"},
                {"methodName", new Primitive<MethodName>("run"), "run"},
                {"path", new Primitive<PropertyPath>("a.b"), "a.b"},
                {"color", new Primitive<int>(1), "green"},
                {"any", new Primitive<int>(1), ""},
                {"reference", new MoRef(GetMoType<ManagedObject>(), "x-1"), "qadel.ManagedObject:x-1"},
                {"ints", new Array<int>({1, 2}), ""}};
   // Each case runs for both twins, since being optional must not change how a set value passes.
   for (const auto& each : cases)
      for (const std::string& name : {std::string(each.name), std::string("required ") + each.name}) {
         SCOPED_TRACE(name);
         DataProperty* property = Find(name);
         property->SetAny(sample, each.value);
         Lumarin::Ref<Any> read;
         property->GetAny(sample, read);
         // Compares the values and not the pointers, as GetAny may make a new box.
         EXPECT_TRUE(each.value->_IsEqual(read, false));
         EXPECT_EQ(each.literal, GetStringLiteral(property, sample));
      }
}

TEST_F(DataPropertyTest, TheTextOfANumberIsTheSameInEveryLocale) {
   // With this facet a stream would write 70000 as "70.000". The grouping is the byte 3, not the
   // digit, and means groups of three.
   struct Grouping : std::numpunct<char> {
      char do_thousands_sep() const override { return '.'; }
      std::string do_grouping() const override { return "\3"; }
   };
   Find("int")->SetInt(sample, 70000);
   // The locale owns the facet and deletes it, so there is no delete here.
   const std::locale previous = std::locale::global(std::locale(std::locale(), new Grouping));
   const std::string literal = GetStringLiteral(Find("int"), sample);
   // The global locale goes back before the check, so a failed expectation leaves no trace in
   // later tests.
   std::locale::global(previous);
   EXPECT_EQ("70000", literal);
}

TEST_F(DataPropertyTest, UnsetIsNullForOptionalPropertiesAndRefusedForOthers) {
   DataProperty* optional = Find("int");
   // Starts out non-null, so the test shows that GetAny clears it and does not merely leave it
   // alone.
   Lumarin::Ref<Any> value = new Primitive<int>(1);
   optional->GetAny(sample, value);
   EXPECT_EQ(nullptr, value);
   EXPECT_EQ("<unset>", GetStringLiteral(optional, sample));
   optional->SetInt(sample, 5);
   // For an optional property, setting null is the same as unsetting it.
   optional->SetAny(sample, nullptr);
   EXPECT_FALSE(optional->IsSet(sample));

   // The value 5 is there to be lost: the check further down finds it again after both Unset and
   // SetAny(nullptr) were refused.
   Find("required int")->SetInt(sample, 5);
   EXPECT_EQ("Non-optional data field is unset: required int, sample.Sample",
             GetMismatch([&] { Find("required int")->Unset(sample); }));
   for (const char* name : {"required int", "required color", "required object", "required ints"})
      EXPECT_EQ("Type Mismatch", GetMismatch([&] { Find(name)->SetAny(sample, nullptr); })) << name;
   EXPECT_EQ(5, Find("required int")->GetInt(sample));
   // An unset required property gives an empty text, while an optional one gives "<unset>".
   EXPECT_EQ("", GetStringLiteral(Find("required reference"), sample));
   // Null is a proper value for a property of type any, so it is accepted even when required, and
   // counts as set.
   Find("required any")->SetAny(sample, nullptr);
   EXPECT_TRUE(Find("required any")->IsSet(sample));
}

TEST_F(DataPropertyTest, RefusesValuesOfAnotherKind) {
   // Set first and read again at the end, to show that refused calls leave the value as it was.
   Find("typeName")->SetString(sample, "kept");
   // The message names the type of the property, not the type that was asked for.
   EXPECT_EQ("qadel.TypeName", GetMismatch([&] { Find("typeName")->GetInt(sample); }));
   // There is no narrowing: a long is refused even when its value, here 1, would fit.
   EXPECT_EQ("int", GetMismatch([&] { Find("int")->SetLong(sample, 1); }));
   EXPECT_EQ("int[]", GetMismatch([&] { Find("ints")->GetInt(sample); }));
   EXPECT_EQ("sample.Color", GetMismatch([&] { Find("color")->GetString(sample); }));
   EXPECT_THROW(Find("string")->GetEnum(sample), Lumarin::TypeMismatchException);
   // An unknown tag is an invalid argument and not a type mismatch, because the kind is right and
   // only the value is wrong.
   EXPECT_THROW(Find("color")->SetEnum(sample, "blue"), Lumarin::InvalidArgumentException);
   const Lumarin::Ref<Any> text = new Primitive<std::string>("lost");
   // A string box is not a type name box, although Sample keeps both as std::string and SetString
   // takes either.
   EXPECT_THROW(Find("typeName")->SetAny(sample, text), Lumarin::TypeMismatchException);
   EXPECT_EQ("Type Mismatch", GetMismatch([&] { Find("object")->SetAny(sample, text); }));
   EXPECT_EQ("kept", Find("typeName")->GetString(sample));
}

TEST(DataFieldTest, AStringLinkIsATextThatNamesAnObject) {
   // The description names the type of the object linked to. The field then reports string as its
   // own type, and the described type through GetStringLinkType. The second and third entries are
   // the privilege and the message format; a null gives an empty string.
   static const PropertyTypeInfo one = {"link",        "Some.Privilege", nullptr, &gQadelDataObjectTypeInfo,
                                        F_STRING_LINK, VERSION};
   // With F_ARRAY too, both types become arrays: string[] and qadel.DataObject[].
   static const PropertyTypeInfo many = {
      "links", nullptr, "msg.%1", &gQadelDataObjectTypeInfo, F_STRING_LINK | F_ARRAY, VERSION};
   Lumarin::Ref<DataField> link = CreateDataField(&one);
   Lumarin::Ref<DataField> links = CreateDataField(&many);
   EXPECT_EQ("qadel.DataObject", link->GetStringLinkType()->GetName());
   EXPECT_EQ("string", link->GetType()->GetName());
   EXPECT_EQ("string[]", links->GetType()->GetName());
   EXPECT_EQ("qadel.DataObject[]", links->GetStringLinkType()->GetName());
   EXPECT_EQ("Some.Privilege", link->GetPrivilegeId());
   EXPECT_EQ("", link->GetMsgIdFormat());
   EXPECT_EQ("msg.%1", links->GetMsgIdFormat());
   // Though its values are strings, a link does not count as primitive.
   EXPECT_FALSE(link->IsPrimitive());
}

TEST(DataFieldTest, AnUnknownTypeIsLookedUpAgain) {
   // Described here but not yet in the type map, so the field is made before its type can be
   // found.
   static const TypeInfo late = {Type::KIND_STRING, "field.Late", "FieldLate", VERSION};
   static const PropertyTypeInfo info = {"late", nullptr, nullptr, &late, 0, VERSION};
   Lumarin::Ref<DataField> field = CreateDataField(&info);
   // The kind in the description is enough to answer this, so it works before the type is known.
   EXPECT_TRUE(field->IsPrimitive());
   // The failed lookup names the missing type. It must not be remembered, or the last check would
   // fail once the type has been added.
   EXPECT_EQ("field.Late", GetMismatch([&] { field->GetType(); }));
   Type* type = new TypeImpl(&late);
   GetTypeMap()->AddDynamicType(type);
   EXPECT_EQ(type, field->GetType());
}

}  // namespace
}  // namespace Tavor
