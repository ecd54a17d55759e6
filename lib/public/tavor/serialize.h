#pragma once

// One-way walks over values: the written forms and their readers.
//
// A walker knows the type system, a visitor knows a format. When writing, the walker turns a value into an
// ordered sequence of calls, and the visitor renders them; when reading, the walker asks for one piece after
// the other, and the visitor takes them from its text. Both walk on the calling thread and take no lock: the
// caller keeps the value unchanged meanwhile.

#include <list>
#include <string>
#include <utility>

#include <lumarin/date_time.h>
#include <lumarin/object.h>

#include <tavor/Primitive.h>

namespace TAVOR_PUBLIC Tavor {

class DataField;
class DataObject;
class DataProperty;
class MethodFault;
class MoRef;
class Version;

// Where a visited value sits. Visitors get a pointer to one, valid for the call; null stands for the root
// value.
struct Field {
   DataField* _field;  // null for the elements of a root array
   int _arrayIndex;    // -1 outside an array
};

// Receives a value as calls. Each begin is followed by its end; the whole walk stands between `Begin` and
// `End`.
class SerializationVisitor : public virtual Lumarin::Object {
public:
   // Returns the version to write for: what it doesn't know is left out. Null writes everything.
   virtual Version* Begin(Field* field, Any* value) = 0;
   virtual void End(Field* field) = 0;
   virtual void BeginDataObject(Field* field, Any* object) = 0;
   virtual void EndDataObject(Field* field) = 0;
   virtual void BeginArray(Field* field, Any* array) = 0;
   virtual void EndArray(Field* field) = 0;
   virtual void BeginFault(Field* field, MethodFault* fault) = 0;
   virtual void EndFault(Field* field) = 0;

   virtual void BoolValue(Field* field, bool value) = 0;
   virtual void ByteValue(Field* field, signed char value) = 0;
   virtual void ShortValue(Field* field, short value) = 0;
   virtual void IntValue(Field* field, int value) = 0;
   virtual void LongValue(Field* field, long long value) = 0;
   virtual void FloatValue(Field* field, float value) = 0;
   virtual void DoubleValue(Field* field, double value) = 0;
   virtual void StringValue(Field* field, const std::string& value) = 0;
   virtual void DateTimeValue(Field* field, Lumarin::System::DateTime& value) = 0;
   virtual void UriValue(Field* field, const Uri& value) = 0;
   virtual void BinaryValue(Field* field, const Binary& value) = 0;
   virtual void MoRefValue(Field* field, MoRef* value) = 0;
   virtual void LinkValue(Field* field, const std::string& key) = 0;  // a data object in a link field
   virtual void EnumValue(Field* field, EnumType* type, const std::string& tag) = 0;
   virtual void PropertyPathValue(Field* field, const PropertyPath& value) = 0;
   virtual void TypeNameValue(Field* field, const TypeName& value) = 0;
   virtual void MethodNameValue(Field* field, const MethodName& value) = 0;
   // An unset optional property, or a null element.
   virtual void UnsetValue(Field* field) = 0;
};

// Options of a writing walk.
enum SerializationFlag {
   F_FAULT_MSG = 1,      // a fault's message text is visited too, last, as a string field "msg"
   F_REQUIRE_ARRAYS = 2  // a required array that is unset is an error, like any other required property
};

// Walks a whole value, or one value of a field. Null makes no call at all. A required property without a
// value throws `NotInitializedException`, a value that holds itself other than by a link
// `InvalidArgumentException`; the visitor has had the calls up to there.
void SerializeObj(Any* value, SerializationVisitor* visitor, unsigned flags);
void SerializeDataField(DataField* field, Any* value, SerializationVisitor* visitor, unsigned flags);

// Hands out a value on request. What is absent is no error here: the walker decides what it means. A value
// operation that finds nothing answers false and leaves its output alone.
class DeserializationVistor : public virtual Lumarin::Object {
public:
   // The type of the root value, null for none, and the version of the data, if that is told.
   virtual Type* Begin(Lumarin::Ref<Version>& version) = 0;
   virtual void End() = 0;
   // The dynamic type of what stands here; null when nothing does. The matching end is called all the same.
   virtual Type* BeginDataObject(Field* field) = 0;
   virtual void EndDataObject(Field* field) = 0;
   virtual int BeginArray(Field* field) = 0;  // the number of elements; 0 or less for none
   virtual void EndArray(Field* field) = 0;
   virtual Type* BeginAny(Field* field) = 0;
   virtual void EndAny(Field* field) = 0;
   virtual Type* BeginFault(Field* field, std::string& message) = 0;
   virtual void EndFault(Field* field) = 0;

   virtual bool BoolValue(Field* field, bool& value) = 0;
   virtual bool ByteValue(Field* field, signed char& value) = 0;
   virtual bool ShortValue(Field* field, short& value) = 0;
   virtual bool IntValue(Field* field, int& value) = 0;
   virtual bool LongValue(Field* field, long long& value) = 0;
   virtual bool FloatValue(Field* field, float& value) = 0;
   virtual bool DoubleValue(Field* field, double& value) = 0;
   virtual bool StringValue(Field* field, std::string& value) = 0;
   virtual bool DateTimeValue(Field* field, Lumarin::System::DateTime& value) = 0;
   virtual bool UriValue(Field* field, Uri& value) = 0;
   virtual bool BinaryValue(Field* field, Binary& value) = 0;
   virtual bool MoRefValue(Field* field, Lumarin::Ref<MoRef>& value) = 0;
   virtual bool LinkValue(Field* field, std::string& key) = 0;
   virtual bool EnumValue(Field* field, std::string& tag) = 0;
   virtual bool PropertyPathValue(Field* field, PropertyPath& value) = 0;
   virtual bool TypeNameValue(Field* field, TypeName& value) = 0;
   virtual bool MethodNameValue(Field* field, MethodName& value) = 0;
};

// Required properties that the data could not have, since its version doesn't know them, with the objects
// that lack them.
typedef std::list<std::pair<DataProperty*, Lumarin::Ref<DataObject>>> MissingFields;

// Reads one value. The second form appends to `missing`. After an exception `result` is not to be used.
void DeserializeObj(DeserializationVistor* visitor, Lumarin::Ref<Any>& result);
void DeserializeObj(DeserializationVistor* visitor, MissingFields& missing, Lumarin::Ref<Any>& result);

}  // namespace Tavor
