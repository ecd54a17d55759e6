#pragma once

#include <string>
#include <vector>

#include <lumarin/lock.h>
#include <lumarin/stream.h>
#include <lumarin/visibility.h>

// What the operating system offers: files, child commands, and the objects that the system factory makes.
//
// Durations are microseconds; -1 means no limit.

namespace LUMARIN_PUBLIC Lumarin {
namespace System {

// What an allocation of this many bytes takes, for estimates of an object's size: as a part of another
// object, and as a block of the 32-bit heap.
unsigned GetAllocSize(unsigned size);
unsigned GetAllocSizeOnHeap(unsigned size);

// Between UTF-8 and whole code points, one in each wchar_t. What is malformed becomes U+FFFD.
std::wstring UTF8ToUTF16(const std::string& text);
std::string UTF16ToUTF8(const std::wstring& text);

namespace File {
// Replaces `names` by the names of the files and directories there, in byte order, and returns their number;
// -1 with `names` as it was when the directory can't be listed. "" is the working directory.
int ListDirectory(const std::string& path, std::vector<std::string>& names);
}  // namespace File

struct SysCommandSpec {
   std::string command;  // the program's path; no shell reads it and no search path is used
   std::vector<std::string> arguments;
   // "NAME=value", added to this process's own or in place of it; "NAME" takes it away.
   std::vector<std::string> environment;
   std::string directory;  // "" for this process's own
};

// A program that runs as a child, in a process group of its own. Releasing the last reference while it runs
// kills the group.
class SysCommand : public virtual Object {
public:
   // Once. False when the program did not start; GetErrorText says why in the system's words.
   virtual bool Start() = 0;
   virtual std::string GetErrorText() const = 0;

   // What the program writes to standard output (1) or standard error (2). Read both, or it may stop for ever
   // when a pipe is full: a ReadStreamSink does that.
   virtual void GetOutput(int stream, Ref<Reader>& out) = 0;

   // Once. The text goes to the program in the background, and then its input ends.
   virtual void SendInput(const std::string& text) = 0;

   // True when the program has ended, false when the time is over.
   virtual bool Wait(long long timeout) = 0;
};

// Reads a stream to its end in the background and keeps what it says.
// Releasing the last reference closes the stream.
class ReadStreamSink : public virtual Object {
public:
   // True at the end of the stream, false when the time is over. The stream of a program may outlast it: what
   // the program has started holds it open.
   virtual bool WaitDone(long long timeout) = 0;
   virtual void GetData(std::string& out) = 0;  // what is kept so far
};

// Keeps the last `keepLast` bytes, all with -1.
void CreateReadStreamSink(Reader* stream, int keepLast, Ref<ReadStreamSink>& out);

class SystemFactory {
public:
   void CreateMutex(Ref<LockableObject>& out);
   void CreateRWLock(RWLockableObject::LockMode mode, Ref<RWLockableObject>& out);

   // Throws FileIOException when the file can't be opened or is a directory.
   void CreateFileReader(const std::string& path, Ref<Reader>& out);

   // Writes at once; closing it leaves standard output open.
   void CreateStdoutWriter(Ref<Writer>& out);

   void CreateSysCommand(const SysCommandSpec& spec, Ref<SysCommand>& out);
};
SystemFactory* GetSystemFactory();  // never null

}  // namespace System
}  // namespace Lumarin
