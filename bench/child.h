#pragma once

#include <sys/prctl.h>

#include <csignal>
#include <ctime>
#include <functional>
#include <memory>

#include "httpPeers.h"

// A process that does its work when it is told to, and then stays until this one ends. To be made before
// there are threads.
class Child {
public:
   explicit Child(const std::function<std::shared_ptr<void>()>& work) {
      if (socketpair(AF_UNIX, SOCK_STREAM, 0, _ends) != 0)
         Fail("no socket pair");
      if ((_id = fork()) != 0) {
         close(_ends[1]);
         return;
      }
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      Await(_ends[1]);
      const std::shared_ptr<void> kept = work();
      Tell(_ends[1]);
      for (;;)
         pause();
   }
   void Run() {
      Tell(_ends[0]);
      Await(_ends[0]);
   }

   // In microseconds, so far.
   double GetProcessorTime() const {
      clockid_t clock;
      timespec time;
      if (clock_getcpuclockid(_id, &clock) != 0 || clock_gettime(clock, &time) != 0)
         Fail("the other process has gone");
      return time.tv_sec * 1e6 + time.tv_nsec / 1e3;
   }

private:
   static void Tell(int end) { send(end, "", 1, MSG_NOSIGNAL); }
   static void Await(int end) {
      if (char byte; recv(end, &byte, 1, 0) != 1)
         Fail("the other process has gone");
   }

   int _ends[2];
   pid_t _id;
};
