#pragma once

#include <string>

#include "base/foreign_call.h"

namespace Lumarin {

// Runs a handler, or a part of one, for the request to `address`. What it throws is logged; its client hears
// of it because the response is then released without an end.
template<class F>
void CallHandler(Service::Logger* logger, const std::string& address, const F& code) {
   ContainExceptions(code, [logger, &address](const char* error) {
      LUMARIN_LOG(logger, Service::Logger::Error, "Unhandled exception while serving %1: %2", address, error);
   });
}

}  // namespace Lumarin
