#pragma once

// Types that are made while the program runs, and their instances.
//
// A host describes a type with the wrappers of `typeInfoWrapper.h` and registers it with one of the functions
// below. From then on it is found by name like any other, and its instances are copied, compared, written and
// read like those of generated classes. Registered types stay for ever.
//
// Set every required field of an instance before it is sent or stored. Unlike those of a generated class they
// begin unset, numbers and texts too: a client that is to get such an instance gets `SystemError` instead.
//
// Creation throws `AlreadyExistsException` when the name is taken, and what the type machinery has to say
// about a description that makes no sense. Then nothing is registered, and `out` stays as it was. The type's
// base and the types of its fields are registered before it.

#include <string>
#include <vector>

#include <tavor/fault.h>
#include <tavor/field.h>
#include <tavor/managedType.h>
#include <tavor/typeInfoWrapper.h>

namespace TAVOR_PUBLIC Tavor {

class DynamicManagedObjectType : public virtual ManagedObjectType {};

// Stubs are made by the type itself; the wrapper's function for that is not used.
void CreateDynamicManagedObjectType(const Lumarin::Ref<ManagedTypeInfoWrapper>& wrapper,
                                    Lumarin::Ref<DynamicManagedObjectType>& out);

// Its values are plain ints: the places of the tags.
class DynamicEnumObjectType : public virtual EnumType {};

void CreateDynamicEnumObjectType(const Lumarin::Ref<EnumTypeInfoWrapper>& wrapper,
                                 Lumarin::Ref<DynamicEnumObjectType>& out);

class DynamicDataObjectType : public virtual DataObjectType {
public:
   using DataObjectType::GetProperty;
   virtual DataProperty* GetProperty(int index) const = 0;  // of those that the type itself declares
};

// The base is `DynamicData`, `MethodFault` or another type without properties of its own: a base that is
// itself made at run time throws `InvalidArgumentException`.
void CreateDynamicDataObjectType(const Lumarin::Ref<DataTypeInfoWrapper>& wrapper,
                                 Lumarin::Ref<DynamicDataObjectType>& out);

// The values of one instance, by the index of the property. Values pass in the form of the type records
// (`typeInfo.h`). An index that is none throws `TypeMismatchException`, and so does a value that doesn't fit
// the property's type.
class DynamicDataObjectMixin {
public:
   DynamicDataObjectMixin(DynamicDataObjectType* type, int count);
   // The copy has the same values, not copies of them.
   DynamicDataObjectMixin(const DynamicDataObjectMixin& other);

   bool IsSet(int index) const;
   void Unset(int index);  // a required property keeps its value
   // Null sets the default of the property's type.
   void Set(int index, const void* value);
   // Leaves `value` alone when an optional property is unset. Any other unset property, and every array,
   // gets its default now.
   void Get(int index, void* value);

protected:
   DynamicDataObjectType* GetObjectType() const { return _type; }
   bool AreValuesEqual(const DynamicDataObjectMixin& other, bool partial) const;
   void DiffValues(const DynamicDataObjectMixin& other, const std::string& prefix,
                   PropertyDiffSet& diffSet) const;
   unsigned GetValuesSize(SizeFn sizeFn) const;

private:
   // These throw for an index that is none, and log `message`.
   void CheckIndex(int index, const char* message) const;
   DataProperty* GetProperty(int index, const char* message) const;
   void NewPropInstance(DataProperty* property, const void* value, Lumarin::Ref<Any>& out) const;

   DynamicDataObjectType* const _type;
   std::vector<Lumarin::AtomicRef<Any>> _values;  // null for what is unset; primitives in boxes
};

// What both kinds of instances have in common; Base is the generated part.
template<class Base>
class DynamicInstance : public Base, public DynamicDataObjectMixin {
public:
   using DynamicDataObjectMixin::DynamicDataObjectMixin;

   Type* _GetType() const override { return GetObjectType(); }
   DataObjectType* _GetDataType() const override { return GetObjectType(); }

   unsigned _GetSize(SizeFn sizeFn) const override {
      return Base::_GetSize(sizeFn) - sizeFn(sizeof(Base)) + sizeFn(sizeof(*this)) + GetValuesSize(sizeFn);
   }

   bool _IsEqual(Any* other, bool partial) const override {
      return Base::_IsEqual(other, partial) &&
             AreValuesEqual(*Lumarin::NarrowToType<DynamicInstance>(other), partial);
   }

   void _DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const override {
      Base::_DiffProperties(other, prefix, diffSet);
      if (DataObject::_IsEqual(other, false))  // else the whole object was reported
         DiffValues(*Lumarin::NarrowToType<DynamicInstance>(other), prefix, diffSet);
   }
};

class DynamicDataObject : public DynamicInstance<DynamicData> {
public:
   using DynamicInstance::DynamicInstance;
   Any* _Clone() const override { return new DynamicDataObject(*this); }
};

class DynamicMethodFault : public DynamicInstance<MethodFault> {
public:
   class Exception : public MethodFault::Exception {
   public:
      explicit Exception(DynamicMethodFault* fault) : MethodFault::Exception(fault) {}
      LUMARIN_EXCEPTION(Exception)
   };

   using DynamicInstance::DynamicInstance;
   Any* _Clone() const override { return new DynamicMethodFault(*this); }
   [[noreturn]] void Throw() override { throw Exception(this); }
   MethodFault::Exception* CreateException() override { return new Exception(this); }
};

// Arrays of instances say that they hold any data objects, or any faults.
template<>
inline Type* GetType<DynamicDataObject>() {
   return GetType<DataObject>();
}
template<>
inline Type* GetType<DynamicMethodFault>() {
   return GetType<MethodFault>();
}

// The value of a property of `type`, from its form in the type records; null gives the type's default. Types
// without one, `any` and those of managed objects, throw `TypeMismatchException`.
void CreateValueByKind(Type* type, const void* value, Lumarin::Ref<Any>& out);

}  // namespace Tavor
