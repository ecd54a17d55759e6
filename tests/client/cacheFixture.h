#pragma once

#include <gmock/gmock.h>

#include <tavor/printValue.h>

#include "support/capturedLog.h"
#include "updates.h"

typedef Tavor::Core::InvalidProperty::Exception InvalidProperty;

inline std::string Show(const Tavor::Any* value) {
   return Lumarin::PrintFormatter::PrintToString(Tavor::PrintValue(value));
}

// A property cache that knows one device.
class Cache : public testing::Test {
protected:
   Cache() { Restart(false); }

   void Restart(bool coarse) {
      Tavor::CreatePropertyCache(coarse, _cache);
      Apply({Assign("config", NewConfig()), Assign("firmware", "4.2")});
   }

   // What is left of the changes, as "op path".
   std::vector<std::string> Apply(const Lumarin::RefVector<Change>& changes) {
      _batch = Tavor::NewDataArray(NewUpdate("device-7", changes));
      _cache->ApplyUpdates(_batch);
      return GetChangesLeft();
   }

   std::vector<std::string> GetChangesLeft() {
      std::vector<std::string> left;
      Tavor::DataArray<Change>* changes = _batch->GetAt(0)->GetChangeSet();
      for (int i = 0; i < changes->GetLength(); i++)
         left.push_back(
            Tavor::GetEnumType<Change::Op>()->EnumToString(Tavor::Box(changes->GetAt(i)->GetOp())) + " " +
            changes->GetAt(i)->GetName());
      return left;
   }

   Lumarin::Ref<Tavor::Any> Get(const std::string& property, const std::string& id = "device-7") {
      Lumarin::Ref<Tavor::Any> value = Tavor::Box("not touched");
      _cache->GetAnyProperty(id, property, value);
      return value;
   }

   void AddFilter(Lumarin::Functor<void, Tavor::Any*> filter) { _cache->AddFilter(filter); }

   Lumarin::Ref<Tavor::PropertyCache> _cache;
   Batch _batch;
   CapturedLog _log;
};
