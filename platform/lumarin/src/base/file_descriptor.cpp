/*
 * Wraps the system's calls on descriptors so that callers see neither interruption by signals nor
 * SIGPIPE. WriteFully loops over WriteSome, which blocks SIGPIPE around the write and takes it
 * away when the other end is gone. Failures leave their reason in errno, which DescribeSystemError
 * can put into words.
 */
#include "file_descriptor.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <ctime>

#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

namespace Lumarin {

namespace {

// Keeps SIGPIPE from the calling thread while it lives.
class SigpipeGuard {
public:
   SigpipeGuard() {
      sigemptyset(&_sigpipe);
      sigaddset(&_sigpipe, SIGPIPE);
      pthread_sigmask(SIG_BLOCK, &_sigpipe, &_previous);
      // Only a thread that had blocked it before can have an older one waiting.
      sigset_t pending;
      _wasPending =
         sigismember(&_previous, SIGPIPE) && sigpending(&pending) == 0 && sigismember(&pending, SIGPIPE);
   }
   ~SigpipeGuard() { pthread_sigmask(SIG_SETMASK, &_previous, nullptr); }

   // Takes away the signal that a failed write has raised; an older one stays.
   void TakeSignal() {
      // With no time to wait this only looks. The signal must be gone before the destructor
      // restores the mask, or it would be delivered then.
      const timespec atOnce = {};
      while (!_wasPending && sigtimedwait(&_sigpipe, nullptr, &atOnce) < 0 && errno == EINTR) {
      }
   }

private:
   sigset_t _sigpipe;
   sigset_t _previous;
   bool _wasPending;
};

}  // namespace

void FileDescriptor::Close() {
   if (IsOpen())
      close(Release());
}

bool HasDescriptor(int anyFile, int left) {
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   const FileDescriptor next(fcntl(anyFile, F_DUPFD_CLOEXEC, 0));
   // With a limit of 1024 and `left` at 200, an eighth is less, so 128 are kept back and the next
   // number must be below 896.
   return next.IsOpen() &&
          static_cast<rlim_t>(next.Get()) < files.rlim_cur - std::min<rlim_t>(left, files.rlim_cur / 8);
}

int ReadSome(int file, char* buffer, int length) {
   ssize_t count;
   do {
      count = read(file, buffer, length);
   } while (count < 0 && errno == EINTR);
   return count;
}

int WriteSome(int file, const char* data, std::size_t length) {
   SigpipeGuard guard;
   ssize_t count;
   do {
      count = write(file, data, length);
   } while (count < 0 && errno == EINTR);
   if (count < 0 && errno == EPIPE) {
      guard.TakeSignal();
      // TakeSignal may have changed errno, to EAGAIN if no signal was waiting, and WriteFully
      // would then wait for room instead of giving up.
      errno = EPIPE;
   }
   return count;
}

bool WriteFully(int file, const char* data, std::size_t length) {
   while (length > 0) {
      const int written = WriteSome(file, data, length);
      if (written >= 0) {
         data += written;
         length -= written;
      } else if (errno == EAGAIN) {
         // The file does not block and is full, so this sleeps without limit. What poll returns
         // does not matter: the next write tells.
         pollfd room = {file, POLLOUT, 0};
         poll(&room, 1, -1);
      } else {
         return false;
      }
   }
   return true;
}

std::string DescribeSystemError(int error) {
   // Null for a number the C library does not know, which then appears as a number.
   const char* const text = strerrordesc_np(error);  // never translated
   return text ? text : "Error " + std::to_string(error);
}

}  // namespace Lumarin
