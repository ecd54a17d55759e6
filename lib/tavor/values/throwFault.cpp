/*
 * Each function wraps a new fault in that fault's own exception type, so callers can catch it by
 * kind.
 */
#include "throwFault.h"

#include <qadel/core/faults.h>

namespace Tavor {

void ThrowSystemError(const std::string& reason) {
   throw Fault::SystemError::Exception(new Fault::SystemError(reason));
}

void ThrowInvalidRequest(const std::string& message) {
   const Lumarin::Ref<Fault::InvalidRequest> fault(new Fault::InvalidRequest());
   fault->SetMsg(message);
   throw Fault::InvalidRequest::Exception(fault);
}

// The type's name travels as a PropertyPath, in the fault's optional argument.
void ThrowInvalidType(const std::string& typeName) {
   throw Fault::InvalidType::Exception(new Fault::InvalidType(Lumarin::Optional<PropertyPath>(typeName)));
}

}  // namespace Tavor
