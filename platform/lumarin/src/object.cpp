#include <lumarin/object.h>

namespace Lumarin {

ObjectImpl::ObjectImpl() : _refCount(0) {}

}  // namespace Lumarin
