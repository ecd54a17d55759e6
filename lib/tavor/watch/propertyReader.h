#pragma once

// Reads properties of one served object for one query.
//
// A query adds a record for each value that it needs, takes what the journal has kept, and has the rest read
// under the object's lock. Then, without the lock, the records pass the server's validators and filters. What
// goes wrong with one record becomes its fault and leaves the others alone.

#include <optional>
#include <string>
#include <utility>

#include <lumarin/lock.h>
#include <boost/container/small_vector.hpp>

#include <tavor/managedObjectImpl.h>
#include <tavor/server.h>
#include "settings.h"

namespace Tavor {

// The reading of one top-level property, for one path or for several.
struct PropInfo {
   ManagedProperty* property = nullptr;  // null, with a fault, when the object has no such property
   Lumarin::Ref<Any> value;
   Lumarin::Ref<MethodFault> fault;
   int changes = 0;  // how many of them lie in it, where changes are asked for
   bool isFetched = false;
   bool isValidated = false;
   bool isFiltered = false;  // a response filter gave another value
};

class PropertyReader {
public:
   typedef boost::container::small_vector<PropInfo, 8> Records;

   explicit PropertyReader(PropertyProviderMixin* object) : _object(object), _reference(object->_GetRef()) {}

   // Takes the object's read lock. A long wait is logged under the name of the `operation`.
   void Lock(const char* operation);
   bool IsLocked() const { return _lock.has_value(); }
   void Unlock() { _lock.reset(); }

   // Calls the getter, and lets through what it throws. A slow one is logged.
   void CallGetter(ManagedProperty* property, Lumarin::Ref<Any>& out);

   Records& GetRecords() { return _records; }
   // Adds a record for the property that the path begins with. False when `kept` doesn't have its value.
   bool Add(const PropertyPath& path, const PropValueSet& kept);
   // Reads what was not kept, each property once. `read`, if given, gets the values; never a fault, which may
   // be this caller's alone.
   void FetchPropertyValues(PropValueSet* read);
   // As calls of the getters by the caller of the current activation, one for each property: a caller that
   // asks for several paths in it sees all or none.
   void ValidateAndFilterProperties();
   // The same for one value; throws what a validator or a filter raises.
   void ValidateAndFilter(ManagedProperty* property, Lumarin::Ref<Any>& value);

private:
   void Fetch(PropInfo& record);

   PropertyProviderMixin* const _object;
   MoRef* const _reference;
   const PropertyProviderSetting& _setting = GetPropertyProviderSetting();
   std::optional<Lumarin::System::ScopedReadLock> _lock;
   Records _records;
};

// While it lives, notes the properties of which response filters gave this thread other values than the
// object has. Later parts of these are no parts of what the caller got.
class FilteredProperties {
public:
   FilteredProperties() : _outer(std::exchange(_current, this)) {}
   FilteredProperties(const FilteredProperties&) = delete;
   ~FilteredProperties() { _current = _outer; }

   static void Note(ManagedProperty* property) {
      if (_current)
         _current->names.insert(property->GetName());
   }

   PropertySet names;

private:
   static thread_local FilteredProperties* _current;
   FilteredProperties* const _outer;
};

// The fault that a kept value stands for.
MethodFault* GetKeptFault(const PropValue& kept);

// The text of the exception being handled, whatever it is.
std::string DescribeCurrentException(const char* unknown = "unknown exception");

// Logs the exception being handled, and gives the fault that a client sees in the property's place.
Lumarin::Ref<MethodFault> ReportReadFailure(ManagedProperty* property);

}  // namespace Tavor
