#pragma once

// What the property cache's log lines are made of.

#include <lumarin/log.h>

#include <qadel/core/propertyCollector.h>

namespace Tavor {

Lumarin::Service::Logger* GetPropCacheLogger();

// A value of the object's property that `path` begins with, unless it is a secret.
Lumarin::PrintFormatter PrintProperty(MoRef* object, const PropertyPath& path, Any* value);

// The change without its secret. By itself a change doesn't tell which object it is about.
std::string ShowChange(MoRef* object, Core::PropertyCollector::Change* change);

const std::string& GetOpTag(Core::PropertyCollector::Change* change);

}  // namespace Tavor
