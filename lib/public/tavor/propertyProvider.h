#pragma once

// Managed objects whose properties can be read one by one, and watched.

#include <set>

#include <lumarin/object.h>
#include <lumarin/stats.h>
#include <boost/unordered_set.hpp>

#include <qadel/core/propertyCollector.h>
#include <tavor/array.h>
#include <tavor/propertyPath.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedProperty;

typedef std::set<PropertyPath> PropertySet;

// Is told that objects have changed. It records that and returns: the caller holds locks of the object.
class ChangeListener : public virtual Lumarin::Object {
public:
   // `destroyed` tells that the object left its server; no more calls come for it.
   virtual void NotifyChange(MoRef* object, bool destroyed) = 0;
   virtual void NotifyMultiChange(const boost::unordered_set<Lumarin::Ref<MoRef>>& objects) = 0;
};

class PropertyProvider : public virtual Lumarin::Object {
public:
   // The caller keeps `properties` as they are until it unregisters the listener.
   virtual void _RegisterChangeListener(ChangeListener* listener, const PropertySet& properties) = 0;
   virtual void _UnregisterChangeListener(ChangeListener* listener) = 0;
   virtual void _RetrieveContents(const PropertySet& properties,
                                  Lumarin::Ref<Core::PropertyCollector::ObjectContent>& out) = 0;
   // What changed since a version of the object; returns the version that the answer is for.
   virtual long long _GetChanges(
      long long since, const PropertySet& properties, bool nested, bool partial,
      Lumarin::Ref<DataArray<Core::PropertyCollector::Change>>& changes,
      Lumarin::Ref<DataArray<Core::PropertyCollector::MissingProperty>>& missing) = 0;
   virtual bool _HasChanges(long long since, const PropertySet& properties) = 0;
   // The value at a path of any depth.
   virtual void _FetchPropertyPath(const PropertyPath& path, Lumarin::Ref<Any>& out) = 0;
   virtual void _FetchProperty(ManagedProperty* property, Lumarin::Ref<Any>& out) = 0;
   virtual void _GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) = 0;
};

}  // namespace Tavor
