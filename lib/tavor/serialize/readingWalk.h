#pragma once

#include <functional>

#include <tavor/serialize.h>

#include "linkTable.h"

namespace Tavor {

// Is told of each object that is made, how much memory it takes without what its fields refer to. It may
// throw.
typedef std::function<void(unsigned size)> ObjectCounter;

// As the public forms, but the value's links stand only as long as `links`, unless that keeps them: for
// arguments of a call that may yet be refused. One table serves all arguments of a call.
void DeserializeObj(DeserializationVistor* visitor, LinkTable& links, const ObjectCounter& count,
                    Lumarin::Ref<Any>& result);

}  // namespace Tavor
