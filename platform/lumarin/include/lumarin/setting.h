#pragma once

#include <string>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {
namespace Service {

// A number above 0 from the application's settings. Anything else there is logged, and gives the default too.
int GetPositiveSetting(const std::string& key, int defaultValue);

}  // namespace Service
}  // namespace Lumarin
