#pragma once

// Type descriptors: what the program knows about a type while it runs.
//
// Every value names its type, and every reader, writer and comparer walks values through these descriptors.
// Code that knows a type at compile time asks `GetType<T>()`; code that has a name asks the type map.
//
// Types are never freed and not counted: plain pointers to them stay valid for ever. Once registered they do
// not change, so any thread may use them without a lock.

#include <string>
#include <vector>

#include <lumarin/object.h>
#include <boost/unordered_map.hpp>

#include <tavor/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {
namespace System {
class DateTime;
}
}  // namespace Lumarin

namespace TAVOR_PUBLIC Tavor {

class Any;
class ArrayType;
class DataArrayBase;
class DataObject;
class DataProperty;
class ManagedObject;
class ManagedObjectType;
class MethodFault;
class MethodName;
class MoRef;
class PropertyPath;
class RuntimeFault;
class TypeName;
class Uri;
class Version;
template<class T>
class Array;

class Type : public virtual Lumarin::Object {
public:
   // The numbers stand in the static type records. 1 to 15 are the primitive kinds, whose values are held by
   // value (`Primitive<T>`, `Array<T>`); values of the others are held by reference.
   enum Kind {
      KIND_ANY = 0,
      KIND_BOOLEAN = 1,
      KIND_BYTE = 2,
      KIND_SHORT = 3,
      KIND_INT = 4,
      KIND_LONG = 5,
      KIND_FLOAT = 6,
      KIND_DOUBLE = 7,
      KIND_STRING = 8,
      KIND_DATE_TIME = 9,
      KIND_URI = 10,
      KIND_BINARY = 11,
      KIND_TYPE_NAME = 12,
      KIND_METHOD_NAME = 13,
      KIND_PROPERTY_PATH = 14,
      KIND_ENUM = 15,
      KIND_DATA_OBJECT = 16,
      KIND_FAULT = 17,
      KIND_MANAGED_OBJECT = 18,
      KIND_ARRAY = 19
   };

