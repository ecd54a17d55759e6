#include "pipe.h"

#include <cerrno>

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>

#include <lumarin/exception.h>

namespace Lumarin {

PipeEnd::PipeEnd(FileDescriptor file) : _file(std::move(file)), _alarm(eventfd(0, EFD_CLOEXEC)) {
   if (!_alarm.IsOpen())
      throw FileIOException("pipe: " + DescribeSystemError(errno));
   fcntl(_file.Get(), F_SETFL, O_NONBLOCK);  // this end is ours alone; it waits in poll
}

int PipeEnd::Read(char* buffer, int length) {
   const std::lock_guard<std::mutex> use(_inUse);
   while (WaitUntilReady(POLLIN)) {
      const int count = ReadSome(_file.Get(), buffer, length);
      if (count > 0 || length == 0)
         return count;
      if (count == 0 || errno != EAGAIN)
         return -1;
   }
   return -1;
}

bool PipeEnd::Write(const char* data, std::size_t length) {
   const std::lock_guard<std::mutex> use(_inUse);
   while (length > 0) {
      if (!WaitUntilReady(POLLOUT))
         return false;
      const int count = WriteSome(_file.Get(), data, length);
      if (count >= 0) {
         data += count;
         length -= count;
      } else if (errno != EAGAIN) {
         return false;
      }
   }
   return true;
}

void PipeEnd::Close() {
   if (_origin.IsForked())  // the alarm is the parent's too, whose thread may have held the lock
      return _file.Close();
   _isClosed = true;
   eventfd_write(_alarm.Get(), 1);
   const std::lock_guard<std::mutex> use(_inUse);
   _file.Close();
}

// False when the pipe was closed.
bool PipeEnd::WaitUntilReady(short event) {
   while (!_isClosed) {
      pollfd events[] = {{_file.Get(), event, 0}, {_alarm.Get(), POLLIN, 0}};
      if (poll(events, 2, -1) > 0 && events[0].revents != 0)
         return !_isClosed;
   }
   return false;
}

}  // namespace Lumarin
