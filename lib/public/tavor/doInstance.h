#pragma once

// Data objects of types that a program knows by name only.

#include <string>

#include <tavor/array.h>
#include <tavor/field.h>

namespace TAVOR_PUBLIC Tavor {

// Reads and writes the properties of one data object by name.
//
//    Lumarin::Ref<DoInstance> device(new DoInstance("acme.Device"));
//    device->Set("name", "switch-7");
//
// An operation that doesn't fit the object gives false, with a line in the log. It has no lock: threads that
// share the object take turns.
class DoInstance : public Lumarin::ObjectImpl {
public:
   explicit DoInstance(DataObject* object);
   // A new object. Throws `TypeMismatchException` when no data type has that name.
   explicit DoInstance(const std::string& typeName);

   bool Get(const std::string& name, std::string& value);
   bool Set(const std::string& name, const std::string& value);
   bool GetBool(const std::string& name, bool& value);
   bool SetBool(const std::string& name, bool value);
   bool Get(const std::string& name, Lumarin::Ref<Any>& value);
   bool Set(const std::string& name, Any* value);

private:
   template<class Access>
   bool AccessProperty(const std::string& name, const char* missingMessage, Access access);

   const Lumarin::Ref<DataObject> _obj;
   DataObjectType* const _type;
};

// The default value of a type: 0, "", false, or a new object or array. Throws `TypeMismatchException` for an
// unknown name, and for types without a default.
void CreateAnyInstance(const std::string& typeName, Lumarin::Ref<Any>& out);

// An empty array; the name ends with "[]". Throws `TypeMismatchException` for arrays of primitive values.
void CreateDoArrayInstance(const std::string& typeName, Lumarin::Ref<DataArrayBase>& out);

}  // namespace Tavor
