// Serves "device-7", whose `run` is always busy. Without a port it answers one request, as a CGI program.
// With one it says "up", and serves there until it is killed.

#include <unistd.h>

#include <cstdio>

#include "device.h"

int main(int count, char** arguments) {
   Host host;
   host.device->run = [] { throw Rack::Busy::Exception(new Rack::Busy("an update")); };
   if (count == 1) {
      host.ServeAsCgiProgram();
      return 0;
   }
   host.Listen(std::stoi(arguments[1]));
   std::puts("up");
   std::fflush(stdout);
   for (;;)
      pause();
}
