// What descriptors cost against direct access to an object's fields, and how look-ups by wire name scale over
// threads while somebody defines types.

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include <qadel/core/propertyCollector.h>

#include <tavor/typeImpl.h>
#include <tavor/version.h>

#include "compare.h"

namespace {

using namespace Tavor;
// Short for the type whose fields both ways of CompareFieldAccess read.
typedef Core::PropertyCollector::TraversalSpec Spec;

// Nanoseconds of the processor for one call, the best of several rounds.
double Measure(int calls, const std::function<void()>& run) {
   // Whatever else the machine does can only lengthen a round, so the smallest of the seven comes
   // closest to the work itself. The start of 1e9 ns is only there for the first round to beat.
   double best = 1e9;
   for (int round = 0; round < 7; round++)
      best = std::min(best, MeasureTime(calls, [&](int) { run(); }));
   return best;
}

// Atomic because the readers in MeasureLookUps may store into it at the same time.
std::atomic<std::size_t> sUsed;  // keeps the work from being optimised away

void CompareFieldAccess() {
   Lumarin::Ref<Spec> spec = new Spec;
   spec->SetName(std::string("uplinks"));
   spec->SetType("inventory.Device");
   spec->SetPath("spec.uplink");
   spec->SetSkip(true);

   const double direct = Measure(200000, [&] {
      const bool isDynamic = spec->GetDynamicType().IsSet() || !spec->GetDynamicProperty()->IsEmpty();
      const std::string name = spec->GetName().Get();
      const std::string type = spec->GetType();
      const std::string path = spec->GetPath();
      const bool skip = spec->GetSkip().Get();
      const Lumarin::Ref<Any> selectSet = spec->GetSelectSet();
      sUsed = name.size() + type.size() + path.size() + skip + isDynamic + (selectSet != nullptr);
   });

   const double described = Measure(200000, [&] {
      std::size_t used = 0;
      for (DataProperty* property : spec->_GetDataType()->GetProperties()) {
         // An unset optional field has no value to add, so no getter is called for it.
         if (property->IsOptional() && !property->IsSet(spec))
            continue;
         Lumarin::Ref<Any> object;
         // The kind picks the typed getter. Whatever is neither boolean nor array is read as a
         // string, so a property of another kind would need a case of its own.
         switch (property->GetType()->GetKind()) {
            case Type::KIND_BOOLEAN: used += property->GetBool(spec); break;
            case Type::KIND_ARRAY: property->GetObject(spec, object); break;
            default: used += property->GetString(spec).size();
         }
      }
      sUsed = used;
   });
   std::printf("reading an object's fields: direct %.0f ns, through descriptors %.0f ns: %.1f times\n",
               direct, described, described / direct);
}

// Look-ups per second of one processor, with this many threads at it.
double MeasureLookUps(Version* version, int threadCount) {
   const std::string names[] = {"PropertyFilterSpec", "string", "ArrayOfString", "TraversalSpec",
                                "DynamicProperty"};
   std::atomic<bool> stop(false);
   std::thread writer([&] {
      // Static, so that the numbers go on from one call to the next and no name comes twice: if
      // the first run ends with Bench411, the second begins with Bench412.
      static int number = 0;
      while (!stop) {
         const std::string name = "Bench" + std::to_string(number++);
         GetTypeMap()->AddDynamicType(new TypeImpl("bench." + name, name, Type::KIND_STRING, version));
         std::this_thread::sleep_for(std::chrono::microseconds(100));
      }
   });
   // Sized before the readers start, since each holds a reference to its own element, which growth
   // would move.
   std::vector<double> rates(threadCount);
   std::vector<std::thread> readers;
   for (double& rate : rates)
      readers.emplace_back([&] {
         const int rounds = 1000000;
         const double start = GetThreadTime();
         std::size_t used = 0;
         for (int i = 0; i < rounds; i++)
            for (const std::string& name : names)
               used += version->GetWsdlType(name)->GetKind();
         sUsed = used;
         // A round has five look-ups: 5,000,000 of them in 5e8 ns of the thread's own time make
         // 1e7 a second.
         rate = rounds * std::size(names) * 1e9 / (GetThreadTime() - start);
      });
   for (std::thread& reader : readers)
      reader.join();
   // Set only when the readers are done, so that the writer runs beside all of their look-ups. It
   // refers to `stop`, so it has to be joined before this function returns.
   stop = true;
   writer.join();
   double sum = 0;
   for (double rate : rates)
      sum += rate;
   // A sum over the threads, so perfect scaling shows as 8 times in CompareThreads.
   return sum;
}

void CompareThreads() {
   Version* version = GetVersionMap()->GetVersion("qadel.query.version.version4");
   const double one = MeasureLookUps(version, 1);
   const double eight = MeasureLookUps(version, 8);
   std::printf(
      "look-ups by wire name while types are added: 1 thread %.1f million/s, 8 threads %.1f million/s: "
      "%.1f times\n",
      one / 1e6, eight / 1e6, eight / one);
}

}  // namespace

int main() {
   CompareFieldAccess();
   CompareThreads();
   return 0;
}
