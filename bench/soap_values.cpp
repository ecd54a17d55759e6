// Reading and writing a reply of 10,000 objects with 20 properties each, in bare passes of the XML parser
// over the same bytes. What counts is processor time; what was read is freed within it.

#include <malloc.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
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

// Four types take turns by property number, so 20 properties hold five of each. Property 6 of
// object 3 has 6 % 4 = 2 and becomes the long 70000100000 + 3 * 20 + 6 = 70000100066, too large
// for 32 bits; property 19 becomes the text "some text 3-19".
Any* MakeValue(int object, int property) {
   switch (property % 4) {
      case 0: return new Primitive<int>(object * property);
      case 1: return new Primitive<bool>(object % 2 == 1);
      case 2: return new Primitive<long long>(70000100000LL + object * PROPERTY_COUNT + property);
      default:
         return new Primitive<std::string>("some text " + std::to_string(object) + "-" +
                                           std::to_string(property));
   }
}

// Builds the tree from the outside in, handing each new object to its parent by a setter or
// Append. The caller must take the result into a Ref, as main does. Property names repeat from
// object to object, prop0 to prop19; only the values and the object's id differ.
Collector::RetrieveResult* MakeReply() {
   Collector::RetrieveResult* reply = new Collector::RetrieveResult();
   DataArray<Collector::ObjectContent>* objects = new DataArray<Collector::ObjectContent>();
   for (int i = 0; i < OBJECT_COUNT; i++) {
      Collector::ObjectContent* content = new Collector::ObjectContent();
      content->SetObj(new MoRef(GetMoType<ManagedObject>(), "device-" + std::to_string(i)));
      DataArray<DynamicProperty>* properties = new DataArray<DynamicProperty>();
      for (int j = 0; j < PROPERTY_COUNT; j++) {
         DynamicProperty* property = new DynamicProperty();
         property->SetName("prop" + std::to_string(j));
         property->SetVal(MakeValue(i, j));
         properties->Append(property);
      }
      content->SetPropSet(properties);
      objects->Append(content);
   }
   reply->SetObjects(objects);
   return reply;
}

// Expat's handlers for a start tag, an end tag and character data differ in their parameters, and
// by these the compiler picks the overload for each registration.
void Ignore(void*, const char*, const char**) {}
void Ignore(void*, const char*) {}
void Ignore(void*, const char*, int) {}

// The unit of measure: the parser goes through the text and calls handlers that do nothing. The
// text goes in as one final piece, so its size must fit an int.
void Pass(const std::string& text) {
   XML_Parser parser = XML_ParserCreate(nullptr);
   XML_SetElementHandler(parser, Ignore, Ignore);
   XML_SetCharacterDataHandler(parser, Ignore);
   if (XML_Parse(parser, text.data(), static_cast<int>(text.size()), 1) != XML_STATUS_OK)
      std::abort();
   XML_ParserFree(parser);
}

// The median of rounds, each against a pass of its own.
template<class Work>
void Report(const char* what, const std::string& text, const Work& work) {
   std::vector<double> passes;
   // Work and pass run right after each other, so a slower spell of the machine tends to hit both
   // and mostly cancels out in the quotient. With 21 rounds the median is the sorted element 10,
   // with ten on either side.
   for (int round = 0; round < 21; round++)
      passes.push_back(MeasureTime(1, work) / MeasureTime(1, [&](int) { Pass(text); }));
   std::sort(passes.begin(), passes.end());
   std::printf("%s: %.2f bare passes\n", what, passes[passes.size() / 2]);
}

}  // namespace

int main() {
   // Freed memory stays with the process, as in a busy server. Else page faults decide.
   mallopt(M_MMAP_MAX, 0);
   // Keeps the free top of the heap from going back to the system; the setting above makes large
   // blocks come from that heap as well, instead of from mappings of their own.
   mallopt(M_TRIM_THRESHOLD, INT_MAX);

   // Writing and reading must use the same version, since the text made with it below is what gets
   // read.
   Version* version = FindVersionByQadelName("qadel.query.version.version4");
   Ref<Collector::RetrieveResult> reply(MakeReply());
   const std::string text = SerializeObjectToSoap(reply, version);
   std::printf("%.1f MB\n", text.size() / 1e6);
   Report("reading", text, [&](int) {
      Ref<Any> result;
      DeserializeSoapToObject(text, result, version, nullptr, nullptr);
   });
   // The comparison uses the result of each writing and stops the program if its length ever
   // departs from the first one.
   Report("writing", text, [&](int) {
      if (SerializeObjectToSoap(reply, version).size() != text.size())
         std::abort();
   });
}
