#include <tavor/soapCmdStubAdapter.h>

#include <map>

#include <lumarin/app.h>
#include <lumarin/date_time.h>
#include <lumarin/soap.h>
#include <lumarin/string_util.h>

#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include "soapCodec.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::Ref;
using Lumarin::Http::MalformedHeaderException;
using Lumarin::Http::ResponseCode;
using Lumarin::Service::Logger;
using Lumarin::Soap::InvalidResponseException;
using Lumarin::System::ReadStreamSink;

const char* const PEER_NAME = "local";
const int MOST_SHOWN = 102400;  // bytes of an output in the log

typedef std::map<std::string, std::string, Lumarin::StringUtil::CaseInsensitiveStringLess> HeaderFields;

// Whether a fault follows. What is not three digits, a blank and a text counts as no status.
bool AnnouncesFault(const HeaderFields& fields) {
   const auto found = fields.find("Status");
   if (found == fields.end())
      return false;
   const std::string& status = found->second;
   if (status.find_first_not_of("0123456789") != 3 || status[3] != ' ')
      return false;
   const int code = Lumarin::StringUtil::ParseInt(status.substr(0, 3));
   if (code != ResponseCode::Ok && code != ResponseCode::InternalServerError)
      ThrowInvalidResponseCode(code, status.substr(4));
   return code == ResponseCode::InternalServerError;
}

// One call and its program, which is killed if it still runs when this goes.
class CommandCall {
public:
   CommandCall(const SoapCmdStubAdapterSpec& spec, Logger* logger) : _spec(spec), _logger(logger) {}

   void Start(const std::string& request);
   void ReadOutcome(ManagedMethod* method, Ref<Any>& result);

private:
   Ref<ReadStreamSink> Drain(int stream, int keepLast);
   long long GetRestOfTime() const;
   std::string WaitForOutput();
   HeaderFields ParseHeader(const std::string& block) const;
   void CheckContentType(const HeaderFields& fields) const;
   void ReadBody(const std::string& body, bool expectsFault, ManagedMethod* method, Ref<Any>& result);

   template<class E>
   [[noreturn]] void Fail(const std::string& message) const {
      LUMARIN_LOG(_logger, Logger::Error, "%1", message);
      throw E(message);
   }

   // The same, and shows what the program has said.
   template<class E>
   [[noreturn]] void Fail(const std::string& message, const char* title, const std::string& output) {
      if (_logger->IsEnabled(Logger::Error)) {
         LUMARIN_LOG(_logger, Logger::Error, "%1", message);
         LUMARIN_LOG(_logger, Logger::Error, "%1: %2", title,
                     output.substr(output.size() - std::min<std::size_t>(output.size(), MOST_SHOWN)));
         std::string errors;
         _errors->WaitDone(GetRestOfTime());
         _errors->GetData(errors);
         LUMARIN_LOG(_logger, Logger::Error, "Command stderr: %1", errors);
      }
      throw E(message);
   }

   const SoapCmdStubAdapterSpec& _spec;
   Logger* const _logger;
   long long _startTime = 0;
   Ref<Lumarin::System::SysCommand> _command;
   Ref<ReadStreamSink> _output, _errors;
};

void CommandCall::Start(const std::string& request) {
   Lumarin::System::SysCommandSpec program = _spec;
   program.environment.insert(program.environment.begin(), "HTTP_SOAPACTION");  // this process may have one
   program.environment.push_back("REQUEST_METHOD=POST");
   program.environment.push_back("CONTENT_TYPE=text/xml");
   program.environment.push_back("CONTENT_LENGTH=" + std::to_string(request.size()));
   if (!_spec.version->GetVersionId().empty())
      program.environment.push_back(MessageFormatter::ASPrint(
         "HTTP_SOAPACTION=urn:%1/%2", _spec.version->GetWsdlNamespace(), _spec.version->GetVersionId()));

   Lumarin::System::GetSystemFactory()->CreateSysCommand(program, _command);
   if (!_command->Start())
      Fail<Lumarin::InternalErrorException>("Error " + _command->GetErrorText() + " starting command");
   _startTime = Lumarin::System::GetMonotonicTime();
   _output = Drain(1, -1);
   _errors = Drain(2, MOST_SHOWN);
   _command->SendInput(request);
}

Ref<ReadStreamSink> CommandCall::Drain(int stream, int keepLast) {
   Ref<Lumarin::Reader> reader;
   _command->GetOutput(stream, reader);
   Ref<ReadStreamSink> sink;
   Lumarin::System::CreateReadStreamSink(reader, keepLast, sink);
   return sink;
}

long long CommandCall::GetRestOfTime() const {
   if (_spec.timeout < 0)
      return -1;
   return std::max(0LL, _spec.timeout - (Lumarin::System::GetMonotonicTime() - _startTime));
}

// The output may outlast the program: what it has started holds it open.
std::string CommandCall::WaitForOutput() {
   if (!_command->Wait(GetRestOfTime()) || !_output->WaitDone(GetRestOfTime())) {
      LUMARIN_LOG(_logger, Logger::Error, "Error: timeout waiting for command");
      throw Lumarin::TimeoutException();
   }
   std::string output;
   _output->GetData(output);
   return output;
}

