// Plays the inputs in a folder to one of the programs beside, where no fuzzer is linked.

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

// For programs that change inputs in their own way. Here nobody asks them to.
extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t*, std::size_t size, std::size_t) {
   return size;
}

int main(int, char** arguments) {
   int played = 0;
   for (const auto& file : std::filesystem::directory_iterator(arguments[1])) {
      std::printf("%s\n", file.path().c_str());
      std::fflush(stdout);  // the last one named is the one that stops the program
      std::ifstream in(file.path(), std::ios::binary);
      const std::string input((std::istreambuf_iterator<char>(in)), std::istreambuf_iterator<char>());
      LLVMFuzzerTestOneInput(reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
      played++;
   }
   return played == 0;  // an empty folder is a mistake
}
