#pragma once

// The versions and types of one description, ready to be registered.
//
// qadelc writes one catalogue for each description. The library registers its own while it loads; those of a
// host register themselves when the program or library that holds them is loaded, after libtavor.so.

#include <tavor/type.h>

namespace TAVOR_PUBLIC Tavor {

struct VersionInfo {
   const char* name;
   const char* wsdlNamespace;
   const char* versionId;
   bool isLegacy;
   const char* taskType;
   bool hasTwoOperationsForTaskMethods;
   const char* serviceNamespace;
   const char* const* parents;  // null-terminated
};

struct Catalogue {
   const Catalogue* const* imports;  // null-terminated
   const VersionInfo* versions;      // ends with a null name
   Type* (*const* types)();          // null-terminated
};

// Registers the versions of the catalogue and of all that it imports, then its types. A version may be there
// already, a type may not. Like all static types, these come before the first look-up of a type by name.
void RegisterCatalogue(const Catalogue& catalogue);

}  // namespace Tavor
