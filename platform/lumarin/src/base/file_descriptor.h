#pragma once

#include <cstddef>
#include <string>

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

// Whether another file can be opened without taking one of the last `left` descriptors, which are for others.
// Where a process may have few, an eighth of them is for others. `anyFile` is any open file: the system shows
// with it which descriptor would be next, always the lowest that is free.
bool HasDescriptor(int anyFile, int left);

// Reads what there is, at most `length` bytes. 0 at the end, below 0 when the system refuses.
int ReadSome(int file, char* buffer, int length);

// Writes what there is room for. Below 0 when the system refuses. Raises no SIGPIPE, whatever the thread's
// signal mask.
int WriteSome(int file, const char* data, std::size_t length);

// Writes everything, waiting for room. False when the system refuses, with the reason in errno.
bool WriteFully(int file, const char* data, std::size_t length);

// The system's own words for an error number, such as "No such file or directory".
std::string DescribeSystemError(int error);

}  // namespace Lumarin
