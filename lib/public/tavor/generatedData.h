#pragma once

// What the data classes that qadelc writes are made of.
//
// Such a class holds one member for each field. All that it does with its fields is done by the operations
// below, each written once for every form that a member can have: a plain value, an `Optional`, a
// `ReferenceField` or an `ArrayField`. Hosts include the generated headers and have no other use for this
// one.

#include <atomic>
#include <memory>
#include <string>
#include <type_traits>

#include <lumarin/object.h>

#include <tavor/array.h>
#include <tavor/box.h>
#include <tavor/diff.h>
#include <tavor/typeInfo.h>

namespace TAVOR_PUBLIC Tavor {

// A field that refers to another value, or to none. A copy of the object gets a copy of the value; but what a
// link refers to stands elsewhere, so copies share it.
template<class T, bool isLink = false>
class ReferenceField {
public:
   ReferenceField(T* value = nullptr) : _value(value) {}
   ReferenceField(const ReferenceField& other)
      : _value(isLink || !other._value ? other._value.Get() : static_cast<T*>(other._value->_Clone())) {}
   ReferenceField& operator=(const ReferenceField&) = delete;

   T* Get() const { return _value; }
   void Set(T* value) { _value = value; }

private:
   Lumarin::Ref<T> _value;
};

// A field that holds an array. No reader sees null: the first read puts an empty array there, and threads
// that read at once get the same one. Setting null empties the array, for all that share it.
template<class A, bool isLink = false>
class ArrayField {
public:
   ArrayField(A* array = nullptr) : _array(array) {}
   ArrayField(const ArrayField& other) : _array(Copy(other.Peek())) {}
   ArrayField& operator=(const ArrayField&) = delete;

   A* Get() const {
      A* array = Peek();
      return array ? array : _array.InstallIfNull(new A);
   }
   // The array as it is: null when nobody has read or set it yet.
   A* Peek() const { return _array.Get(); }
   void Set(A* array) {
      if (array)
         _array.Exchange(array);
      else if (A* held = Peek())
         held->Clear();
   }

private:
   static A* Copy(A* array) {
      if constexpr (isLink) {
         A* copy = array ? new A : nullptr;
         for (int i = 0; array && i < array->GetLength(); i++)
            copy->Append(array->GetAt(i));
         return copy;
      } else {
         return array ? static_cast<A*>(array->_Clone()) : nullptr;
      }
   }

   mutable Lumarin::AtomicRef<A> _array;
};

template<class T>
using LinkField = ReferenceField<T, true>;
template<class A>
using LinkArrayField = ArrayField<A, true>;

// Fields that hardly any object sets, for the price of one pointer. T has a member for each.
template<class T>
class RareFields {
public:
   RareFields() = default;
   RareFields(const RareFields& other) : _fields(other.Peek() ? new T(*other.Peek()) : nullptr) {}
   RareFields& operator=(const RareFields&) = delete;
   ~RareFields() { delete Peek(); }

   // For looking only: all objects without such fields show the same ones, unset.
   const T& Read() const {
      static const T* const unset = new T;
      const T* fields = Peek();
      return fields ? *fields : *unset;
   }
   // The object's own. Reading an array field needs them too, so threads that ask at once get the same.
   T& Make() const {
      T* fields = Peek();
      if (fields)
         return *fields;
      auto made = std::make_unique<T>();
      return _fields.compare_exchange_strong(fields, made.get()) ? *made.release() : *fields;
   }

private:
   T* Peek() const { return _fields.load(std::memory_order_acquire); }

