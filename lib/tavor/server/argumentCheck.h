#pragma once

#include <tavor/managedType.h>

namespace Tavor {

// The one check of a call's arguments, for every way in: a method gets nothing that it could not get over
// SOAP. That way's readers (soap/parse/) see to most of it themselves, and ask here when there are links.
//
// - A required parameter has a value, as has each required property of a data object. An empty array counts
//   as no value.
//   A version excuses what it doesn't know; null excuses nothing.
// - No item of an array is null.
// - Nothing in a `dynamicProperty` leads into a circle of links: no host looks there for one to open.
//
// Throws the fault `InvalidArgument`, which names the parameter. Values of the wrong type are left to the
// method. There is one argument for each parameter.
void CheckArguments(ManagedMethod* method, const Lumarin::RefVector<Any>& arguments, Version* version);

}  // namespace Tavor
