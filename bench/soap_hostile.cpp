// Documents made to cost as much as the limits allow. Each is read at half its size and at the full one: the
// time must grow in line, that is, the time for each byte stays the same.

#include <cstdio>
#include <functional>
#include <string>

#include <lumarin/log.h>

#include <tavor/soapDeserialize.h>
#include <tavor/version.h>
#include "compare.h"

namespace {

using namespace Tavor;

const char VALUE[] = "<x xmlns='urn:kuv25' xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' ";

// One element with many declarations, and as many children that declare something themselves.
std::string DeclareNamespaces(int count) {
   std::string text = VALUE;
   for (int i = 0; i < count; i++)
      text += " xmlns:a" + std::to_string(i) + "='u'";
   text += " xsi:type='ArrayOfString'>";
   for (int i = 0; i < count; i++)
      text += "<string xmlns:b='u'/>";
   return text + "</x>";
}

std::string RepeatElements(int count) {
   std::string text = std::string(VALUE) + "xsi:type='ArrayOfString'>";
   for (int i = 0; i < count; i++)
      text += "<string/>";
   return text + "</x>";
}

// As deep as requests may be, over and over.
std::string NestElements(int count) {
   const int depth = 98;
   std::string text = std::string(VALUE) + "xsi:type='ArrayOfDynamicProperty'>";
   for (int i = 0; i < count / depth; i++) {
      std::string end;
      for (int j = 0; j < depth; j++) {
         text += "<val xsi:type='DynamicProperty'><name/>";
         end += "</val>";
      }
      text += "<val xsi:type='string'/>" + end;
   }
   return text + "</x>";
}

double MeasureSeconds(const std::string& text) {
   return 1 / MeasureRate(1, 1, [&](int) {
             Lumarin::Ref<Any> value;
             DeserializeSoapToObject(text, value, nullptr, nullptr, nullptr);
          });
}

void Measure(const char* what, int count, const std::function<std::string(int)>& make) {
   const std::string half = make(count / 2);
   const std::string full = make(count);
   double halfTime = 1e9;
   double fullTime = 1e9;
   for (int round = 0; round < 7; round++) {
      halfTime = std::min(halfTime, MeasureSeconds(half));
      fullTime = std::min(fullTime, MeasureSeconds(full));
   }
   std::printf("%s: %.1f MB in %.0f ms; %.2f times the time for each byte of half of it\n", what,
               full.size() / 1e6, fullTime * 1000, fullTime / full.size() / (halfTime / half.size()));
}

}  // namespace

int main() {
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0);
   Measure("100,000 namespaces, 100,000 declaring children", 100000, DeclareNamespaces);
   Measure("500,000 empty elements", 500000, RepeatElements);
   Measure("500,000 elements, 100 deep", 500000, NestElements);
}
