#pragma once

// The base of the objects that a host serves: clients can call them, read their properties and watch them.
//
// Derive from the generated interface and from `ManagedObjectImpl`, write the getters, and record changes:
//
//    class Device : public virtual Inventory::Device, public Tavor::ManagedObjectImpl {
//    public:
//       explicit Device(const std::string& id) : ManagedObjectImpl(id) {}
//
//       std::string GetFirmware() override {
//          ScopedReadLock lock(this);
//          return _firmware;
//       }
//       void Install(const std::string& firmware) {
//          ScopedWriteLock lock(this);
//          _firmware = firmware;
//          _RecordAssign(CheckedPropertyPath("firmware"));
//       }
//       void Configure(Inventory::DeviceSpec* spec) {
//          ScopedWriteLock lock(this);
//          Ref<Inventory::DeviceSpec> old = std::exchange(_spec, spec);
//          _RecordPropertyChange("spec", old, spec);   // finds out which parts differ
//       }
//       ...
//
// For one item of a long array, say what happened and spare the comparison:
//
//    _RecordAdd(CheckedPropertyPath("all[]")[device->_GetRef()]);
//
// Objects are made by `new`, and held by `Ref`.
//
// What keeps the clients' pictures right:
//
// - Change, then record, under one hold of the write lock. The other way round, a reader takes the old value
//   for the new one and never asks again.
// - Replace values, don't edit them. What a getter returns is sent long after the lock is gone, and nothing
//   copies it. To change a field or an array, make a new value and put that in the old one's place.
// - A getter takes the read lock, since clients also call it by itself. It never takes the write lock: for a
//   watcher it runs with the read lock held already, and that would stop the process.
// - News goes out when the thread that changed something holds no object's lock any more. A loop over many
//   devices that holds their list's lock delays all its news to its end.
// - Record paths that exist: `CheckedPropertyPath` checks only the form, and nobody ever hears of "frimware".
// - Objects may come and go (`RegisterManagedObject`, `UnregisterManagedObject`) at any time, also under an
//   id that another one had, and before or after others refer to them. Whoever watches is told.
// - Refer to an object by its own `_GetRef()`. A client's reference may name a wrong type, and then it leads
//   nowhere.
//
// Settings, read once:
//
//    propertyProvider/lockWaitWarningThresholdUS    10000000   a reader that waits longer is logged
//    propertyProvider/propFetchWarningThresholdUS   10000000   so is a getter that takes longer
//    lumarin/extendedPropStats                      false      publishes the time that each property takes

#include <memory>
#include <string>

#include <lumarin/lock.h>

#include <tavor/diff.h>
#include <tavor/journalCore.h>
#include <tavor/managedObject.h>
#include <tavor/managedType.h>
#include <tavor/propertyProvider.h>

namespace Tavor {
class PropertyReader;
}

namespace TAVOR_PUBLIC Tavor {

// The properties' half of a served object, for a class that brings its lock and its way of invoking itself.
//
// A `deferred` object collects what is recorded until its write lock is released, then calls the getters of
// the changed properties once and keeps their values. All watchers are served from these, without the
// object's lock. That suits objects whose lock is held for long. Its getters must not depend on the caller,
// and what is not recorded, nobody sees.
class PropertyProviderMixin : public virtual PropertyProvider,
                              public virtual ManagedObject,
                              public virtual Lumarin::System::RWLockableNotifiedObject {
public:
   explicit PropertyProviderMixin(const std::string& moId, bool deferred = false);
   explicit PropertyProviderMixin(const char* moId, bool deferred = false);  // or a literal would be a bool
   explicit PropertyProviderMixin(bool deferred = false);                    // the id is a new UUID
   PropertyProviderMixin(const PropertyProviderMixin&) = delete;

   void _RegisterChangeListener(ChangeListener* listener, const PropertySet& properties) override;
   void _UnregisterChangeListener(ChangeListener* listener) override;
   void _RetrieveContents(const PropertySet& properties,
                          Lumarin::Ref<Core::PropertyCollector::ObjectContent>& out) override;
   long long _GetChanges(long long since, const PropertySet& properties, bool nested, bool partial,
                         Lumarin::Ref<DataArray<Core::PropertyCollector::Change>>& changes,
                         Lumarin::Ref<DataArray<Core::PropertyCollector::MissingProperty>>& missing) override;
   bool _HasChanges(long long since, const PropertySet& properties) override;
   bool _FetchPropertyPath(const PropertyPath& path, Lumarin::Ref<Any>& out) override;
   void _FetchProperty(ManagedProperty* property, Lumarin::Ref<Any>& out) override;
   void _GetStats(Lumarin::PerfCounter::LwStatsBuilder& builder) override;

   // Not from the constructor of a class whose subclass has another managed type: the first call decides.
   MoRef* _GetRef() override;
   // A class that overrides one of these two calls it as well.
   void _Unregistered() override;
   void BeforeWriteLockRelease() override;

   // The value at the path was replaced. This is also the way to tell that a property was set or unset.
   void _RecordAssign(const CheckedPropertyPath& path);
   // The item that the path names came into its array, or left it.
   void _RecordAdd(const CheckedPropertyPath& path);
   void _RecordRemove(const CheckedPropertyPath& path);

   // Compare two values and record where they differ; false when nowhere. They are values of the property, or
   // of the part of it that `at` or `path` names. `diffs`, if given, gets the differences. A property that
   // the object's type doesn't have stops the process.
   bool _RecordPropertyChange(ManagedProperty* property, Any* oldValue, Any* newValue,
                              const PropertyPath* at = nullptr, PropertyDiffSet* diffs = nullptr);
   bool _RecordPropertyChange(const std::string& name, Any* oldValue, Any* newValue,
                              const PropertyPath* at = nullptr, PropertyDiffSet* diffs = nullptr);
   bool _RecordPropertyChange(const CheckedPropertyPath& path, Any* oldValue, Any* newValue,
                              PropertyDiffSet* diffs = nullptr);

protected:
   virtual ~PropertyProviderMixin();

   // Where all recording ends up.
   virtual void _RecordOpInt(PropertyJournal::OpType op, const PropertyPath& path);

private:
   struct PendingChanges;

   void FinishReading(PropertyReader& reader);
   bool MayKeepValues() const;

   Detail::JournalCore _journal;
   Lumarin::AtomicRef<MoRef> _moRef;    // made on first use, since a constructor can't ask for the type
   std::unique_ptr<std::string> _moId;  // until then
   // Only of a deferred object; guarded by its write lock.
   const std::unique_ptr<PendingChanges> _pendingChanges;
};

// The same for objects whose type is made at run time.
class DynamicPropertyProviderMixin : public PropertyProviderMixin, public virtual DynamicPropertyProvider {
public:
   using PropertyProviderMixin::PropertyProviderMixin;

   void _UncheckedRecordAssign(const PropertyPath& path) override;
   void _UncheckedRecordAdd(const PropertyPath& path) override;
   void _UncheckedRecordRemove(const PropertyPath& path) override;
};

// Made with an id, or without one for a new UUID, and optionally `deferred`.
class ManagedObjectImpl : public PropertyProviderMixin,
                          public InvokeMixin,
                          public Lumarin::System::RWLockableObjectImpl {
public:
   using PropertyProviderMixin::PropertyProviderMixin;
};

}  // namespace Tavor
