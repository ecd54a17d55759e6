#pragma once

#include <climits>
#include <limits>
#include <string>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {
namespace Service {

// A number from the application's settings, or the default when the key is missing. What is no number, or
// lies out of range, is logged and gives the default too.
long long GetNumberSetting(const std::string& key, long long defaultValue, long long least = LLONG_MIN,
                           long long most = LLONG_MAX);

inline int GetPositiveSetting(const std::string& key, int defaultValue) {
   return static_cast<int>(GetNumberSetting(key, defaultValue, 1, INT_MAX));
}

// The same for a variable of any size that holds the default.
template<class Number>
void ReadNumberSetting(const std::string& key, Number& value) {
   typedef std::numeric_limits<Number> Limits;
   value = static_cast<Number>(GetNumberSetting(key, value, Limits::min(), Limits::max()));
}

bool GetBoolSetting(const std::string& key, bool defaultValue);

}  // namespace Service
}  // namespace Lumarin