// A name is all before the first colon of its line, blanks included. Lines without a colon say nothing.
HeaderFields CommandCall::ParseHeader(const std::string& block) const {
   HeaderFields fields;
   for (std::size_t begin = 0, end; begin < block.size(); begin = end + 1) {
      end = block.find('\n', begin);
      std::string line = block.substr(begin, end - begin);
      if (Lumarin::StringUtil::EndsWith(line, "\r"))
         line.pop_back();
      const std::size_t colon = line.find(':');
      if (colon == std::string::npos)
         continue;
      const std::string name = line.substr(0, colon);
      if (!fields.emplace(name, line.erase(0, line.find_first_not_of(" \t", colon + 1))).second)
         Fail<MalformedHeaderException>("Duplicate header field " + name + " in command response");
   }
   return fields;
}

void CommandCall::CheckContentType(const HeaderFields& fields) const {
   const auto type = fields.find("Content-Type");
   if (type == fields.end())
      Fail<MalformedHeaderException>("Missing Content-Type header field in command response");
   if (type->second != "text/xml")
      Fail<InvalidResponseException>("Content-Type in command response is not text/xml");
}

void CommandCall::ReadOutcome(ManagedMethod* method, Ref<Any>& result) {
   std::string output = WaitForOutput();
   const std::size_t emptyLine = output.find("\r\n\r\n");
   if (emptyLine == std::string::npos)
      Fail<MalformedHeaderException>("End of header not found in response from command", "Command stdout",
                                     output);
   const HeaderFields fields = ParseHeader(output.substr(0, emptyLine + 2));
   CheckContentType(fields);
   ReadBody(output.erase(0, emptyLine + 4), AnnouncesFault(fields), method, result);
}

void CommandCall::ReadBody(const std::string& body, bool expectsFault, ManagedMethod* method,
                           Ref<Any>& result) {
   Ref<Lumarin::Reader> reader;
   Lumarin::CreateStringReader(body, reader);
   bool isFault = false;
   Ref<Any> value;
   try {
      DeserializeSoapResponse(reader, method, _spec.version, PEER_NAME, _logger, isFault, value);
   } catch (const Lumarin::Xml::XMLParseException& e) {
      Fail<InvalidResponseException>(
         MessageFormatter::ASPrint("Error parsing response body at line number %1: %2", e.GetLine(), e),
         "Response body", body);
   }
   if (isFault != expectsFault)
      Fail<InvalidResponseException>(
         MessageFormatter::ASPrint("Missing %1 in command response", expectsFault ? "fault" : "response"),
         "Response body", body);
   if (isFault)
      Lumarin::NarrowToType<MethodFault>(value)->Throw();
   result = value;
}

class SoapCmdStubAdapterImpl : public virtual StubAdapter, public Lumarin::ObjectImpl {
public:
   explicit SoapCmdStubAdapterImpl(const SoapCmdStubAdapterSpec& spec) : _spec(spec) {
      Logger* parent = spec.logger != nullptr ? spec.logger : Lumarin::Service::GetApp()->GetLogger();
      parent->CreateChildLogger("SOAP command stub adapter " + spec.command, _logger);
   }

   void Invoke_Task(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                    RequestContext* context, Ref<Any>& result) override {
      CommandCall call(_spec, _logger);
      call.Start(WriteRequest(object, method, args, context));
      call.ReadOutcome(method, result);
   }

   void Invoke(MoRef*, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext*, Ref<Any>&) override {
      RefusePlainForm();
   }
   void StartInvoke(MoRef*, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext*,
                    const InvokeCompletion&, Ref<Lumarin::System::ScheduledItem>&) override {
      RefusePlainForm();
   }
   void StartInvoke_Task(MoRef*, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext*,
                         const InvokeCompletion&, Ref<Lumarin::System::ScheduledItem>&) override {
      throw Lumarin::NotSupportedException();
   }
   void Close() override { throw Lumarin::NotSupportedException(); }

   void GetBindingInfo(const std::type_info&, Ref<Lumarin::System::BindingInfo>& first,
                       Ref<Lumarin::System::BindingInfo>& second) override {
      first = second = nullptr;
   }

private:
   std::string WriteRequest(MoRef* object, ManagedMethod* method, Lumarin::RefVector<Any>& args,
                            RequestContext* context) const {
      Ref<Lumarin::StringWriter> writer;
      Lumarin::CreateStringWriter(writer);
      SerializeSoapRequest(writer, PEER_NAME, _logger, true, _spec.version, object, method, args, context,
                           "");
      std::string text;
      writer->TakeText(text);
      return text;
   }

   [[noreturn]] void RefusePlainForm() const {
      LUMARIN_LOG(_logger, Logger::Error, "SoapCmdStubAdapterImpl::Invoke is not implemented");
      throw Lumarin::NotSupportedException();
   }

   const SoapCmdStubAdapterSpec _spec;
   Ref<Logger> _logger;
};

}  // namespace

void CreateSoapCmdStubAdapter(const SoapCmdStubAdapterSpec& spec, Ref<StubAdapter>& result) {
   if (spec.version == nullptr)
      throw Lumarin::InvalidArgumentException("spec.version");
   result = new SoapCmdStubAdapterImpl(spec);
}

}  // namespace Tavor
