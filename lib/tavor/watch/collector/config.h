#pragma once

// What holds for all collectors of the process: the limits that hosts set, and the settings of new filters.

#include <tavor/propertyCollector.h>

namespace Tavor {
namespace PropertyCollectorInt {

const int UNLIMITED = -1;

// Reads the limits from the configuration, the first time. If one is out of range, that call throws
// `InvalidArgumentException` and the built-in ones stay.
void InitConfig();

// What a call gets that asks for this many, or for `UNLIMITED`.
int LimitWaitSeconds(int seconds);
int LimitObjects(int count);

// The same time for the pool's timers.
long long GetWaitDuration(int seconds);

struct FilterSettings {
   int historySize = 10;
   int maxFilterCount = UNLIMITED;
};
// From the configuration, as it is now.
FilterSettings ReadFilterSettings();

}  // namespace PropertyCollectorInt
}  // namespace Tavor
