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

// What text links may lead to in one value, by their keys. Of two with one key, the first is meant.
struct LinkTarget {
   Lumarin::Ref<Any> object;
   int levels;  // that the value may still have from there on
};
typedef std::multimap<std::string, LinkTarget> LinkTargets;

// Of the values in which a change has followed a text link. One serves a whole batch: not each change has to
// look through its value. It holds the objects, so whoever replaces a value erases its targets first.
typedef std::map<Any*, LinkTargets> LinkTargetsOfValues;

// Adds, removes or assigns the part of `rootVal` that the change names, in place. `rootVal` is the value of
// the property of `object` that the path begins with. The path goes through fields, string links and the keys
// of items; the server's end is watch/valueAtPath.cpp.
//
// An item that isn't there and a value that a field refuses are errors: another change may have to come
// first. What can never fit throws the InvalidProperty fault or `TypeMismatchException`. Either way the value
// stays as it was.
PathUpdate ApplyPropertyPathUpdate(MoRef* object, Any* rootVal, Core::PropertyCollector::Change* change,
                                   LinkTargetsOfValues& targets);

}  // namespace Tavor
