#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "claims.h"
#include "model.h"
#include "wireChecks.h"

namespace Qadel {

// All descriptions that one run of the compiler reads, and the names that they define.
class Catalogue {
public:
   explicit Catalogue(std::vector<std::string> includeFolders);
   Catalogue(const Catalogue&) = delete;

   // Reads a description and everything that it imports, and checks them. The path is looked for in the
   // include folders, in their order.
   const File& Load(const std::string& path, const Position& importedAt);

   // A name is looked up as in C++: in the scope where it stands, then outwards. For types the namespace
   // qadel comes last, so that hosts reach the built-in ones by their short names. Null when there is none.
   Type* FindType(const std::string& name, const std::string& scope) const {
      Type* type = Find(_types, name, scope);
      return type ? type : Find(_types, name, "qadel");
   }
   Version* FindVersion(const std::string& name, const std::string& scope) const {
      return Find(_versions, name, scope);
   }

   // The C++ names outside all classes.
   Claims& GetGlobalNames() { return _globalNames; }

   // All files that were read.
   const std::vector<std::string>& GetFullPaths() const { return _fullPaths; }

   std::vector<const Type*> GetTypes() const;

private:
   template<class T>
   static T* Find(const std::map<std::string, T*>& known, const std::string& name, std::string scope);

   std::string FindFile(const std::string& path, const Position& importedAt) const;
   void Define(const File& file);

   std::vector<std::string> _includeFolders;
   std::vector<std::string> _fullPaths;
   std::map<std::string, std::unique_ptr<File>> _files;  // null while a file's imports are being read
   std::map<std::string, Type*> _types;
   std::map<std::string, Version*> _versions;
   Claims _globalNames;
   WireChecks _wireChecks;
};

}  // namespace Qadel
