// Our printf against the C library's on short mixed formats, as log lines and messages use them.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iterator>

#include <tavor/str.h>

#include "compare.h"

namespace {

char buffer[256];

constexpr int CALLS = 2000;

// Measures both printfs on one format and returns how many times faster ours is.
template<class... MakeArgument>
double Compare(const char* format, const MakeArgument&... make) {
   // Through pointers, so that the compiler does not replace either call by a cheaper one.
   int (*volatile ours)(char*, size_t, const char*, ...) = Str_Snprintf;
   int (*volatile theirs)(char*, size_t, const char*, ...) = std::snprintf;
   // The shortest times count, taken in turns: other programs only ever make them longer.
   double ourTime = INFINITY;
   double theirTime = INFINITY;
   for (int round = 0; round < 300; round++) {
      ourTime = std::min(
         ourTime, MeasureTime(CALLS, [&](int i) { ours(buffer, sizeof(buffer), format, make(i)...); }));
      theirTime = std::min(
         theirTime, MeasureTime(CALLS, [&](int i) { theirs(buffer, sizeof(buffer), format, make(i)...); }));
   }
   std::printf("%-45s %6.0f ns, snprintf %6.0f ns: %.2f times as fast\n", format, ourTime, theirTime,
               theirTime / ourTime);
   return theirTime / ourTime;
}

}  // namespace

int main() {
   auto number = [](int i) { return i * 7919; };
   auto longNumber = [](int i) { return i * 1000000007LL; };
   auto real = [](int i) { return i * 1.1; };
   auto name = [](int i) { return i % 2 ? "port-12.example.org" : "sw-7"; };

   const double ratios[] = {
      Compare("%d", number),
      Compare("%s", name),
      Compare("%s:%d Buffer too small 0x%x", name, number, number),
      Compare("Session %s of user %s opened after %d ms", name, name, number),
      Compare("%5d|%-10s|%08x", number, name, number),
      Compare("%lld bytes of %lld (%.1f%%)", longNumber, longNumber, real),
      Compare("%f %g", real, real),
      Compare("%2$s: %1$d", number, name),
   };
   double product = 1;
   for (double ratio : ratios)
      product *= ratio;
   std::printf("All formats: %.2f times as fast as snprintf (geometric mean), the slowest %.2f times\n",
               std::pow(product, 1.0 / std::size(ratios)),
               *std::min_element(std::begin(ratios), std::end(ratios)));
}
