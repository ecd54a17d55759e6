// Registers the built-in types while the library loads.
//
// This is the one place where that happens, so that nothing depends on the order in which files were linked.
// Until it has run, no other initialiser may ask for the type map: its built-in types need the versions.

#include <tavor/catalogue.h>
#include <tavor/generatedManaged.h>
#include <tavor/version.h>

#include <qadel/core/faults.h>
#include <qadel/core/propertyCollector.h>
#include <qadel/reflect/types.h>

namespace Tavor {
namespace {

template<class Visit>
void VisitVersions(const Catalogue& catalogue, Visit visit) {
   for (const Catalogue* const* import = catalogue.imports; *import != nullptr; import++)
      VisitVersions(**import, visit);
   for (const VersionInfo* version = catalogue.versions; version->name != nullptr; version++)
      visit(*version);
}

const bool ARE_BUILT_IN_TYPES_REGISTERED = [] {
   for (const Catalogue* catalogue : {&gQadelReflectTypesCatalogue, &gQadelCoreBaseCatalogue,
                                      &gQadelCoreFaultsCatalogue, &gQadelCorePropertyCollectorCatalogue})
      RegisterCatalogue(*catalogue);
   return true;
}();

}  // namespace

void RegisterCatalogue(const Catalogue& catalogue) {
   VersionMap* versionMap = GetVersionMap();
   VisitVersions(catalogue, [=](const VersionInfo& version) {
      versionMap->AddVersion(version.name, version.wsdlNamespace, version.versionId, version.isLegacy,
                             version.taskType, version.hasTwoOperationsForTaskMethods,
                             version.serviceNamespace);
   });
   VisitVersions(catalogue, [=](const VersionInfo& version) {
      for (const char* const* parent = version.parents; *parent != nullptr; parent++)
         versionMap->AddVersionParent(version.name, *parent);
   });
   for (Type* (*const* getType)() = catalogue.types; *getType != nullptr; getType++)
      GetTypeMap()->AddType((*getType)());
}

void ThrowInvalidArgument(const char* parameter) {
   throw Fault::InvalidArgument::Exception(new Fault::InvalidArgument(PropertyPath(parameter)));
}

}  // namespace Tavor
