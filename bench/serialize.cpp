// Writing and reading an update set of 10,000 objects with 5 changes each, as a stored configuration and as
// simple text, against a copy of the same bytes.

#include <string>

#include <lumarin/config.h>

#include <qadel/core/propertyCollector.h>
#include <tavor/configSerialize.h>
#include <tavor/managedType.h>
#include <tavor/simpleText.h>
#include "compare.h"
#include "updateSet.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;

// A store in memory, and the bytes that its keys and values are.
struct Store {
   std::string text;
   Ref<Lumarin::Service::XmlStringConfig> config;
   Ref<Lumarin::Service::Config::View> view;

   Store() {
      Lumarin::Service::CreateXmlStringConfig(text, config);
      config->GetView(view);
   }
};

const double MEGABYTE = 1e6;

// Megabytes a second, when `call` handles this many bytes.
template<class Call>
double MeasureThroughput(std::size_t bytes, const Call& call) {
   return bytes / MEGABYTE * MeasureRate(1, 1, [&](int) { call(); });
}

void CompareWithCopy(int objectCount) {
   const Ref<Any> set = MakeUpdateSet(objectCount);
   std::printf("%d objects, MB\n", objectCount);

   Store store;
   SerializeObjectToConfig(set, *store.view, "set", nullptr);
   store.config->Save();
   const std::string stored = store.text, printed = FormatObject(set, 0);
   std::string copy;
   const auto copyOf = [&](const std::string& text) {
      return [&] { return MeasureThroughput(text.size(), [&] { copy = text; }); };
   };
   const auto write = [&] {
      Store target;
      return MeasureThroughput(stored.size(),
                               [&] { SerializeObjectToConfig(set, *target.view, "set", nullptr); });
   };
   const auto read = [&] {
      Ref<Any> result;
      return MeasureThroughput(stored.size(), [&] {
         DeserializeObjectFromConfig(result, nullptr, *store.view, "set", nullptr, nullptr);
      });
   };
   const auto print = [&] { return MeasureThroughput(printed.size(), [&] { copy = FormatObject(set, 0); }); };
   Compare("   write to a configuration", write, "copy", copyOf(stored));
   Compare("   read from it", read, "copy", copyOf(stored));
   Compare("   simple text", print, "copy", copyOf(printed));
}

}  // namespace

int main() {
   for (int objectCount : {1000, 10000})
      CompareWithCopy(objectCount);
}
