// The objects of the inventory.
//
// Calls come on many threads at once. So each object changes under its write lock, and records there what has
// changed: that is all it takes to be watched. Values that a getter has given are replaced, never edited.

#include <atomic>

#include <lumarin/thread.h>
#include <tavor/managedObjectImpl.h>

#include <inventory.h>
#include "host.h"

using Lumarin::Ref;
using Lumarin::System::ScopedReadLock;
using Lumarin::System::ScopedWriteLock;
using Tavor::CheckedPropertyPath;
using Tavor::MoRef;

namespace {

// The kinds share one counter: after "device-1" the first task is "task-2". It is atomic because
// calls on several threads make objects.
std::string MakeId(const std::string& kind) {
   static std::atomic<int> count{0};
   return kind + "-" + std::to_string(++count);
}

// Work that goes on after the call that began it has returned. This one only pretends to do something.
class UpdateTask : public virtual Inventory::Task, public Tavor::ManagedObjectImpl {
public:
   UpdateTask() : ManagedObjectImpl(MakeId("task")) {}

   // Not stored but worked out from the percentage, so whoever changes _percent to 100 must record
   // a change of "state" too.
   State GetState() override { return GetPercent() < 100 ? State::Running : State::Done; }

   int GetPercent() override {
      ScopedReadLock lock(this);
      return _percent;
   }

   // Plans a single Step, 0.4 seconds ahead. Step calls Run again until the work is done, handing
   // `install` along each time.
   void Run(const Lumarin::Functor<void>& install) {
      Ref<Lumarin::System::ScheduledItem> timer;
      Lumarin::System::GetThreadPool()->ScheduleTimer(Lumarin::MakeFunctor(this, &UpdateTask::Step, install),
                                                      STEP_MICROSECONDS, timer);
   }

private:
   static const long long STEP_MICROSECONDS = 400000;

   void Step(const Lumarin::Functor<void>& install, Lumarin::System::ScheduledItem*) {
      // Four steps lead from 0 to 100, about 1.6 seconds in all. The tests for 100 are exact, so
      // the step size must divide it. Reading before the write lock is enough: the next Step is
      // planned only at the end of this one, so no other changes _percent in between.
      const int percent = GetPercent() + 25;
      // Comes before the percentage changes, so that a client who sees the task done finds the new
      // firmware. The task's own lock isn't held here, while `install` takes the device's.
      if (percent == 100)
         install();
      ScopedWriteLock lock(this);
      _percent = percent;
      _RecordAssign(CheckedPropertyPath("percent"));
      if (percent == 100)
         _RecordAssign(CheckedPropertyPath("state"));
      else
         Run(install);
   }

   int _percent = 0;
};

// One device and its updates, one at a time. _server and _spec are set once and read without a
// lock; the other fields change under the write lock.
class Device : public virtual Inventory::Device, public Tavor::ManagedObjectImpl {
public:
   Device(Tavor::AdapterServer* server, Inventory::DeviceSpec* spec)
      : ManagedObjectImpl(MakeId("device")), _server(server), _spec(spec) {}

   std::string GetName() override { return _spec->GetName(); }
   void GetSpec(Ref<Inventory::DeviceSpec>& result) override { result = _spec; }

   std::string GetFirmware() override {
      ScopedReadLock lock(this);
      return _firmware;
   }

   // Gives null between updates, although _lastTask still holds the finished one.
   void GetTask(Ref<MoRef>& result) override {
      ScopedReadLock lock(this);
      result = _isUpdating ? _lastTask->_GetRef() : nullptr;
   }

   void Update(const std::string& firmware, Ref<MoRef>& result) override {
      ScopedWriteLock lock(this);
      // The fault carries the running task, so the caller can follow that one instead.
      if (_isUpdating)
         throw Inventory::UpdateRunning::Exception(new Inventory::UpdateRunning(_lastTask->_GetRef()));
      // A finished task stays registered up to here, so that clients can still read its last
      // state.
      if (_lastTask != nullptr)
         _server->UnregisterManagedObject(_lastTask);
      _lastTask = new UpdateTask();
      _server->RegisterManagedObject(_lastTask);  // before anything refers to it
      // Set under the same lock that Install needs, so Install can't clear it before this call is
      // through.
      _isUpdating = true;
      _RecordAssign(CheckedPropertyPath("task"));
      _lastTask->Run(Lumarin::MakeFunctor(this, &Device::Install, firmware));
      result = _lastTask->_GetRef();
   }

private:
   // Called by the task's last Step, on a timer's thread. Clearing _isUpdating turns the property
   // "task" to null, hence the second record.
   void Install(const std::string& firmware) {
      ScopedWriteLock lock(this);
      _firmware = firmware;
      _isUpdating = false;
      _RecordAssign(CheckedPropertyPath("firmware"));
      _RecordAssign(CheckedPropertyPath("task"));
   }

   const Ref<Tavor::AdapterServer> _server;
   const Ref<Inventory::DeviceSpec> _spec;
   std::string _firmware = "1.0";
   Ref<UpdateTask> _lastTask;  // clients can ask it until the next one begins
   bool _isUpdating = false;
};

// Its id is fixed, unlike those from MakeId, because clients begin with it: they make their stub
// for "devices" without asking for a reference first.
class DeviceList : public virtual Inventory::DeviceList, public Tavor::ManagedObjectImpl {
public:
   explicit DeviceList(Tavor::AdapterServer* server) : ManagedObjectImpl("devices"), _server(server) {}

   void GetAll(Ref<Tavor::DataArray<MoRef>>& result) override {
      ScopedReadLock lock(this);
      // A new array for each call, so later additions don't change what a caller holds.
      result = new Tavor::DataArray<MoRef>();
      for (const Ref<Device>& device : _devices)
         result->Append(device->_GetRef());
   }

   void Login(const std::string& user, const std::string& password,
              const Lumarin::Optional<std::string>& language) override {
      if (!LogIn(user, password, language.IsSet() ? language.Get() : ""))
         throw Inventory::InvalidLogin::Exception(new Inventory::InvalidLogin());
   }

   void Add(Inventory::DeviceSpec* spec, Ref<MoRef>& result) override {
      // Held from the search to the end: otherwise two calls with the same name could both find it
      // free.
      ScopedWriteLock lock(this);
      for (const Ref<Device>& device : _devices)
         if (device->GetName() == spec->GetName())
            throw Inventory::NameTaken::Exception(
               new Inventory::NameTaken(spec->GetName(), device->_GetRef()));
      Ref<Device> device(new Device(_server, spec));
      _server->RegisterManagedObject(device);
      _devices.push_back(device);
      // Records the one new element, by its reference, rather than the whole list as changed.
      _RecordAdd(CheckedPropertyPath("all[]")[device->_GetRef()]);
      result = device->_GetRef();
   }

private:
   const Ref<Tavor::AdapterServer> _server;
   Lumarin::RefVector<Device> _devices;
};

}  // namespace

// Puts an empty list on the server and returns a reference to it, not the object itself.
Ref<MoRef> ServeDevices(Tavor::AdapterServer* server) {
   Ref<DeviceList> devices(new DeviceList(server));
   server->RegisterManagedObject(devices);
   return Ref<MoRef>(devices->_GetRef());
}
