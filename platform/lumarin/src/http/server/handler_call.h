#pragma once

#include <new>
#include <string>

#include "base/foreign_call.h"
#include "claim.h"

namespace Lumarin {

// Runs a handler, or a part of one, for the request to `address`. What it throws is logged; its client hears
// of it because the response is then released without an end. If it was for want of memory, the next request
// is to find some.
template<class F>
void CallHandler(Service::Logger* logger, const std::string& address, const F& code) {
   const auto run = [&code] {
      try {
         code();
      } catch (const std::bad_alloc&) {
         Http::Claim::MakeRoom(Http::Shortage::Memory);
         throw;
      }
   };
   ContainExceptions(run, [logger, &address](const char* error) {
      LUMARIN_LOG(logger, Service::Logger::Error, "Unhandled exception while serving %1: %2", address, error);
   });
}

}  // namespace Lumarin
