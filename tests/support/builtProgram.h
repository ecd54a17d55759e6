#pragma once

// Starting a program of this build from a test. Where the kernel starts no 32-bit programs, the emulator
// stands in front of it.

#include <string>
#include <vector>

#include <lumarin/system.h>

inline Lumarin::System::SysCommandSpec BuiltProgram(const std::string& name,
                                                    std::vector<std::string> arguments = {}) {
   std::string command = PROGRAM_DIR "/" + name;
   const std::string emulator = EMULATOR;
   if (!emulator.empty()) {
      arguments.insert(arguments.begin(), command);
      command = emulator;
   }
   return {command, arguments, {}, {}};
}
