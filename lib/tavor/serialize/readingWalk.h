#pragma once

#include <tavor/serialize.h>

#include "linkTable.h"

namespace Tavor {

// As the public forms, but the value's links stand only as long as `links`, unless that keeps them: for
// arguments of a call that may yet be refused. One table serves all arguments of a call.
void DeserializeObj(DeserializationVistor* visitor, LinkTable& links, Lumarin::Ref<Any>& result);

}  // namespace Tavor
