#include "dataProperty.h"

#include <locale>
#include <sstream>

#include <lumarin/exception.h>

#include "kinds.h"

namespace Tavor {

namespace {

// The kind whose C++ type a record's functions use for values of `kind`: all texts pass as a `std::string`,
// all that is held by reference as an `Any`.
Type::Kind GetAccessorKind(Type::Kind kind) {
   switch (kind) {
      case Type::KIND_TYPE_NAME:
      case Type::KIND_METHOD_NAME:
      case Type::KIND_PROPERTY_PATH: return Type::KIND_STRING;
      default: return IsPrimitiveKind(kind) ? kind : Type::KIND_ANY;
   }
}

}  // namespace

void DataPropertyImpl::CheckKind(Type::Kind kind) {
   Type* type = DataFieldImpl::GetType();
   if (GetAccessorKind(type->GetKind()) != kind)
      throw Lumarin::TypeMismatchException(type->GetName());
}

void DataPropertyImpl::SetString(DataObject* object, const std::string& value) {
   Write(object, Type::KIND_STRING, const_cast<std::string&>(value));  // which is only read
}

EnumType* DataPropertyImpl::GetEnumType() {
   EnumType* type = _enumType.load(std::memory_order_acquire);
   if (type == nullptr) {
      type = Lumarin::NarrowToType<EnumType>(GetType());
      _enumType.store(type, std::memory_order_release);
   }
   return type;
}

std::string DataPropertyImpl::GetEnum(DataObject* object) {
   EnumType* type = GetEnumType();
   return type->GetTag(Read<int>(object, Type::KIND_ENUM));
}

void DataPropertyImpl::SetEnum(DataObject* object, const std::string& tag) {
   int value = GetEnumType()->GetValue(tag);
   Write(object, Type::KIND_ENUM, value);
}

void DataPropertyImpl::GetObject(DataObject* object, Lumarin::Ref<Any>& out) {
   CheckKind(Type::KIND_ANY);
   Lumarin::Ref<Any> value;  // stays null where a dynamic object has none
   _owner->get(object, _index, &value);
   out = std::move(value);
}

void DataPropertyImpl::SetObject(DataObject* object, Any* value) {
   Write(object, Type::KIND_ANY, value);
}

bool DataPropertyImpl::IsSet(DataObject* object) {
   return _owner->isSet(object, _index);
}

void DataPropertyImpl::Unset(DataObject* object) {
   if (!IsOptional())
      throw Lumarin::TypeMismatchException("Non-optional data field is unset: " + GetName() + ", " +
                                           object->_GetDataType()->GetName());
   _owner->unset(object, _index);
}

void DataPropertyImpl::GetAny(DataObject* object, Lumarin::Ref<Any>& out) {
   if (IsOptional() && !IsSet(object)) {
      out = nullptr;
      return;
   }
   const Type::Kind kind = GetType()->GetKind();
   if (!IsPrimitiveKind(kind))
      GetObject(object, out);
   else if (kind == Type::KIND_ENUM)
      GetEnumType()->StringToEnum(GetEnum(object), out);
   else
      VisitPrimitiveKind(kind, [&](auto row) {
         typedef typename decltype(row)::Value Value;
         out = new Primitive<Value>(Value(row.Get(this, object)));
      });
}

void DataPropertyImpl::SetAny(DataObject* object, Any* value) {
   const Type::Kind kind = GetType()->GetKind();
   if (value == nullptr && IsOptional())
      Unset(object);
   else if (kind == Type::KIND_ANY)
      SetObject(object, value);
   else if (value == nullptr)
      throw Lumarin::TypeMismatchException();
   else if (kind == Type::KIND_ENUM)
      SetEnum(object, GetEnumType()->EnumToString(value));
   else if (IsPrimitiveKind(kind))
      VisitPrimitiveKind(kind, [&](auto row) {
         row.Set(this, object,
                 Lumarin::NarrowToType<Primitive<typename decltype(row)::Value>>(value)->GetValue());
      });
   else if (value->_GetType()->GetKind() != kind)
      throw Lumarin::TypeMismatchException();
   else
      SetObject(object, value);
}

namespace {

template<class T>
void WriteLiteral(const T& value, std::ostream& out) {
   out << value;
}

void WriteLiteral(const Lumarin::System::DateTime& value, std::ostream& out) {
   out << value.ToShortString();
}

void WriteLiteral(const Binary&, std::ostream&) {}

}  // namespace

std::string GetStringLiteral(DataProperty* property, DataObject* object) {
   if (property->IsOptional() && !property->IsSet(object))
      return "<unset>";
   const Type::Kind kind = property->GetType()->GetKind();
   std::ostringstream out;
   out.imbue(std::locale::classic());  // whatever the host has set
   if (kind == Type::KIND_ENUM) {
      out << property->GetEnum(object);
   } else if (IsPrimitiveKind(kind)) {
      VisitPrimitiveKind(kind, [&](auto row) { WriteLiteral(row.Get(property, object), out); });
   } else if (kind == Type::KIND_MANAGED_OBJECT) {
      Lumarin::Ref<Any> reference;
      property->GetAny(object, reference);
      if (reference != nullptr)
         out << reference->ToString();
   }
   return out.str();
}

}  // namespace Tavor
