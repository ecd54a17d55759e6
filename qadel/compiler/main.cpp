// qadelc: writes the C++ classes and type records that a description stands for.

#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "catalogue.h"
#include "fileWriter.h"

namespace {

const char* const USAGE =
   "usage: qadelc [-I FOLDER]... [--register] [--deps FILE] -o FOLDER DESCRIPTION\n"
   "\n"
   "  -I FOLDER      where descriptions are looked for, the one to compile included\n"
   "  -o FOLDER      where a/b.qadel becomes a/b.h and a/b.cpp\n"
   "  --register     the types register themselves when the program or library is loaded\n"
   "  --deps FILE    writes a make rule by which FILE depends on all descriptions that were read\n";

struct Options {
   std::vector<std::string> includeFolders;
   std::string outputFolder;
   std::string dependencyFile;
   std::string description;
   bool registersItself = false;
};

// Returns false for what it can't place: an unknown option, a second description, or a last option
// without its value, which falls through to the final branch. The word behind an option is its
// value whatever it looks like, so `-o --register` names a folder. A repeated `-o` or `--deps`
// replaces the earlier value, while each `-I` adds a folder.
bool ReadOptions(int argc, char** argv, Options& options) {
   const std::vector<std::string> arguments(argv + 1, argv + argc);
   for (size_t i = 0; i < arguments.size(); ++i) {
      const std::string& argument = arguments[i];
      const bool hasValue = i + 1 < arguments.size();
      if (argument == "--register")
         options.registersItself = true;
      else if (argument == "-I" && hasValue)
         options.includeFolders.push_back(arguments[++i]);
      else if (argument == "-o" && hasValue)
         options.outputFolder = arguments[++i];
      else if (argument == "--deps" && hasValue)
         options.dependencyFile = arguments[++i];
      else if (argument[0] != '-' && options.description.empty())
         options.description = argument;
      else
         return false;
   }
   return !options.description.empty() && !options.outputFolder.empty();
}

// Missing folders are created first. The stream is closed before it is tested, because buffered
// text may fail to be written only at that point.
void WriteFile(const std::string& path, const std::string& text) {
   std::filesystem::create_directories(std::filesystem::path(path).parent_path());
   std::ofstream stream(path);
   stream << text;
   stream.close();
   if (!stream)
      throw std::runtime_error("cannot write " + path);
}

// A file that would not change is left alone, so that nothing is compiled again for it.
void UpdateFile(const std::string& path, const std::string& text) {
   // A file that can't be opened reads as empty, so a missing output differs from any text that
   // isn't empty and gets written.
   std::ostringstream old;
   old << std::ifstream(path).rdbuf();
   if (old.str() != text)
      WriteFile(path, text);
}

void Compile(const Options& options) {
   Qadel::Catalogue catalogue(options.includeFolders);
   const Qadel::File& file = catalogue.Load(options.description, {options.description, 0});
   // Built from the catalogue's types, so it has to come after the description is loaded.
   const Qadel::CppNames names(catalogue.GetTypes());
   const std::string output = options.outputFolder + "/" + file.path;
   UpdateFile(output + ".h", WriteHeader(file, names));
   UpdateFile(output + ".cpp", WriteSource(file, names, options.registersItself));
   if (!options.dependencyFile.empty()) {
      // Always written: its age tells the build that this run has been.
      std::string rule = options.dependencyFile + ":";
      for (const std::string& path : catalogue.GetFullPaths())
         rule += " " + path;
      // Comes last: if loading or writing an output throws, the old rule stays as it was. For the
      // file `x.d` and the descriptions `a` and `b` the rule is `x.d: a b`.
      WriteFile(options.dependencyFile, rule + "\n");
   }
}

}  // namespace

// Exit code 2 means that the arguments were not understood, 1 that the compilation failed.
int main(int argc, char** argv) {
   Options options;
   if (!ReadOptions(argc, argv, options)) {
      std::cerr << USAGE;
      return 2;
   }
   try {
      Compile(options);
   } catch (const std::exception& e) {
      std::cerr << e.what() << "\n";
      return 1;
   }
   return 0;
}
