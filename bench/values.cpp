// Copying, comparing, sizing and releasing large values, against the least that each needs: the same tree in
// plain C++. Above 1 we are faster.

#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include <tavor/diff.h>
#include <tavor/size.h>
#include "compare.h"
#include "updateSet.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;

const int OBJECT_COUNT = 10000;

// The same data without any type system: objects on the heap where ours are.
struct PlainChange {
   std::string name;
   int op;
   // Allocated by itself, as the Primitive<int> in a Change is.
   std::unique_ptr<int> value;
};
struct PlainUpdate {
   int kind;
   std::unique_ptr<std::string> object;
   std::vector<std::unique_ptr<PlainChange>> changes;
};
typedef std::vector<std::unique_ptr<PlainUpdate>> PlainSet;

// Gives the same ids, property names and values as MakeUpdateSet(OBJECT_COUNT), with 0 for each
// kind and op. It runs outside the measured calls, so growing the vectors costs nothing there.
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

// A deep copy: each object, change and value gets an allocation of its own. The sizes are known,
// so both vectors are reserved and never move their elements. The pointers must not be null.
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

// Expects two sets of the same shape, as MakePlainSet gives them, since the indices run over the
// sizes of `a`. Equal sets take longest, because no early return cuts the walk short.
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

// Adds up structs, string capacities and values in bytes. The sum only goes into sSink; what is
// measured is the walk over all nodes.
std::size_t GetSize(const PlainSet& set) {
   std::size_t size = 0;
   for (const auto& update : set) {
      size += sizeof *update + update->object->capacity();
      for (const auto& change : update->changes)
         size += sizeof *change + change->name.capacity() + sizeof(int);
   }
   return size;
}

// How often a second `call` would run.
template<class Call>
double MeasureOnce(const Call& call) {
   // One run on one thread: a call of 4 ms gives 250. It isn't repeated, because some calls, such
   // as a release, use up what was prepared for them.
   return MeasureRate(1, 1, [&](int) { call(); });
}

volatile std::size_t sSink;  // keeps the work from being optimized away

void CompareWithPlainData() {
   const Ref<Any> set = MakeUpdateSet(OBJECT_COUNT), other = MakeUpdateSet(OBJECT_COUNT);
   const PlainSet plain = MakePlainSet(), otherPlain = MakePlainSet();
   Ref<Any> copy;
   PlainSet plainCopy;
   const auto clone = [&] {
      // The former copy goes before the clock starts; otherwise the assignment below would release
      // it within the measured time.
      copy = nullptr;
      return MeasureOnce([&] { copy = set->_Clone(); });
   };
   const auto clonePlain = [&] {
      plainCopy = PlainSet();
      return MeasureOnce([&] { plainCopy = Copy(plain); });
   };
   // Makes a fresh clone first and ignores its rate, so that there is a whole tree to release.
   // `copy` is the variable that holds it, and setting it to null is all that is timed.
   const auto release = [&] {
      clone();
      return MeasureOnce([&] { copy = nullptr; });
   };
   const auto releasePlain = [&] {
      clonePlain();
      return MeasureOnce([&] { plainCopy.clear(); });
   };
   // `other` was built separately with equal contents, so the comparison can't end early at a
   // difference.
   const auto compare = [&] { return MeasureOnce([&] { sSink = set->_IsEqual(other, false); }); };
   const auto comparePlain = [&] { return MeasureOnce([&] { sSink = AreEqual(plain, otherPlain); }); };
   const auto size = [&] { return MeasureOnce([&] { sSink = EstimateAnySize(set, true); }); };
   const auto sizePlain = [&] { return MeasureOnce([&] { sSink = GetSize(plain); }); };

   Compare("clone an update set", clone, "plain C++", clonePlain);
   Compare("release it", release, "plain C++", releasePlain);
   Compare("compare two", compare, "plain C++", comparePlain);
   // Here our own _IsEqual is the yardstick: the figure shows what AreEqualAnys costs beyond it.
   Compare(
      "AreEqualAnys", [&] { return MeasureOnce([&] { sSink = AreEqualAnys(set, other); }); },
      "their own comparison", compare);
   Compare("estimate the size", size, "plain C++", sizePlain);
}

