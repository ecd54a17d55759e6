#include "cppNames.h"

#include <algorithm>
#include <cctype>

#include "text.h"

namespace Qadel {
namespace {

bool IsHeldByValue(const Type& type) {
   return type.kind == Type::VALUE || type.kind == Type::ENUM;
}

// Whether copying a value costs no more than referring to it.
bool IsScalar(const Type& type) {
   static const std::set<std::string> scalars = {"boolean", "byte",  "short", "int",
                                                 "long",    "float", "double"};
   return type.kind == Type::ENUM || scalars.count(type.name) != 0;
}

}  // namespace

std::string GetScope(const std::string& cppName) {
   const size_t end = cppName.rfind("::");
   return end == std::string::npos ? "" : cppName.substr(0, end);
}

std::string GetLastName(const std::string& cppName) {
   const size_t end = cppName.rfind("::");
   return end == std::string::npos ? cppName : cppName.substr(end + 2);
}

std::string GetNamespace(const Type& type) {
   return type.outer ? GetNamespace(*type.outer) : GetScope(type.cppName);
}

std::string CppNames::GetName(const std::string& fullName, const std::string& scope) const {
   // The longest common scope leaves the shortest name, unless something nearer has the same first name.
   for (std::string common = scope; !common.empty(); common = GetScope(common)) {
      if (fullName.compare(0, common.size() + 2, common + "::") != 0)
         continue;
      const std::string shortName = fullName.substr(common.size() + 2);
      const std::string firstName = shortName.substr(0, shortName.find("::"));
      bool isHidden = false;
      for (std::string inner = scope; inner != common; inner = GetScope(inner))
         isHidden = isHidden || _knownNames.count(inner + "::" + firstName) != 0;
      if (!isHidden)
         return shortName;
   }
   return fullName;
}

bool CppNames::IsHidden(const std::string& libraryName) const {
   return std::any_of(_knownNames.begin(), _knownNames.end(), [&libraryName](const std::string& known) {
      return GetLastName(known) == libraryName && known != "Tavor::" + libraryName;
   });
}

std::string CppNames::GetItem(const Field& field, const std::string& scope) const {
   if (field.Has(F_STRING_LINK))
      return "std::string";
   return GetName(field.type->kind == Type::MANAGED ? "Tavor::MoRef" : field.type->cppName, scope);
}

std::string CppNames::GetClass(const Field& field, const std::string& scope) const {
   const std::string item = GetItem(field, scope);
   if (!field.Has(F_ARRAY))
      return item;
   const bool isHeldByValue = IsHeldByValue(*field.type.target) || field.Has(F_STRING_LINK);
   return GetName(isHeldByValue ? "Tavor::Array" : "Tavor::DataArray", scope) + "<" + item + ">";
}

std::string CppNames::GetMember(const Field& field, const std::string& scope) const {
   if (!IsReference(field))
      return GetValue(field, scope);
   const std::string kind = field.Has(F_LINK)    ? field.Has(F_ARRAY) ? "LinkArrayField" : "LinkField"
                            : field.Has(F_ARRAY) ? "ArrayField"
                                                 : "ReferenceField";
   return GetName("Tavor::" + kind, scope) + "<" + GetClass(field, scope) + ">";
}

std::string CppNames::GetValue(const Field& field, const std::string& scope) const {
   if (IsReference(field))
      return GetClass(field, scope) + "*";
   const std::string item = GetItem(field, scope);
   return field.Has(F_OPTIONAL) ? "Lumarin::Optional<" + item + ">" : item;
}

std::string CppNames::GetParameter(const Field& field, const std::string& scope) const {
   const bool isCheap = IsReference(field) ||
                        (IsScalar(*field.type.target) && !field.Has(F_OPTIONAL) && !field.Has(F_STRING_LINK));
   const std::string value = GetValue(field, scope);
   return isCheap ? value : "const " + value + "&";
}

bool IsReference(const Field& field) {
   return field.Has(F_ARRAY) || !(IsHeldByValue(*field.type.target) || field.Has(F_STRING_LINK));
}

std::string GetGetterName(const Field& field, const Type& owner) {
   return (owner.kind == Type::MANAGED && field.type->name == "boolean" ? "Is" : "Get") +
          Capitalize(field.name);
}

std::string GetParameterName(const std::string& name) {
   static const std::set<std::string> keywords = {
      "and",      "and_eq",  "asm",       "auto",     "bitand",    "bitor",    "bool",     "break",
      "case",     "catch",   "char",      "class",    "compl",     "const",    "continue", "default",
      "delete",   "do",      "double",    "else",     "enum",      "explicit", "export",   "extern",
      "false",    "float",   "for",       "friend",   "goto",      "if",       "inline",   "int",
      "long",     "mutable", "namespace", "new",      "noexcept",  "not",      "not_eq",   "nullptr",
      "operator", "or",      "or_eq",     "private",  "protected", "public",   "register", "return",
      "short",    "signed",  "sizeof",    "static",   "struct",    "switch",   "template", "this",
      "throw",    "true",    "try",       "typedef",  "typeid",    "typename", "union",    "unsigned",
      "using",    "virtual", "void",      "volatile", "while",     "xor",      "xor_eq"};
   return keywords.count(name) ? name + "_" : name;
}

std::string JoinNames(const std::string& name) {
   std::string result;
   bool isStart = true;
   for (const char c : name) {
      const bool isPart = std::isalnum(static_cast<unsigned char>(c)) || c == '_';
      if (isPart)
         result += isStart ? static_cast<char>(std::toupper(static_cast<unsigned char>(c))) : c;
      isStart = !isPart;
   }
   return result;
}

std::string GetGlobalName(const std::string& name, const std::string& suffix) {
   return "g" + JoinNames(name) + suffix;
}

std::string GetDispatchName(const Type& type) {
   return "Dispatch" + JoinNames(type.cppName.substr(GetNamespace(type).size()));
}

std::string GetTagName(const Type& type, const std::string& tag) {
   return ToUpper(GetLastName(type.cppName)) + "_" + ToUpper(tag);
}

std::string GetRecordName(const Type& type) {
   return type.record.empty() ? GetGlobalName(type.name, "TypeInfo") : type.record;
}

}  // namespace Qadel
