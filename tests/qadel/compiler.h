#pragma once

// Runs qadelc on descriptions in a folder of the test's own.

#include <gmock/gmock.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "support/builtProgram.h"

namespace fs = std::filesystem;

// The exit code and what the command printed.
inline std::string RunCommand(const std::string& command) {
   FILE* output = popen((command + " 2>&1").c_str(), "r");
   std::string text;
   for (int c; (c = fgetc(output)) != EOF;)
      text += static_cast<char>(c);
   const int status = pclose(output);
   return std::to_string(WEXITSTATUS(status)) + " " + text;
}

inline std::string RunProgram(const std::string& name, const std::string& arguments) {
   const Lumarin::System::SysCommandSpec program = BuiltProgram(name);
   std::string command = program.command;
   for (const std::string& argument : program.arguments)
      command += " " + argument;
   return RunCommand(command + " " + arguments);
}

class CompilerTest : public testing::Test {
protected:
   CompilerTest() {
      std::string name = fs::temp_directory_path() / "qadelc.XXXXXX";
      _folder = mkdtemp(name.data());
      fs::create_directory(_folder / "out");
   }
   ~CompilerTest() override { fs::remove_all(_folder); }

   void Write(const std::string& name, const std::string& text) { std::ofstream(_folder / name) << text; }

   static std::string ReadFile(const fs::path& path) {
      std::ostringstream text;
      text << std::ifstream(path).rdbuf();
      return text.str();
   }

   // The exit code and what the compiler printed, with the folder's name taken out.
   std::string Compile(const std::string& name) {
      const std::string folder = _folder.string();
      std::string text =
         RunProgram("qadelc", "-I " + folder + " -I " TEST_DATA_DIR "/../.. -o " + folder + "/out " + name);
      for (size_t at; (at = text.find(folder + "/")) != std::string::npos;)
         text.erase(at, folder.size() + 1);
      return text;
   }

   // Runs the C++ compiler in the output folder, with the tests' own flags, and GCC's dialect: CMake's
   // projects have it by default.
   std::string CompileCpp(const std::string& arguments) {
      return RunCommand("cd " + (_folder / "out").string() +
                        " && LC_ALL=C " CXX_COMPILER " @" PROGRAM_DIR
                        "/../tests/cpp.flags -std=gnu++17 -Werror -Wno-unused-parameter -fmax-errors=3 -I. " +
                        arguments);
   }

   fs::path _folder;
};
