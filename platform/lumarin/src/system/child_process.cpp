#include "child_process.h"

#include <cerrno>
#include <climits>
#include <csignal>
#include <map>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <lumarin/exception.h>

#include "base/deadline.h"
#include "threads/thread_record.h"

namespace Lumarin {

namespace {

const long long KILL_TIME = 1000000;

void Require(bool isDone, int error) {
   if (!isDone)
      throw FileIOException(DescribeSystemError(error));
}

// A pipe whose ends are closed in every program started from here, and that keep off the places of the
// standard files, which the child moves its ends to.
struct Pipe {
   Pipe() {
      int ends[2];
      Require(pipe2(ends, O_CLOEXEC) == 0, errno);
      reading = FileDescriptor(ends[0]);
      writing = FileDescriptor(ends[1]);
      KeepOffStandardFiles(reading);
      KeepOffStandardFiles(writing);
   }
   static void KeepOffStandardFiles(FileDescriptor& end) {
      if (end.Get() <= STDERR_FILENO) {
         end = FileDescriptor(fcntl(end.Get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
         Require(end.IsOpen(), errno);
      }
   }

   FileDescriptor reading, writing;
};

// This process's environment with the entries in place of variables of the same name. One that is only a name
// leaves none.
std::vector<std::string> MergeEnvironment(const std::vector<std::string>& entries) {
   std::map<std::string, std::string> merged;
   const auto add = [&merged](const std::string& entry) { merged[entry.substr(0, entry.find('='))] = entry; };
   for (char** entry = environ; entry && *entry; ++entry)
      add(*entry);
   for (const std::string& entry : entries)
      add(entry);
   std::vector<std::string> environment;
   for (const auto& [name, entry] : merged)
      if (entry != name)
         environment.push_back(entry);
   return environment;
}

// The form in which exec takes texts; they must outlive it.
std::vector<char*> PointTo(std::vector<std::string>& texts) {
   std::vector<char*> pointers;
   for (std::string& text : texts)
      pointers.push_back(&text[0]);
   pointers.push_back(nullptr);
   return pointers;
}

// Everything the child needs between fork and exec, where only plain system calls are allowed.
struct Program {
   const char* path;
   const char* directory;
   char* const* arguments;
   char* const* environment;
   int standardFiles[3];
   int failure;  // where the child writes the error number when exec fails
};

void CloseOnExecFrom(int first) {
   if (close_range(first, UINT_MAX, CLOSE_RANGE_CLOEXEC) == 0)
      return;
   rlimit limit;
   if (getrlimit(RLIMIT_NOFILE, &limit) == 0)
      for (rlim_t file = first; file < limit.rlim_cur; ++file)
         fcntl(file, F_SETFD, FD_CLOEXEC);
}

// Keeps handlers of this process from running in the child before it becomes the program.
class SignalPause {
public:
   SignalPause() {
      sigset_t all;
      sigfillset(&all);
      pthread_sigmask(SIG_SETMASK, &all, &_previous);
   }
   ~SignalPause() { pthread_sigmask(SIG_SETMASK, &_previous, nullptr); }

private:
   sigset_t _previous;
};

void ResetSignals() {
   for (int signal = 1; signal < NSIG; ++signal)
      std::signal(signal, SIG_DFL);
   sigset_t none;
   sigemptyset(&none);
   pthread_sigmask(SIG_SETMASK, &none, nullptr);
}

[[noreturn]] void BecomeProgram(const Program& program) {
   ResetSignals();
   setpgid(0, 0);
   for (int i = 0; i < 3; ++i)
      dup2(program.standardFiles[i], i);
   CloseOnExecFrom(STDERR_FILENO + 1);
   if (!*program.directory || chdir(program.directory) == 0)
      execve(program.path, program.arguments, program.environment);
   const int error = errno;
   const ssize_t written = write(program.failure, &error, sizeof error);
   _exit(written > 0 ? 127 : 126);
}

pid_t Fork(const Program& program) {
   const SignalPause pause;
   const pid_t id = fork();
   Require(id >= 0, errno);
   if (id == 0)
      BecomeProgram(program);
   return id;
}

}  // namespace

void ChildProcess::Start(const System::SysCommandSpec& spec, Pipes& pipes, Ref<ChildProcess>& out) {
   Pipe input, output, errors, failure;
   std::vector<std::string> arguments = spec.arguments;
   arguments.insert(arguments.begin(), spec.command);
   std::vector<std::string> environment = MergeEnvironment(spec.environment);
   const std::vector<char*> argumentPointers = PointTo(arguments);
   const std::vector<char*> environmentPointers = PointTo(environment);
   const Program program = {spec.command.c_str(),
                            spec.directory.c_str(),
                            argumentPointers.data(),
                            environmentPointers.data(),
                            {input.reading.Get(), output.writing.Get(), errors.writing.Get()},
                            failure.writing.Get()};
   const pid_t id = Fork(program);
   failure.writing.Close();
   int error = 0;
   if (ReadSome(failure.reading.Get(), reinterpret_cast<char*>(&error), sizeof error) > 0) {
      waitpid(id, nullptr, 0);
      Require(false, error);
   }
   const Ref<ChildProcess> child(new ChildProcess(id));
   try {
      StartThread([child] { child->WaitForEnd(); });
   } catch (...) {
      kill(-id, SIGKILL);
      waitpid(id, nullptr, 0);
      throw;
   }
   pipes = {std::move(input.writing), std::move(output.reading), std::move(errors.reading)};
   out = child;
}

bool ChildProcess::Wait(long long timeout) {
   std::unique_lock<std::mutex> lock(_lock);
   return Deadline::ForTimeout(timeout).WaitUntil(_end, lock, [this] { return _hasEnded; });
}

void ChildProcess::Kill() {
   if (_origin.IsForked())
      return;
   {
      const std::lock_guard<std::mutex> lock(_lock);
      if (!_hasEnded)
         kill(-_id, SIGKILL);
   }
   Wait(KILL_TIME);
}

void ChildProcess::WaitForEnd() {
   // The child is not reaped yet, so that its id stays its own. An error means that somebody else reaped it,
   // as the system does where the host ignores SIGCHLD.
   siginfo_t info;
   while (waitid(P_PID, _id, &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
   }
   const std::lock_guard<std::mutex> lock(_lock);
   waitpid(_id, nullptr, WNOHANG);
   _hasEnded = true;
   _end.notify_all();
}

}  // namespace Lumarin
