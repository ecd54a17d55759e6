#pragma once

#include <set>
#include <string>

#include "model.h"

namespace Qadel {

// How generated code names types, and what a field is in it. Names are as short as the scope in which they
// stand allows.
class CppNames {
public:
   // What has a name that can hide others.
   explicit CppNames(std::set<std::string> knownNames) : _knownNames(std::move(knownNames)) {}

   std::string GetName(const std::string& fullName, const std::string& scope) const;

   // Whether something described may stand in the way of what the library itself calls by that name.
   bool IsHidden(const std::string& libraryName) const;

   // The class of a single item, and of the field's value when it is held by reference.
   std::string GetItem(const Field& field, const std::string& scope) const;
   std::string GetClass(const Field& field, const std::string& scope) const;

   // The type of the field's member, of a parameter that takes its value, and of what its getter returns.
   std::string GetMember(const Field& field, const std::string& scope) const;
   std::string GetParameter(const Field& field, const std::string& scope) const;
   std::string GetValue(const Field& field, const std::string& scope) const;

private:
   const std::set<std::string> _knownNames;
};

// Whether the field holds its value by reference, as a pointer to the outside.
bool IsReference(const Field& field);

// The operation that reads a field or property of `owner`: GetName; IsOpen for a boolean of a managed type.
std::string GetGetterName(const Field& field, const Type& owner);

// The name of a parameter: the field's own, where C++ allows it.
std::string GetParameterName(const std::string& name);

// qadel.query.Filter, qadel/query/Filter or Qadel::Query::Filter: QadelQueryFilter.
std::string JoinNames(const std::string& name);

// The exported object that belongs to something described: gQadelDynamicDataTypeInfo.
std::string GetGlobalName(const std::string& name, const std::string& suffix);
std::string GetRecordName(const Type& type);

// The function that turns a call of a managed type's method into one of its interface.
std::string GetDispatchName(const Type& type);

// The constant that holds the text of an enum's tag: KIND_ENTER.
std::string GetTagName(const Type& type, const std::string& tag);

// Tavor::Core::PropertyCollector: Tavor::Core.
std::string GetScope(const std::string& cppName);
// The C++ namespace in which the type stands, however deep in other types.
std::string GetNamespace(const Type& type);
// Tavor::Core::PropertyCollector: PropertyCollector.
std::string GetLastName(const std::string& cppName);

}  // namespace Qadel
