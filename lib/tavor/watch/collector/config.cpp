/*
 * Keeps the process-wide limits in atomics, so that they can be read without a lock while a host
 * changes them. They start at the built-in values. `InitConfig` replaces them once from the
 * configuration, and the two host functions for the limits run it first. A new pair goes through
 * `ValidateConfig` before `SetConfig` stores it. The filter settings are not kept here but read
 * again at each call.
 */
#include "config.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include <lumarin/setting.h>

#include "diagnostics.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

using Lumarin::Service::ReadNumberSetting;

std::atomic<int> sMaxWaitSecondsLimit{PropertyCollectorConfig().maxWaitSecondsLimit};
std::atomic<int> sMaxObjectsLimit{PropertyCollectorConfig().maxObjectsLimit};
std::atomic<long long> sMaxWaitUnits{1000000};

// A wait limit of 0 is accepted, an object limit of 0 is not: -1 passes both tests, 0 only the
// first, and -2 neither.
void ValidateConfig(const PropertyCollectorConfig& config) {
   if (config.maxWaitSecondsLimit < UNLIMITED)
      throw Lumarin::InvalidArgumentException("maxWaitSecondsLimit=" +
                                              std::to_string(config.maxWaitSecondsLimit));
   if (config.maxObjectsLimit < 1 && config.maxObjectsLimit != UNLIMITED)
      throw Lumarin::InvalidArgumentException("maxObjectsLimit=" + std::to_string(config.maxObjectsLimit));
}

void SetConfig(const PropertyCollectorConfig& config) {
   sMaxWaitSecondsLimit = config.maxWaitSecondsLimit;
   sMaxObjectsLimit = config.maxObjectsLimit;
}

// `UNLIMITED` is -1, so a plain minimum would let it win over a real limit. With a limit of 600, a
// wish for 900 or for -1 gives 600, and 30 stays 30. With a limit of -1 the wish comes back
// unchanged.
int Limit(int wanted, int limit) {
   if (limit == UNLIMITED)
      return wanted;
   return wanted == UNLIMITED ? limit : std::min(wanted, limit);
}

}  // namespace

void InitConfig() {
   static std::mutex lock;  // so that nobody goes on, or sets limits, while they are being read
   static bool wasTried = false;
   const std::lock_guard<std::mutex> guard(lock);
   // Set before the reading, so a failed attempt is not repeated: later calls return here instead
   // of throwing again.
   if (std::exchange(wasTried, true))
      return;
   PropertyCollectorConfig config;
   ReadNumberSetting(PropertyCollectorSettings::MAX_WAIT_SECONDS_LIMIT, config.maxWaitSecondsLimit);
   ReadNumberSetting(PropertyCollectorSettings::MAX_OBJECTS_LIMIT, config.maxObjectsLimit);
   ValidateConfig(config);
   SetConfig(config);
}

int LimitWaitSeconds(int seconds) {
   return Limit(seconds, sMaxWaitSecondsLimit);
}

int LimitObjects(int count) {
   return Limit(count, sMaxObjectsLimit);
}

// The units are `long long`, so the product is too: 3000 seconds at 1000000 units give 3000000000,
// which a 32-bit `int` could not hold.
long long GetWaitDuration(int seconds) {
   return seconds * sMaxWaitUnits;
}

FilterSettings ReadFilterSettings() {
   const FilterSettings defaults;
   FilterSettings result;
   ReadNumberSetting(PropertyCollectorSettings::FILTER_HISTORY_SIZE, result.historySize);
   if (result.historySize < 2) {
      LUMARIN_LOG(GetPropCollectorLogger(), Logger::Error,
                  "ignoring propertyCollector/filterHistorySize of %1  (must be >=2) using default of %2",
                  result.historySize, defaults.historySize);
      result.historySize = defaults.historySize;
   }
   ReadNumberSetting(PropertyCollectorSettings::MAX_FILTER_COUNT, result.maxFilterCount);
   return result;
}

}  // namespace PropertyCollectorInt

void GetPropertyCollectorConfig(PropertyCollectorConfig* out) {
   PropertyCollectorInt::InitConfig();
   *out = {PropertyCollectorInt::sMaxWaitSecondsLimit, PropertyCollectorInt::sMaxObjectsLimit};
}

void SetPropertyCollectorConfig(const PropertyCollectorConfig& config) {
   // Has to come first. Otherwise a later first reading of the configuration would overwrite what
   // the host sets here.
   PropertyCollectorInt::InitConfig();
   PropertyCollectorInt::ValidateConfig(config);
   PropertyCollectorInt::SetConfig(config);
}

long long SetPropertyCollectorMaxWaitUnits(long long units) {
   return PropertyCollectorInt::sMaxWaitUnits.exchange(units);
}

}  // namespace Tavor
