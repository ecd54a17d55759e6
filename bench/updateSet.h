/*
 * Builds an update set as test data: one filter update with a Modify update for each object, which
 * in turn holds CHANGE_COUNT assigned properties. Names, ids and values come from the indices
 * alone, so two calls with the same count give separate trees with equal contents. The caller owns
 * the result through the Ref.
 */
#pragma once

#include <string>

#include <qadel/core/propertyCollector.h>
#include <tavor/managedType.h>

const int CHANGE_COUNT = 5;

// What a collector reports when this many objects have changed.
inline Lumarin::Ref<Tavor::Any> MakeUpdateSet(int objectCount) {
   using namespace Tavor;
   typedef Core::PropertyCollector Collector;
   DataArray<Collector::ObjectUpdate>* objects = new DataArray<Collector::ObjectUpdate>();
   for (int i = 0; i < objectCount; i++) {
      // Object 3 gets the value 3 * 2 = 6 for config.property2.
      DataArray<Collector::Change>* changes = new DataArray<Collector::Change>();
      for (int j = 0; j < CHANGE_COUNT; j++)
         changes->Append(new Collector::Change("config.property" + std::to_string(j),
                                               Collector::Change::Op::Assign, new Primitive<int>(i * j)));
      objects->Append(new Collector::ObjectUpdate(
         Collector::ObjectUpdate::Kind::Modify,
         new MoRef(GetMoType<ManagedObject>(), "device-" + std::to_string(i)), changes, nullptr));
   }
   Lumarin::Ref<Collector::FilterUpdate> filter =
      new Collector::FilterUpdate(new MoRef(GetMoType<Collector::Filter>(), "filter-1"), objects, nullptr);
   return new Collector::UpdateSet("1", NewDataArray(filter.Get()), {});
}
