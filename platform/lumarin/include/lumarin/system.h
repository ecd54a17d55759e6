#pragma once

#include <lumarin/lock.h>
#include <lumarin/stream.h>
#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace System {
unsigned GetAllocSize(unsigned size);
unsigned GetAllocSizeOnHeap(unsigned size);
std::wstring UTF8ToUTF16(const std::string& text);
std::string UTF16ToUTF8(const std::wstring& text);
namespace File {
int ListDirectory(const std::string& path, std::vector<std::string>& names);
}

struct SysCommandSpec {
   std::string command;
   std::vector<std::string> arguments;
   std::vector<std::string> environment;  // "NAME=value"
   std::string directory;
};

class SysCommand : public virtual Object {
public:
   virtual bool Start() = 0;
   virtual std::string GetErrorText() const = 0;
   virtual void GetOutput(int stream, Ref<Reader>& out) = 0;  // 1 or 2
   virtual void SendInput(const std::string& text) = 0;
   virtual bool Wait(long long timeout) = 0;
};

class ReadStreamSink : public virtual Object {
public:
   virtual bool WaitDone(long long timeout) = 0;
   virtual void GetData(std::string& out) = 0;
};

void CreateReadStreamSink(Reader* stream, int keepLast, Ref<ReadStreamSink>& out);

class SystemFactory {
public:
   void CreateMutex(Ref<LockableObject>& out);
   void CreateRWLock(RWLockableObject::LockMode mode, Ref<RWLockableObject>& out);
   void CreateFileReader(const std::string& path, Ref<Reader>& out);
   void CreateStdoutWriter(Ref<Writer>& out);
   void CreateSysCommand(const SysCommandSpec& spec, Ref<SysCommand>& out);
};
SystemFactory* GetSystemFactory();  // never null
}  // namespace System

}  // namespace Lumarin
