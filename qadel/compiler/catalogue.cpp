/*
 * Loads definition files together with all that they import, and keeps types and versions by name.
 * Load parses a file, loads its imports, and only then defines and resolves its own names, so that
 * whatever it refers to is known by then. Built-in types share one set of names with those from
 * files.
 */
#include "catalogue.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "builtin.h"
#include "parser.h"
#include "resolver.h"

namespace Qadel {

Catalogue::Catalogue(std::vector<std::string> includeFolders) : _includeFolders(std::move(includeFolders)) {
   for (Type* type : GetBuiltInTypes())
      _types[type->name] = type;
}

const File& Catalogue::Load(const std::string& path, const Position& importedAt) {
   // The empty entry marks a file that is still being loaded. If a imports b and b imports a, the
   // second call for a finds it null and throws. Nested loads add entries before this one is
   // filled, so the container must keep its iterators valid.
   const auto [entry, isNew] = _files.try_emplace(path);
   if (!isNew) {
      if (!entry->second)
         throw Error(importedAt, path + " imports itself");
      return *entry->second;
   }
   auto file = std::make_unique<File>();
   file->path = path.substr(0, path.rfind('.'));
   const std::string fullPath = FindFile(path, importedAt);
   _fullPaths.push_back(fullPath);
   file->fullPath = fullPath;
   std::ostringstream text;
   text << std::ifstream(fullPath).rdbuf();
   Parse(fullPath, text.str(), *file);
   for (Import& import : file->imports)
      import.file = &Load(import.path, import.position);
   Define(*file);
   Resolve(*this, *file);
   _wireChecks.Add(*file);
   entry->second = std::move(file);
   return *entry->second;
}

std::string Catalogue::FindFile(const std::string& path, const Position& importedAt) const {
   // The first folder that has the file wins.
   for (const std::string& folder : _includeFolders) {
      const std::string fullPath = folder + "/" + path;
      if (std::filesystem::is_regular_file(fullPath))
         return fullPath;
   }
   throw Error(importedAt, "no file " + path + " in the include folders");
}

void Catalogue::Define(const File& file) {
   const auto define = [](auto& known, auto* item) {
      // A name that is taken keeps its first item, so the error can say where that stands.
      const auto [entry, isNew] = known.emplace(item->name, item);
      if (!isNew) {
         const Position& first = entry->second->position;
         throw Error(item->position, "a second " + item->name + "; the first stands in " + first.file + ":" +
                                        std::to_string(first.line));
      }
   };
   for (const auto& version : file.versions)
      define(_versions, version.get());
   for (const auto& type : file.types)
      define(_types, type.get());
}

template<class T>
T* Catalogue::Find(const std::map<std::string, T*>& known, const std::string& name, std::string scope) {
   // For X in the scope a.b this tries a.b.X, then a.X, then X, so the innermost match wins.
   while (true) {
      const auto found = known.find(scope.empty() ? name : scope + "." + name);
      if (found != known.end())
         return found->second;
      if (scope.empty())
         return nullptr;
      const size_t dot = scope.rfind('.');
      scope.erase(dot == std::string::npos ? 0 : dot);
   }
}

std::vector<const Type*> Catalogue::GetTypes() const {
   std::vector<const Type*> types;
   for (const auto& [name, type] : _types)
      types.push_back(type);
   return types;
}

// The template is defined in this file only, so another kind of item needs its own line here.
template Type* Catalogue::Find(const std::map<std::string, Type*>&, const std::string&, std::string);
template Version* Catalogue::Find(const std::map<std::string, Version*>&, const std::string&, std::string);

}  // namespace Qadel
