#include <memory>

#include <lumarin/exception.h>
#include <lumarin/log.h>
#include <lumarin/panic.h>

#include <tavor/dynamicType.h>
#include <tavor/enumType.h>
#include <tavor/stub.h>
#include "dataObjectType.h"
#include "fitsType.h"
#include "kinds.h"
#include "managedObjectType.h"
#include "tavor/values/diffInternal.h"

namespace Tavor {
namespace {

using Lumarin::Service::Logger;

const char* const SOURCE = "lib/tavor/types/dynamicType";

// What every creation ends with. Types are not counted: the registered one stays.
template<class Impl, class Interface>
void Register(std::unique_ptr<Impl> type, Lumarin::Ref<Interface>& out) {
   GetTypeMap()->AddDynamicType(type.get());
   out = type.release();
}

class DynamicManagedObjectTypeImpl : public virtual DynamicManagedObjectType, public ManagedObjectTypeImpl {
public:
   explicit DynamicManagedObjectTypeImpl(const Lumarin::Ref<ManagedTypeInfoWrapper>& wrapper)
      : ManagedObjectTypeImpl(wrapper->GetManagedTypeInfo()), _wrapper(wrapper) {}

   using ManagedObjectTypeImpl::CreateStub;
   void CreateStub(const std::string& moId, StubAdapter* adapter, RequestContext* context,
                   Lumarin::Ref<Stub>& out) override;

private:
   const Lumarin::Ref<ManagedTypeInfoWrapper> _wrapper;  // holds the records that the type reads
};

class DynamicManagedObjectTypeStubImpl : public StubImpl {
public:
   DynamicManagedObjectTypeStubImpl(ManagedObjectType* type, const std::string& moId, StubAdapter* adapter,
                                    RequestContext* context)
      : StubImpl(moId, adapter, context), _type(type) {}

   Type* _GetType() override { return _type; }

private:
   ManagedObjectType* const _type;
};

void DynamicManagedObjectTypeImpl::CreateStub(const std::string& moId, StubAdapter* adapter,
                                              RequestContext* context, Lumarin::Ref<Stub>& out) {
   out = new DynamicManagedObjectTypeStubImpl(this, moId, adapter, context);
}

class DynamicEnumObjectTypeImpl : public virtual DynamicEnumObjectType, public EnumTypeImpl<int> {
public:
   explicit DynamicEnumObjectTypeImpl(const Lumarin::Ref<EnumTypeInfoWrapper>& wrapper)
      : EnumTypeImpl<int>(wrapper->GetEnumTypeInfo()), _wrapper(wrapper) {}

private:
   const Lumarin::Ref<EnumTypeInfoWrapper> _wrapper;
};

class DynamicDataObjectTypeImpl : public virtual DynamicDataObjectType, public DataObjectTypeImpl {
public:
   explicit DynamicDataObjectTypeImpl(const Lumarin::Ref<DataTypeInfoWrapper>& wrapper)
      : DataObjectTypeImpl(Complete(wrapper->GetDataTypeInfo())), _wrapper(wrapper) {
      GetDeclaredProperties(_declared);
   }

   using DataObjectTypeImpl::GetProperty;
   DataProperty* GetProperty(int index) const override {
      bool isProperty = 0 <= index && index < static_cast<int>(_declared.size());
      return isProperty ? _declared[index].Get() : nullptr;
   }

   void CreateInstance(Lumarin::Ref<Any>& out) override {
      if (IsA(GetDoType<MethodFault>()))
         out = new DynamicMethodFault(this, _wrapper->GetNumProperties());
      else
         out = new DynamicDataObject(this, _wrapper->GetNumProperties());
   }
   void CreateArrayInstance(Lumarin::Ref<DataArrayBase>& out) override {
      if (IsA(GetDoType<MethodFault>()))
         out = new DataArray<DynamicMethodFault>();
      else
         out = new DataArray<DynamicDataObject>();
   }

private:
   // Lets the record's functions reach the values of dynamic instances.
   static DataTypeInfo* Complete(DataTypeInfo* info) {
      info->get = [](DataObject* object, int index, void* out) { GetValues(object).Get(index, out); };
      info->set = [](DataObject* object, int index, void* in) { GetValues(object).Set(index, in); };
      info->isSet = [](DataObject* object, int index) { return GetValues(object).IsSet(index); };
      info->unset = [](DataObject* object, int index) { GetValues(object).Unset(index); };
      info->create = []() -> DataObject* { Lumarin::PanicNotReached(SOURCE, __LINE__); };
      info->createArray = []() -> DataArrayBase* { Lumarin::PanicNotReached(SOURCE, __LINE__); };
      return info;
   }

