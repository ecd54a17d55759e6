#pragma once

#include <climits>

namespace Tavor {

// Writes digits so that they end before `end`, with separators between the groups that `grouping` describes
// in the form of lconv, and returns where the text begins.
inline char* WriteGrouped(const char* digits, int count, char* end, char separator, const char* grouping) {
   auto groupSize = [&grouping] { return *grouping > 0 && *grouping < CHAR_MAX ? *grouping : INT_MAX; };
   int left = groupSize();
   while (count > 0) {
      if (left == 0) {
         *--end = separator;
         if (grouping[1])
            grouping++;
         left = groupSize();
      }
      *--end = digits[--count];
      left--;
   }
   return end;
}

}  // namespace Tavor
