#pragma once

#include <tavor/configSerialize.h>
#include "twoWayWalk.h"

namespace Tavor {

// Reads a value that another process has sent, from the root of `view`. Other than a stored one, it is never
// of an older version, and throws the fault `InvalidArgument` when it says so: that would excuse it from the
// fields that are required.
void DeserializeSentValue(Lumarin::Ref<Any>& result, Lumarin::Service::Config::View& view,
                          const WalkLimits& limits);

}  // namespace Tavor
