#include "cacheLog.h"

#include <tavor/box.h>
#include <tavor/printValue.h>
#include "tavor/serialize/secrets.h"

namespace Tavor {

using Lumarin::Service::Logger;
typedef Core::PropertyCollector::Change Change;

Logger* GetPropCacheLogger() {
   static Logger* const logger = Lumarin::Service::MakeLastingLogger("PropertyCache");
   return logger;
}

Lumarin::PrintFormatter PrintProperty(MoRef* object, const PropertyPath& path, Any* value) {
   return IsSecretPath(object->GetMoType(), path.PrefixPath(0)) ? NOT_SHOWN : PrintValue(value, MOST_SHOWN);
}

std::string ShowChange(MoRef* object, Change* change) {
   const bool isSecret = IsSecretPath(object->GetMoType(), change->GetName());
   const Lumarin::Ref<Change> shown(isSecret ? new Change(change->GetName(), change->GetOp(), Box(NOT_SHOWN))
                                             : change);
   return Lumarin::PrintFormatter::PrintToString(PrintValue(shown, MOST_SHOWN));
}

const std::string& GetOpTag(Change* change) {
   return GetEnumType<Change::Op>()->GetTag(static_cast<int>(change->GetOp()));
}

}  // namespace Tavor
