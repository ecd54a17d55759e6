#pragma once

// Arrays of values.
//
// `Array<T>` holds primitive and enumeration values; `DataArray<T>` holds references to data objects of class
// T, to managed objects (`DataArray<MoRef>`) or to anything (`DataArray<Any>`). Items of the latter three may
// be null. Indexes begin at 0; one outside the array stops the process.

#include <cstddef>
#include <initializer_list>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include <lumarin/exception.h>

#include <tavor/Primitive.h>
#include <tavor/moRef.h>

namespace TAVOR_PUBLIC Tavor {

class Collection : public Any {
public:
   virtual bool IsEmpty() const = 0;
   virtual int GetLength() const = 0;
   // Removes all items and keeps the room that they had.
   virtual void Clear() = 0;
};

// The memory that the items of a vector take: the room reserved, and what each primitive holds besides
// itself.
template<class T>
unsigned GetExtraSize(const std::vector<T>& items, SizeFn sizeFn) {
   unsigned size = sizeFn(static_cast<unsigned>(items.capacity() * sizeof(T)));
   if constexpr (std::is_base_of_v<std::string, T> || std::is_same_v<T, Binary>)
      for (const T& item : items)
         size += sizeFn(GetPrimitiveExtraSize(item));
   return size;
}

template<class T>
class Array : public Collection {
public:
   // Booleans are stored as bytes, so that every item has an address.
   typedef std::conditional_t<std::is_same_v<T, bool>, unsigned char, T> Item;

   Array() = default;
   explicit Array(int count) : _vec(count) {}
   Array(std::initializer_list<T> items) : _vec(items.begin(), items.end()) {}

   const Item& GetAt(int index) const {
      CheckIndex(index);
      return _vec[index];
   }
   void SetAt(int index, const T& value) {
      CheckIndex(index);
      _vec[index] = value;
   }
   void Append(const T& value) { _vec.push_back(value); }
   void RemoveAt(int index) {
      CheckIndex(index);
      _vec.erase(_vec.begin() + index);
   }
   void Reserve(int count) { _vec.reserve(count); }
   const std::vector<Item>& GetItems() const { return _vec; }

   bool IsEmpty() const override { return _vec.empty(); }
   int GetLength() const override { return static_cast<int>(_vec.size()); }
   void Clear() override { _vec.clear(); }

   Type* _GetType() const override { return GetType<T>()->GetArrayType(); }
   unsigned _GetSize(SizeFn sizeFn) const override { return sizeof(*this) + GetExtraSize(_vec, sizeFn); }
   Any* _Clone() const override { return new Array(*this); }

   bool _IsEqual(Any* other, bool) const override {
      LUMARIN_ASSERT(other != nullptr, "obj", "lib/public/tavor/array");
      const Array* that = Lumarin::NarrowOrNull<Array>(other);
      if (that == nullptr || that->_vec.size() != _vec.size())
         return false;
      for (std::size_t i = 0; i < _vec.size(); i++)
         if (!ArePrimitivesEqual(_vec[i], that->_vec[i]))
            return false;
      return true;
   }

   // The array is one value here: its own path is all that is ever recorded.
   void _DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const override {
      if (!_IsEqual(other, false))
         diffSet.modified.push_back(prefix);
   }

private:
   void CheckIndex(int index) const {
      LUMARIN_ASSERT(0 <= index && index < static_cast<int>(_vec.size()),
                     "0 <= index && index < (int)_vec.size()", "lib/public/tavor/array");
   }

   std::vector<Item> _vec;
};

// Any array of references, seen through its items as `Any`. Readers build arrays with it.
//
// The three checked operations take a reference to the value. They throw `TypeMismatchException`, and leave
// the array as it was, when the value is of a class that the array doesn't hold; a new value that nobody
// else holds is gone then.
class DataArrayBase : public Collection {
public:
   bool _IsEqual(Any* other, bool partial) const override;
   void _DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const override;

   virtual Any* GetAt(int index) const = 0;
   virtual void RemoveAt(int index) = 0;
   virtual void Reserve(int count) = 0;
   virtual Type* _GetItemType() const = 0;
   virtual void CheckedSetAt(int index, Any* value) = 0;
   virtual void CheckedAppend(Any* value) = 0;
   virtual void CheckedInsertAt(int index, Any* value) = 0;
};

// What all arrays of references have in common: a vector of references to `Item`. Copies are deep.
template<class Item>
class ReferenceArray : public DataArrayBase {
public:
   bool IsEmpty() const override { return _vec.empty(); }
   int GetLength() const override { return static_cast<int>(_vec.size()); }
   void Clear() override { _vec.clear(); }

