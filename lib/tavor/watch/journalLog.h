#pragma once

#include <type_traits>

#include <lumarin/log.h>

#include <tavor/propertyJournal.h>
#include "settings.h"

namespace Tavor {

// Lines for the journals' log that come up under a lock. They are written when this goes, since the host's
// sink may look at objects. Operations print as their names.
class JournalLog {
public:
   typedef Lumarin::Service::Logger Logger;

   template<class... Args>
   void Add(Logger::LogLevel level, const char* format, const Args&... args) {
      LUMARIN_LOG(_logger, level, format, Printable(args)...);
   }
   template<class... Args>
   void Trace(const char* format, const Args&... args) {
      if (_isTracing)
         Add(Logger::Trace, format, args...);
   }

private:
   template<class T>
   static decltype(auto) Printable(const T& value) {
      if constexpr (std::is_same_v<T, PropertyJournal::OpType>)
         return PropertyJournal::OpTypeString(value);
      else
         return value;
   }

   Logger* const _logger = GetPropertyJournalLogger();
   const bool _isTracing = _logger->IsEnabled(Logger::Trace);
   Lumarin::Service::HeldLog _held;
};

}  // namespace Tavor
