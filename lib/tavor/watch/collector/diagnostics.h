#pragma once

// What collectors tell of themselves: their log, and the meters of a session.

#include <string>

#include <lumarin/log.h>
#include <lumarin/stats.h>

namespace Tavor {
namespace PropertyCollectorInt {

using Lumarin::PerfCounter::PublishedAccumulator;
using Lumarin::Service::Logger;

Logger* GetPropCollectorLogger();

// What the exception being handled says, of whatever class it is.
std::string GetExceptionText();

// A collector's meters, in microseconds. Each is null until they are published, which may happen while other
// threads look; they leave the map of the process with this object.
class Meters {
public:
   enum Name { COMPUTE_GU_REQ, SET_DONE, COMPUTE_FILTER_UPDATES, COMPUTE_PROVIDERS, COUNT };

   ~Meters();

   void Publish(const std::string& sessionId, const std::string& userName);
   PublishedAccumulator* operator[](Name name) const { return _meters[name].Get(); }

private:
   Lumarin::AtomicRef<PublishedAccumulator> _meters[COUNT];
};

// Times a step, for the log and for a meter, which may be null. More than a second is worth a warning.
class ScopedTimerLogger {
public:
   ScopedTimerLogger(PublishedAccumulator* meter, const char* name);
   ScopedTimerLogger(const ScopedTimerLogger&) = delete;
   ~ScopedTimerLogger();

private:
   const Lumarin::PerfCounter::ScopedTime _time;
   const char* const _name;
};

}  // namespace PropertyCollectorInt
}  // namespace Tavor
