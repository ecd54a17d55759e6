#pragma once

#include <condition_variable>
#include <mutex>
#include <string>

#include <lumarin/object.h>
#include <lumarin/system.h>

#include "base/file_descriptor.h"
#include "base/origin.h"

namespace Lumarin {

// A program that this process has started. It leads a process group of its own.
class ChildProcess : public ObjectImpl {
public:
   // The parent's ends of the child's standard files.
   struct Pipes {
      FileDescriptor input, output, errors;
   };

   // Throws FileIOException with the system's reason when the program doesn't start.
   static void Start(const System::SysCommandSpec& spec, Pipes& pipes, Ref<ChildProcess>& out);

   bool Wait(long long timeout);

   // Ends the group if the child still runs, and waits a moment for that. Only its parent does.
   void Kill();

private:
   explicit ChildProcess(pid_t id) : _id(id) {}
   void WaitForEnd();

   const Origin _origin;
   const pid_t _id;
   std::mutex _lock;
   bool _hasEnded = false;  // guarded by _lock; from then on the id may belong to another process
   std::condition_variable _end;
};

}  // namespace Lumarin