   static DynamicDataObjectMixin& GetValues(DataObject* object) {
      if (typeid(*object) == typeid(DynamicDataObject))  // true for most, and quick to find out
         return *static_cast<DynamicDataObject*>(object);
      if (DynamicDataObjectMixin* values = dynamic_cast<DynamicDataObjectMixin*>(object))
         return *values;
      throw Lumarin::TypeMismatchException(object->_GetType()->GetName());
   }

   const Lumarin::Ref<DataTypeInfoWrapper> _wrapper;
   Lumarin::RefVector<DataProperty> _declared;
};

// Calls `visit` with a value of the class in which values of a primitive kind pass through the type records.
template<class Visitor>
void VisitRawClass(Type::Kind kind, Visitor visit) {
   switch (kind) {
      case Type::KIND_ENUM: visit(int()); break;
      case Type::KIND_TYPE_NAME:
      case Type::KIND_METHOD_NAME:
      case Type::KIND_PROPERTY_PATH: visit(std::string()); break;
      default: VisitPrimitiveKind(kind, [&](auto row) { visit(typename decltype(row)::Value()); });
   }
}

}  // namespace

void CreateDynamicManagedObjectType(const Lumarin::Ref<ManagedTypeInfoWrapper>& wrapper,
                                    Lumarin::Ref<DynamicManagedObjectType>& out) {
   Register(std::make_unique<DynamicManagedObjectTypeImpl>(wrapper), out);
}

void CreateDynamicEnumObjectType(const Lumarin::Ref<EnumTypeInfoWrapper>& wrapper,
                                 Lumarin::Ref<DynamicEnumObjectType>& out) {
   Register(std::make_unique<DynamicEnumObjectTypeImpl>(wrapper), out);
}

void CreateDynamicDataObjectType(const Lumarin::Ref<DataTypeInfoWrapper>& wrapper,
                                 Lumarin::Ref<DynamicDataObjectType>& out) {
   auto type = std::make_unique<DynamicDataObjectTypeImpl>(wrapper);
   // Properties know their values by index alone: those of two dynamic types would share them.
   if (dynamic_cast<DynamicDataObjectType*>(type->GetBaseType()) != nullptr)
      throw Lumarin::InvalidArgumentException("dynamic base type " + type->GetBaseType()->GetName());
   Register(std::move(type), out);
}

void CreateValueByKind(Type* type, const void* value, Lumarin::Ref<Any>& out) {
   const Type::Kind kind = type->GetKind();
   if (IsPrimitiveKind(kind)) {
      VisitRawClass(kind, [&](auto raw) {
         typedef decltype(raw) T;
         out = new Primitive<T>(value == nullptr ? raw : *static_cast<const T*>(value));
      });
   } else if (kind < Type::KIND_ANY || kind > Type::KIND_ARRAY) {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error,
                  "CreateInstance Type (%1) with unknown kind (%2)", type->GetName(), static_cast<int>(kind));
      throw Lumarin::TypeMismatchException();
   } else if (value != nullptr) {
      out = *static_cast<Any* const*>(value);
   } else if (kind == Type::KIND_ARRAY) {
      Lumarin::NarrowToType<ArrayType>(type)->CreateInstance(out);
   } else {
      Lumarin::NarrowToType<DataObjectType>(type)->CreateInstance(out);
   }
}

DynamicDataObjectMixin::DynamicDataObjectMixin(DynamicDataObjectType* type, int count)
   : _type(type), _values(count) {}

DynamicDataObjectMixin::DynamicDataObjectMixin(const DynamicDataObjectMixin& other)
   : _type(other._type), _values(other._values.size()) {
   for (std::size_t i = 0; i < _values.size(); i++)
      _values[i].Exchange(other._values[i].Get());
}

