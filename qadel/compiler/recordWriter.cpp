#include "recordWriter.h"

#include "text.h"

namespace Qadel {
namespace {

const char* FormatKind(const Type& type) {
   switch (type.kind) {
      case Type::ENUM: return "KIND_ENUM";
      case Type::DATA: return "KIND_DATA_OBJECT";
      case Type::FAULT: return "KIND_FAULT";
      default: return "KIND_MANAGED_OBJECT";
   }
}

const char* FormatBool(bool value) {
   return value ? "true" : "false";
}

// The version's full name. A built-in type gives it itself; a described one refers to the version.
std::string QuoteVersion(const Reference<Version>& version) {
   return Quote(version ? version->name : version.name);
}

// One slot for each method and property, and the null at the end.
std::string FormatMethodObjects(const Type& type) {
   return GetGlobalName(type.name, "MethodObjects") + "[" +
          std::to_string(type.methods.size() + type.fields.size() + 1) + "]";
}

std::string ListProperties(const Type& type) {
   std::string list;
   for (const Field& field : type.fields)
      list += "      {" + Quote(field.name) + ", " + Quote(field.privilege) + ", " +
              Quote(field.messageFormat) + ", &" + GetRecordName(*field.type.target) + ", " +
              FormatFlags(field.flags) + ", " + QuoteVersion(field.since) + "},\n";
   return list + "      {nullptr, nullptr, nullptr, nullptr, -1, nullptr},\n";
}

std::string FormatParameter(const Field& parameter) {
   const bool isVoid = parameter.type->kind == Type::VOID;
   return "{" + Quote(parameter.name) + ", " + Quote(parameter.privilege) + ", " +
          (isVoid ? "nullptr" : "&" + GetRecordName(*parameter.type.target)) + ", " +
          FormatFlags(parameter.flags) + ", " + QuoteVersion(parameter.since) + "}";
}

// The lists to which the record of a method refers.
std::string DefineMethodLists(const Method& method) {
   std::string text = "   static const ParamTypeInfo " + method.name + "Parameters[] = {\n";
   for (const Field& parameter : method.parameters)
      text += "      " + FormatParameter(parameter) + ",\n";
   text += "      {nullptr, nullptr, nullptr, -1, nullptr},\n   };\n";
   if (!method.faults.empty()) {
      text += "   static const TypeInfo* const " + method.name + "Faults[] = {";
      for (const Reference<Type>& fault : method.faults)
         text += "&" + GetRecordName(*fault.target) + ", ";
      text += "nullptr};\n";
   }
   if (!method.typePrivileges.empty()) {
      text += "   static const TypePrivilege " + method.name + "Privileges[] = {";
      for (const TypePrivilege& privilege : method.typePrivileges)
         text += "{" + Quote(privilege.type->name) + ", " + Quote(privilege.privilege) + "}, ";
      text += "{nullptr, nullptr}};\n";
   }
   return text;
}

std::string FormatMethod(const Method& method) {
   return "      {" + Quote(method.name) + ", " + Quote(method.wireName) + ", " + Quote(method.privilege) +
          ", " + (method.typePrivileges.empty() ? "nullptr" : method.name + "Privileges") + ", " +
          FormatParameter(method.result) + ", " + method.name + "Parameters, " +
          (method.faults.empty() ? "nullptr" : method.name + "Faults") + ", " + FormatBool(method.isTask) +
          ", " + FormatBool(method.isInternal) + ", " + QuoteVersion(method.since) + "},\n";
}

const char* const ENUM = R"(
template<>
Type* GetType<$name>() {
   using T = $name;
   static const char* const tags[] = {$tags};
   static const EnumTypeInfo info = {&$record, tags};
   static Type* const type = CreateEnumType<T>(&info);
   return type;
}

)";

const char* const DATA = R"(
template<>
Type* GetType<$name>() {
   using T = $name;
   static const PropertyTypeInfo properties[] = {
$properties
   };
   static const DataTypeInfo info = DescribeDataType<T, $fields>(&$record, &$baseRecord, properties);
   static Type* const type = CreateDataObjectType(&info);
   return type;
}

)";