   // The qualified name, e.g. "qadel.query.PropertyCollector.FilterSpec".
   virtual const std::string& GetName() = 0;
   // The name on the wire, e.g. "PropertyFilterSpec".
   virtual const std::string& GetWsdlName() = 0;
   virtual Kind GetKind() = 0;
   // The type of arrays of this type; never null, always the same object.
   virtual ArrayType* GetArrayType() = 0;
   // The version that introduced the type.
   virtual Version* GetVersion() = 0;
   // Whether a caller that speaks `version` knows the type. Null sees everything.
   virtual bool IsVisible(Version* version) = 0;
   // Null at the top.
   virtual Type* GetBaseType() = 0;
};

class ArrayType : public virtual Type {
public:
   virtual Type* GetItemType() = 0;
   // A new, empty array.
   virtual void CreateInstance(Lumarin::Ref<Any>& out) = 0;
};

// A type of structured values: data objects (kind 16) and faults (kind 17).
class DataObjectType : public virtual Type {
public:
   DataObjectType* GetBaseType() override = 0;
   // The property of that name, a declared one before an inherited one; null when there is none.
   virtual DataProperty* GetProperty(const std::string& name) = 0;
   // Appends all properties, inherited ones first.
   virtual void GetProperties(Lumarin::RefVector<DataProperty>& out) = 0;
   virtual const Lumarin::RefVector<DataProperty>& GetProperties() = 0;
   // Appends the properties that this type itself declares.
   virtual void GetDeclaredProperties(Lumarin::RefVector<DataProperty>& out) = 0;
   // A new instance, every property unset. An abstract type throws `TypeMismatchException` with its name.
   virtual void CreateInstance(Lumarin::Ref<Any>& out) = 0;
   virtual void CreateArrayInstance(Lumarin::Ref<DataArrayBase>& out) = 0;
   // Whether this type is `other` or derives from it. True for null, where every chain of bases ends.
   virtual bool IsA(DataObjectType* other) = 0;
};

// An enumeration: a fixed list of tags. A value is a tag's position in the list; in text it is the tag.
//
// Unknown tags and values throw `InvalidArgumentException`, values of another class `TypeMismatchException`.
class EnumType : public virtual Type {
public:
   virtual void GetEnumTags(std::vector<std::string>& out) = 0;
   virtual int GetValue(const std::string& tag) = 0;
   virtual bool HasValue(const std::string& tag) const = 0;
   virtual const std::string& GetTag(int value) = 0;
   virtual const std::string& EnumToString(Any* value) = 0;
   virtual void StringToEnum(const std::string& tag, Lumarin::Ref<Any>& out) = 0;
   virtual void EnumArrayToStringArray(Any* array, Lumarin::Ref<Array<std::string>>& out) = 0;
   virtual void StringArrayToEnumArray(Array<std::string>* strings, Lumarin::Ref<Any>& out) = 0;
   virtual void CreateArrayInstance(Lumarin::Ref<Any>& out) = 0;
};

// The descriptor of the type whose values T holds. There is one specialisation for each type that is known at
// compile time: the built-in ones, and those that the generator wrote.
template<class T>
Type* GetType();

// The built-in types: the class of their values, and the name of their static record.
#define TAVOR_BUILTIN_TYPES(ROW)                     \
   ROW(bool, gBoolTypeInfo)                          \
   ROW(signed char, gByteTypeInfo)                   \
   ROW(short, gShortTypeInfo)                        \
   ROW(int, gIntTypeInfo)                            \
   ROW(long long, gLongTypeInfo)                     \
   ROW(float, gFloatTypeInfo)                        \
   ROW(double, gDoubleTypeInfo)                      \
   ROW(std::string, gStringTypeInfo)                 \
   ROW(Lumarin::System::DateTime, gDateTimeTypeInfo) \
   ROW(Uri, gUriTypeInfo)                            \
   ROW(std::vector<unsigned char>, gBinaryTypeInfo)  \
   ROW(TypeName, gTypeNameTypeInfo)                  \
   ROW(MethodName, gMethodNameTypeInfo)              \
   ROW(PropertyPath, gPropertyPathTypeInfo)          \
   ROW(Any, gAnyTypeInfo)                            \
   ROW(ManagedObject, gQadelManagedObjectTypeInfo)   \
   ROW(MoRef, gMoRefTypeInfo)                        \
   ROW(DataObject, gQadelDataObjectTypeInfo)         \
   ROW(MethodFault, gQadelMethodFaultTypeInfo)       \
   ROW(RuntimeFault, gQadelRuntimeFaultTypeInfo)

#define TAVOR_DECLARE_BUILTIN_TYPE(T, record) \
   template<>                                 \
   Type* GetType<T>();
TAVOR_BUILTIN_TYPES(TAVOR_DECLARE_BUILTIN_TYPE)
#undef TAVOR_DECLARE_BUILTIN_TYPE

// The same as for `signed char`.
template<>
Type* GetType<char>();

template<class T, class K>
K* GetTypeHelper() {
   static K* const sPType = Lumarin::NarrowToType<K>(GetType<T>());
   return sPType;
}

template<class T>
DataObjectType* GetDoType() {
   return GetTypeHelper<T, DataObjectType>();
}

template<class T>
ManagedObjectType* GetMoType() {
   return GetTypeHelper<T, ManagedObjectType>();
}

template<class T>
EnumType* GetEnumType() {
   return GetTypeHelper<T, EnumType>();
}

// The process-wide registry of types by qualified name.
//
// Static types are added while the library and its host load. The first look-up by name closes that phase;
// types made later are dynamic and may be removed again.
class TypeMap : public virtual Lumarin::Object {
public:
   // "x[]" gives the array type of x. An unknown name throws `TypeMismatchException` with the name.
   virtual Type* GetType(const std::string& name) = 0;
   virtual void AddType(Type* type) = 0;
   // Replaces `out` with the static types, and closes their registration.
   virtual void GetMap(boost::unordered_map<std::string, Type*>& out) = 0;
   // Throws `AlreadyExistsException` when the name is taken; then nothing of the type stays registered.
   virtual void AddDynamicType(Type* type) = 0;
   // Frees the name, and the wire names of the type and its methods, for another type. The type itself must
   // stay: values and other threads may still use it.
   virtual void RemoveDynamicType(Type* type) = 0;
};

TypeMap* GetTypeMap();

// Closes the registration of static types now. Hosts may call it when theirs are registered.
void InitializeStaticTypes();

// `type`, or the nearest of its base types that is visible in `version`; null when there is none. A null
// version sees every type.
Type* GetCompatibleType(Type* type, Version* version);

// `symbol` with its first letter in upper case.
std::string CapitalizeSymbol(const std::string& symbol);

extern const char* const sArraySuffix;      // "[]", ends the name of an array type
extern const char* const sWsdlArrayPrefix;  // "ArrayOf", begins its wire name
extern const int sWsdlArrayPrefixLen;

}  // namespace Tavor
