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

// Runs it to its end, and gives what it wrote to standard output.
inline std::string RunBuiltProgram(const std::string& name, const std::vector<std::string>& arguments) {
   Lumarin::Ref<Lumarin::System::SysCommand> program;
   Lumarin::System::GetSystemFactory()->CreateSysCommand(BuiltProgram(name, arguments), program);
   if (!program->Start())
      return program->GetErrorText();
   Lumarin::Ref<Lumarin::Reader> output;
   program->GetOutput(1, output);
   Lumarin::Ref<Lumarin::System::ReadStreamSink> sink;
   Lumarin::System::CreateReadStreamSink(output, -1, sink);
   sink->WaitDone(-1);
   std::string text;
   sink->GetData(text);
   return text;
}
