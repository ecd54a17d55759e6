// The property cache: reading against fetching, applying against comparing, and large against small.

#include "client/clients.h"
#include "client/updates.h"
#include "compare.h"

using Lumarin::Ref;
using namespace Tavor;

namespace {

Rack::Counters* NewCounters(int load) {
   return new Rack::Counters(1, 2, 3, 4, 5, load, 40, 230, 3, 1, "edge switch 48", "4711-0815-2342",
                             "north hall, rack 2", "operations", "4.2", true, false, 86400.5, 0.25,
                             Lumarin::System::DateTime());
}

// Each device gets a batch of its own with two changes, so the cache holds "device-0" up to
// "device-(objects - 1)", all with a load of 0.
Ref<PropertyCache> MakeCache(int objects, bool coarse = false) {
   Ref<PropertyCache> cache;
   CreatePropertyCache(coarse, cache);
   for (int i = 0; i < objects; i++) {
      Batch batch = NewDataArray(NewUpdate("device-" + std::to_string(i),
                                           {Assign("firmware", "4.2"), Assign("counters", NewCounters(0))}));
      cache->ApplyUpdates(batch);
   }
   return cache;
}

// Changes a second. The batches are made before and released after the time is taken, and so are the values
// that they replace.
class Applier {
public:
   explicit Applier(PropertyCache* cache) : _cache(cache) {}

   // makeUpdate(j) must give an update with at least `changes` changes, since they are read back
   // by index below. The result counts single changes: the rate of batches times the changes in
   // one batch.
   template<class MakeUpdate>
   double Measure(int batchCount, int updates, int changes, const MakeUpdate& makeUpdate) {
      std::vector<Batch> batches;
      for (int i = 0; i < batchCount; i++) {
         batches.push_back(new DataArray<ObjectUpdate>());
         for (int j = 0; j < updates; j++)
            batches.back()->Append(makeUpdate(j));
      }
      // The cache may still hold values from the last measurement, and the timed run replaces
      // them. `replaced` keeps references to them until the function returns, so they are not
      // destroyed while the clock runs; _values then takes the new changes for the next time.
      const std::vector<Ref<Any>> replaced = std::exchange(_values, {});
      for (const Batch& batch : batches)
         for (int j = 0; j < updates; j++)
            for (int k = 0; k < changes; k++)
               _values.push_back(batch->GetAt(j)->GetChangeSet()->GetAt(k));
      int next = 0;
      return updates * changes *
             MeasureRate(1, batchCount, [&](int) { _cache->ApplyUpdates(batches[next++]); });
   }

   // One change for each of 10,000 objects, which lie all over the cache.
   double MeasureSpread(int objects) {
      // 7919 shares no factor with the sizes used, so with 10,000 or 100,000 objects no id comes
      // twice: i = 2 gives 15838 % 10000, "device-5838". With 100 objects each id comes 100 times.
      // ++_load makes each Counters differ from all earlier ones of this Applier.
      return Measure(1, 10000, 1, [&](int i) {
         return NewUpdate("device-" + std::to_string(i * 7919 % objects),
                          {Assign("counters", NewCounters(++_load))});
      });
   }

   // Of one object, and every other one without an effect.
   double MeasureBatches(int changes) {
      // There are 100,000 changes in all, whatever the size of a batch: 100 changes in each make
      // 1,000 batches.
      return Measure(100000 / changes, 1, changes, [&](int) {
         Lumarin::RefVector<Change> list;
         // i / 2 gives 0, 0, 1, 1, 2, 2, so the second of each pair assigns what the first has
         // just set.
         for (int i = 0; i < changes; i++)
            list.push_back(Assign("firmware", std::to_string(i / 2)));
         return NewUpdate("device-0", list);
      });
   }

private:
   const Ref<PropertyCache> _cache;
   std::vector<Ref<Any>> _values;
   int _load = 0;
};

void CompareReading() {
   Host host;
   host.device->counters = NewCounters(0);
   const Ref<Rack::DeviceStub> device = MakeStub(Client().Connect(host.Listen()));
   const Ref<PropertyCache> cache = MakeCache(1000);
   const auto read = [&](const std::string& property) {
      const std::string id = "device-7";
      Ref<Any> value;
      return MeasureRate(1, 100000, [&](int) { cache->GetAnyProperty(id, property, value); });
   };
   Ref<Rack::Counters> counters;
   Compare(
      "A cached string", [&] { return read("firmware"); }, "fetched",
      [&] { return MeasureRate(1, 500, [&](int) { device->GetFirmware(); }); });
   Compare(
      "A cached object of 20 fields", [&] { return read("counters"); }, "fetched",
      [&] { return MeasureRate(1, 500, [&](int) { device->GetCounters(counters); }); });
}

double MeasureBareDifferences() {
   const int count = 10000;
   // Pair i has the loads i and 10,000 + i, so each comparison meets two values that differ. They
   // are made before the clock starts.
   Lumarin::RefVector<Any> values;
   for (int i = 0; i < 2 * count; i++)
      values.push_back(NewCounters(i));
   ManagedProperty* property = GetMoType<Rack::Device>()->GetProperty("counters");
   PropertyDiffSet diffs;
   int i = 0;
   return MeasureRate(1, count, [&](int) {
      DiffManagedProperty(property, values[i], values[count + i], diffs.added, diffs.deleted, diffs.modified,
                          nullptr);
      i++;
   });
}

}  // namespace

int main() {
   CompareReading();

   // The sizes must match those given to MeasureSpread below, which takes its ids modulo that
   // number.
   Applier middle(MakeCache(10000)), small(MakeCache(100)), large(MakeCache(100000));
   Compare(
      "Whole changes", [&] { return middle.MeasureSpread(10000); }, "their bare differences",
      MeasureBareDifferences);
   Compare(
      "Changes among 100,000 objects", [&] { return large.MeasureSpread(100000); }, "among 100",
      [&] { return small.MeasureSpread(100); });
   Compare(
      "Changes in batches of 100,000", [&] { return small.MeasureBatches(100000); }, "of 100",
      [&] { return small.MeasureBatches(100); });
}
