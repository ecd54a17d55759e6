#pragma once

#include <tavor/type.h>

namespace Tavor {

// Whether a value that reports the type `actual` may stand where `declared` is asked for. Not all values
// report what they stand for: references to managed objects, and those of types that are made at run time.
bool FitsType(Type* actual, Type* declared);

}  // namespace Tavor
