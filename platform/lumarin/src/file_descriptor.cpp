#include "file_descriptor.h"

#include <cerrno>
#include <csignal>
#include <ctime>

#include <unistd.h>

namespace Lumarin {

namespace {

// Keeps SIGPIPE from the calling thread. One that was raised meanwhile is taken away, one from before stays.
class SigpipeGuard {
public:
   SigpipeGuard() {
      sigemptyset(&_sigpipe);
      sigaddset(&_sigpipe, SIGPIPE);
      sigset_t pending;
      sigpending(&pending);
      _wasPending = sigismember(&pending, SIGPIPE);
      pthread_sigmask(SIG_BLOCK, &_sigpipe, &_previous);
   }
   ~SigpipeGuard() {
      const int error = errno;
      const timespec atOnce = {};
      if (!_wasPending) {
         while (sigtimedwait(&_sigpipe, nullptr, &atOnce) < 0 && errno == EINTR) {
         }
      }
      pthread_sigmask(SIG_SETMASK, &_previous, nullptr);
      errno = error;
   }

private:
   sigset_t _sigpipe;
   sigset_t _previous;
   bool _wasPending;
};

}  // namespace

void FileDescriptor::Close() {
   if (IsOpen()) {
      close(Release());
   }
}

bool WriteFully(int file, const char* data, std::size_t length) {
   const SigpipeGuard guard;
   while (length > 0) {
      const ssize_t written = write(file, data, length);
      if (written < 0 && errno != EINTR) {
         return false;
      }
      if (written > 0) {
         data += written;
         length -= written;
      }
   }
   return true;
}

}  // namespace Lumarin
