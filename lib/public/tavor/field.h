#pragma once

// Fields: the properties of data objects and managed objects, the parameters and results of methods.
//
// A field finds its type by name when it is first asked for it. Fields are immutable otherwise, and any
// thread may use them.

#include <string>
#include <vector>

#include <lumarin/date_time.h>
#include <lumarin/object.h>

#include <tavor/Primitive.h>
#include <tavor/typeInfo.h>

namespace TAVOR_PUBLIC Tavor {

class DataField : public virtual Lumarin::Object {
public:
   // The type of the field's values: the array type for an array, the string type for a string link.
   virtual Type* GetType() = 0;
   virtual const std::string& GetName() = 0;
   virtual const std::string& GetWsdlName() = 0;
   virtual const std::string& GetPrivilegeId() = 0;
   virtual bool IsOptional() = 0;
   virtual const std::string& GetMsgIdFormat() = 0;
   // Whether the declared type is primitive, enumerations included. Of an array: its items' type.
   virtual bool IsPrimitive() = 0;
   virtual bool IsReadOnly() = 0;
   virtual bool IsLink() = 0;
   virtual bool IsStringLink() = 0;
   // The type of the objects that a string link refers to. Stops the process on any other field.
   virtual Type* GetStringLinkType() = 0;
   virtual bool IsLinkable() = 0;
   virtual bool IsArray() = 0;
   virtual bool IsList() = 0;
   virtual bool IsSet() = 0;
   virtual bool IsMap() = 0;
   virtual Version* GetVersion() = 0;
   virtual bool IsVisible(Version* version) = 0;
   virtual bool IsSecret() = 0;
};

Lumarin::Ref<DataField> CreateDataField(const PropertyTypeInfo* info);

// A property of a data type, with access to it on any object of the type.
//
// A getter or setter for another kind than the property's throws `TypeMismatchException` with the type's
// name. `GetAny` and `SetAny` serve every kind: primitives pass in boxes, an unset optional property as null.
class DataProperty : public virtual DataField {
public:
   using DataField::IsSet;

   virtual bool GetBool(DataObject* object) = 0;
   virtual void SetBool(DataObject* object, bool value) = 0;
   virtual signed char GetByte(DataObject* object) = 0;
   virtual void SetByte(DataObject* object, signed char value) = 0;
   virtual short GetShort(DataObject* object) = 0;
   virtual void SetShort(DataObject* object, short value) = 0;
   virtual int GetInt(DataObject* object) = 0;
   virtual void SetInt(DataObject* object, int value) = 0;
   virtual long long GetLong(DataObject* object) = 0;
   virtual void SetLong(DataObject* object, long long value) = 0;
   virtual float GetFloat(DataObject* object) = 0;
   virtual void SetFloat(DataObject* object, float value) = 0;
   virtual double GetDouble(DataObject* object) = 0;
   virtual void SetDouble(DataObject* object, double value) = 0;
   virtual Lumarin::System::DateTime GetDateTime(DataObject* object) = 0;
   virtual void SetDateTime(DataObject* object, Lumarin::System::DateTime value) = 0;
   virtual Uri GetUri(DataObject* object) = 0;
   virtual void SetUri(DataObject* object, Uri value) = 0;
   virtual Binary GetBinary(DataObject* object) = 0;
   virtual void SetBinary(DataObject* object, Binary value) = 0;
   // Strings, type names, method names and property paths.
   virtual std::string GetString(DataObject* object) = 0;
   virtual void SetString(DataObject* object, const std::string& value) = 0;
   // Enumerations, by their tags.
   virtual std::string GetEnum(DataObject* object) = 0;
   virtual void SetEnum(DataObject* object, const std::string& tag) = 0;
   // All that is held by reference, arrays of primitives included.
   virtual void GetObject(DataObject* object, Lumarin::Ref<Any>& out) = 0;
   virtual void SetObject(DataObject* object, Any* value) = 0;
   virtual bool IsSet(DataObject* object) = 0;
   // Throws `TypeMismatchException` for a required property.
   virtual void Unset(DataObject* object) = 0;
   virtual void GetAny(DataObject* object, Lumarin::Ref<Any>& out) = 0;
   virtual void SetAny(DataObject* object, Any* value) = 0;
};

// The text of a property that holds one primitive value or a reference to a managed object; "" for others,
// "<unset>" for an unset one. It shows secrets: not for logs.
std::string GetStringLiteral(DataProperty* property, DataObject* object);

}  // namespace Tavor
