/*
 * Runs one thread on an epoll set and calls the listener of a socket that has news. WatchSocket
 * enters the listener in a table, then the socket in the set; UnwatchSocket takes them out in the
 * opposite order. Events carry the socket's number, and Run looks the listener up under the lock
 * but calls it without, so a listener may unwatch its own socket.
 */
#include "socket_watch.h"

#include <cerrno>
#include <mutex>

#include <sys/epoll.h>

#include <lumarin/exception.h>
#include <lumarin/lasting.h>

#include "base/file_descriptor.h"
#include "threads/io_context.h"
#include "threads/thread_record.h"

namespace Lumarin {
namespace {

const int MOST_EVENTS = 64;

[[noreturn]] void ThrowNoRoom() {
   throw InternalErrorException("Cannot watch a connection: " + DescribeSystemError(errno));
}

unsigned GetEventMask(SocketInterest interest) {
   switch (interest) {
      case SocketInterest::End: return EPOLLRDHUP;
      case SocketInterest::Input: return EPOLLIN;
      case SocketInterest::Room: return EPOLLIN | EPOLLOUT;
      case SocketInterest::Nothing: break;
   }
   return EPOLLET;  // a broken connection is always reported; this way only once
}

class SocketWatch {
public:
   SocketWatch() : _epoll(epoll_create1(EPOLL_CLOEXEC)) {
      if (!_epoll.IsOpen())
         ThrowNoRoom();
      // The thread may use the object at once: all members are complete before the constructor's
      // body runs.
      if (!StartServingThread(Run, this))
         throw InternalErrorException("Cannot watch connections: the system has no room for another thread");
   }

   bool Control(int operation, int socket, SocketInterest interest) {
      epoll_event event = {};
      event.events = GetEventMask(interest);
      event.data.fd = socket;
      return epoll_ctl(_epoll.Get(), operation, socket, &event) == 0;
   }

   void Add(int socket, SocketListener* listener) {
      const std::lock_guard<std::mutex> lock(_lock);
      _listeners[socket] = listener;
   }

   void Remove(int socket) {
      // Holds the listener past the erase, so that its destructor can't run under the lock. Find
      // takes the same lock, so it has to come before the guard.
      const Ref<SocketListener> releasedLast = Find(socket);
      const std::lock_guard<std::mutex> lock(_lock);
      _listeners.erase(socket);
   }

private:
   Ref<SocketListener> Find(int socket) {
      const std::lock_guard<std::mutex> lock(_lock);
      const auto found = _listeners.find(socket);
      return found == _listeners.end() ? nullptr : found->second;
   }

   static void* Run(void* argument) {
      auto* watch = static_cast<SocketWatch*>(argument);
      for (;;) {
         epoll_event events[MOST_EVENTS];
         // A wait that a signal interrupts gives -1: no event is handled, and the loop waits
         // again.
         const int count = epoll_wait(watch->_epoll.Get(), events, MOST_EVENTS, -1);
         for (int i = 0; i < count; ++i)
            if (const Ref<SocketListener> listener = watch->Find(events[i].data.fd))
               RunLoopStep([&] { listener->OnSocketEvent(); });
      }
   }

   const FileDescriptor _epoll;
   std::mutex _lock;
   RefHashMap<int, SocketListener> _listeners;  // guarded by _lock
};

SocketWatch& GetWatch() {
   return GetLasting<SocketWatch>();
}

}  // namespace

void WatchSocket(int socket, SocketInterest interest, SocketListener* listener) {
   // The listener goes in first, else an early event would find none and be passed over.
   GetWatch().Add(socket, listener);
   if (GetWatch().Control(EPOLL_CTL_ADD, socket, interest))
      return;
   // Remove might change errno, which ThrowNoRoom reads.
   const int error = errno;
   GetWatch().Remove(socket);
   errno = error;
   ThrowNoRoom();
}

void ChangeSocketInterest(int socket, SocketInterest interest) {
   // The kernel checks the socket anew, so news that came while it was left alone is reported now
   // if the new interest covers it.
   GetWatch().Control(EPOLL_CTL_MOD, socket, interest);
}

void UnwatchSocket(int socket) {
   // An event fetched before this may still reach the listener, which the reference from Find
   // keeps alive during the call.
   GetWatch().Control(EPOLL_CTL_DEL, socket, SocketInterest::Nothing);
   GetWatch().Remove(socket);
}

}  // namespace Lumarin
