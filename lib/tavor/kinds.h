#pragma once

// The one list of the primitive kinds: what each is in C++, and how a data property hands it out.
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

namespace Tavor {

// kind, C++ type of a value, suffix of the property's getter and setter
#define TAVOR_PRIMITIVE_KINDS(ROW)                          \
   ROW(KIND_BOOLEAN, bool, Bool)                            \
   ROW(KIND_BYTE, signed char, Byte)                        \
   ROW(KIND_SHORT, short, Short)                            \
   ROW(KIND_INT, int, Int)                                  \
   ROW(KIND_LONG, long long, Long)                          \
   ROW(KIND_FLOAT, float, Float)                            \
   ROW(KIND_DOUBLE, double, Double)                         \
   ROW(KIND_STRING, std::string, String)                    \
   ROW(KIND_DATE_TIME, Lumarin::System::DateTime, DateTime) \
   ROW(KIND_URI, Uri, Uri)                                  \
   ROW(KIND_BINARY, Binary, Binary)                         \
   ROW(KIND_TYPE_NAME, TypeName, String)                    \
   ROW(KIND_METHOD_NAME, MethodName, String)                \
   ROW(KIND_PROPERTY_PATH, PropertyPath, String)

template<Type::Kind kind>
struct PrimitiveKind;

#define TAVOR_PRIMITIVE_KIND_ROW(kind, T, Suffix)                                                           \
   template<>                                                                                               \
   struct PrimitiveKind<Type::kind> {                                                                       \
      typedef T Value;                                                                                      \
      static constexpr Type::Kind KIND = Type::kind;                                                        \
      static auto Get(DataProperty* property, DataObject* object) { return property->Get##Suffix(object); } \
      static void Set(DataProperty* property, DataObject* object, const T& value) {                         \
         property->Set##Suffix(object, value);                                                              \
      }                                                                                                     \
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
#define TAVOR_PRIMITIVE_KIND_CASE(kind, T, Suffix) \
   case Type::kind: return visit(PrimitiveKind<Type::kind>());
      TAVOR_PRIMITIVE_KINDS(TAVOR_PRIMITIVE_KIND_CASE)
#undef TAVOR_PRIMITIVE_KIND_CASE
      default: Lumarin::PanicNotReached("lib/tavor/kinds", __LINE__);
   }
}

}  // namespace Tavor
