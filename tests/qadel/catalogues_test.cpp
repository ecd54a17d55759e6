// What of the built-in catalogues peers and hosts rely on, and an innocent change would break.

#include <gmock/gmock.h>
#include <qadel/core/faults.h>
#include <qadel/core/propertyCollector.h>
#include <qadel/reflect/types.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/managedType.h>
#include <tavor/version.h>

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::RefVector;

// Pins down what each version includes, itself among it. The names are compared as a list, so
// their order counts too: the core versions run from old to new, while those of qadel.query come
// before the core ones they include.
TEST(Catalogues, VersionsSeeWhatTheyInclude) {
   const struct {
      const char* name;
      bool isLegacy;
      std::vector<std::string> parents;
   } cases[] = {
      {"qadel.version.version0", false, {"qadel.version.version0"}},
      {"qadel.version.version1", true, {"qadel.version.version0", "qadel.version.version1"}},
      {"qadel.version.version2",
       false,
       {"qadel.version.version0", "qadel.version.version1", "qadel.version.version2"}},
      {"qadel.reflect.version.version1",
       false,
       {"qadel.version.version0", "qadel.version.version1", "qadel.version.version2",
        "qadel.reflect.version.version1"}},
      {"qadel.query.version.version1", false, {"qadel.query.version.version1", "qadel.version.version0"}},
      {"qadel.query.version.version3",
       false,
       {"qadel.query.version.version1", "qadel.query.version.version2", "qadel.query.version.version3",
        "qadel.version.version0", "qadel.version.version1"}},
   };
   for (const auto& c : cases) {
      // The version is looked up by its full name, while the two lookups after the loop start from
      // what a request carries.
      Version* version = GetVersionMap()->GetVersion(c.name);
      EXPECT_EQ(version->IsLegacy(), c.isLegacy) << c.name;
      RefVector<Version> parents;
      version->GetParentVersions(parents);
      std::vector<std::string> names;
      for (const Ref<Version>& parent : parents)
         names.push_back(parent->GetName());
      EXPECT_EQ(names, c.parents) << c.name;
   }
   // A request that names only the namespace speaks the legacy version.
   EXPECT_EQ(FindVersionByWsdlNamespace("kuv25")->GetName(), "qadel.version.version1");
   // Here the service and the id together select the version.
   EXPECT_EQ(FindVersion("reflect", "1.0")->GetName(), "qadel.reflect.version.version1");
}

// A type has a full name and a shorter one on the wire, and both must lead to the same object. The
// second can't be worked out from the first: PropertyCollector.FilterSpec becomes
// PropertyFilterSpec, but EnumTypeInfo in DynamicTypeManager becomes DynamicTypeEnumTypeInfo.
TEST(Catalogues, TypesAreFoundByNameAndOnTheWire) {
   const struct {
      Type* type;
      const char* name;
      const char* wsdlName;
   } cases[] = {
      {GetType<DynamicData>(), "qadel.DynamicData", "DynamicData"},
      {GetType<Fault::SystemError>(), "qadel.fault.SystemError", "SystemError"},
      {GetType<Core::PropertyCollector::FilterSpec>(), "qadel.query.PropertyCollector.FilterSpec",
       "PropertyFilterSpec"},
      {GetType<Core::PropertyCollector::Change::Op>(), "qadel.query.PropertyCollector.Change.Op",
       "PropertyChangeOp"},
      {GetType<Reflect::DynamicTypeManager::EnumTypeInfo>(), "qadel.reflect.DynamicTypeManager.EnumTypeInfo",
       "DynamicTypeEnumTypeInfo"},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(GetTypeMap()->GetType(c.name), c.type);
      // Names on the wire are looked up within a version, so the type's own version is asked.
      EXPECT_EQ(c.type->GetVersion()->GetWsdlType(c.wsdlName), c.type);
   }
}

// Code that picks a method by its index relies on these places, so a method put in between would
// shift all that follow.
TEST(Catalogues, MethodObjectsStandInTheOrderOfTheirIndexes) {
   EXPECT_EQ(gQadelQueryPropertyCollectorMethodObjects[1]->GetWsdlName(), "RetrieveProperties");
   EXPECT_EQ(gQadelQueryPropertyCollectorMethodObjects[11]->GetName(), "GetFilter");
   // The entry behind the last method is null. A method appended to the collector would take this
   // place and must move the check.
   EXPECT_EQ(gQadelQueryPropertyCollectorMethodObjects[12], nullptr);
   EXPECT_EQ(gQadelQueryPropertyCollectorFilterMethodObjects[2]->GetName(), "IsPartialUpdates");

   // A result is as old as its type, not as its method.
   ManagedMethod* waitForUpdatesEx = gQadelQueryPropertyCollectorMethodObjects[5];
   EXPECT_EQ(waitForUpdatesEx->GetVersion()->GetName(), "qadel.query.version.version3");
   EXPECT_EQ(waitForUpdatesEx->GetResult()->GetVersion()->GetName(), "qadel.query.version.version1");
}

// Neither method may be reached: the test below expects Dispatch to refuse the arguments first,
// and a call that gets through fails it.
class Executer : public virtual Reflect::ManagedMethodExecuter, public ManagedObjectImpl {
public:
   void ExecuteSoap(const std::string&, const std::string&, const std::string&, DataArray<SoapArgument>*,
                    Ref<SoapResult>&) override {
      ADD_FAILURE();
   }
   void FetchSoap(const std::string&, const std::string&, const std::string&, Ref<SoapResult>&) override {
      ADD_FAILURE();
   }
};

TEST(Catalogues, MethodExecuterTellsWhichTextIsMissing) {
   const Ref<Executer> executer = new Executer;
   // The second text is missing while its neighbours are there, so the fault has to name exactly
   // that parameter.
   RefVector<Any> args = {new Primitive<std::string>("id"), nullptr, new Primitive<std::string>("name")};
   Ref<Any> result;
   try {
      gQadelReflectManagedMethodExecuterMethodObjects[1]->Dispatch(executer, args, result);
      // Reached only if nothing was thrown, since a missing exception would otherwise pass
      // unnoticed.
      ADD_FAILURE();
   } catch (const Fault::InvalidArgument::Exception& e) {
      // The exception hands out its fault as a more general type. The catch clause has already
      // settled which one it is, so the cast needs no check.
      EXPECT_EQ(static_cast<Fault::InvalidArgument*>(e.GetFault())->GetInvalidProperty().Get(), "version");
   }
}

}  // namespace
}  // namespace Tavor
