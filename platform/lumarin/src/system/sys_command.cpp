#include <memory>

#include <lumarin/exception.h>
#include <lumarin/system.h>

#include "child_process.h"
#include "pipe.h"
#include "threads/thread_record.h"

namespace Lumarin {
namespace System {

namespace {

class PipeReader : public Reader, public ObjectImpl {
public:
   explicit PipeReader(FileDescriptor file) : _end(std::move(file)) {}
   int Read(char* buffer, int length) override { return _end.Read(buffer, length); }
   void Close() override { _end.Close(); }

private:
   PipeEnd _end;
};

class SysCommandImpl : public SysCommand, public ObjectImpl {
public:
   explicit SysCommandImpl(const SysCommandSpec& spec) : _spec(spec) {}
   ~SysCommandImpl() override { End(); }

   bool Start() override {
      Require(!_child);
      try {
         ChildProcess::Pipes pipes;
         ChildProcess::Start(_spec, pipes, _child);
         _input = std::make_shared<PipeEnd>(std::move(pipes.input));
         _output = new PipeReader(std::move(pipes.output));
         _errors = new PipeReader(std::move(pipes.errors));
         return true;
      } catch (const Exception& error) {
         _errorText = error.GetMessage();
         End();
         return false;
      }
   }
   std::string GetErrorText() const override { return _errorText; }

   void GetOutput(int stream, Ref<Reader>& out) override {
      Require(_child && (stream == 1 || stream == 2));
      out = stream == 1 ? _output : _errors;
   }

   void SendInput(const std::string& text) override {
      Require(_child);
      StartThread([input = _input, text] {
         input->Write(text.data(), text.size());
         input->Close();
      });
   }

   bool Wait(long long timeout) override {
      Require(_child);
      return _child->Wait(timeout);
   }

private:
   void End() {
      if (_child) {
         _child->Kill();
         _child = nullptr;
      }
      if (_input)
         _input->Close();
   }
   static void Require(bool isPossible) {
      if (!isPossible)
         throw InvalidStateException();
   }

   const SysCommandSpec _spec;
   std::string _errorText;
   Ref<ChildProcess> _child;  // null until the program has started
   std::shared_ptr<PipeEnd> _input;
   Ref<Reader> _output;
   Ref<Reader> _errors;
};

}  // namespace

void SystemFactory::CreateSysCommand(const SysCommandSpec& spec, Ref<SysCommand>& out) {
   out = new SysCommandImpl(spec);
}

}  // namespace System
}  // namespace Lumarin
