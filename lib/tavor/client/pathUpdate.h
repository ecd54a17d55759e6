#pragma once

#include <map>
#include <string>

#include <qadel/core/propertyCollector.h>

namespace Tavor {

// What came of a change of a part.
struct PathUpdate {
   bool changed = false;
   std::string error;  // why it was not applied; "" when it was, with or without an effect
};

// What text links may lead to within one value. It serves all changes of a batch, so that not each of them
// looks through the whole value.
struct LinkTargets {
   std::map<std::string, Lumarin::Ref<Any>> objects;  // by their keys; once a link was followed
   int searches = 0;
};

// Adds, removes or assigns the part of `rootVal` that the change names, in place. `rootVal` is the value of
// the property of `object` that the path begins with. The path goes through fields, string links and the keys
// of items; the server's end is watch/valueAtPath.cpp.
//
// An item that isn't there and a value that a field refuses are errors: another change may have to come
// first. What can never fit throws the InvalidProperty fault or `TypeMismatchException`. Either way the value
// stays as it was.
PathUpdate ApplyPropertyPathUpdate(MoRef* object, Any* rootVal, Core::PropertyCollector::Change* change,
                                   LinkTargets& targets);

}  // namespace Tavor
