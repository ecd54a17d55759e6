#pragma once

// The static records from which types are built.
//
// Generated code describes every type by plain constant data, and shares these layouts with the library while
// it is compiled apart from it: order and width of the fields are fixed. Where a record refers to another
// type by its `TypeInfo`, only the name counts; the type is looked up by it when it is needed.

#include <string>

#include <tavor/type.h>

namespace TAVOR_PUBLIC Tavor {

class DataObject;
class ManagedMethod;
class ManagedObject;
class RequestContext;
class Stub;
class StubAdapter;

// Bits of `flags` in the records of properties, parameters and results. Comparisons take the first ones too.
enum FieldFlag {
   F_ARRAY = 0x001,     // holds an array of the type
   F_OPTIONAL = 0x002,  // may be unset
   F_READONLY = 0x004,
   F_LINK = 0x008,         // refers to an object that stands elsewhere; compared by key
   F_LINKABLE = 0x010,     // may be referred to by links
   F_STRING_LINK = 0x020,  // a link, held as the key's text
   F_LIST = 0x040,
   F_SET = 0x080,
   F_MAP = 0x100,
   F_SECRET = 0x200  // never shown in logs
};

struct TypeInfo {
   Type::Kind kind;
   const char* name;
   const char* wsdlName;
   const char* version;  // the version that introduced the type
};

// A list of these ends with a null name and flags -1.
struct PropertyTypeInfo {
   const char* name;
   const char* privilegeId;  // may be null
   const char* msgIdFormat;  // may be null
   const TypeInfo* type;     // of an array property the type of its items
   int flags;
   const char* version;
};

// `index` is a property's position in this very record's list. For kinds 0 and 16 to 19, `get` fills a
// `Lumarin::Ref<Any>` and `set` takes the address of an `Any*`; enumerations pass as an int, type names,
// method names and property paths as a `std::string`.
struct DataTypeInfo {
   const TypeInfo* type;
   const TypeInfo* base;  // null at the top
   const PropertyTypeInfo* properties;
   void (*get)(DataObject* object, int index, void* out);
   void (*set)(DataObject* object, int index, void* in);
   bool (*isSet)(DataObject* object, int index);
   void (*unset)(DataObject* object, int index);
   DataObject* (*create)();  // null for an abstract type
   DataArrayBase* (*createArray)();
};

// A list of these ends with a null name and flags -1.
struct ParamTypeInfo {
   const char* name;
   const char* privilegeId;  // may be null
   const TypeInfo* type;     // null in a result record: the method returns nothing
   int flags;
   const char* version;
};

// The privilege that a method needs on objects of one type, in place of its own. Ends with a null type name.
struct TypePrivilege {
   const char* typeName;
   const char* privilegeId;
};

// A list of these ends with a null name.
struct MethodTypeInfo {
   const char* name;
   const char* wsdlName;
   const char* privilegeId;              // may be null
   const TypePrivilege* typePrivileges;  // may be null
   ParamTypeInfo result;
   const ParamTypeInfo* params;
   const TypeInfo* const* faults;  // null-terminated; may be null
   bool isTask;
   bool isInternal;
   const char* version;
};

struct ManagedTypeInfo {
   const TypeInfo* type;
   const TypeInfo* base;  // null at the top
   const PropertyTypeInfo* properties;
   const MethodTypeInfo* methods;
   // Runs method `index`: the declared methods come first, then the getters of the properties.
   void (*dispatch)(ManagedObject* object, int index, Lumarin::RefVector<Any>& args,
                    Lumarin::Ref<Any>& result);
   Stub* (*createStub)(const std::string& moId, StubAdapter* adapter, RequestContext* context);
   ManagedMethod** methodObjects;  // filled when the type is built, by the same index; may be null
};

struct EnumTypeInfo {
   const TypeInfo* type;
   const char* const* tags;  // null-terminated
};

static_assert(sizeof(void*) != 4 ||
                 (sizeof(TypeInfo) == 16 && sizeof(PropertyTypeInfo) == 24 && sizeof(DataTypeInfo) == 36 &&
                  sizeof(ParamTypeInfo) == 20 && sizeof(MethodTypeInfo) == 52 &&
                  sizeof(ManagedTypeInfo) == 28 && sizeof(EnumTypeInfo) == 8),
              "the layout of the type records is shared with code compiled elsewhere");

// The record of a built-in type. The records stand in constant data: code that runs while the program loads
// may read them.
template<class T>
const TypeInfo* GetTypeInfo();

#define TAVOR_DECLARE_BUILTIN_RECORD(T, record) \
   extern const TypeInfo record;                \
   template<>                                   \
   inline const TypeInfo* GetTypeInfo<T>() {    \
      return &record;                           \
   }
TAVOR_BUILTIN_TYPES(TAVOR_DECLARE_BUILTIN_RECORD)
#undef TAVOR_DECLARE_BUILTIN_RECORD

// These build a type from its record. They don't register it: that is `TypeMap::AddType`. For enumerations
// see `CreateEnumType` in enumType.h.
DataObjectType* CreateDataObjectType(const DataTypeInfo* info);
ManagedObjectType* CreateManagedObjectType(const ManagedTypeInfo* info);

}  // namespace Tavor