   Item* GetAt(int index) const override {
      CheckIndex(index);
      return _vec[index];
   }
   void RemoveAt(int index) override {
      CheckIndex(index);
      _vec.erase(_vec.begin() + index);
   }
   void Reserve(int count) override { _vec.reserve(count); }

   unsigned _GetSize(SizeFn sizeFn) const override {
      unsigned size = sizeFn(sizeof(*this)) + GetExtraSize(_vec, sizeFn);
      for (const Lumarin::Ref<Item>& item : _vec)
         if (item != nullptr)
            size += item->_GetSize(sizeFn);
      return size;
   }

protected:
   ReferenceArray() = default;
   explicit ReferenceArray(int count) : _vec(count) {}
   ReferenceArray(const ReferenceArray& other) : DataArrayBase(other) {
      _vec.reserve(other._vec.size());
      for (const Lumarin::Ref<Item>& item : other._vec)
         _vec.emplace_back(item == nullptr ? nullptr : static_cast<Item*>(item->_Clone()));
   }

   void SetAtInt(int index, Item* value) {
      CheckIndex(index);
      _vec[index] = value;
   }
   void AppendInt(Item* value) { _vec.emplace_back(value); }
   void InsertAtInt(int index, Item* value) {
      LUMARIN_ASSERT(0 <= index && index <= static_cast<int>(_vec.size()),
                     "0 <= index && index <= (int)_vec.size()", "lib/public/tavor/array");
      _vec.insert(_vec.begin() + index, value);
   }

private:
   void CheckIndex(int index) const {
      LUMARIN_ASSERT(0 <= index && index < static_cast<int>(_vec.size()),
                     "0 <= index && index < (int)_vec.size()", "lib/public/tavor/array");
   }

   Lumarin::RefVector<Item> _vec;
};

// Any array of data objects.
class DataObjectArrayBase : public ReferenceArray<DataObject> {
public:
   virtual DataObjectType* _GetDataItemType() const = 0;
   // For values that are known to be of the array's class.
   using ReferenceArray<DataObject>::AppendInt;
   using ReferenceArray<DataObject>::InsertAtInt;

protected:
   using ReferenceArray<DataObject>::ReferenceArray;
};

// The checked and the typed operations of an array whose items are of class T.
template<class T, class Base>
class TypedArray : public Base {
public:
   T* GetAt(int index) const override { return static_cast<T*>(Base::GetAt(index)); }
   Type* _GetType() const override { return GetType<T>()->GetArrayType(); }
   Type* _GetItemType() const override { return GetType<T>(); }

   void CheckedSetAt(int index, Any* value) override { SetAt(index, CheckItem(value)); }
   void CheckedAppend(Any* value) override { Append(CheckItem(value)); }
   void CheckedInsertAt(int index, Any* value) override { InsertAt(index, CheckItem(value)); }

   void SetAt(int index, T* value) { this->SetAtInt(index, value); }
   void Append(T* value) { this->AppendInt(value); }
   void InsertAt(int index, T* value) { this->InsertAtInt(index, value); }

protected:
   using Base::Base;

private:
   static T* CheckItem(Any* value) {
      T* item = Lumarin::NarrowOrNull<T>(value);
      if (item == nullptr && value != nullptr) {
         const Lumarin::Ref<Any> refused = value;
         throw Lumarin::TypeMismatchException(GetType<T>()->GetName());
      }
      return item;
   }
};

template<class T>
class DataArray : public TypedArray<T, DataObjectArrayBase> {
public:
   DataArray() = default;
   explicit DataArray(int count) : TypedArray<T, DataObjectArrayBase>(count) {}  // of null items

   Any* _Clone() const override { return new DataArray(*this); }
   DataObjectType* _GetDataItemType() const override { return GetDoType<T>(); }
};

template<>
class DataArray<Any> : public TypedArray<Any, ReferenceArray<Any>> {
public:
   DataArray() = default;
   Any* _Clone() const override { return new DataArray(*this); }
};

template<>
class DataArray<MoRef> : public TypedArray<MoRef, ReferenceArray<MoRef>> {
public:
   DataArray() = default;
   Any* _Clone() const override { return new DataArray(*this); }
};

// An array of the given items, each a T* or null.
template<class T, class... Items>
DataArray<T>* NewDataArray(T* first, Items... others) {
   DataArray<T>* array = new DataArray<T>();
   array->Reserve(1 + static_cast<int>(sizeof...(others)));
   array->Append(first);
   (array->Append(others), ...);
   return array;
}

}  // namespace Tavor
