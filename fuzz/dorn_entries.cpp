// A client of the database that writes any nodes and texts into command entries, while a server adapter runs.
// Every command gets an outcome.
//
// Each line of the input is "PATH=TEXT", below the entry's "op/invoke/in/". Any other line begins the next
// command.

#include <cstdlib>
#include <sstream>

#include "database/switch.h"

using namespace Test;

namespace {

const unsigned PATIENCE_MS = 20000;

std::vector<std::string> WriteCommands(const DornContext& context, std::istringstream lines) {
   DornTransaction transaction(context);
   std::vector<std::string> entries;
   for (std::string line; std::getline(lines, line);) {
      const std::size_t equals = line.find('=');
      if (entries.empty() || equals == std::string::npos)
         context[entries.emplace_back(AddEntry(context, COMMANDS)) + "op"] = "invoke";
      const std::string path = entries.back() + "op/invoke/in/" + line.substr(0, equals);
      char plain[DORN_PATH_SIZE];
      if (equals != std::string::npos && Dorn_GetAbsPath(context, path.c_str(), plain) == 0 &&
          std::string(plain).rfind(entries.back() + "op/", 0) == 0)
         Dorn_Set(context, plain, line.c_str() + equals + 1);
   }
   transaction.Commit();
   return entries;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
   static SwitchHost& host = *new SwitchHost();
   host.sharing = nullptr;
   Lumarin::Service::SetLogSink([](auto&&...) {});
   const DornContext context(host.svc->GetDb());
   for (const std::string& entry :
        WriteCommands(context, std::istringstream(std::string(data, data + size)))) {
      const std::string status = entry + "status";
      for (unsigned waited = 0; !context.IsSet(status); waited++) {
         if (waited == PATIENCE_MS)
            std::abort();
         host.served->TakeHeld(0);  // letting go of a call answers it
         Dorn_WaitForChange(context, status.c_str(), "", 0, 1);
      }
      if (Read(context, status) != "done" && !context.IsSet(status + "/error/data/#fault"))
         std::abort();
      Dorn_LocalArrayUnset(context, entry.c_str(), 1);
   }
   return 0;
}