// Item i holds i, or -1 where i is a multiple of `changedEvery`.
Ref<Any> MakeKeyedItems(int count, int changedEvery) {
   Ref<DataArray<KeyAnyValue>> items = new DataArray<KeyAnyValue>();
   for (int i = 0; i < count; i++)
      items->Append(
         new KeyAnyValue("item-" + std::to_string(i), new Primitive<int>(i % changedEvery == 0 ? -1 : i)));
   return items;
}

// The difference of arrays of keyed items, 1% of them changed.
double MeasureDiff(int count) {
   // With count + 1, only item 0 of `old` becomes -1, and it is -1 in `now` as well. So for 10000
   // items the differences are 100, 200 and so on up to 9900: 99 of them.
   const Ref<Any> old = MakeKeyedItems(count, count + 1), now = MakeKeyedItems(count, 100);
   return MeasureOnce([&] {
      PropertyDiffSet differences;
      DiffAnys("items", old, now, differences);
      sSink = differences.modified.size();
   });
}

// What every change of a watched list of objects costs.
void CompareAddedReference() {
   // `now` gets 10001 references and `old` all but device-5000, so the one added stands in the
   // middle. Equal ids sit in different MoRef objects on the two sides.
   Ref<DataArray<MoRef>> old = new DataArray<MoRef>(), now = new DataArray<MoRef>();
   for (int i = 0; i <= OBJECT_COUNT; i++) {
      const std::string id = "device-" + std::to_string(i);
      now->Append(new MoRef(GetMoType<ManagedObject>(), id));
      if (i != OBJECT_COUNT / 2)
         old->Append(new MoRef(GetMoType<ManagedObject>(), id));
   }
   const auto diff = [&] {
      PropertyDiffSet differences;
      DiffAnys("devices", old, now, differences);
      sSink = differences.added.size();
   };
   const auto lookUp = [&] {
      // The keys are views of the ids inside `old`, so no string is copied. There are as many
      // buckets as ids, which spares rehashing while they are inserted.
      std::unordered_set<std::string_view> ids(OBJECT_COUNT);
      for (int i = 0; i < old->GetLength(); i++)
         ids.insert(old->GetAt(i)->GetId());
      for (int i = 0; i < now->GetLength(); i++)
         sSink = ids.count(now->GetAt(i)->GetId());
   };
   Compare(
      "one reference added", [&] { return MeasureOnce(diff); }, "a bare hash look-up",
      [&] { return MeasureOnce(lookUp); });
}

double MeasureAll(int count) {
   const Ref<Any> set = MakeUpdateSet(count), other = MakeUpdateSet(count);
   // The copy is made and released inside the call, so that one figure covers cloning, comparing,
   // sizing and releasing.
   return MeasureOnce([&] {
      Ref<Any> copy(set->_Clone());
      sSink = copy->_IsEqual(other, false) + EstimateAnySize(copy, true);
   });
}

// Both sides count items a second, so that a cost in line with the size gives 1.
void CompareSizes(const char* what, double (*measure)(int)) {
   // If 10000 items take 10 ms and 1000 take 1 ms, both sides give 1,000,000 and the ratio is 1.
   // With a quadratic cost the larger would take 100 ms and the ratio would be 0.1.
   Compare(
      what, [=] { return OBJECT_COUNT * measure(OBJECT_COUNT); }, "a tenth of them",
      [=] { return OBJECT_COUNT / 10 * measure(OBJECT_COUNT / 10); });
}

}  // namespace

int main() {
   CompareWithPlainData();
   CompareAddedReference();
   CompareSizes("all of it, objects", MeasureAll);
   CompareSizes("difference, items", MeasureDiff);
}
