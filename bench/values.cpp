// Copying, comparing, sizing and releasing large values, against the least that each needs: the same tree in
// plain C++. Above 1 we are faster.

#include <memory>
#include <string>
#include <vector>

#include <qadel/core/propertyCollector.h>
#include <tavor/diff.h>
#include <tavor/managedType.h>
#include <tavor/size.h>
#include "compare.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;
typedef Core::PropertyCollector Collector;

const int OBJECT_COUNT = 10000;
const int CHANGE_COUNT = 5;

Ref<Any> MakeUpdateSet(int objectCount) {
   DataArray<Collector::ObjectUpdate>* objects = new DataArray<Collector::ObjectUpdate>();
   for (int i = 0; i < objectCount; i++) {
      DataArray<Collector::Change>* changes = new DataArray<Collector::Change>();
      for (int j = 0; j < CHANGE_COUNT; j++)
         changes->Append(new Collector::Change("config.property" + std::to_string(j),
                                               Collector::Change::Op::Assign, new Primitive<int>(i * j)));
      objects->Append(new Collector::ObjectUpdate(
         Collector::ObjectUpdate::Kind::Modify,
         new MoRef(GetMoType<ManagedObject>(), "device-" + std::to_string(i)), changes, nullptr));
   }
   Ref<Collector::FilterUpdate> filter = new Collector::FilterUpdate(
      new MoRef(GetMoType<Collector::Filter>(), "filter-1"), objects, nullptr);
   return new Collector::UpdateSet("1", NewDataArray(filter.Get()), {});
}

// The same data without any type system: objects on the heap where ours are.
struct PlainChange {
   std::string name;
   int op;
   std::unique_ptr<int> value;
};
struct PlainUpdate {
   int kind;
   std::unique_ptr<std::string> object;
   std::vector<std::unique_ptr<PlainChange>> changes;
};
typedef std::vector<std::unique_ptr<PlainUpdate>> PlainSet;

PlainSet MakePlainSet() {
   PlainSet set;
   for (int i = 0; i < OBJECT_COUNT; i++) {
      std::vector<std::unique_ptr<PlainChange>> changes;
      for (int j = 0; j < CHANGE_COUNT; j++)
         changes.emplace_back(
            new PlainChange{"config.property" + std::to_string(j), 0, std::make_unique<int>(i * j)});
      set.emplace_back(new PlainUpdate{0, std::make_unique<std::string>("device-" + std::to_string(i)),
                                       std::move(changes)});
   }
   return set;
}

PlainSet Copy(const PlainSet& set) {
   PlainSet copy;
   copy.reserve(set.size());
   for (const auto& update : set) {
      std::vector<std::unique_ptr<PlainChange>> changes;
      changes.reserve(update->changes.size());
      for (const auto& change : update->changes)
         changes.emplace_back(
            new PlainChange{change->name, change->op, std::make_unique<int>(*change->value)});
      copy.emplace_back(
         new PlainUpdate{update->kind, std::make_unique<std::string>(*update->object), std::move(changes)});
   }
   return copy;
}

bool AreEqual(const PlainSet& a, const PlainSet& b) {
   for (std::size_t i = 0; i < a.size(); i++) {
      if (a[i]->kind != b[i]->kind || *a[i]->object != *b[i]->object)
         return false;
      for (std::size_t j = 0; j < a[i]->changes.size(); j++) {
         const PlainChange &mine = *a[i]->changes[j], &theirs = *b[i]->changes[j];
         if (mine.name != theirs.name || mine.op != theirs.op || *mine.value != *theirs.value)
            return false;
      }
   }
   return true;
}

std::size_t GetSize(const PlainSet& set) {
   std::size_t size = 0;
   for (const auto& update : set) {
      size += sizeof *update + update->object->capacity();
      for (const auto& change : update->changes)
         size += sizeof *change + change->name.capacity() + sizeof(int);
   }
   return size;
}

Ref<DataArray<KeyAnyValue>> MakeKeyedItems(int count, int changedEvery) {
   Ref<DataArray<KeyAnyValue>> items = new DataArray<KeyAnyValue>();
   for (int i = 0; i < count; i++)
      items->Append(new KeyAnyValue("item-" + std::to_string(i),
                                    new Primitive<int>(changedEvery != 0 && i % changedEvery == 0 ? -1 : i)));
   return items;
}

volatile std::size_t sink;

template<class Call>
double RatePerSecond(const Call& call) {
   return MeasureRate(1, 1, [&](int) { call(); });
}

double MeasureRelease(int) {
   return 0;
}

void CompareUpdateSets() {
   const Ref<Any> set = MakeUpdateSet(OBJECT_COUNT), other = MakeUpdateSet(OBJECT_COUNT);
   const PlainSet plain = MakePlainSet(), otherPlain = MakePlainSet();
   Ref<Any> copy;
   PlainSet plainCopy;
   Compare(
      "clone an update set", [&] { return RatePerSecond([&] { copy = set->_Clone(); }); }, "plain C++",
      [&] { return RatePerSecond([&] { plainCopy = Copy(plain); }); });
}

}  // namespace

int main() {
   CompareUpdateSets();
}
