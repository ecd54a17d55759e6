#pragma once

// Single values of the primitive kinds, and the text-like value classes among them.

#include <string>
#include <type_traits>
#include <vector>

#include <lumarin/date_time.h>
#include <lumarin/panic.h>

#include <tavor/any.h>
#include <tavor/diff.h>
#include <tavor/propertyPath.h>
#include <tavor/type.h>

namespace TAVOR_PUBLIC Tavor {

class TypeName : public std::string {
public:
   TypeName() = default;
   TypeName(const std::string& text) : std::string(text) {}
   TypeName(const char* text) : std::string(text) {}
};

class MethodName : public std::string {
public:
   MethodName() = default;
   MethodName(const std::string& text) : std::string(text) {}
   MethodName(const char* text) : std::string(text) {}
};

class Uri : public std::string {
public:
   Uri() = default;
   // Throws `InvalidArgumentException` when the text is no URI.
   explicit Uri(const std::string& text);
};

typedef std::vector<unsigned char> Binary;

// How two values of a primitive kind are compared: date-times by the moment that they name, floating-point
// numbers as the language does it (NaN equals nothing), the others by content.
template<class T>
bool ArePrimitivesEqual(const T& a, const T& b) {
   if constexpr (std::is_same_v<T, Lumarin::System::DateTime>)
      return a.GetUtcTime() == b.GetUtcTime();
   else
      return a == b;
}

// The memory that a value holds besides itself.
template<class T>
unsigned GetPrimitiveExtraSize(const T& value) {
   if constexpr (std::is_base_of_v<std::string, T> || std::is_same_v<T, Binary>)
      return static_cast<unsigned>(value.capacity());
   else
      return 0;
}

// One value of a primitive or enumeration type, where any value may stand. It never changes.
template<class T>
class Primitive : public Any {
public:
   explicit Primitive(const T& value) : _value(value) {}
   explicit Primitive(T&& value) : _value(std::move(value)) {}

   const T& GetValue() const { return _value; }

   Type* _GetType() const override { return GetType<T>(); }

   unsigned _GetSize(SizeFn sizeFn) const override {
      return sizeFn(sizeof(*this)) + sizeFn(GetPrimitiveExtraSize(_value));
   }

   Any* _Clone() const override { return const_cast<Primitive*>(this); }

   // A value of another class throws `TypeMismatchException`.
   bool _IsEqual(Any* other, bool) const override {
      LUMARIN_ASSERT(other != nullptr, "obj", "lib/public/tavor/Primitive");
      return ArePrimitivesEqual(_value, Lumarin::NarrowToType<Primitive>(other)->_value);
   }

   void _DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const override {
      if (!_IsEqual(other, false))
         diffSet.modified.push_back(prefix);
   }

private:
   friend class DynamicDataObjectMixin;  // which fills boxes again that nobody else sees
   T _value;
};

}  // namespace Tavor
