#pragma once

#include <tavor/any.h>

namespace TAVOR_PUBLIC Tavor {

// The memory that a value takes, by estimate; 0 for null. With `onHeap`, the allocator's overhead counts too.
//
// A second way to estimate, by fixed amounts for each item that a serializer would visit, is switched on by
// the configuration key "tavor/useSizingVisitor", which is read once, or by the function below. It throws
// for values that `SerializeObject` refuses.
unsigned EstimateAnySize(Any* value, bool onHeap);
void SetUseSizingVisitor(bool use);

}  // namespace Tavor
