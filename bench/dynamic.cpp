// Fields of objects whose type was made at run time, against those of a generated type.

#include <string>

#include <qadel/core/base.h>
#include <tavor/doInstance.h>
#include "compare.h"
#include "support/dynamicTypes.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;

const int CALLS = 1000000;

// The same fields as `KeyAnyValue`.
Ref<DynamicDataObjectType> CreateTwin() {
   const Test::DynamicTypes types("bench.", "qadel.version.version1");
   return types.CreateDataType("BenchKeyAnyValue", {types.DescribeProperty("key", GetType<std::string>()),
                                                    types.DescribeProperty("value", GetType<Any>())});
}

}  // namespace

int main() {
   DataObjectType* generated = GetDoType<KeyAnyValue>();
   Ref<DynamicDataObjectType> twin = CreateTwin();
   // Index 0 is the generated type and index 1 the twin, here, in `keys` and in each helper below.
   Ref<Any> values[2];
   generated->CreateInstance(values[0]);
   twin->CreateInstance(values[1]);
   auto object = [&](int i) { return Lumarin::NarrowToType<DataObject>(values[i]); };
   DataProperty* const keys[2] = {generated->GetProperty("key"), twin->GetProperty("key")};

   auto set = [&](int i) {
      const std::string text = "speed";
      // The closure runs after `set` has returned, so it needs its own copy of `text`. Narrowing
      // the object to `DataObject` is part of each timed call, for both types alike.
      return [=] { return MeasureRate(1, CALLS, [&](int) { keys[i]->SetString(object(i), text); }); };
   };
   auto get = [&](int i) {
      return [=] { return MeasureRate(1, CALLS, [&](int) { keys[i]->GetString(object(i)); }); };
   };
   auto byName = [&](int i) {
      // Made once, outside the timed calls, so only the look-up by name and the reading are
      // measured. The closure's copy of the `Ref` keeps the instance alive.
      Ref<DoInstance> instance(new DoInstance(object(i)));
      return [=] {
         std::string text;
         return MeasureRate(1, CALLS, [&](int) { instance->Get("key", text); });
      };
   };
   auto find = [&](const std::string& name) {
      // `[=]` copies the string behind the reference, so the closure doesn't depend on the
      // caller's temporary. The type found is dropped, as only the look-up matters.
      return [=] { return MeasureRate(1, CALLS, [&](int) { GetTypeMap()->GetType(name); }); };
   };
   Compare("set a field", set(1), "generated", set(0));
   Compare("get a field", get(1), "generated", get(0));
   Compare("get a field by name", byName(1), "generated", byName(0));
   Compare("find the type by name", find("bench.KeyAnyValue"), "generated", find("qadel.KeyAnyValue"));
}