   mutable std::atomic<T*> _fields{nullptr};
};

// Whether two fields are equal. With `partial`, one that is optional and unset in `theirs` is.
template<class T>
bool AreFieldsEqual(const T& mine, const T& theirs, bool) {
   return ArePrimitivesEqual(mine, theirs);
}
template<class T>
bool AreFieldsEqual(const Lumarin::Optional<T>& mine, const Lumarin::Optional<T>& theirs, bool partial) {
   if (mine.IsSet() && theirs.IsSet())
      return ArePrimitivesEqual(mine.Get(), theirs.Get());
   return mine.IsSet() == theirs.IsSet() || (partial && !theirs.IsSet());
}
template<class T, bool isLink>
bool AreFieldsEqual(const ReferenceField<T, isLink>& mine, const ReferenceField<T, isLink>& theirs,
                    unsigned flags, bool partial) {
   return AreEqualAnysInt(mine.Get(), theirs.Get(), flags, partial);
}
template<class A, bool isLink>
bool AreFieldsEqual(const ArrayField<A, isLink>& mine, const ArrayField<A, isLink>& theirs, unsigned flags,
                    bool partial) {
   return mine.Peek() == theirs.Peek() || AreEqualAnysInt(mine.Peek(), theirs.Peek(), flags, partial);
}

// Records what differs between two fields.
template<class T>
void DiffFields(const T& mine, const T& theirs, const std::string& path, PropertyDiffSet& diffSet) {
   if (!AreFieldsEqual(mine, theirs, false))
      diffSet.modified.push_back(path);
}
template<class T, bool isLink>
void DiffFields(const ReferenceField<T, isLink>& mine, const ReferenceField<T, isLink>& theirs,
                const std::string& path, unsigned flags, PropertyDiffSet& diffSet) {
   DiffAnyPropertiesInt(mine.Get(), theirs.Get(), path, flags, diffSet);
}
template<class A, bool isLink>
void DiffFields(const ArrayField<A, isLink>& mine, const ArrayField<A, isLink>& theirs,
                const std::string& path, unsigned flags, PropertyDiffSet& diffSet) {
   DiffAnyPropertiesInt(mine.Peek(), theirs.Peek(), path, flags, diffSet);
}

// The memory that a field holds outside its object. Type names don't count.
template<class T>
unsigned GetFieldSize(const T& field, SizeFn sizeFn) {
   if constexpr (std::is_scalar_v<T> || std::is_same_v<T, TypeName>)
      return 0;
   else
      return sizeFn(GetPrimitiveExtraSize(field));
}
template<class T>
unsigned GetFieldSize(const Lumarin::Optional<T>& field, SizeFn sizeFn) {
   if (!field.IsSet())
      return 0;
   const unsigned ownSize = std::is_same_v<T, std::string> ? sizeFn(sizeof(T)) : 0;
   return ownSize + GetFieldSize(field.Get(), sizeFn);
}
template<class T, bool isLink>
unsigned GetFieldSize(const ReferenceField<T, isLink>& field, SizeFn sizeFn) {
   return isLink || !field.Get() ? 0 : field.Get()->_GetSize(sizeFn);
}
template<class A, bool isLink>
unsigned GetFieldSize(const ArrayField<A, isLink>& field, SizeFn sizeFn) {
   return isLink || !field.Peek() ? 0 : field.Peek()->_GetSize(sizeFn);
}

// The type in which a value passes between a field and its `DataProperty`.
template<class T>
using FieldValue = std::conditional_t<
   std::is_enum_v<T>, int,
   std::conditional_t<std::is_base_of_v<std::string, T> && !std::is_same_v<T, Uri>, std::string, T>>;

template<class T>
void ReadField(const T& field, void* out) {
   if constexpr (std::is_enum_v<T>)
      *static_cast<int*>(out) = static_cast<int>(field);
   else
      *static_cast<FieldValue<T>*>(out) = field;
}
// Throws `NotInitializedException` when the field is unset.
template<class T>
void ReadField(const Lumarin::Optional<T>& field, void* out) {
   ReadField(field.Get(), out);
}
template<class T, bool isLink>
void ReadField(const ReferenceField<T, isLink>& field, void* out) {
   *static_cast<Lumarin::Ref<Any>*>(out) = field.Get();
}
template<class A, bool isLink>
void ReadField(const ArrayField<A, isLink>& field, void* out) {
   *static_cast<Lumarin::Ref<Any>*>(out) = field.Get();
}

template<class T>
void WriteField(T& field, const void* value) {
   const FieldValue<T>& given = *static_cast<const FieldValue<T>*>(value);
   if constexpr (std::is_enum_v<T>)
      field = static_cast<T>(given);
   else
      static_cast<FieldValue<T>&>(field) = given;
}
template<class T>
void WriteField(Lumarin::Optional<T>& field, const void* value) {
   field.Set(static_cast<T>(*static_cast<const FieldValue<T>*>(value)));
}
// A value of the wrong class throws `TypeMismatchException`.
template<class T, bool isLink>
void WriteField(ReferenceField<T, isLink>& field, const void* value) {
   field.Set(Lumarin::NarrowToType<T>(*static_cast<Any* const*>(value)));
}
template<class A, bool isLink>
void WriteField(ArrayField<A, isLink>& field, const void* value) {
   field.Set(Lumarin::NarrowToType<A>(*static_cast<Any* const*>(value)));
}

template<class T>
bool IsFieldSet(const Lumarin::Optional<T>& field) {
   return field.IsSet();
}
template<class T, bool isLink>
bool IsFieldSet(const ReferenceField<T, isLink>& field) {
   return field.Get() != nullptr;
}
template<class A, bool isLink>
bool IsFieldSet(const ArrayField<A, isLink>& field) {
   return field.Peek() && !field.Peek()->IsEmpty();
}

template<class T>
void UnsetField(Lumarin::Optional<T>& field) {
   field.Unset();
}
template<class T, bool isLink>
void UnsetField(ReferenceField<T, isLink>& field) {
   field.Set(nullptr);
}
// Leaves the old array as it is for all that share it.
template<class A, bool isLink>
void UnsetField(ArrayField<A, isLink>& field) {
   field.Set(new A);
}

// The field functions of a type without fields of its own.
struct NoFields {
   static void Get(DataObject*, int, void*) {}
   static void Set(DataObject*, int, void*) {}
   static bool IsSet(DataObject*, int) { return true; }
   static void Unset(DataObject*, int) {}
};

// The record of the data type whose class is T and whose field functions stand in Fields.
template<class T, class Fields>
constexpr DataTypeInfo DescribeDataType(const TypeInfo* type, const TypeInfo* base,
                                        const PropertyTypeInfo* properties) {
   return {type,
           base,
           properties,
           Fields::Get,
           Fields::Set,
           Fields::IsSet,
           Fields::Unset,
           []() -> DataObject* { return new T; },
           []() -> DataArrayBase* { return new DataArray<T>; }};
}

}  // namespace Tavor
