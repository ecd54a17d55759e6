// Update sets, read from SOAP text and applied to a cache that holds a device. Whatever comes, the cache is
// of use afterwards. The input's first byte turns coarse conversion and the trace on or off.

#include <cstdint>
#include <cstdlib>

#include <tavor/soapDeserialize.h>
#include <tavor/version.h>

#include "client/updates.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;
typedef Core::PropertyCollector::UpdateSet UpdateSet;

void Fill(PropertyCache* cache) {
   Batch batch = NewDataArray(NewUpdate("d", {Assign("config", NewConfig()), Assign("firmware", "4.2")}));
   cache->ApplyUpdates(batch);
}

void Apply(PropertyCache* cache, const std::string& text) {
   static Version* const version = FindVersionByQadelName("rack.version.version1");
   Ref<Any> value;
   DeserializeSoapToObject(text, value, version, GetType<UpdateSet>(), nullptr);
   UpdateSet* updates = Lumarin::NarrowToType<UpdateSet>(value);
   for (int i = 0; updates != nullptr && i < updates->GetFilterSet()->GetLength(); i++) {
      Batch batch = updates->GetFilterSet()->GetAt(i)->GetObjectSet();
      cache->ApplyUpdates(batch);
   }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   if (size == 0)
      return 0;
   Lumarin::Service::SetLogSink([](int, const std::string&, const std::string&) {});
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0);
   Ref<PropertyCache> cache;
   CreatePropertyCache(data[0] & 1, cache);
   Fill(cache);
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(data[0] & 2 ? ~0u : 0);
   try {
      Apply(cache, std::string(reinterpret_cast<const char*>(data) + 1, size - 1));
   } catch (const Lumarin::Exception&) {
   }

   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0);
   Ref<Any> value;
   cache->GetAnyProperty("d", "config", value);
   Fill(cache);
   cache->GetAnyProperty("d", "firmware", value);
   if (Unbox<std::string>(value) != "4.2")
      std::abort();
   return 0;
}
