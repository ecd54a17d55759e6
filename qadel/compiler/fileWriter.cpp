#include "fileWriter.h"

#include <algorithm>

#include "dataWriter.h"
#include "managedWriter.h"
#include "recordWriter.h"
#include "text.h"

namespace Qadel {
namespace {

// Opens or closes all levels of a namespace. What a header declares is exported.
std::string OpenNamespace(const std::string& name, bool isExported) {
   std::string text;
   size_t start = 0;
   while (start != std::string::npos) {
      const size_t end = name.find("::", start);
      text += std::string("namespace ") + (isExported && start == 0 ? "TAVOR_PUBLIC " : "") +
              name.substr(start, end - start) + " {\n";
      start = end == std::string::npos ? end : end + 2;
   }
   return text + "\n";
}

std::string CloseNamespace(const std::string& name) {
   std::string text;
   for (std::string rest = name; !rest.empty(); rest = GetScope(rest))
      text += "}  // namespace " + GetLastName(rest) + "\n";
   return text + "\n";
}

// All that the type's class names: fields, parameters and results.
template<class Visit>
void VisitFields(const Type& type, Visit visit) {
   std::for_each(type.fields.begin(), type.fields.end(), visit);
   for (const Method& method : type.methods) {
      visit(method.result);
      std::for_each(method.parameters.begin(), method.parameters.end(), visit);
   }
}

class FileWriter {
public:
   FileWriter(const File& file, const CppNames& names) : _file(file), _names(names) {}

   std::string WriteHeader() const {
      std::string text = "#pragma once\n\n" + FormatComment(_file.comment, "") +
                         (_file.comment.empty() ? "" : "//\n") + "// Written by qadelc from " + _file.path +
                         ".qadel.\n\n" + ListIncludes() + "\n" + DeclareLaterTypes();
      text += ForEachNamespace(true, [this](const Type& type) {
         return type.kind == Type::ENUM      ? (type.outer ? std::string() : DeclareEnum(type))
                : type.kind == Type::MANAGED ? DeclareManaged(type, _names)
                                             : DeclareData(type, _names);
      });
      for (const auto& type : _file.types)
         text += DeclareRecords(*type);
      text += "\ninline namespace " + GetCatalogueNamespace(_file) +
              " {\nTAVOR_PUBLIC extern const Tavor::Catalogue " + GetCatalogueName(_file) + ";\n}\n\n";

      std::string types;
      for (const auto& type : _file.types)
         types += "template<>\nType* GetType<" + _names.GetName(type->cppName, "Tavor") + ">();\n";
      return WrapLines(text + OpenNamespace("Tavor", true) + types + "\n" + CloseNamespace("Tavor"));
   }

   std::string WriteSource(bool registersItself) const {
      std::string text = "// Written by qadelc from " + _file.path + ".qadel.\n\n#include <" + _file.path +
                         ".h>\n\n#include <tavor/enumType.h>\n#include <tavor/knownCast.h>\n\n";
      for (const auto& type : _file.types)
         text += DefineRecords(*type);
      text += "\n" + ForEachNamespace(false, [this](const Type& type) {
                 return type.kind == Type::ENUM      ? std::string()
                        : type.kind == Type::MANAGED ? DefineManaged(type, _names)
                                                     : DefineData(type, _names);
              });
      std::string types;
      for (const auto& type : _file.types)
         types += DefineGetType(*type, _names);
      text += OpenNamespace("Tavor", false) + Unqualify(types) + CloseNamespace("Tavor") + DefineCatalogue();
      if (registersItself)
         text += "\n[[maybe_unused]] static const bool sIsRegistered = (Tavor::RegisterCatalogue(" +
                 GetCatalogueName(_file) + "), true);\n";
      return WrapLines(text);
   }

private:
   static std::string GetCatalogueName(const File& file) { return GetGlobalName(file.path, "Catalogue"); }

   // Descriptions of different libraries may have the same path. What they describe tells their symbols
   // apart.
   static std::string GetCatalogueNamespace(const File& file) {
      if (!file.types.empty())
         return "CatalogueOf" + JoinNames(file.types[0]->name);
      if (!file.versions.empty())
         return "CatalogueOf" + JoinNames(file.versions.back()->name);
      return file.imports.empty() ? "CatalogueOfNothing" : GetCatalogueNamespace(*file.imports.back().file);
   }