const char* const MANAGED = R"(
template<>
Type* GetType<$name>() {
   static const PropertyTypeInfo properties[] = {
$properties
   };
$lists
   static const MethodTypeInfo methods[] = {
$methods
      {nullptr, nullptr, nullptr, nullptr, {}, nullptr, nullptr, false, false, nullptr},
   };
   static const ManagedTypeInfo info = {&$record, &$baseRecord, properties, methods, $dispatch, NewStub<$stub>, $methodObjects};
   static Type* const type = CreateManagedObjectType(&info);
   return type;
}

)";

}  // namespace

std::string DeclareRecords(const Type& type) {
   std::string text = "TAVOR_PUBLIC extern const Tavor::TypeInfo " + GetRecordName(type) + ";\n";
   if (type.kind == Type::MANAGED)
      text += "TAVOR_PUBLIC extern Tavor::ManagedMethod* " + FormatMethodObjects(type) + ";\n";
   return text;
}

std::string DefineRecords(const Type& type) {
   std::string text = "const Tavor::TypeInfo " + GetRecordName(type) +
                      " = {Tavor::Type::" + FormatKind(type) + ", " + Quote(type.name) + ", " +
                      Quote(type.wireName) + ", " + QuoteVersion(type.since) + "};\n";
   if (type.kind == Type::MANAGED)
      text += "Tavor::ManagedMethod* " + FormatMethodObjects(type) + ";\n";
   return text;
}

std::string DefineGetType(const Type& type, const CppNames& names) {
   std::map<std::string, std::string> values = {{"name", names.GetName(type.cppName, "Tavor")},
                                                {"record", GetRecordName(type)}};
   if (type.kind == Type::ENUM) {
      const std::string scope = names.GetName(GetScope(type.cppName), "Tavor");
      for (const std::string& tag : type.tags)
         values["tags"] += scope + "::" + GetTagName(type, tag) + ", ";
      values["tags"] += "nullptr";
      return Fill(ENUM, values);
   }

   values["baseRecord"] = GetRecordName(*type.base.target);
   values["properties"] = ListProperties(type);
   if (type.kind != Type::MANAGED) {
      values["fields"] = type.fields.empty() ? "NoFields" : "T::Fields";
      return Fill(DATA, values);
   }

   values["lists"] = "";
   values["methods"] = "";
   for (const Method& method : type.methods) {
      values["lists"] += DefineMethodLists(method);
      values["methods"] += FormatMethod(method);
   }
   values["stub"] = values["name"] + "Stub";
   const bool hasMembers = !type.methods.empty() || !type.fields.empty();
   values["dispatch"] =
      hasMembers ? names.GetName(GetNamespace(type) + "::" + GetDispatchName(type), "Tavor") : "nullptr";
   values["methodObjects"] = GetGlobalName(type.name, "MethodObjects");
   return Fill(MANAGED, values);
}

std::string FormatFlags(unsigned flags) {
   static const std::pair<Flag, const char*> flagNames[] = {
      {F_ARRAY, "F_ARRAY"},  {F_OPTIONAL, "F_OPTIONAL"}, {F_READONLY, "F_READONLY"},
      {F_LINK, "F_LINK"},    {F_LINKABLE, "F_LINKABLE"}, {F_STRING_LINK, "F_STRING_LINK"},
      {F_LIST, "F_LIST"},    {F_SET, "F_SET"},           {F_MAP, "F_MAP"},
      {F_SECRET, "F_SECRET"}};
   std::vector<std::string> set;
   for (const auto& [flag, name] : flagNames)
      if (flags & flag)
         set.push_back(std::string("Tavor::") + name);
   return set.empty() ? "0" : Join(set, " | ");
}

std::string Quote(const std::string& text) {
   return text.empty() ? "nullptr" : "\"" + text + "\"";
}

}  // namespace Qadel
