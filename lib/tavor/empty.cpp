// What other components will bring. Each goes when its component lands.

#include <tavor/any.h>
#include <tavor/printValue.h>

namespace Tavor {

Lumarin::PrintFormatter PrintValue(const Any* value, int) {
   return Lumarin::PrintFormatter(static_cast<const Lumarin::Object*>(value));
}

}  // namespace Tavor
