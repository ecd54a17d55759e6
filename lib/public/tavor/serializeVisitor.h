#pragma once

// Two-way walks over values: one visitor both writes a form and reads it back.
//
// When writing, the visitor consumes what it is given. When reading, the walker makes the same calls, and the
// visitor fills in what is stored: the type of a value, the length of an array, a primitive value, and
// through `set` whether there is a value at all. `Begin` tells the direction.

#include <string>

#include <lumarin/date_time.h>

#include <tavor/Primitive.h>
#include <tavor/serialize.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedMethod;
class StubAdapter;

// Where a value sits. Valid for the call.
class Referrer {
public:
   enum Kind {
      ANONYMOUS = 0,  // the root value, or the value that an any holds
      ARRAY = 1,      // an element
      STRUCTURE = 2   // a field of a data object
   };

   Referrer() : _type(ANONYMOUS), _index(-1) {}
   explicit Referrer(int index) : _type(ARRAY), _index(index) {}
   explicit Referrer(const std::string& name) : _type(STRUCTURE), _name(name), _index(-1) {}

   Kind GetKind() const { return _type; }
   int GetIndex() const { return _index; }
   // Stops the process when this is no field.
   const std::string& GetName() const;

private:
   const Kind _type;
   const std::string _name;
   const int _index;
};

class SerializeVisitor {
public:
   virtual ~SerializeVisitor() {}
   virtual void Begin(bool serialize, Type** type, bool& set) = 0;
   virtual void End(bool serialize, Type* type) = 0;
   virtual void BeginDataObject(Referrer* referrer, DataObjectType** type, bool& set) = 0;
   virtual void EndDataObject(Referrer* referrer, DataObjectType* type) = 0;
   virtual void BeginArray(Referrer* referrer, Type* itemType, int& length) = 0;
   virtual void EndArray(Referrer* referrer, Type* itemType) = 0;
   virtual void BeginAny(Referrer* referrer, Type** type, bool& set) = 0;
   virtual void EndAny(Referrer* referrer, Type* type) = 0;

   // Type names, method names, property paths and the tags of enumerations pass as strings.
   virtual void Value(Referrer* referrer, bool& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, signed char& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, short& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, int& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, long long& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, float& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, double& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, std::string& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, Lumarin::System::DateTime& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, Uri& value, bool& set) = 0;
   virtual void Value(Referrer* referrer, Binary& value, bool& set) = 0;
   // A reference to a managed object.
   virtual void Value(Referrer* referrer, std::string& typeName, std::string& moId, bool& set) = 0;
   virtual void ValueLink(Referrer* referrer, std::string& typeName, std::string& key, bool& set) = 0;
   virtual void ValueSecret(Referrer* referrer, std::string& value, bool& set) = 0;
};

// Writes a value for a version; null knows everything. With flag 1, a required array that is unset is passed
// over instead of throwing `NotInitializedException`.
//
// What could not be read back throws `InvalidArgumentException`: more than 200 levels, or 10,000,000 items in
// an array. It is `NotInitializedException` for more than 100,000 null items, and for a `linkable` object
// whose key is unset or empty, which flag 1 passes over too.
//
// A `link` is written as the object that it leads to, with all that this links to. So links must not lead
// round in a circle, nor to more text than 200 MB and four times the memory of the value.
void SerializeObject(Any* value, SerializeVisitor* visitor, Version* version, int flags);
void SerializeObject(Any* value, SerializeVisitor* visitor, Version* version);

// Fills in what a result lacks because the other side speaks an older version. Hosts implement it.
class ResultFilter : public virtual Lumarin::Object {
public:
   // At a client's call, with the method, its result and the adapter that made the call; else these are null.
   virtual void FilterResult(ManagedMethod* method, Any* result, MissingFields& missing,
                             StubAdapter* adapter) = 0;
};

// Reads a value that was written for `version`. An object that stood in several places, as `linkable` or by
// links, is one again, and so are equal ones. But what an `any` holds has objects of its own: links into it
// or out of it lead to equal ones. In there, also in further `any`s, equal objects in two `linkable` places
// stay two, and links lead where they lead over SOAP if each object in the `any` has a key of its own.
//
// The filter, which may be null, is called when required properties are missing because of the version.
// Throws on anything that doesn't fit; `result` is not to be used then.
void DeserializeObject(Lumarin::Ref<Any>& result, SerializeVisitor* visitor, ResultFilter* filter,
                       Version* version);

}  // namespace Tavor
