#pragma once

#include <lumarin/stream.h>

#include <tavor/any.h>

namespace TAVOR_PUBLIC Tavor {

// Writes down what a two-way serializer sees of a value, a line for each call. That helps to write a visitor.
// The second form writes to standard output. Secrets are hidden.
void SerializeObjectDebug(Lumarin::Writer* writer, Any* value);
void SerializeObjectDebug(Any* value);

}  // namespace Tavor
