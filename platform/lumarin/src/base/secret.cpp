#include "secret.h"

#include <pthread.h>
#include <sys/random.h>

#include <utility>

#include <lumarin/panic.h>

namespace Lumarin {
namespace {

const std::size_t SECRET_SIZE = 16;

// Random bytes that the thread has fetched ahead: to ask the system takes longer than to open a session.
thread_local struct Stock {
   unsigned char bytes[16 * SECRET_SIZE];  // as many as the system gives without interruption
   std::size_t left;
} stock;

void Refill(Stock& own) {
   // A child process must not give out what its parent does.
   static const bool isSafe = pthread_atfork(nullptr, nullptr, [] { stock = {}; }) == 0;
   if (!isSafe || getrandom(own.bytes, sizeof own.bytes, 0) != sizeof own.bytes)
      PanicExit("The system gives no random numbers");
   own.left = sizeof own.bytes;
}

}  // namespace

std::string MakeSecret() {
   Stock& own = stock;
   if (own.left == 0)
      Refill(own);

   static const char digits[] = "0123456789abcdef";
   std::string text;
   text.reserve(36);  // a UUID has four hyphens more
   while (text.size() < 2 * SECRET_SIZE) {
      const unsigned char byte = std::exchange(own.bytes[--own.left], 0);
      text += digits[byte >> 4];
      text += digits[byte & 15];
   }
   return text;
}

}  // namespace Lumarin
