// What other components will bring. Each goes when its component lands.

#include <qadel/core/faults.h>

#include <tavor/generatedManaged.h>
#include <tavor/printValue.h>

namespace Tavor {

void ThrowMissingArgument(const char* parameter) {
   throw Fault::InvalidArgument::Exception(new Fault::InvalidArgument(PropertyPath(parameter)));
}

Lumarin::PrintFormatter PrintValue(const Any* value, int) {
   return Lumarin::PrintFormatter(static_cast<const Lumarin::Object*>(value));
}

}  // namespace Tavor
