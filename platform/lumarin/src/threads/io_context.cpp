#include "io_context.h"

#include <atomic>
#include <vector>

#include <lumarin/panic.h>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>

#include "pool_work.h"
#include "thread_record.h"

namespace Lumarin {
namespace {

// Enough to keep the pool busy on a large machine; on a small one the others sleep.
const int LOOP_COUNT = 4;

void* RunLoop(void* argument) {
   auto* context = static_cast<boost::asio::io_context*>(argument);
   // Keeps the loop running when there is nothing to do.
   const auto guard = boost::asio::make_work_guard(*context);
   for (;;)
      RunLoopStep([context] { context->run(); });
}

// One thread for each loop: threads that share one wake each other for every event.
std::vector<boost::asio::io_context*> StartLoops() {
   std::vector<boost::asio::io_context*> loops;
   for (int i = 0; i < LOOP_COUNT; ++i) {
      loops.push_back(new boost::asio::io_context(1));
      if (!StartServingThread(RunLoop, loops.back()))
         PanicExit("No thread can be started for the network");
   }
   return loops;
}

}  // namespace

boost::asio::io_context& GetIoContext() {
   static const auto& loops = *new std::vector<boost::asio::io_context*>(StartLoops());
   static std::atomic<unsigned> next(0);
   return *loops[next++ % loops.size()];
}

void ReportLoopError(const char* error) {
   const auto report = [error] {
      QueuePoolWork([text = std::string(error)] {
         LUMARIN_LOG(Service::GetDefaultLogger(), Service::Logger::Error,
                     "Unhandled exception in an event loop: %1", text);
      });
   };
   ContainExceptions(report, [](const char*) {});
}

}  // namespace Lumarin
