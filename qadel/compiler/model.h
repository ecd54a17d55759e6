#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "error.h"

namespace Qadel {

struct Type;

// A name as it stands in a description, and what it turned out to mean.
template<class T>
struct Reference {
   std::string name;
   Position position;
   T* target = nullptr;

   T* operator->() const { return target; }
   explicit operator bool() const { return target != nullptr; }
};

// One published revision of the object model. It sees the members of exactly the versions it includes.
struct Version {
   std::string name;
   Position position;
   std::string wireNamespace;
   std::string id;
   std::string serviceNamespace;
   Reference<Type> taskType;  // without a name when the version has none
   bool isLegacy = false;
   bool splitsTasks = false;
   std::vector<Reference<Version>> includes;
};

// The flags of fields and parameters; the values are those of the type records.
enum Flag : unsigned {
   F_ARRAY = 0x1,
   F_OPTIONAL = 0x2,
   F_READONLY = 0x4,
   F_LINK = 0x8,
   F_LINKABLE = 0x10,
   F_STRING_LINK = 0x20,
   F_LIST = 0x40,
   F_SET = 0x80,
   F_MAP = 0x100,
   F_SECRET = 0x200,
};

// A field of a data type, a property of a managed type, a parameter or the result of a method.
struct Field {
   std::string name;
   Position position;
   std::string comment;
   Reference<Type> type;  // of a single item; void when a method returns nothing
   unsigned flags = 0;
   std::string privilege;
   std::string messageFormat;
   Reference<Version> since;
   bool isDemanded = false;   // of a parameter: a caller who leaves it out is told its name
   bool isNeverNull = false;  // of an array that a call returns: its stub gives an empty one instead

   bool Has(Flag flag) const { return flags & flag; }
};

// The privilege that a method needs on objects of one managed type, in place of its own.
struct TypePrivilege {
   Reference<Type> type;
   std::string privilege;
};

struct Method {
   std::string name;
   Position position;
   std::string comment;
   std::string wireName;
   std::string privilege;
   std::vector<TypePrivilege> typePrivileges;
   Field result;
   std::vector<Field> parameters;
   std::vector<Reference<Type>> faults;
   bool isTask = false;
   bool isInternal = false;
   Reference<Version> since;
};

struct Type {
   // The kinds that the compiler tells apart.
   enum Kind { VOID, VALUE, ANY, ENUM, DATA, FAULT, MANAGED };

   Kind kind;
   std::string name;     // qadel.query.PropertyCollector.FilterSpec
   std::string cppName;  // Tavor::Core::PropertyCollector::FilterSpec
   Position position;
   std::string comment;
   std::string wireName;
   Reference<Version> since;
   Type* outer = nullptr;  // the type in whose description this one stands
   Reference<Type> base;
   std::vector<Field> fields;
   std::vector<Method> methods;
   std::vector<std::string> tags;
   std::vector<Type*> nested;
   std::string record;  // the C++ name of its type record
};

struct File;

struct Import {
   std::string path;
   Position position;
   const File* file = nullptr;
};

// One description file.
struct File {
   std::string path;  // below its include folder, without its ending: qadel/core/base
   std::string fullPath;
   std::string comment;  // what opens the file
   std::vector<Import> imports;
   std::vector<std::unique_ptr<Version>> versions;
   std::vector<std::unique_ptr<Type>> types;  // each behind the one in which it stands
};

}  // namespace Qadel
