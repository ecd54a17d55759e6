#include "cppNames.h"

#include <algorithm>
#include <cctype>

#include "reservedNames.h"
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

CppNames::CppNames(const std::vector<const Type*>& types) : _typeNames{"std", "boost", "Lumarin", "Tavor"} {
   for (const Type* type : types) {
      _types[type->cppName] = type;
      for (std::string name = type->cppName; !name.empty(); name = GetScope(name))
         _typeNames.insert(GetLastName(name));
      for (const Field& field : type->fields)
         _memberNames.insert(type->cppName + "::" + GetGetterName(field, *type));
      for (const Method& method : type->methods)
         _memberNames.insert(type->cppName + "::" + Capitalize(method.name));
   }
   for (const std::string& name : _memberNames)
      _hiddenNames.insert(GetLastName(name));
   for (const auto& [name, type] : _types)
      if (GetScope(name) != "Tavor")
         _hiddenNames.insert(GetLastName(name));
}

// The full name of what the name means in that scope, which in a class may come from its bases. Empty when it
// means nothing there.
std::string CppNames::FindMeaning(const std::string& scope, const std::string& name) const {
   const std::string ownName = scope + "::" + name;
   if (_memberNames.count(ownName) || _types.count(ownName))
      return ownName;
   const auto found = _types.find(scope);
   if (found == _types.end() || found->second->kind == Type::ENUM)
      return "";
   if (GetLastName(scope) == name)
      return scope;
   const Type& type = *found->second;
   // Of two bases with one name, a described one and the library's, neither can be meant by it.
   if (IsSharedName(type.kind, name) || (!type.base && FindInheritedMember(type.kind, name)))
      return "Tavor::" + name;
   return type.base ? FindMeaning(type.base->cppName, name) : "";
}

std::string CppNames::GetName(const std::string& fullName, const std::string& scope) const {
   // The longest common scope leaves the shortest name, unless something nearer has the same first name.
   std::string common = scope;
   while (!common.empty() && fullName.compare(0, common.size() + 2, common + "::") != 0)
      common = GetScope(common);
   for (; !common.empty(); common = GetScope(common)) {
      const std::string shortName = fullName.substr(common.size() + 2);
      if (!IsHiddenBetween(scope, common, shortName))
         return shortName;
   }
   return (IsHiddenBetween(scope, "", fullName) ? "::" : "") + fullName;
}

// Whether the first part of the name means something in an inner scope that it doesn't mean in the outer one.
bool CppNames::IsHiddenBetween(const std::string& inner, const std::string& outer,
                               const std::string& name) const {
   const std::string firstName = name.substr(0, name.find("::"));
   // A managed type's stub has the types within it beside the library's classes.
   const auto type = _types.find(outer);
   if (type != _types.end() && type->second->kind == Type::MANAGED && IsSharedName(Type::MANAGED, firstName))
      return true;
   for (std::string scope = inner; scope != outer; scope = GetScope(scope)) {
      const std::string meaning = FindMeaning(scope, firstName);
      if (!meaning.empty() && meaning != (outer.empty() ? "" : outer + "::") + firstName)
         return true;
   }
   return false;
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

std::string CppNames::GetParameterName(const Field& field) const {
   static const std::set<std::string> taken = {"result", "completion", "item"};  // by a stub's operations
   const std::string& name = field.name;
   return taken.count(name) || _typeNames.count(name) || IsReserved(name) ? name + "_" : name;
}

std::vector<std::string> CppNames::ListParameters(const std::vector<const Field*>& fields,
                                                  const std::string& scope) const {
   std::vector<std::string> parameters;
   std::map<std::string, std::string> owners;
   for (const Field* field : fields) {
      const std::string name = GetParameterName(*field);
      const auto [first, isNew] = owners.emplace(name, field->name);
      if (!isNew)
         throw Error(field->position, field->name + " is called " + name + " in C++, and so is " +
                                         first->second + ": rename one of them");
      parameters.push_back(GetParameter(*field, scope) + " " + name);
   }
   return parameters;
}

bool IsReference(const Field& field) {
   return field.Has(F_ARRAY) || !(IsHeldByValue(*field.type.target) || field.Has(F_STRING_LINK));
}

bool ReturnsObject(const Method& method) {
   return method.result.type->kind != Type::VOID && IsReference(method.result);
}

std::string GetGetterName(const Field& field, const Type& owner) {
   return (owner.kind == Type::MANAGED && field.type->name == "boolean" ? "Is" : "Get") +
          Capitalize(field.name);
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

std::string GetEnumerator(const std::string& tag) {
   const std::string name = Capitalize(tag);
   return IsReserved(name) ? name + "_" : name;
}

std::string GetTagName(const Type& type, const std::string& tag) {
   const std::string name = ToUpper(GetLastName(type.cppName)) + "_" + ToUpper(tag);
   return IsReserved(name) ? name + "_" : name;
}

std::string GetRecordName(const Type& type) {
   return type.record.empty() ? GetGlobalName(type.name, "TypeInfo") : type.record;
}

}  // namespace Qadel
