#include <lumarin/system.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <lumarin/exception.h>

#include "base/file_descriptor.h"

namespace Lumarin {

namespace {

[[noreturn]] void Fail(const std::string& name, int error) {
   throw FileIOException(name + ": " + DescribeSystemError(error));
}

class FileReader : public Reader, public ObjectImpl {
public:
   explicit FileReader(const std::string& path)
      : _path(path), _file(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
      struct stat info;
      if (!_file.IsOpen() || fstat(_file.Get(), &info) != 0)
         Fail(path, errno);
      if (S_ISDIR(info.st_mode))
         Fail(path, EISDIR);
   }

   int Read(char* buffer, int length) override {
      if (!_file.IsOpen())
         return -1;
      const int count = ReadSome(_file.Get(), buffer, length);
      if (count < 0)
         Fail(_path, errno);
      if (count == 0 && length > 0) {
         Close();
         return -1;
      }
      return count;
   }
   void Close() override { _file.Close(); }

private:
   const std::string _path;
   FileDescriptor _file;
};

class StdoutWriter : public Writer, public ObjectImpl {
public:
   void Write(const char* data, int length) override {
      if (length > 0 && !WriteFully(STDOUT_FILENO, data, length))
         Fail("standard output", errno);
   }
   void Close() override {}
};

}  // namespace

namespace System {

int File::ListDirectory(const std::string& path, std::vector<std::string>& names) {
   const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(path.empty() ? "." : path.c_str()), closedir);
   if (!directory)
      return -1;
   std::vector<std::string> found;
   errno = 0;
   while (const dirent* entry = readdir(directory.get())) {
      if (std::strcmp(entry->d_name, ".") != 0 && std::strcmp(entry->d_name, "..") != 0)
         found.push_back(entry->d_name);
      errno = 0;
   }
   if (errno != 0)
      return -1;
   std::sort(found.begin(), found.end());
   names.swap(found);
   return names.size();
}

void SystemFactory::CreateFileReader(const std::string& path, Ref<Reader>& out) {
   out = new FileReader(path);
}

void SystemFactory::CreateStdoutWriter(Ref<Writer>& out) {
   out = new StdoutWriter;
}

}  // namespace System
}  // namespace Lumarin