void DynamicDataObjectMixin::CheckIndex(int index, const char* message) const {
   const int count = static_cast<int>(_values.size());
   if (0 <= index && index < count)
      return;
   LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error, message, index, count);
   throw Lumarin::TypeMismatchException();
}

// There is one value more than there are properties.
DataProperty* DynamicDataObjectMixin::GetProperty(int index, const char* message) const {
   CheckIndex(index, message);
   DataProperty* property = _type->GetProperty(index);
   if (property == nullptr)
      throw Lumarin::TypeMismatchException();
   return property;
}

bool DynamicDataObjectMixin::IsSet(int index) const {
   CheckIndex(index, "IsSet id (%1) out of range (%2)");
   return _values[index].Get() != nullptr;
}

void DynamicDataObjectMixin::Unset(int index) {
   if (GetProperty(index, "Unset id (%1) out of range (%2)")->IsOptional())
      _values[index].Exchange(nullptr);
}

void DynamicDataObjectMixin::Set(int index, const void* value) {
   DataProperty* property = GetProperty(index, "Set id (%1) out of range (%2)");
   Type* type = property->GetType();
   Any* old = _values[index].Get();
   // Boxes are never handed out, but a copy of this object shares them.
   if (value != nullptr && old != nullptr && IsPrimitiveKind(type->GetKind()) && old->GetRefCount() == 1)
      return VisitRawClass(type->GetKind(), [&](auto raw) {
         typedef decltype(raw) T;
         static_cast<Primitive<T>*>(old)->_value = *static_cast<const T*>(value);
      });
   Lumarin::Ref<Any> boxed;
   NewPropInstance(property, value, boxed);
   if (!IsPrimitiveKind(type->GetKind()) && boxed != nullptr && !FitsType(boxed->_GetType(), type))
      throw Lumarin::TypeMismatchException(boxed->_GetType()->GetName());
   _values[index].Exchange(boxed);
}

void DynamicDataObjectMixin::Get(int index, void* value) {
   DataProperty* property = GetProperty(index, "Get id (%1) out of range (%2)");
   Lumarin::Ref<Any> boxed = _values[index].Get();
   if (boxed == nullptr) {
      if (property->IsOptional() && !property->IsArray())
         return;
      NewPropInstance(property, nullptr, boxed);
      boxed = _values[index].InstallIfNull(boxed);
   }
   const Type::Kind kind = property->GetType()->GetKind();
   if (IsPrimitiveKind(kind))
      VisitRawClass(kind, [&](auto raw) {
         typedef decltype(raw) T;
         *static_cast<T*>(value) = Lumarin::NarrowToType<Primitive<T>>(boxed)->GetValue();
      });
   else
      *static_cast<Lumarin::Ref<Any>*>(value) = boxed;
}

void DynamicDataObjectMixin::NewPropInstance(DataProperty* property, const void* value,
                                             Lumarin::Ref<Any>& out) const {
   CreateValueByKind(property->GetType(), value, out);
}

bool DynamicDataObjectMixin::AreValuesEqual(const DynamicDataObjectMixin& other, bool partial) const {
   for (int i = 0; DataProperty* property = _type->GetProperty(i); i++)
      if (!AreEqualAnysInt(_values[i].Get(), other._values[i].Get(), GetFieldFlags(property), partial))
         return false;
   return true;
}

void DynamicDataObjectMixin::DiffValues(const DynamicDataObjectMixin& other, const std::string& prefix,
                                        PropertyDiffSet& diffSet) const {
   for (int i = 0; DataProperty* property = _type->GetProperty(i); i++)
      DiffAnyPropertiesInt(_values[i].Get(), other._values[i].Get(), prefix + "." + property->GetName(),
                           GetFieldFlags(property), diffSet);
}

unsigned DynamicDataObjectMixin::GetValuesSize(SizeFn sizeFn) const {
   unsigned size = sizeFn(static_cast<unsigned>(_values.capacity() * sizeof _values[0]));
   for (int i = 0; DataProperty* property = _type->GetProperty(i); i++)
      if (Any* value = property->IsLink() ? nullptr : _values[i].Get())
         size += value->_GetSize(sizeFn);
   return size;
}

}  // namespace Tavor
