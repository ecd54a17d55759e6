#pragma once

#include <exception>

#include <cxxabi.h>

#include <lumarin/log.h>

namespace Lumarin {

// Runs code of others. Whatever it throws ends here and is told to `onError` as a text; only the unwinding of
// a thread that is being cancelled goes on, since the system insists on it. What `onError` throws is dropped:
// there may be no memory to tell that there is none.
template<class F, class H>
void ContainExceptions(const F& code, const H& onError) {
   const auto tell = [&onError](const char* error) {
      try {
         onError(error);
      } catch (const abi::__forced_unwind&) {
         throw;
      } catch (...) {
      }
   };
   try {
      code();
   } catch (const std::exception& error) {
      tell(error.what());
   } catch (const abi::__forced_unwind&) {
      throw;
   } catch (...) {
      tell("unknown exception");
   }
}

// The same, where `format` says in the default log what was thrown.
template<class F>
void CallForeign(const char* format, const F& code) {
   ContainExceptions(code, [format](const char* error) {
      LUMARIN_LOG(Service::GetDefaultLogger(), Service::Logger::Error, format, error);
   });
}

template<class F>
void CallWorkItem(const F& work) {
   CallForeign("Unhandled exception in a work item: %1", work);
}

}  // namespace Lumarin
