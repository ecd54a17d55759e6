#include "io_context.h"

#include <atomic>
#include <memory>
#include <vector>

#include <lumarin/exception.h>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>

#include "base/origin.h"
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

typedef std::vector<std::unique_ptr<boost::asio::io_context>> Loops;

// Each loop has a thread of its own: threads that share a loop wake each other for every event. The threads
// start last, since nothing may fail once one of them runs.
Loops StartLoops() {
   Loops loops(LOOP_COUNT);
   for (auto& loop : loops) {
      loop = std::make_unique<boost::asio::io_context>(1);
      // Makes the loop open its files now. When its first socket comes, there may be none left to open.
      const boost::asio::steady_timer first(*loop);
   }
   int started = 0;
   while (started < LOOP_COUNT && StartServingThread(RunLoop, loops[started].get()))
      ++started;
   if (started == 0)
      throw InternalErrorException("The system has no room for a thread that serves the network");
   loops.resize(started);
   return loops;
}

}  // namespace

boost::asio::io_context& GetIoContext() {
   static const Origin origin;
   static const auto& loops = *new Loops(StartLoops());
   static std::atomic<unsigned> next(0);
   if (origin.IsForked())  // the parent's threads would hear of the child's sockets
      throw InvalidStateException();
   return *loops[next++ % loops.size()];
}

void ReportLoopError(const char* error, const char* format) {
   const auto report = [=] {
      QueuePoolWork([format, text = std::string(error)] {
         LUMARIN_LOG(Service::GetDefaultLogger(), Service::Logger::Error, format, text);
      });
   };
   ContainExceptions(report, [](const char*) {});
}

}  // namespace Lumarin
