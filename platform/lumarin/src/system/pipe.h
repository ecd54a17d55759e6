#pragma once

#include <atomic>
#include <mutex>

#include "base/file_descriptor.h"
#include "base/origin.h"

namespace Lumarin {

// This process's end of a pipe. One thread reads or writes; another may close it meanwhile, which ends a call
// that waits for the other side.
class PipeEnd {
public:
   explicit PipeEnd(FileDescriptor file);

   // The bytes read; below 0 at the end, when closed, and when the system refuses.
   int Read(char* buffer, int length);

   // False when nobody reads any more.
   bool Write(const char* data, std::size_t length);

   void Close();  // a forked child closes only its own copy

private:
   bool WaitUntilReady(short event);

   const Origin _origin;
   std::mutex _inUse;  // held by the call that reads or writes
   FileDescriptor _file;
   FileDescriptor _alarm;  // readable once closed
   std::atomic<bool> _isClosed{false};
};

}  // namespace Lumarin
