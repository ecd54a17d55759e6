/*
 * Checks types that are built at run time against the generated types they imitate. GetTwinType
 * copies the property list of Twin::Original into a run-time type, MakeTwin copies the values of
 * an original into an instance of it, and AsOriginal renames the twin in texts so that two outputs
 * can be compared as strings. The other tests make small types of their own through TYPES or
 * create instances by type name. New types stay in the process-wide type map and a taken name is
 * refused, so each test needs names of its own.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <lumarin/exception.h>
#include <boost/algorithm/string/replace.hpp>

#include <tavor/doInstance.h>
#include <tavor/moRef.h>
#include <tavor/simpleText.h>
#include <tavor/size.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include <tavor/stub.h>
#include <twin.h>
#include "support/dynamicTypes.h"
#include "support/randomValue.h"
#include "support/storedText.h"

namespace Test {
namespace {

using namespace Tavor;
using testing::ElementsAre;

// The generated twin types carry this version too: the first test expects it in the record of
// Twin::Part.
const char VERSION[] = "twin.version.version1";
// Puts "twin." before the names it is given, so CreateDataType("Twin", ...) makes the type
// "twin.Twin".
const DynamicTypes TYPES("twin.", VERSION);

Version* GetVersion() {
   return FindVersionByQadelName(VERSION);
}

// The twin of a generated type: the same fields, made at run time.
DynamicDataObjectType* GetTwinType() {
   // Made on the first call and then kept, because a second CreateDataType with the name "Twin"
   // throws AlreadyExistsException. The static Ref owns the type, so callers may use the raw
   // pointer without holding a reference.
   static const Ref<DynamicDataObjectType> type = [] {
      Lumarin::RefVector<DataProperty> originals;
      GetDoType<Twin::Original>()->GetDeclaredProperties(originals);
      Lumarin::RefVector<PropertyTypeInfoWrapper> properties;
      for (const Ref<DataProperty>& original : originals) {
         Type* fieldType = original->GetType();
         // DescribeProperty takes the type of one item and says "array" by a flag, so an int[]
         // field is passed on as int with F_ARRAY.
         if (original->IsArray())
            fieldType = Lumarin::NarrowToType<ArrayType>(fieldType)->GetItemType();
         // Only these three traits are carried over. An optional array, for example, gets F_ARRAY
         // | F_OPTIONAL.
         int flags = (original->IsArray() ? F_ARRAY : 0) | (original->IsOptional() ? F_OPTIONAL : 0) |
                     (original->IsSecret() ? F_SECRET : 0);
         properties.push_back(TYPES.DescribeProperty(original->GetName(), fieldType, flags));
      }
      return TYPES.CreateDataType("Twin", properties);
   }();
   return type;
}

// Copies field by field, matched by name. Each side needs the DataProperty of its own type, since
// a property refuses objects of another type even if the field looks the same.
Ref<Any> MakeTwin(DataObject* original) {
   Ref<Any> twin;
   GetTwinType()->CreateInstance(twin);
   for (const Ref<DataProperty>& property : original->_GetDataType()->GetProperties()) {
      Ref<Any> value;
      property->GetAny(original, value);
      // A field without a value is skipped and stays as CreateInstance left it, so what is unset
      // in the original is unset in the twin.
      if (value != nullptr)
         GetTwinType()
            ->GetProperty(property->GetName())
            ->SetAny(Lumarin::NarrowToType<DataObject>(twin), value);
   }
   return twin;
}

// What a text about the twin would be if it were about the original.
std::string AsOriginal(std::string text) {
   // The qualified name is replaced wherever it stands, the short one only between quotes:
   // type="Twin" becomes type="Original", while a longer word that contains Twin is left alone.
   boost::algorithm::replace_all(text, "twin.Twin", "twin.Original");
   boost::algorithm::replace_all(text, "\"Twin\"", "\"Original\"");
   return text;
}

TEST(TypeInfoWrapper, MakesRecordsLikeThoseOfGeneratedTypes) {
   const Ref<TypeInfoWrapper> part = DynamicTypes::Wrap(GetType<Twin::Part>());
   EXPECT_EQ(part->GetTypeInfo()->kind, Type::KIND_DATA_OBJECT);
   EXPECT_STREQ(part->GetTypeInfo()->name, "twin.Part");
   EXPECT_STREQ(part->GetTypeInfo()->wsdlName, "Part");
   EXPECT_STREQ(part->GetTypeInfo()->version, VERSION);

   Ref<DataTypeInfoWrapper> type;
   // The wrapper of a null type stands for "no base", which is why the base of the record is null
   // below.
   CreateDataTypeInfoWrapper(part, DynamicTypes::Wrap(nullptr),
                             {TYPES.DescribeProperty("a", GetType<int>(), F_OPTIONAL)}, nullptr, nullptr,
                             nullptr, nullptr, nullptr, nullptr, type);
   const DataTypeInfo* record = type->GetDataTypeInfo();
   EXPECT_EQ(record->base, nullptr);
   EXPECT_STREQ(record->properties[0].name, "a");
   // Compares pointers, whereas the checks above compare characters: an equal copy of the name
   // would fail here.
   EXPECT_EQ(record->properties[0].version, part->GetTypeInfo()->version) << "names of versions are shared";
   // A record with a null name closes the list, and GetNumProperties counts it, so the single
   // property "a" gives 2.
   EXPECT_EQ(record->properties[1].name, nullptr);
   EXPECT_EQ(type->GetNumProperties(), 2);
   // Only index 0 has a name. Index -1 lies before the list, 1 is the closing record and 2 is past
   // the end; all three give an empty name and no exception.
   for (int index : {-1, 1, 2})
      EXPECT_EQ(type->GetPropertyName(index), "") << index;
}

TEST(DynamicType, TwinOfGeneratedTypeAnswersLikeIt) {
   const std::vector<Type*> typesOfAny = {GetType<int>(),           GetType<std::string>(),
                                          GetType<Twin::Part>(),    GetType<Twin::Colour>(),
                                          GetType<ManagedObject>(), GetType<int>()->GetArrayType()};
   // The pair of the round before. Both are null in the first round, so 100 seeds give 99
   // comparisons of neighbours.
   Ref<Any> lastOriginal, lastTwin;
   for (unsigned seed = 0; seed < 100; seed++) {
      // Adds the seed to each failure message, which is what tells the rounds apart.
      SCOPED_TRACE(seed);
      RandomValues values(seed, GetVersion(), typesOfAny);
      Ref<Any> original = values.Make(GetType<Twin::Original>(), 3);
      Ref<Any> twin = MakeTwin(Lumarin::NarrowToType<DataObject>(original));

      // The twin writes its own type name, so the two texts may differ in names alone, and
      // AsOriginal evens those out.
      const std::string soap = SerializeObjectToSoap(twin, GetVersion());
      EXPECT_EQ(AsOriginal(soap), SerializeObjectToSoap(original, GetVersion()));
      Ref<Any> read;
      // Reads the text as it was written, not the renamed one, so the reader has to find the
      // run-time type by its name and make a twin again.
      DeserializeSoapToObject(soap, read, GetVersion(), nullptr, nullptr);
      EXPECT_TRUE(AreEqualAnys(twin, read));
      EXPECT_TRUE(twin->_IsEqual(read, false));

      const std::string config = WriteStored(twin, GetVersion());
      EXPECT_EQ(AsOriginal(config), WriteStored(original, GetVersion()));
      EXPECT_TRUE(AreEqualAnys(twin, ReadStored(config, GetVersion())));
      EXPECT_EQ(AsOriginal(FormatObject(twin, 0)), FormatObject(original, 0));

      Ref<Any> clone(twin->_Clone());
      EXPECT_TRUE(AreEqualAnys(twin, clone));
      // The two kinds of object may differ in size, so only a lower bound is checked: for an
      // original of 400 bytes, an estimate of 201 passes and 200 fails.
      EXPECT_GT(EstimateAnySize(twin, false), EstimateAnySize(original, false) / 2);

      if (lastTwin != nullptr) {
         for (bool walksTypes : {true, false}) {
            // Both ways of comparing have to agree with what the originals give, so the whole
            // block runs once with each setting.
            SetUseDiffVisitor(walksTypes);
            // The originals supply the expected answer. Whether the two neighbours are equal does
            // not matter, only that both pairs give the same result.
            EXPECT_EQ(AreEqualAnys(lastTwin, twin), AreEqualAnys(lastOriginal, original));
            EXPECT_EQ(IsAnyUpdated(lastTwin, twin), IsAnyUpdated(lastOriginal, original));
            PropertyDiffSet twins, originals;
            // Both diffs start from the same path "p", so the lists of paths can be compared
            // without renaming anything.
            DiffAnys("p", lastTwin, twin, twins);
            DiffAnys("p", lastOriginal, original, originals);
            EXPECT_EQ(twins.added, originals.added);
            EXPECT_EQ(twins.deleted, originals.deleted);
            EXPECT_EQ(twins.modified, originals.modified);
         }
         // The loop ends with false. The setting is not tied to an object and would reach into the
         // next round and later tests, so it is put back.
         SetUseDiffVisitor(true);
      }
      lastOriginal = original;
      lastTwin = twin;
   }
}

TEST(DynamicType, UnsetFields) {
   Ref<Any> value;
   GetTwinType()->CreateInstance(value);
   DataObject* twin = Lumarin::NarrowToType<DataObject>(value);
   auto property = [](const char* name) { return GetTwinType()->GetProperty(name); };

   // Has to be asked before GetInt, because reading sets the field: the answer is false here and
   // true after the read.
   EXPECT_FALSE(property("number")->IsSet(twin));
   EXPECT_EQ(property("number")->GetInt(twin), 0);
   EXPECT_TRUE(property("number")->IsSet(twin)) << "reading gives a required field its default";
   Ref<Any> words;
   // An unset "words" is read as an object and not as null, unlike "spare" below.
   property("words")->GetObject(twin, words);
   ASSERT_NE(words, nullptr);
   // Starts out non-null, so that the null found afterwards can only come from GetObject having
   // cleared it.
   Ref<Any> spare = words;
   property("spare")->GetObject(twin, spare);
   EXPECT_EQ(spare, nullptr);
   // A property works on objects of its own type only. The twin has a "number" as well, yet the
   // property of twin.Original refuses it.
   EXPECT_THROW(GetDoType<Twin::Original>()->GetProperty("number")->GetInt(twin),
                Lumarin::TypeMismatchException);
}

TEST(DynamicType, ValuesThatDoNotFitAreRefused) {
   Ref<Any> value;
   GetTwinType()->CreateInstance(value);
   DynamicDataObject* twin = Lumarin::NarrowToType<DynamicDataObject>(value);
   Ref<Any> box = new Primitive<int>(1);
   Ref<Any> strings = new Array<std::string>({"a"});
   // Each of the six fields is tried with both values, which makes 12 refusals. SetObject has to
   // check the type of the value, since its parameter accepts any object.
   for (const char* name : {"part", "owner", "fault", "numbers", "parts", "peers"})
      for (const Ref<Any>& wrong : {box, strings})
         EXPECT_THROW(GetTwinType()->GetProperty(name)->SetObject(twin, wrong),
                      Lumarin::TypeMismatchException)
            << name;
   Lumarin::RefVector<DataProperty> properties;
   GetTwinType()->GetDeclaredProperties(properties);
   int number = 0;
   // One before the first field, one past the last declared field, and far beyond. The cast is
   // needed because size() is unsigned and the braces must hold a single type.
   for (int index : {-1, static_cast<int>(properties.size()), 1000}) {
      EXPECT_THROW(twin->Set(index, &number), Lumarin::TypeMismatchException);
      EXPECT_THROW(twin->Get(index, &number), Lumarin::TypeMismatchException);
      EXPECT_THROW(twin->Unset(index), Lumarin::TypeMismatchException);
   }
}

// Links of generated types lead to data objects only.
TEST(DynamicType, LinksOfAnyTypeKeepWhatTheyHoldWhenStoredInAnAny) {
   const Ref<DynamicDataObjectType> type =
      TYPES.CreateDataType("Linked", {TYPES.DescribeProperty("one", GetType<Any>(), F_OPTIONAL | F_LINK),
                                      TYPES.DescribeProperty("all", GetType<Any>(), F_ARRAY | F_LINK)});
   const Ref<Any> parts = NewDataArray(new Twin::Part(), new Twin::Part());
   Ref<Any> value;
   type->CreateInstance(value);
   DataObject* object = Lumarin::NarrowToType<DataObject>(value);
   // "one" is a single link and still holds an array of two parts, which its declared type Any
   // permits.
   type->GetProperty("one")->SetObject(object, parts);
   // Mixes a primitive with a data object, so the links of one array lead to different kinds of
   // values.
   type->GetProperty("all")->SetObject(object, NewDataArray<Any>(new Primitive<int>(5), new Twin::Part()));
   // Wrapping the object in a DynamicProperty makes it the content of an Any, the case that the
   // test is about.
   const std::string text = WriteStored(Ref<Any>(new DynamicProperty("linked", value)), nullptr);
   // Compares texts instead of objects: a link that lost its target or its type while being read
   // would be written differently the second time.
   EXPECT_EQ(WriteStored(ReadStored(text, nullptr), nullptr), text);
}

TEST(DynamicType, ClonesHaveFieldsOfTheirOwn) {
   Ref<Any> value;
   GetTwinType()->CreateInstance(value);
   DataObject* twin = Lumarin::NarrowToType<DataObject>(value);
   DataProperty* text = GetTwinType()->GetProperty("text");
   text->SetString(twin, "one");
   Ref<Any> clone(twin->_Clone());
   // Writes to the clone and then reads the first object. If both shared their fields, "two" would
   // come back.
   text->SetString(Lumarin::NarrowToType<DataObject>(clone), "two");
   EXPECT_EQ(text->GetString(twin), "one");
}

TEST(DynamicType, FaultsAreThrownAsSuch) {
   // The base decides the class of the instances: with RuntimeFault as base they are
   // DynamicMethodFault objects, not DynamicDataObject ones.
   Ref<DynamicDataObjectType> type = TYPES.CreateDataType(
      "OutOfPaper", {TYPES.DescribeProperty("tray", GetType<int>())}, GetType<RuntimeFault>());
   Ref<Any> value;
   type->CreateInstance(value);
   DynamicMethodFault* fault = Lumarin::NarrowToType<DynamicMethodFault>(value);
   type->GetProperty("tray")->SetInt(fault, 2);
   EXPECT_TRUE(type->IsA(GetDoType<RuntimeFault>()));
   // The exception has to be catchable through the general MethodFault::Exception, so that
   // handlers need not know about run-time types.
   try {
      fault->Throw();
   } catch (const MethodFault::Exception& e) {
      EXPECT_STREQ(e.what(), "twin.OutOfPaper");
      EXPECT_EQ(type->GetProperty("tray")->GetInt(e.GetFault()), 2);
      // Throwing again from a reference to the base still gives the derived exception, so nothing
      // is cut off on the way.
      EXPECT_THROW(e.Throw(), DynamicMethodFault::Exception);
   }
   // An array made by the type checks its items: the fault is taken, a data object of another type
   // is not.
   Ref<DataArrayBase> faults;
   type->CreateArrayInstance(faults);
   faults->CheckedAppend(fault);
   EXPECT_THROW(faults->CheckedAppend(Ref<Any>(new Twin::Part())), Lumarin::TypeMismatchException);
}

TEST(DynamicType, RefusedTypesLeaveNothingBehind) {
   // Creates the type if no earlier test has done so; otherwise the name would be free and the
   // next line would succeed.
   GetTwinType();
   EXPECT_THROW(TYPES.CreateDataType("Twin", {}), Lumarin::AlreadyExistsException);
   // The refused second "Twin" must not have displaced the first one in the map.
   EXPECT_EQ(GetTypeMap()->GetType("twin.Twin"), GetTwinType());
   // A run-time type such as the twin is refused as a base here, and the name of the refused child
   // must not stay in the map.
   EXPECT_THROW(TYPES.CreateDataType("Child", {}, GetTwinType()), Lumarin::InvalidArgumentException);
   EXPECT_THROW(GetTypeMap()->GetType("twin.Child"), Lumarin::TypeMismatchException);
}

TEST(DynamicType, Enumeration) {
   // Tags are numbered by position: small is 0 and big is 1, so 2 is the first number without a
   // tag.
   Ref<DynamicEnumObjectType> type = TYPES.CreateEnumeration("Size", {"small", "big"});
   EXPECT_EQ(GetTypeMap()->GetType("twin.Size"), type);
   Ref<Any> value;
   type->StringToEnum("big", value);
   EXPECT_EQ(Lumarin::NarrowToType<Primitive<int>>(value)->GetValue(), 1);
   EXPECT_EQ(type->EnumToString(value), "big");
   EXPECT_THROW(type->GetTag(2), Lumarin::InvalidArgumentException);

   Ref<DynamicDataObjectType> shoe = TYPES.CreateDataType(
      "Shoe",
      {TYPES.DescribeProperty("size", type), TYPES.DescribeProperty("others", type, F_ARRAY | F_OPTIONAL)});
   Ref<Any> object;
   shoe->CreateInstance(object);
   shoe->GetProperty("size")->SetEnum(Lumarin::NarrowToType<DataObject>(object), "big");
   // Values of a run-time enumeration are held as plain numbers, so an Array<int> fits the field:
   // {1, 0} means big, small.
   Ref<Array<int>> sizes(new Array<int>({1, 0}));
   shoe->GetProperty("others")->SetObject(Lumarin::NarrowToType<DataObject>(object), sizes);
   Ref<Any> read;
   DeserializeSoapToObject(SerializeObjectToSoap(object, GetVersion()), read, GetVersion(), nullptr, nullptr);
   EXPECT_TRUE(AreEqualAnys(object, read));
}

// Values of run-time types report other types than those that properties are declared with.
TEST(DynamicType, ChangesOfManagedPropertiesAreFound) {
   const Ref<DynamicManagedObjectType> garden = TYPES.CreateManagedType(
      "Garden",
      {TYPES.DescribeProperty("season", TYPES.CreateEnumeration("Season", {"summer", "winter"}), F_READONLY),
       TYPES.DescribeProperty("twins", GetTwinType(), F_READONLY | F_ARRAY)});
   Ref<Any> twin;
   GetTwinType()->CreateInstance(twin);
   // "noTwins" is an empty array and not null, so the change below is from no item to one.
   Ref<DataArrayBase> noTwins, twins;
   GetTwinType()->CreateArrayInstance(noTwins);
   GetTwinType()->CreateArrayInstance(twins);
   twins->CheckedAppend(twin);

   // Returns only the modified paths; those added or deleted are collected and dropped.
   auto findModified = [&](const char* name, const Ref<Any>& before, const Ref<Any>& after) {
      std::deque<PropertyPath> added, deleted, modified;
      DiffManagedProperty(garden->GetProperty(name), before, after, added, deleted, modified, nullptr);
      return modified;
   };
   // The values go from summer (0) to winter (1) as boxed numbers, while the property is declared
   // with the enumeration.
   EXPECT_THAT(findModified("season", new Primitive<int>(0), new Primitive<int>(1)), ElementsAre("season"));
   // One more item counts as a change of the whole property: the path is "twins" without the key
   // of an item.
   EXPECT_THAT(findModified("twins", noTwins, twins), ElementsAre("twins"));
}

// An adapter without a connection. Invoke_Task puts the reference and the wire name of the method
// into its answer, so that a test can see that both arrived.
class NoAdapter : public StubAdapter, public Lumarin::ObjectImpl {
public:
   // No expectation is set, so a call would do nothing except make gmock print a warning.
   MOCK_METHOD(void, Invoke, (MoRef*, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext*, Ref<Any>&),
               (override));
   void Invoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>&, RequestContext*,
                    Ref<Any>& result) override {
      result = new Primitive<std::string>(object->ToString() + " " + method->GetWsdlName());
   }
   // Never runs the completion, so nobody may wait for an answer to a call started here.
   void StartInvoke(MoRef*, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext*,
                    const InvokeCompletion&, Ref<Lumarin::System::ScheduledItem>&) override {}
   void StartInvoke_Task(MoRef*, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext*,
                         const InvokeCompletion&, Ref<Lumarin::System::ScheduledItem>&) override {}
   void Terminate(const Lumarin::Exception*) override {}
   void Close() override {}
   void GetBindingInfo(const std::type_info&, Ref<Lumarin::System::BindingInfo>&,
                       Ref<Lumarin::System::BindingInfo>&) override {}
};

TEST(DynamicType, ManagedTypeMakesStubs) {
   Ref<ParamTypeInfoWrapper> result, copies;
   // The result is described in the same way as a parameter, but with an empty name.
   CreateParamTypeInfoWrapper("", "", DynamicTypes::Wrap(GetType<std::string>()), 0, VERSION, result);
   CreateParamTypeInfoWrapper("copies", "", DynamicTypes::Wrap(GetType<int>()), F_OPTIONAL, VERSION, copies);
   Ref<MethodTypeInfoWrapper> print;
   CreateMethodTypeInfoWrapper("print", "Print", "Printer.Use", result, {copies}, {}, false, false, VERSION,
                               print);
   const Ref<DynamicManagedObjectType> type = TYPES.CreateManagedType(
      "Printer", {TYPES.DescribeProperty("pages", GetType<int>(), F_READONLY)}, {print});

   ASSERT_EQ(GetTypeMap()->GetType("twin.Printer"), type);
   EXPECT_TRUE(type->IsA(GetMoType<ManagedObject>()));
   // The name of the getter is derived from the property: "pages" gives "GetPages".
   EXPECT_EQ(type->GetProperty("pages")->GetAccessor()->GetName(), "GetPages");
   Ref<Stub> stub;
   type->CreateStub("p-1", new NoAdapter(), stub);
   EXPECT_EQ(stub->_GetType(), type);
   // One place for the optional parameter "copies", left null.
   Lumarin::RefVector<Any> args(1);
   Ref<Any> answer;
   stub->_Invoke_Task(type->GetWsdlMethod("Print"), args, answer);
   // The reference prints as type and id, "twin.Printer:p-1", and the adapter adds a space and the
   // wire name.
   EXPECT_EQ(Lumarin::NarrowToType<Primitive<std::string>>(answer)->GetValue(), "twin.Printer:p-1 Print");
   // The stub hands its calls to the adapter, while Invoke on the method itself goes to the
   // dispatch function of the type.
   EXPECT_THROW(type->GetWsdlMethod("Print")->Invoke(stub, args, answer), Lumarin::NotSupportedException)
      << "the type has no dispatch function";
}

TEST(DynamicType, ATaskCantAnswerWhenItsVersionHasNoTypeForTasks) {
   Ref<ParamTypeInfoWrapper> result;
   CreateParamTypeInfoWrapper("", "", DynamicTypes::Wrap(GetType<ManagedObject>()), 0, VERSION, result);
   Ref<MethodTypeInfoWrapper> scan;
   CreateMethodTypeInfoWrapper("scan", "Scan_Task", "", result, {}, {}, true, false, VERSION, scan);
   ManagedMethod* method = TYPES.CreateManagedType("Scanner", {}, {scan})->GetWsdlMethod("Scan_Task");
   const Ref<MoRef> task(new MoRef(GetMoType<ManagedObject>(), "task-1"));
   Ref<Lumarin::StringWriter> text;
   Lumarin::CreateStringWriter(text);
   // The method and the reference to the task are both given, so it is the version that stops the
   // response from being written.
   EXPECT_THROW(
      SerializeSoapResponse(text, method, GetVersion(), "", Lumarin::Service::GetDefaultLogger(), task, ""),
      Lumarin::InvalidArgumentException);
}

TEST(DynamicType, APropertyNeedsAType) {
   EXPECT_THROW(TYPES.CreateDataType("Typeless", {TYPES.DescribeProperty("port", nullptr)}),
                Lumarin::InvalidArgumentException);
}

TEST(DoInstance, ReadsAndWritesByName) {
   Ref<DoInstance> pair(new DoInstance("qadel.KeyAnyValue"));
   std::string text;
   bool flag;
   EXPECT_TRUE(pair->Set("key", "speed"));
   EXPECT_TRUE(pair->Get("key", text));
   EXPECT_EQ(text, "speed");
   // "key" holds a string, so asking for a bool gives false, as does the unknown name "colour"
   // below. Neither throws.
   EXPECT_FALSE(pair->GetBool("key", flag));
   EXPECT_FALSE(pair->Set("colour", "red"));
   EXPECT_TRUE(pair->Set("value", new Primitive<int>(3)));
   Ref<Any> value;
   EXPECT_TRUE(pair->Get("value", value));
   EXPECT_EQ(Lumarin::NarrowToType<Primitive<int>>(value)->GetValue(), 3);
}

TEST(DoInstance, DefaultsByTypeName) {
   Ref<Any> value;
   CreateAnyInstance("int", value);
   EXPECT_EQ(Lumarin::NarrowToType<Primitive<int>>(value)->GetValue(), 0);
   CreateAnyInstance("twin.Part[]", value);
   EXPECT_EQ(value->_GetType(), GetType<Twin::Part>()->GetArrayType());
   // The first name is unknown; the other two cannot be given a default value.
   for (const char* name : {"no.such.Type", "anyType", "qadel.ManagedObject"}) {
      EXPECT_THROW(CreateAnyInstance(name, value), Lumarin::TypeMismatchException) << name;
      // The variable needs a name: DoInstance(name); would declare a new variable called name
      // instead of using the string.
      EXPECT_THROW(DoInstance instance(name), Lumarin::TypeMismatchException) << name;
   }
   Ref<DataArrayBase> array;
   CreateDoArrayInstance("twin.Part[]", array);
   EXPECT_TRUE(array->IsEmpty());
   // "int[]" is an array but not one of data objects, and "twin.Part" is a data object but not an
   // array.
   for (const char* name : {"int[]", "twin.Part"})
      EXPECT_THROW(CreateDoArrayInstance(name, array), Lumarin::TypeMismatchException) << name;
}

}  // namespace
}  // namespace Test
