#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "model.h"

namespace Qadel {

// How generated code names types, and what a field is in it. Names are as short as the scope in which they
// stand allows.
class CppNames {
public:
   // All types that are described.
   explicit CppNames(const std::vector<const Type*>& types);

   std::string GetName(const std::string& fullName, const std::string& scope) const;

   // Whether something described may stand in the way of what the library itself calls by that name.
   bool IsHidden(const std::string& libraryName) const { return _hiddenNames.count(libraryName) != 0; }

   // The class of a single item, and of the field's value when it is held by reference.
   std::string GetItem(const Field& field, const std::string& scope) const;
   std::string GetClass(const Field& field, const std::string& scope) const;

   // The type of the field's member, of a parameter that takes its value, and of what its getter returns.
   std::string GetMember(const Field& field, const std::string& scope) const;
   std::string GetParameter(const Field& field, const std::string& scope) const;
   std::string GetValue(const Field& field, const std::string& scope) const;

   // The field's own name, unless that means something else in C++ or in the operations that take it.
   std::string GetParameterName(const Field& field) const;
   // "const std::string& name, int count"
   std::vector<std::string> ListParameters(const std::vector<const Field*>& fields,
                                           const std::string& scope) const;

private:
   bool IsHiddenBetween(const std::string& inner, const std::string& outer, const std::string& name) const;
   std::string FindMeaning(const std::string& scope, const std::string& name) const;

   std::map<std::string, const Type*> _types;
   std::set<std::string> _memberNames;  // with their scopes
   std::set<std::string> _hiddenNames;
   std::set<std::string> _typeNames;  // without their scopes; and those of namespaces
};

// Whether the field holds its value by reference, as a pointer to the outside.
bool IsReference(const Field& field);

// Whether the method's operation hands its result out through a parameter.
bool ReturnsObject(const Method& method);

// The operation that reads a field or property of `owner`: GetName; IsOpen for a boolean of a managed type.
std::string GetGetterName(const Field& field, const Type& owner);

// qadel.query.Filter, qadel/query/Filter or Qadel::Query::Filter: QadelQueryFilter.
std::string JoinNames(const std::string& name);

// The exported object that belongs to something described: gQadelDynamicDataTypeInfo.
std::string GetGlobalName(const std::string& name, const std::string& suffix);
std::string GetRecordName(const Type& type);

// The function that turns a call of a managed type's method into one of its interface.
std::string GetDispatchName(const Type& type);

// The value that stands for an enum's tag, and the constant that holds its text: Enter, KIND_ENTER. Where
// that is a macro of the standard headers, a "_" follows.
std::string GetEnumerator(const std::string& tag);
std::string GetTagName(const Type& type, const std::string& tag);

// Tavor::Core::PropertyCollector: Tavor::Core.
std::string GetScope(const std::string& cppName);
// The C++ namespace in which the type stands, however deep in other types.
std::string GetNamespace(const Type& type);
// Tavor::Core::PropertyCollector: PropertyCollector.
std::string GetLastName(const std::string& cppName);

}  // namespace Qadel