   std::string ListIncludes() const {
      bool hasManaged = false;
      bool hasFaults = false;
      for (const auto& type : _file.types) {
         hasManaged = hasManaged || type->kind == Type::MANAGED;
         hasFaults = hasFaults || type->kind == Type::FAULT;
         VisitFields(*type,
                     [&](const Field& field) { hasFaults = hasFaults || field.type->kind == Type::FAULT; });
      }
      std::string text = "#include <tavor/catalogue.h>\n";
      text += hasFaults ? "#include <tavor/fault.h>\n" : "";
      text += "#include <tavor/generatedData.h>\n";
      text += hasManaged ? "#include <tavor/generatedManaged.h>\n" : "";
      text += _file.imports.empty() ? "" : "\n";
      for (const Import& import : _file.imports)
         text += "#include <" + import.file->path + ".h>\n";
      return text;
   }

   // The text of each type, in the namespace where the type stands.
   template<class WriteType>
   std::string ForEachNamespace(bool isExported, WriteType write) const {
      std::string text;
      for (size_t i = 0; i < _file.types.size();) {
         const std::string current = GetNamespace(*_file.types[i]);
         std::string types;
         for (; i < _file.types.size() && GetNamespace(*_file.types[i]) == current; ++i)
            types += write(*_file.types[i]);
         const bool isTavor = (current + "::").compare(0, 7, "Tavor::") == 0;
         if (!types.empty() && types.compare(types.size() - 2, 2, "\n\n") != 0)
            types += "\n";
         if (!types.empty())
            text += OpenNamespace(current, isExported) + (isTavor ? Unqualify(types) : types) +
                    CloseNamespace(current);
      }
      return text;
   }

   // Within the namespace Tavor its name is left out, unless a described type hides what is meant.
   std::string Unqualify(const std::string& text) const {
      static const std::string prefix = "Tavor::";
      std::string result;
      size_t start = 0;
      for (size_t found; (found = text.find(prefix, start)) != std::string::npos;) {
         const size_t end = text.find_first_not_of(
            "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_", found + prefix.size());
         const std::string name = text.substr(found + prefix.size(), end - found - prefix.size());
         result += text.substr(start, found - start) + (_names.IsHidden(name) ? prefix : "") + name;
         start = end;
      }
      return result + text.substr(start);
   }

   // Classes that are named further up than they are defined.
   std::string DeclareLaterTypes() const {
      std::set<const Type*> defined;
      std::set<const Type*> later;
      const auto use = [&](const Field& field) {
         const Type* type = field.type.target;
         if (type->kind != Type::MANAGED && type->position.file == _file.types[0]->position.file &&
             !type->outer && defined.count(type) == 0)
            later.insert(type);
      };
      for (const auto& type : _file.types) {
         defined.insert(type.get());
         VisitFields(*type, use);
      }
      return ForEachNamespace(true, [&later](const Type& type) {
         return later.count(&type) ? "class " + GetLastName(type.cppName) + ";\n" : std::string();
      });
   }

   std::string DefineCatalogue() const {
      std::string lists;
      std::string versions;
      for (size_t i = 0; i < _file.versions.size(); ++i) {
         const Version& version = *_file.versions[i];
         const std::string parents = "sParents" + std::to_string(i + 1);
         lists += "static const char* const " + parents + "[] = {";
         for (const Reference<Version>& parent : version.includes)
            lists += Quote(parent->name) + ", ";
         lists += "nullptr};\n";
         const auto quote = [](const std::string& text) { return "\"" + text + "\""; };
         versions += "   {" + quote(version.name) + ", " + quote(version.wireNamespace) + ", " +
                     quote(version.id) + ", " + (version.isLegacy ? "true" : "false") + ", " +
                     quote(version.taskType ? version.taskType->name : "") + ", " +
                     (version.splitsTasks ? "true" : "false") + ", " + quote(version.serviceNamespace) +
                     ", " + parents + "},\n";
      }
      std::string imports;
      for (const Import& import : _file.imports)
         imports += "&" + GetCatalogueName(*import.file) + ", ";
      std::string types;
      for (const auto& type : _file.types)
         types += "   Tavor::GetType<" + type->cppName + ">,\n";
      return lists + Fill(R"(
static const Tavor::VersionInfo sVersions[] = {
$versions
   {nullptr, nullptr, nullptr, false, nullptr, false, nullptr, nullptr},
};
static const Tavor::Catalogue* const sImports[] = {$imports};
static Tavor::Type* (*const sTypes[])() = {
$types
   nullptr,
};
const Tavor::Catalogue $namespace::$name = {sImports, sVersions, sTypes};
)",
                          {{"versions", versions},
                           {"imports", imports + "nullptr"},
                           {"types", types},
                           {"namespace", GetCatalogueNamespace(_file)},
                           {"name", GetCatalogueName(_file)}});
   }

   const File& _file;
   const CppNames& _names;
};

}  // namespace

std::string WriteHeader(const File& file, const CppNames& names) {
   return FileWriter(file, names).WriteHeader();
}

std::string WriteSource(const File& file, const CppNames& names, bool registersItself) {
   return FileWriter(file, names).WriteSource(registersItself);
}

}  // namespace Qadel
