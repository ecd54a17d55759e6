#pragma once

#include <cstddef>

namespace Lumarin {

// An open file of the system, closed at the end of its owner.
class FileDescriptor {
public:
   explicit FileDescriptor(int number = -1) : _number(number) {}
   FileDescriptor(FileDescriptor&& other) noexcept : _number(other.Release()) {}
   FileDescriptor& operator=(FileDescriptor&& other) noexcept {
      Close();
      _number = other.Release();
      return *this;
   }
   ~FileDescriptor() { Close(); }

   int Get() const { return _number; }
   bool IsOpen() const { return _number >= 0; }
   void Close();
   int Release() {
      const int number = _number;
      _number = -1;
      return number;
   }

private:
   int _number;
};

// Writes everything, however many system calls that takes; usually one. False when the system refuses, with
// the reason in errno. Raises no SIGPIPE, whatever the thread's signal mask.
bool WriteFully(int file, const char* data, std::size_t length);

}  // namespace Lumarin
