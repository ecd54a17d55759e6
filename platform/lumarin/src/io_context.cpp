#include "io_context.h"

#include <signal.h>

#include <lumarin/panic.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include "thread_record.h"

namespace Lumarin {
namespace {

// Enough to keep up with the pool: they only move bytes.
const int threadCount = 2;

void* RunLoop(void* argument) {
   auto* context = static_cast<boost::asio::io_context*>(argument);
   // Keeps the loop running when there is nothing to do.
   const auto guard = boost::asio::make_work_guard(*context);
   context->run();
   return nullptr;
}

// The loop's threads take no signals: those belong to the host's own threads.
void StartThreads(boost::asio::io_context* context) {
   sigset_t all, previous;
   sigfillset(&all);
   pthread_sigmask(SIG_SETMASK, &all, &previous);
   bool isStarted = false;
   for (int i = 0; i < threadCount; ++i) {
      isStarted |= StartLayerThread(RunLoop, context);
   }
   pthread_sigmask(SIG_SETMASK, &previous, nullptr);
   if (!isStarted) {
      PanicExit("No thread can be started for the network");
   }
}

boost::asio::io_context* CreateContext() {
   auto* context = new boost::asio::io_context(threadCount);
   StartThreads(context);
   return context;
}

}  // namespace

boost::asio::io_context& GetIoContext() {
   static boost::asio::io_context* context = CreateContext();
   return *context;
}

}  // namespace Lumarin
