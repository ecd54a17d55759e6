/*
 * Builds two managed types, Machine and its child Server, from constant records and checks what
 * can be read back from them: methods, properties, privileges and faults. The suite registers the
 * version and both types once, and the tests share them. Dispatch answers with the index it is
 * given, so the result of a call tells which record was reached. One fault has no type at first,
 * and only the test of faults adds it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include <lumarin/exception.h>

#include <tavor/fault.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/managedType.h>
#include <tavor/typeImpl.h>
#include <tavor/version.h>

#include "managed_records.h"

namespace Tavor {
namespace {

const char* const VERSION = "machine.version";

// Tells which method was run.
void Dispatch(ManagedObject*, int index, Lumarin::RefVector<Any>&, Lumarin::Ref<Any>& result) {
   result = new Primitive<int>(index);
}

const TypeInfo MACHINE = {Type::KIND_MANAGED_OBJECT, "machine.Machine", "Machine", VERSION};
const TypeInfo SERVER = {Type::KIND_MANAGED_OBJECT, "machine.Server", "Server", VERSION};
// Listed in REBOOT_FAULTS, but its type is missing from the map until the test of faults adds it.
// No other test may do so earlier.
const TypeInfo LATE_FAULT = {Type::KIND_FAULT, "machine.LateFault", "LateFault", VERSION};

const TypeInfo* const REBOOT_FAULTS[] = {&gQadelRuntimeFaultTypeInfo, &LATE_FAULT, nullptr};
// Privileges for particular types. A Server needs "Server.Reboot", while a type that is not listed
// falls back to the "Machine.Reboot" of the method record.
const TypePrivilege REBOOT_PRIVILEGES[] = {{"machine.Server", "Server.Reboot"}, {nullptr, nullptr}};
const ParamTypeInfo REBOOT_PARAMS[] = {{"delay", nullptr, &gIntTypeInfo, F_OPTIONAL, VERSION},
                                       {nullptr, nullptr, nullptr, -1, nullptr}};
// Empty braces in place of the result mean that the method returns nothing, as for "reboot". The
// empty record at the end closes the list.
const MethodTypeInfo MACHINE_METHODS[] = {{"reboot",
                                           "Reboot_Task",
                                           "Machine.Reboot",
                                           REBOOT_PRIVILEGES,
                                           {},
                                           REBOOT_PARAMS,
                                           REBOOT_FAULTS,
                                           true,
                                           false,
                                           VERSION},
                                          {"ping",
                                           "Ping",
                                           nullptr,
                                           nullptr,
                                           {"result", nullptr, &gStringTypeInfo, 0, VERSION},
                                           NO_PARAMS,
                                           nullptr,
                                           false,
                                           true,
                                           VERSION},
                                          {}};
const PropertyTypeInfo MACHINE_PROPERTIES[] = {
   {"name", nullptr, nullptr, &gStringTypeInfo, F_READONLY, VERSION},
   {"running", "Machine.Read", nullptr, &gBoolTypeInfo, F_READONLY, VERSION},
   {nullptr, nullptr, nullptr, nullptr, -1, nullptr}};
// Holds the methods of MACHINE_INFO: two declared ones, two getters and a last place that stays
// null, so 2 + 2 + 1 = 5. It has to grow with each method or property added there.
ManagedMethod* sMachineMethods[5];
const ManagedTypeInfo MACHINE_INFO = {
   &MACHINE,       &gQadelManagedObjectTypeInfo, MACHINE_PROPERTIES, MACHINE_METHODS, &Dispatch, nullptr,
   sMachineMethods};

const MethodTypeInfo SERVER_METHODS[] = {
   {"drain", "Drain", nullptr, nullptr, {}, NO_PARAMS, nullptr, false, false, VERSION}, {}};
// "name" is declared again, now as optional, and takes the place of the one inherited from
// Machine.
const PropertyTypeInfo SERVER_PROPERTIES[] = {
   {"load", nullptr, nullptr, &gIntTypeInfo, F_READONLY, VERSION},
   {"name", nullptr, nullptr, &gStringTypeInfo, F_READONLY | F_OPTIONAL, VERSION},
   {nullptr, nullptr, nullptr, nullptr, -1, nullptr}};
const ManagedTypeInfo SERVER_INFO = {&SERVER, &MACHINE, SERVER_PROPERTIES, SERVER_METHODS, &Dispatch,
                                     nullptr, nullptr};

class ManagedTypeTest : public testing::Test {
protected:
   static void SetUpTestSuite() {
      // Comes before the types because their records refer to the version by name. "string" names
      // the type that GetTaskType later gives for its tasks.
      GetVersionMap()->AddVersion(VERSION, "", "", false, "string", true, "machine");
      GetVersionMap()->AddVersionParent(VERSION, VERSION);
      machine = CreateManagedObjectType(&MACHINE_INFO);
      server = CreateManagedObjectType(&SERVER_INFO);
      GetTypeMap()->AddDynamicType(machine);
      GetTypeMap()->AddDynamicType(server);
   }

   static inline ManagedObjectType* machine;
   static inline ManagedObjectType* server;
};

// Keeps the order of the list, so comparisons check the order as well as the content.
template<class T>
std::vector<std::string> GetNames(const Lumarin::RefVector<T>& items) {
   std::vector<std::string> names;
   for (T* item : items)
      names.push_back(item->GetName());
   return names;
}

TEST_F(ManagedTypeTest, NumbersMethodsBeforeGetters) {
   // Declared methods come first in the order of their records (0 and 1), then one getter for each
   // property (2 and 3). The getter of a boolean starts with "Is" instead of "Get".
   const char* const names[] = {"reboot", "ping", "GetName", "IsRunning"};
   for (int i = 0; i < 4; i++) {
      EXPECT_EQ(names[i], sMachineMethods[i]->GetName());
      EXPECT_EQ(std::string("machine.Machine.") + names[i], sMachineMethods[i]->GetFullyQualifiedName());
      Lumarin::RefVector<Any> args;
      Lumarin::Ref<Any> result;
      // The object may be null here because Dispatch never looks at it.
      sMachineMethods[i]->Invoke(nullptr, args, result);
      EXPECT_EQ(i, Lumarin::NarrowToType<Primitive<int>>(result)->GetValue());
   }
   EXPECT_EQ(nullptr, sMachineMethods[4]);
}

TEST_F(ManagedTypeTest, FindsMethodsByNameAndByWireName) {
   EXPECT_EQ(sMachineMethods[0], server->GetMethod("reboot"));
   EXPECT_EQ(sMachineMethods[3], server->GetMethod("IsRunning"));
   EXPECT_EQ(sMachineMethods[0], server->GetWsdlMethod("Reboot_Task"));
   // A task is found by its wire name both with and without the ending "_Task".
   EXPECT_EQ(sMachineMethods[0], server->GetWsdlMethod("Reboot"));
   EXPECT_EQ(sMachineMethods[1], GetVersionMap()->GetVersion(VERSION)->GetWsdlMethod("Ping"));
   // A getter has no wire name, and a wire name does not work as a plain one.
   EXPECT_EQ(nullptr, server->GetWsdlMethod("IsRunning"));
   EXPECT_EQ(nullptr, server->GetMethod("Reboot"));
   EXPECT_EQ(nullptr, machine->GetMethod("drain"));

   Lumarin::RefVector<ManagedMethod> methods;
   // With true the inherited methods are included, those of the base first. Getters are not
   // listed.
   server->GetMethods(methods, true);
   EXPECT_EQ((std::vector<std::string>{"reboot", "ping", "drain"}), GetNames(methods));
   // The same list is filled again and ends up with one name, so earlier content is replaced and
   // not added to.
   server->GetMethods(methods, false);
   EXPECT_EQ((std::vector<std::string>{"drain"}), GetNames(methods));
}

TEST_F(ManagedTypeTest, ARedeclaredPropertyTakesTheInheritedPlace) {
   Lumarin::RefVector<ManagedProperty> properties;
   server->GetProperties(properties);
   // "name" stays at index 0 although Server declares it after "load"; only its owner changes.
   EXPECT_EQ((std::vector<std::string>{"name", "running", "load"}), GetNames(properties));
   EXPECT_EQ(server, properties[0]->GetMoType());
   EXPECT_EQ(properties[0], server->GetProperty("name"));
   // A property that is not redeclared is the very same object in both types.
   EXPECT_EQ(properties[1], machine->GetProperty("running"));
   // Property and getter point to each other, so either can be found from the other.
   EXPECT_EQ(sMachineMethods[3], properties[1]->GetAccessor());
   EXPECT_EQ(properties[1], sMachineMethods[3]->GetManagedProperty());
}

TEST_F(ManagedTypeTest, MethodsDescribeThemselves) {
   ManagedMethod* reboot = sMachineMethods[0];
   EXPECT_EQ("Machine.Reboot", reboot->GetPrivilegeId(machine));
   EXPECT_EQ("Server.Reboot", reboot->GetPrivilegeId(server));
   // A getter takes over the privilege of its property.
   EXPECT_EQ("Machine.Read", sMachineMethods[3]->GetPrivilegeId(machine));
   EXPECT_EQ(nullptr, reboot->GetResult());
   EXPECT_EQ("boolean", sMachineMethods[3]->GetResult()->GetType()->GetName());
   Lumarin::RefVector<DataField> parameters;
   reboot->GetParameters(parameters);
   EXPECT_EQ((std::vector<std::string>{"delay"}), GetNames(parameters));
   EXPECT_TRUE(reboot->IsTask());
   EXPECT_TRUE(sMachineMethods[1]->IsInternal());
   EXPECT_EQ(GetType<std::string>(), reboot->GetTaskType());
   EXPECT_FALSE(reboot->IsVisible(GetVersionMap()->GetVersion("qadel.version.version0")));
}

TEST_F(ManagedTypeTest, FaultsAreListedOnceAlsoWhenTheFirstLookUpFailed) {
   Lumarin::RefVector<DataObjectType> faults;
   // The second fault has no type yet, so the look-up throws after the first has been found. That
   // failure must not be remembered, nor may a partial list remain.
   EXPECT_THROW(sMachineMethods[0]->GetFaults(faults), Lumarin::TypeMismatchException);
   // Static because the type made from this record stays in the map after the test has ended.
   static const DataTypeInfo late = {
      &LATE_FAULT, &gQadelMethodFaultTypeInfo, NO_PROPERTIES, nullptr, nullptr, nullptr, nullptr, nullptr,
      nullptr};
   GetTypeMap()->AddDynamicType(CreateDataObjectType(&late));
   // The second round uses the same list and must again find two names, not four.
   for (int i = 0; i < 2; i++) {
      sMachineMethods[0]->GetFaults(faults);
      EXPECT_EQ((std::vector<std::string>{"qadel.RuntimeFault", "machine.LateFault"}), GetNames(faults));
   }
}

TEST_F(ManagedTypeTest, WritablePropertiesAreRefused) {
   // The flags are 0, so F_READONLY is missing and creating the type has to fail.
   static const PropertyTypeInfo properties[] = {{"size", nullptr, nullptr, &gIntTypeInfo, 0, VERSION},
                                                 {nullptr, nullptr, nullptr, nullptr, -1, nullptr}};
   // The record of SERVER can be used again, since nothing is added to the map here.
   static const ManagedTypeInfo info = {&SERVER, nullptr, properties, NO_METHODS, nullptr, nullptr, nullptr};
   try {
      CreateManagedObjectType(&info);
      ADD_FAILURE();
   } catch (const Lumarin::TypeMismatchException& e) {
      EXPECT_EQ("Managed properties must be read-only", e.GetMessage());
   }
}

TEST_F(ManagedTypeTest, AServedObjectSeesItsCalls) {
   struct Served : ManagedObjectImpl {
      Type* _GetType() override { return machine; }
      // Invoke on a method goes through the object when there is one. The override notes the name
      // and passes the call on to the base, which ends in Dispatch: "ping" has index 1.
      void _Invoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) override {
         seen = method->GetName();
         InvokeMixin::_Invoke(method, args, result);
      }
      std::string seen;
   };
   Lumarin::Ref<Served> object = new Served;
   Lumarin::RefVector<Any> args;
   Lumarin::Ref<Any> result;
   sMachineMethods[1]->Invoke(object, args, result);
   EXPECT_EQ("ping", object->seen);
   EXPECT_EQ(1, Lumarin::NarrowToType<Primitive<int>>(result)->GetValue());
}

}  // namespace
}  // namespace Tavor
