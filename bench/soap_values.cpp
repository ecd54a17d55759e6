// Reading and writing a reply of 10,000 objects with 20 properties each, against a bare pass of the XML
// parser over the same bytes and against a copy of them.

#include <cstdio>
#include <string>
#include <vector>

#include <expat.h>
#include <lumarin/stream.h>

#include <qadel/core/propertyCollector.h>
#include <tavor/array.h>
#include <tavor/managedType.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>
#include "compare.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;
typedef Core::PropertyCollector Collector;

const int OBJECT_COUNT = 10000;
const int PROPERTY_COUNT = 20;

// Texts, numbers, references and small structures, as inventories have them.
Any* MakeValue(int object, int property) {
   switch (property % 5) {
      case 0:
         return new Primitive<std::string>("device " + std::to_string(object) + ", rack " +
                                           std::to_string(property));
      case 1: return new Primitive<int>(object * property);
      case 2: return new Primitive<bool>(object % 2 == 0);
      case 3: return new MoRef(GetMoType<ManagedObject>(), "port-" + std::to_string(object));
      default: {
         DynamicProperty* pair = new DynamicProperty();
         pair->SetName("state");
         pair->SetVal(new Primitive<long long>(1000000LL * object));
         return pair;
      }
   }
}

Collector::RetrieveResult* MakeReply() {
   Collector::RetrieveResult* reply = new Collector::RetrieveResult();
   DataArray<Collector::ObjectContent>* objects = new DataArray<Collector::ObjectContent>();
   for (int i = 0; i < OBJECT_COUNT; i++) {
      Collector::ObjectContent* content = new Collector::ObjectContent();
      content->SetObj(new MoRef(GetMoType<ManagedObject>(), "device-" + std::to_string(i)));
      DataArray<DynamicProperty>* properties = new DataArray<DynamicProperty>();
      for (int j = 0; j < PROPERTY_COUNT; j++) {
         DynamicProperty* property = new DynamicProperty();
         property->SetName("config.property" + std::to_string(j));
         property->SetVal(MakeValue(i, j));
         properties->Append(property);
      }
      content->SetPropSet(properties);
      objects->Append(content);
   }
   reply->SetObjects(objects);
   return reply;
}

template<class Work>
double Rate(const Work& work) {
   return MeasureRate(1, 1, [&](int) { work(); });
}

}  // namespace

int main() {
   Version* version = FindVersionByQadelName("qadel.query.version.version4");
   Ref<Collector::RetrieveResult> reply(MakeReply());
   const std::string text = SerializeObjectToSoap(reply, version);
   std::printf("%.1f MB\n", text.size() / 1e6);

   auto pass = [&] {
      return Rate([&] {
         XML_Parser parser = XML_ParserCreate(nullptr);
         if (XML_Parse(parser, text.data(), static_cast<int>(text.size()), 1) != XML_STATUS_OK)
            std::printf("malformed\n");
         XML_ParserFree(parser);
      });
   };
   auto copy = [&] {
      return Rate([&] {
         std::string other(text.data(), text.size());
         asm volatile("" : : "r"(other.data()) : "memory");
      });
   };
   auto read = [&] {
      Ref<Any> result;
      double rate = Rate([&] { DeserializeSoapToObject(text, result, version, nullptr, nullptr); });
      return rate;
   };
   auto write = [&] {
      return Rate([&] {
         if (SerializeObjectToSoap(reply, version).size() != text.size())
            std::printf("wrong text\n");
      });
   };
   Compare("reading", read, "pass", pass);
   Compare("writing", write, "pass", pass);
   Compare("writing", write, "copy", copy);
   return 0;
}
