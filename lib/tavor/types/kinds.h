#pragma once

// The one list of the primitive kinds: what each is in C++, and how data properties and visitors hand it out.
//
// Code that treats kinds alike but for their C++ type is written once, as a template over a row of this list:
//
//    VisitPrimitiveKind(type->GetKind(), [&](auto row) {
//       using Row = decltype(row);
//       out->Append(typename Row::Value(Row::Get(property, object)));
//    });
//
// Enumerations (kind 15) are no row: each has a C++ type of its own, reached through its `EnumType`.

#include <string>
#include <vector>

#include <lumarin/panic.h>

#include <tavor/array.h>
#include <tavor/field.h>
#include <tavor/serialize.h>

namespace Tavor {

// Visitors get date-times as copies of their own.
template<class T>
using VisitorArgument = std::conditional_t<std::is_same_v<T, Lumarin::System::DateTime>, T, const T&>;

// kind, C++ type of a value, how getters and setters of a property call it, how visitors do
#define TAVOR_PRIMITIVE_KINDS(ROW)                                    \
   ROW(KIND_BOOLEAN, bool, Bool, Bool)                                \
   ROW(KIND_BYTE, signed char, Byte, Byte)                            \
   ROW(KIND_SHORT, short, Short, Short)                               \
   ROW(KIND_INT, int, Int, Int)                                       \
   ROW(KIND_LONG, long long, Long, Long)                              \
   ROW(KIND_FLOAT, float, Float, Float)                               \
   ROW(KIND_DOUBLE, double, Double, Double)                           \
   ROW(KIND_STRING, std::string, String, String)                      \
   ROW(KIND_DATE_TIME, Lumarin::System::DateTime, DateTime, DateTime) \
   ROW(KIND_URI, Uri, Uri, Uri)                                       \
   ROW(KIND_BINARY, Binary, Binary, Binary)                           \
   ROW(KIND_TYPE_NAME, TypeName, String, TypeName)                    \
   ROW(KIND_METHOD_NAME, MethodName, String, MethodName)              \
   ROW(KIND_PROPERTY_PATH, PropertyPath, String, PropertyPath)

template<Type::Kind kind>
struct PrimitiveKind;

#define TAVOR_PRIMITIVE_KIND_ROW(kind, T, Accessor, Operation)                         \
   template<>                                                                          \
   struct PrimitiveKind<Type::kind> {                                                  \
      typedef T Value;                                                                 \
      static constexpr Type::Kind KIND = Type::kind;                                   \
      static auto Get(DataProperty* property, DataObject* object) {                    \
         return property->Get##Accessor(object);                                       \
      }                                                                                \
      static void Set(DataProperty* property, DataObject* object, const T& value) {    \
         property->Set##Accessor(object, value);                                       \
      }                                                                                \
      static void Write(SerializationVisitor* visitor, Field* field, const T& value) { \
         VisitorArgument<T> argument = value;                                          \
         visitor->Operation##Value(field, argument);                                   \
      }                                                                                \
      static bool Read(DeserializationVistor* visitor, Field* field, T& value) {       \
         return visitor->Operation##Value(field, value);                               \
      }                                                                                \
   };
TAVOR_PRIMITIVE_KINDS(TAVOR_PRIMITIVE_KIND_ROW)
#undef TAVOR_PRIMITIVE_KIND_ROW

inline bool IsPrimitiveKind(Type::Kind kind) {
   return Type::KIND_BOOLEAN <= kind && kind <= Type::KIND_ENUM;
}

// Calls `visit` with the row of `kind`, which must be one of the list.
template<class Visitor>
decltype(auto) VisitPrimitiveKind(Type::Kind kind, Visitor&& visit) {
   switch (kind) {
#define TAVOR_PRIMITIVE_KIND_CASE(kind, T, Accessor, Operation) \
   case Type::kind: return visit(PrimitiveKind<Type::kind>());
      TAVOR_PRIMITIVE_KINDS(TAVOR_PRIMITIVE_KIND_CASE)
#undef TAVOR_PRIMITIVE_KIND_CASE
      default: Lumarin::PanicNotReached("lib/tavor/types/kinds", __LINE__);
   }
}

}  // namespace Tavor
