#pragma once

#include "dataField.h"

namespace Tavor {

// A property of a data type: it binds the four functions of the type's record to one index.
class DataPropertyImpl final : public virtual DataProperty, public DataFieldImpl {
public:
   DataPropertyImpl(const PropertyTypeInfo* info, const DataTypeInfo* owner, int index)
      : DataFieldImpl(info), _owner(owner), _index(index) {}

   using DataFieldImpl::IsSet;

// The kind that the property's type must have, the C++ type, the name.
#define TAVOR_PROPERTY_ACCESSORS(kind, T, Suffix)           \
   T Get##Suffix(DataObject* object) override {             \
      return Read<T>(object, Type::kind);                   \
   }                                                        \
   void Set##Suffix(DataObject* object, T value) override { \
      Write(object, Type::kind, value);                     \
   }
   TAVOR_PROPERTY_ACCESSORS(KIND_BOOLEAN, bool, Bool)
   TAVOR_PROPERTY_ACCESSORS(KIND_BYTE, signed char, Byte)
   TAVOR_PROPERTY_ACCESSORS(KIND_SHORT, short, Short)
   TAVOR_PROPERTY_ACCESSORS(KIND_INT, int, Int)
   TAVOR_PROPERTY_ACCESSORS(KIND_LONG, long long, Long)
   TAVOR_PROPERTY_ACCESSORS(KIND_FLOAT, float, Float)
   TAVOR_PROPERTY_ACCESSORS(KIND_DOUBLE, double, Double)
   TAVOR_PROPERTY_ACCESSORS(KIND_DATE_TIME, Lumarin::System::DateTime, DateTime)
   TAVOR_PROPERTY_ACCESSORS(KIND_URI, Uri, Uri)
   TAVOR_PROPERTY_ACCESSORS(KIND_BINARY, Binary, Binary)
#undef TAVOR_PROPERTY_ACCESSORS

   std::string GetString(DataObject* object) override {
      return Read<std::string>(object, Type::KIND_STRING);
   }
   void SetString(DataObject* object, const std::string& value) override;
   std::string GetEnum(DataObject* object) override;
   void SetEnum(DataObject* object, const std::string& tag) override;
   void GetObject(DataObject* object, Lumarin::Ref<Any>& out) override;
   void SetObject(DataObject* object, Any* value) override;
   bool IsSet(DataObject* object) override;
   void Unset(DataObject* object) override;
   void GetAny(DataObject* object, Lumarin::Ref<Any>& out) override;
   void SetAny(DataObject* object, Any* value) override;

private:
   // Throws unless the property's values pass through the record's functions like those of `kind`.
   void CheckKind(Type::Kind kind);
   // Throws for a property that is no enumeration.
   EnumType* GetEnumType();

   template<class T>
   T Read(DataObject* object, Type::Kind kind) {
      CheckKind(kind);
      T value{};
      _owner->get(object, _index, &value);
      return value;
   }

   template<class T>
   void Write(DataObject* object, Type::Kind kind, T& value) {
      CheckKind(kind);
      _owner->set(object, _index, &value);
   }

   const DataTypeInfo* const _owner;           // the type that declares the property
   const int _index;                           // of the property in that type's list
   std::atomic<EnumType*> _enumType{nullptr};  // found when first asked for
};

}  // namespace Tavor
