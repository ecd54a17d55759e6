#pragma once

// Managed objects whose properties can be read one by one, and watched.
//
// This is the side that watchers see. Hosts get all of it by deriving from `ManagedObjectImpl`
// (managedObjectImpl.h).

#include <set>

#include <lumarin/lock.h>
#include <lumarin/object.h>
#include <lumarin/stats.h>
#include <boost/unordered_set.hpp>

#include <qadel/core/propertyCollector.h>
#include <tavor/array.h>
#include <tavor/propertyPath.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedProperty;

typedef std::set<PropertyPath> PropertySet;

// Is told that objects have changed, on the thread that changed them, when the change can be asked for. It
// notes that and returns: the caller may hold the object's write lock. A call that was on its way may still
// arrive after the listener has unregistered.
class ChangeListener : public virtual Lumarin::Object {
public:
   // `destroyed` tells that the object left its server and dropped all its listeners.
   virtual void NotifyChange(MoRef* object, bool destroyed) = 0;
   virtual void NotifyMultiChange(const boost::unordered_set<Lumarin::Ref<MoRef>>& objects) = 0;
};

// Any thread may call it.
//
// `_RetrieveContents`, `_GetChanges` and `_FetchPropertyPath` read for the caller of the thread's current
// activation, which must be there: the adapter server's validators and filters see each property as a call of
// its getter. In the first two, a path that can't or may not be read becomes a `MissingProperty` and never
// fails the others.
class PropertyProvider : public virtual Lumarin::Object {
public:
   // The listener hears of every change in the top-level properties that `properties` begin with. The caller
   // keeps that set as it is until it has unregistered the listener. Registering again replaces the set.
   virtual void _RegisterChangeListener(ChangeListener* listener, const PropertySet& properties) = 0;
   virtual void _UnregisterChangeListener(ChangeListener* listener) = 0;

   // The values of one moment. Both arrays of `out` are set; a path without a value is in neither.
   virtual void _RetrieveContents(const PropertySet& properties,
                                  Lumarin::Ref<Core::PropertyCollector::ObjectContent>& out) = 0;

   // What changed in `properties`, which is not empty, since a version of the object; since 0, everything.
   // Returns the version to ask with next time. If that is `since`, there is nothing to tell and the two
   // arrays are left alone; else both are replaced. An object remembers changes only while it has a listener.
   // `nested` says that some of the paths lie below others. With `partial`, changes below a path are told one
   // by one, and not as a new value of the whole: unless the caller gets another value than the object has,
   // or links are involved.
   virtual long long _GetChanges(
      long long since, const PropertySet& properties, bool nested, bool partial,
      Lumarin::Ref<DataArray<Core::PropertyCollector::Change>>& changes,
      Lumarin::Ref<DataArray<Core::PropertyCollector::MissingProperty>>& missing) = 0;
   // Cheap, and errs on the side of true.
   virtual bool _HasChanges(long long since, const PropertySet& properties) = 0;

   // The value at a path of any depth. False when the path leads through an unset value or names an item that
   // is not there. Throws the InvalidProperty fault for a path that doesn't fit, and what the getter or a
   // validator raises.
   virtual bool _FetchPropertyPath(const PropertyPath& path, Lumarin::Ref<Any>& out) = 0;
   // The value of a property, null when it is unset. For the host's own use: it passes no validator or
   // filter.
   virtual void _FetchProperty(ManagedProperty* property, Lumarin::Ref<Any>& out) = 0;

   virtual void _GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) = 0;
};

// Recording for objects whose type is made at run time, and whose paths therefore come as plain text.
class DynamicPropertyProvider : public virtual Lumarin::System::RWLockableObject {
public:
   virtual void _UncheckedRecordAssign(const PropertyPath& path) = 0;
   virtual void _UncheckedRecordAdd(const PropertyPath& path) = 0;
   virtual void _UncheckedRecordRemove(const PropertyPath& path) = 0;
};

}  // namespace Tavor
