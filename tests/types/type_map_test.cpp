/*
 * Checks that types can be registered, found by name, removed and looked up by their wire names,
 * through the type map and the version map that the whole process shares. One static object uses a
 * type and registers another while the program loads, since the map refuses static types once a
 * look-up has been made. The tests that run afterwards add their own types dynamically. Several of
 * these stay registered, so the tests give their types and versions names that others do not use.
 * The last test of the wire names adds types while other threads look them up.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <lumarin/exception.h>

#include <tavor/array.h>
#include <tavor/fault.h>
#include <tavor/managedType.h>
#include <tavor/typeImpl.h>
#include <tavor/version.h>

#include "managed_records.h"

namespace Tavor {
namespace {

const char* const VERSION = "qadel.version.version0";

// Keeps the order of GetProperties, because TypesKnowTheirBasesBeforeTheFirstLookUp compares the
// list element by element.
std::vector<std::string> GetPropertyNames(DataObjectType* type) {
   std::vector<std::string> names;
   for (DataProperty* property : type->GetProperties())
      names.push_back(property->GetName());
   return names;
}

// A host's start: while the program loads it uses a value, and adds types of its own only after that.
struct ProgramStart {
   // Both members are built before this body runs, so hostType is complete when the map receives
   // its address. GetVersion throws for an unknown name, so the version must be registered before
   // this static object is built.
   ProgramStart() {
      // Read while the program loads and kept for the test, which runs too late to see whether the
      // type knew its base at this early stage.
      faultProperties = GetPropertyNames(GetDoType<RuntimeFault>());
      GetTypeMap()->AddType(&hostType);
   }

   std::vector<std::string> faultProperties;
   TypeImpl hostType{"host.Static", "HostStatic", Type::KIND_STRING, GetVersionMap()->GetVersion(VERSION)};
};
// Allocated and not deleted, because the map keeps the address of hostType and may still be used
// while other static objects are destroyed.
ProgramStart& sStart = *new ProgramStart;

TEST(TypeMapTest, TypesKnowTheirBasesBeforeTheFirstLookUp) {
   // faultCause is a property that RuntimeFault shares with MethodFault, so the list would be
   // shorter if the base had not been linked when ProgramStart read it.
   EXPECT_EQ((std::vector<std::string>{"dynamicType", "dynamicProperty", "faultCause", "faultMessage"}),
             sStart.faultProperties);
   EXPECT_EQ(&sStart.hostType, GetTypeMap()->GetType("host.Static"));
}

TEST(TypeMapTest, FindsTypesAndTheirArraysByName) {
   // Types are compared by address: a name must lead to the very object that GetType or
   // GetArrayType returns, not to an equal one.
   const struct {
      const char* name;
      Type* expected;
   } cases[] = {{"int", GetType<int>()},
                {"byte", GetType<char>()},
                {"int[]", GetType<int>()->GetArrayType()},
                {"qadel.URI", GetType<Uri>()},
                {"qadel.ManagedObject", GetType<ManagedObject>()},
                {"ManagedObjectReference", GetType<MoRef>()},
                {"qadel.RuntimeFault[]", GetDoType<RuntimeFault>()->GetArrayType()}};
   for (const auto& each : cases)
      EXPECT_EQ(each.expected, GetTypeMap()->GetType(each.name)) << each.name;

   // Names are matched by case, so "Int" is not "int". An array of arrays has a type object but
   // cannot be found by name, which is why "int[][]" is refused. The exception carries the name as
   // it was asked for, with its brackets.
   for (const std::string name : {"", "Int", "int[][]", "no.such", "no.such[]"}) {
      try {
         GetTypeMap()->GetType(name);
         ADD_FAILURE() << "found " << name;
      } catch (const Lumarin::TypeMismatchException& e) {
         EXPECT_EQ(name, e.GetMessage());
      }
   }
}

TEST(TypeMapTest, DynamicTypesComeAndGo) {
   TypeMap* map = GetTypeMap();
   TypeImpl& type =
      *new TypeImpl("dynamic.A", "DynamicA", Type::KIND_STRING, GetVersionMap()->GetVersion(VERSION));
   // These two can live on the stack because the map refuses them and so keeps no pointer to them.
   // Their wire names are new, which leaves the type name as the reason for the refusal.
   TypeImpl sameName("dynamic.A", "DynamicB", Type::KIND_STRING, GetVersionMap()->GetVersion(VERSION));
   TypeImpl builtInName("int", "DynamicC", Type::KIND_STRING, GetVersionMap()->GetVersion(VERSION));

   map->AddDynamicType(&type);
   EXPECT_EQ(&type, map->GetType("dynamic.A"));
   EXPECT_THROW(map->AddDynamicType(&sameName), Lumarin::AlreadyExistsException);
   EXPECT_THROW(map->AddDynamicType(&builtInName), Lumarin::AlreadyExistsException);
   // GetMap hands out static types and leaves out dynamic ones: dynamic.A is registered at this
   // moment and still not in the copy.
   boost::unordered_map<std::string, Type*> staticTypes;
   map->GetMap(staticTypes);
   EXPECT_EQ(1u, staticTypes.count("host.Static"));
   EXPECT_EQ(0u, staticTypes.count("dynamic.A"));

   map->RemoveDynamicType(&type);
   // Removal must go by the object and not by its name. This type was refused earlier, and taking
   // out whatever is called "int" would remove the built-in type, which the last check looks for.
   map->RemoveDynamicType(&builtInName);
   EXPECT_THROW(map->GetType("dynamic.A"), Lumarin::TypeMismatchException);
   EXPECT_EQ(GetType<int>(), map->GetType("int"));
}

// A managed type of the base version with one method.
struct ManagedRecord {
   // info holds the addresses of type and methods, so a copied record would point into the one it
   // was copied from. The tests therefore build their records in place as static objects. The
   // empty second entry of methods ends the list, as info is given no count.
   explicit ManagedRecord(const char* typeName, const char* wsdlName, const char* methodWsdlName)
      : type{Type::KIND_MANAGED_OBJECT, typeName, wsdlName, VERSION},
        methods{{"run", methodWsdlName, nullptr, nullptr, {}, NO_PARAMS, nullptr, false, false, VERSION}, {}},
        info{&type, nullptr, NO_PROPERTIES, methods, nullptr, nullptr, nullptr} {}

   // type and methods stand before info because members are initialised in the order of their
   // declaration, and info refers to both.
   const TypeInfo type;
   const MethodTypeInfo methods[2];
   const ManagedTypeInfo info;
};

// The creator frees a type that was refused, so any trace of it would be a dangling pointer.
TEST(TypeMapTest, ARefusedDynamicTypeLeavesNothingBehind) {
   TypeMap* map = GetTypeMap();
   Version* version = GetVersionMap()->GetVersion(VERSION);
   static const ManagedRecord owner("refuse.Owner", "RefuseOwner", "RefuseRun");
   // Only the wire name of the method clashes with owner. The names of the type itself are new, so
   // whatever was entered for them before the clash is noticed has to be taken out again.
   static const ManagedRecord clashing("refuse.Clashing", "RefuseClashing", "RefuseRun");
   map->AddDynamicType(CreateManagedObjectType(&owner.info));

   std::unique_ptr<TypeImpl> refused(dynamic_cast<TypeImpl*>(CreateManagedObjectType(&clashing.info)));
   EXPECT_THROW(map->AddDynamicType(refused.get()), Lumarin::AlreadyExistsException);
   // Freed before the look-ups, so that they run in the state the creator leaves behind after a
   // refusal.
   refused.reset();
   EXPECT_THROW(map->GetType("refuse.Clashing"), Lumarin::TypeMismatchException);
   EXPECT_THROW(version->GetWsdlType("RefuseClashing"), Lumarin::NotFoundException);
   // Undoing the refused type must not take away the entry of the same name that belongs to
   // refuse.Owner.
   EXPECT_EQ("refuse.Owner.run", version->GetWsdlMethod("RefuseRun")->GetFullyQualifiedName());
}

TEST(TypeMapTest, ARemovedTypeCanBeMadeAgain) {
   Version* version = GetVersionMap()->GetVersion(VERSION);
   static const ManagedRecord record("again.Port", "againPort", "AgainRun");
   // Two separate types from one record. Creating them registers nothing, so both can exist before
   // the first is added.
   static ManagedObjectType* const types[] = {CreateManagedObjectType(&record.info),
                                              CreateManagedObjectType(&record.info)};
   for (ManagedObjectType* type : types) {
      GetTypeMap()->AddDynamicType(type);
      EXPECT_EQ(version->GetWsdlType("againPort"), type);
      // The array's wire name capitalises that of its item: "againPort" becomes
      // "ArrayOfAgainPort".
      EXPECT_EQ(version->GetWsdlType("ArrayOfAgainPort"), type->GetArrayType());
      EXPECT_EQ(version->GetWsdlMethod("AgainRun"), type->GetMethod("run"));
      GetTypeMap()->RemoveDynamicType(type);
      // In the second round the other type takes the same names. It would be refused, or the old
      // object found, if the first round had left an entry for the type, its array or its method.
      EXPECT_THROW(version->GetWsdlType("againPort"), Lumarin::NotFoundException);
   }
}

// Its capital of "i" is no "I".
TEST(TypeTest, WireNamesAreTheSameInTurkish) {
   const locale_t turkish = newlocale(LC_CTYPE_MASK, "tr_TR.UTF-8", nullptr);
   ASSERT_NE(turkish, nullptr) << "tools/setup adds this locale";
   // uselocale changes the locale of the calling thread alone and returns the one in use before,
   // which is needed to put it back.
   const locale_t before = uselocale(turkish);
   EXPECT_EQ(CapitalizeSymbol("int"), "Int");
   // The order matters: a locale must not be freed while a thread still uses it.
   uselocale(before);
   freelocale(turkish);
}

TEST(TypeMapTest, ATypeWithAnUnknownBaseIsRefused) {
   InitializeStaticTypes();
   // Described here but not registered, so the name cannot be resolved when the derived type is
   // created. The exception names this missing base and not the type that asked for it.
   static const TypeInfo base = {Type::KIND_DATA_OBJECT, "lost.Base", "LostBase", VERSION};
   static const TypeInfo type = {Type::KIND_DATA_OBJECT, "lost.Derived", "LostDerived", VERSION};
   static const DataTypeInfo info = {&type,   &base,   NO_PROPERTIES, nullptr, nullptr,
                                     nullptr, nullptr, nullptr,       nullptr};
   try {
      CreateDataObjectType(&info);
      ADD_FAILURE();
   } catch (const Lumarin::TypeMismatchException& e) {
      EXPECT_EQ("lost.Base", e.GetMessage());
   }
}

// GoogleTest runs suites whose names end in DeathTest before the others, so the process forks
// before the tests here that start threads.
TEST(TypeMapDeathTest, StaticTypesAreAddedBeforeTheFirstLookUp) {
   TypeImpl late("host.Late", "HostLate", Type::KIND_STRING, GetVersionMap()->GetVersion(VERSION));
   // This look-up closes the map to static types, so the test does not depend on another one
   // having done it. EXPECT_DEATH runs its statement in a child process, and the map of this
   // process is left as it was.
   GetTypeMap()->GetType("int");
   EXPECT_DEATH(GetTypeMap()->AddType(&late), "host.Late can't be registered: it comes after.*!_readOnly");
}

TEST(TypeTest, ArrayTypesAreNamedAfterTheirItems) {
   Type* item = GetType<MoRef>();
   ArrayType* type = item->GetArrayType();
   EXPECT_EQ("ManagedObjectReference[]", type->GetName());
   EXPECT_EQ("ArrayOfManagedObjectReference", type->GetWsdlName());
   EXPECT_EQ("ArrayOfAnyType", GetType<Any>()->GetArrayType()->GetWsdlName());
   EXPECT_EQ(Type::KIND_ARRAY, type->GetKind());
   EXPECT_EQ(item, type->GetItemType());
   // The array type is made once for an item and then returned again, so comparing pointers is
   // enough to compare array types.
   EXPECT_EQ(type, item->GetArrayType());
   EXPECT_EQ("ArrayOfArrayOfManagedObjectReference", type->GetArrayType()->GetWsdlName());
}

TEST(TypeTest, MakesEmptyArraysOfEveryKind) {
   const char* const names[] = {"anyType[]",
                                "boolean[]",
                                "byte[]",
                                "short[]",
                                "int[]",
                                "long[]",
                                "float[]",
                                "double[]",
                                "string[]",
                                "qadel.DateTime[]",
                                "qadel.URI[]",
                                "qadel.Binary[]",
                                "qadel.TypeName[]",
                                "qadel.MethodName[]",
                                "qadel.PropertyPath[]",
                                "qadel.DataObject[]",
                                "qadel.MethodFault[]",
                                "ManagedObjectReference[]"};
   for (const char* name : names) {
      Lumarin::Ref<Any> array;
      Lumarin::NarrowToType<ArrayType>(GetTypeMap()->GetType(name))->CreateInstance(array);
      EXPECT_EQ(name, array->_GetType()->GetName());
      EXPECT_TRUE(Lumarin::NarrowToType<Collection>(array)->IsEmpty());
   }

   // A call that fails must leave the caller's reference alone. It holds an int here, and the last
   // check wants the same object back after both exceptions.
   Lumarin::Ref<Any> unchanged = new Primitive<int>(1);
   Any* const before = unchanged;
   EXPECT_THROW(GetType<int>()->GetArrayType()->GetArrayType()->CreateInstance(unchanged),
                Lumarin::NotSupportedException);
   EXPECT_THROW(GetDoType<DataObject>()->CreateInstance(unchanged), Lumarin::TypeMismatchException);
   EXPECT_EQ(before, unchanged.Get());
}

TEST(TypeTest, KnowsItsBases) {
   DataObjectType* fault = GetDoType<MethodFault>();
   DataObjectType* runtimeFault = GetDoType<RuntimeFault>();
   EXPECT_TRUE(runtimeFault->IsA(fault));
   EXPECT_TRUE(runtimeFault->IsA(GetDoType<DataObject>()));
   // Null stands for the root above all bases, in line with GetBaseType, which returns null for
   // DataObject.
   EXPECT_TRUE(runtimeFault->IsA(nullptr));
   EXPECT_FALSE(fault->IsA(runtimeFault));
   EXPECT_EQ(nullptr, GetDoType<DataObject>()->GetBaseType());
   EXPECT_EQ(nullptr, runtimeFault->GetProperty("FaultCause"));
   // An inherited property is the same object in the base and in the derived type, not a copy.
   EXPECT_EQ(fault->GetProperty("faultCause"), runtimeFault->GetProperty("faultCause"));
}

TEST(TypeTest, CallersSeeTheNearestVisibleBase) {
   Version* version0 = GetVersionMap()->GetVersion("qadel.version.version0");
   // Gets no parents, not even itself, and therefore sees no type at all. The walk up the bases
   // then ends with null.
   GetVersionMap()->AddVersion("blind", "", "", false, "", false, "blind");
   Type* message = GetType<LocalizableMessage>();  // of version1; its base is older
   EXPECT_EQ(GetType<DynamicData>(), GetCompatibleType(message, version0));
   EXPECT_EQ(message, GetCompatibleType(message, GetVersionMap()->GetVersion("qadel.version.version1")));
   // Without a version nothing is hidden, so the type itself is returned.
   EXPECT_EQ(message, GetCompatibleType(message, nullptr));
   EXPECT_EQ(nullptr, GetCompatibleType(message, GetVersionMap()->GetVersion("blind")));
}

TEST(WireNameTest, TheFirstParentThatKnowsANameAnswers) {
   VersionMap* versions = GetVersionMap();
   for (const char* name : {"names.old", "names.new", "names.request"})
      versions->AddVersion(name, "", "", false, "", false, name);
   // The order of these two calls is the order of the search. "Both" exists in either parent, and
   // names.B from names.new answers although names.A was registered first.
   versions->AddVersionParent("names.request", "names.new");
   versions->AddVersionParent("names.request", "names.old");
   const struct {
      const char* name;
      const char* wsdlName;
      const char* version;
   } types[] = {{"names.A", "Both", "names.old"},    {"names.B", "Both", "names.new"},
                {"names.C", "Both", "names.new"},    {"names.D", "Capital", "names.old"},
                {"names.E", "capital", "names.old"}, {"names.F", "Hidden", "names.request"}};
   // Types of one version may share a wire name, unlike methods, whose clash is refused. names.B
   // and names.C are both "Both", and names.B answers.
   for (const auto& type : types)
      GetTypeMap()->AddDynamicType(
         new TypeImpl(type.name, type.wsdlName, Type::KIND_STRING, versions->GetVersion(type.version)));

   const struct {
      const char* wsdlName;
      const char* expected;
   } cases[] = {{"Both", "names.B"},
                {"ArrayOfBoth", "names.B[]"},
                {"Capital", "names.E"},
                {"capital", "names.E"},
                {"ArrayOfCapital", "names.E[]"}};
   // The version and its internal twin must give the same answers.
   for (const auto& each : cases) {
      EXPECT_EQ(each.expected, versions->GetVersion("names.request")->GetWsdlType(each.wsdlName)->GetName());
      EXPECT_EQ(each.expected,
                versions->GetInternalVersion("names.request")->GetWsdlType(each.wsdlName)->GetName());
   }
   // names.request was not declared as its own parent, so it does not see the type that belongs to
   // it.
   EXPECT_THROW(versions->GetVersion("names.request")->GetWsdlType("Hidden"), Lumarin::NotFoundException);
   // Capitals are forgiven in one direction: "Capital" finds names.E, whose wire name is
   // "capital", but "both" does not find "Both".
   EXPECT_THROW(versions->GetVersion("names.request")->GetWsdlType("both"), Lumarin::NotFoundException);
}

// Requests are read while somebody defines types. What is there is found, and nothing else.
TEST(WireNameTest, LookUpsGoOnWhileTypesAreAdded) {
   const int typeCount = 5000;
   Version* version = GetVersionMap()->GetVersion(VERSION);
   std::atomic<int> added(0);
   std::atomic<int> wrongAnswers(0);
   const auto read = [&](int seed) {
      // Unsigned, so that the product with 7919 wraps round instead of overflowing. The seeds
      // start the readers at different numbers.
      for (unsigned i = seed; added < typeCount; i++) {
         // Copied once, so that the number stays below a count that was already reached. With i =
         // 3 and known = 10, 23757 % 10 gives 7, and busy.7 is registered by then. Zero is
         // skipped, as it cannot be a divisor.
         if (const int known = added) {
            const std::string number = std::to_string(i * 7919 % known);
            // These look-ups stand outside the try block: an exception from them would leave the
            // thread and end the process.
            wrongAnswers += version->GetWsdlType("Busy" + number)->GetName() != "busy." + number;
            wrongAnswers += GetTypeMap()->GetType("busy." + number)->GetWsdlName() != "Busy" + number;
         }
         try {
            version->GetWsdlType("Absent" + std::to_string(i));
            wrongAnswers++;
         } catch (const Lumarin::NotFoundException&) {
         }
      }
   };
   std::vector<std::thread> readers;
   for (int i = 0; i < 4; i++)
      readers.emplace_back(read, i);
   // added grows only after AddDynamicType has returned, so readers never ask for a type that is
   // still being entered.
   for (int i = 0; i < typeCount; i++, added++) {
      const std::string number = std::to_string(i);
      GetTypeMap()->AddDynamicType(
         new TypeImpl("busy." + number, "Busy" + number, Type::KIND_STRING, version));
   }
   for (std::thread& reader : readers)
      reader.join();
   EXPECT_EQ(0, wrongAnswers);
}

}  // namespace
}  // namespace Tavor
