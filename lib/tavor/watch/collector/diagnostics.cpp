/*
 * Gives collectors their shared logger, publishes a session's meters under a path made of session
 * and user, and times single steps. `Meters` adds its meters to the process-wide map in `Publish`
 * and takes them out in its destructor.
 */
#include "diagnostics.h"

#include "tavor/watch/propertyReader.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

using Lumarin::PerfCounter::GetPublishedAccumulatorMap;

// Indexed by `Meters::Name`, so the order must follow the enum. A meter added there without a name
// here would leave a null pointer for `Publish` to append.
const char* const METER_NAMES[Meters::COUNT] = {"ComputeGUReqTime", "SetDoneTime", "ComputeFilterUpdatesTime",
                                                "ComputeProvidersTime"};

const long long SLOW_STEP = 1000000;

}  // namespace

Logger* GetPropCollectorLogger() {
   static Logger* const logger = Lumarin::Service::MakeLastingLogger("PropertyCollector");
   return logger;
}

std::string GetExceptionText() {
   return DescribeCurrentException("unknown internal error");
}

Meters::~Meters() {
   for (const Lumarin::AtomicRef<PublishedAccumulator>& meter : _meters)
      if (meter.Get() != nullptr && meter.Get()->IsPublished())
         GetPublishedAccumulatorMap()->Remove(meter.Get()->GetPath());
}

void Meters::Publish(const std::string& sessionId, const std::string& userName) {
   const std::string prefix =
      "/SessionStats/SessionPool/Id='" + sessionId + "'/Username='" + userName + "'/PropertyCollector/";
   for (int name = 0; name < COUNT; name++) {
      Lumarin::Ref<PublishedAccumulator> meter;
      GetPublishedAccumulatorMap()->Add(prefix + METER_NAMES[name], meter);
      _meters[name].InstallIfNull(meter);
   }
}

ScopedTimerLogger::ScopedTimerLogger(PublishedAccumulator* meter, const char* name)
   : _time(meter), _name(name) {}

// Runs on every way out of the timed scope, so a step that throws is logged too. Exactly 1000000
// still counts as a trace, 1000001 as a warning.
ScopedTimerLogger::~ScopedTimerLogger() {
   const long long elapsed = _time.Get();
   const Logger::LogLevel level = elapsed > SLOW_STEP ? Logger::Warning : Logger::Trace;
   LUMARIN_LOG(GetPropCollectorLogger(), level, "%1 took %2 microSec", _name, elapsed);
}

}  // namespace PropertyCollectorInt
}  // namespace Tavor
