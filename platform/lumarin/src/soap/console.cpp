#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <future>
#include <limits>
#include <memory>

#include <lumarin/session.h>
#include <lumarin/string_util.h>

#include "base/file_descriptor.h"
#include "http/server/handler_call.h"
#include "reply.h"
#include "threads/pool_work.h"

namespace Lumarin {
namespace Soap {
namespace {

const long long UNLIMITED = std::numeric_limits<long long>::max();

bool GetVariable(const char* name, std::string& out) {
   const char* value = std::getenv(name);
   if (value)
      out = value;
   return value != nullptr;
}

// The length of the body as the web server states it; below 0 when that makes no sense.
long long GetCgiLength() {
   std::string text;
   if (!GetVariable("CONTENT_LENGTH", text) || text.empty())
      return GetVariable("HTTP_TRANSFER_ENCODING", text) ? UNLIMITED : 0;
   try {
      return StringUtil::ParseLong(text);
   } catch (const NumberFormatException&) {
      return -1;
   }
}

// Standard input as a request. Each read waits for its bytes on a pool thread:
// there is only this one request.
class ConsoleRequest : public virtual SoapRequest, public ObjectImpl {
public:
   ConsoleRequest(SoapRequestHandler* handler, long long length) : _handler(handler), _remaining(length) {}

   bool GetSoapAction(std::string& out) override { return GetVariable("HTTP_SOAPACTION", out); }
   bool GetUserAgent(std::string& out) override { return GetVariable("HTTP_USER_AGENT", out); }
   void ReadBody(char* buffer, int size, const ReadDone& done) override {
      QueuePoolWork(MakeFunctor(this, &ConsoleRequest::CompleteRead, buffer, size, done));
   }

private:
   void CompleteRead(char* buffer, int size, const ReadDone& done) {
      int count = -1;
      std::unique_ptr<Exception> error;
      try {
         count = Read(buffer, size);
      } catch (const Exception& failure) {
         error.reset(failure.Clone());
      }
      done(this, error.get(), count);
   }

   // A count, or -1 at the end.
   int Read(char* buffer, int size) {
      if (_remaining == 0)
         return -1;
      const int count = ReadSome(STDIN_FILENO, buffer, std::min<long long>(size, _remaining));
      if (count < 0)
         throw Exception(std::string("Cannot read the request: ") + std::strerror(errno));
      if (count == 0 && _remaining != UNLIMITED)
         throw Exception("The request ends before its stated length");
      if (_remaining != UNLIMITED)
         _remaining -= count;
      return count > 0 ? count : -1;
   }

   const Ref<SoapRequestHandler> _handler;  // lives while reads are under way
   long long _remaining;                    // used by one read at a time
};

// Standard output as the way back: a header as the web server or the calling command reads it,
// then the envelope.
class ConsoleReply : public EnvelopeReply {
public:
   explicit ConsoleReply(Service::Logger* logger) : _logger(logger) {}
   ~ConsoleReply() override { AnswerIfOpen(); }

   // Ready when the answer is written.
   std::future<void> GetWritten() { return _written.get_future(); }

protected:
   void Deliver(bool isFault, std::list<std::string>&& envelope) override {
      envelope.push_front(std::string("Status: ") + (isFault ? "500 Internal Server Error" : "200 OK") +
                          "\r\nContent-Type: text/xml\r\n\r\n");
      for (const std::string& piece : envelope) {
         if (WriteFully(STDOUT_FILENO, piece.data(), piece.size()))
            continue;
         LUMARIN_LOG(_logger, Service::Logger::Error, "Cannot write the answer: %1", std::strerror(errno));
         break;
      }
      _written.set_value();
   }

private:
   const Ref<Service::Logger> _logger;
   std::promise<void> _written;
};

class ConsoleSession : public SessionMixin, public ObjectImpl {};

class ConsoleSoapSvc : public virtual SoapSvc, public ObjectImpl {
public:
   // The length of the body is that of the environment, or else all that comes.
   ConsoleSoapSvc(Service::Logger* logger, bool hasLength) : _logger(logger), _hasLength(hasLength) {}

   void SetHandler(SoapRequestHandler* handler) override { _handler = handler; }
   void Start() override;
   void Stop() override { _handler = nullptr; }

private:
   const Ref<Service::Logger> _logger;
   const bool _hasLength;
   Ref<SoapRequestHandler> _handler;
};

void ConsoleSoapSvc::Start() {
   Ref<ConsoleReply> reply(new ConsoleReply(_logger));
   const long long length = _hasLength ? GetCgiLength() : UNLIMITED;
   if (length < 0)
      return reply->SendFault(0, "CONTENT_LENGTH is no length", std::string(), nullptr);
   Ref<SoapRequest> request(new ConsoleRequest(_handler, length));
   Ref<Session> session(new ConsoleSession);
   std::future<void> written = reply->GetWritten();
   QueuePoolWork([logger = _logger, handler = _handler, request = std::move(request),
                  reply = std::move(reply), session] {
      CallHandler(logger, "standard input", [&] { handler->HandleRequest(request, reply, session); });
   });
   written.wait();
   session->CloseSession();
}

}  // namespace

void CreateCgiSoapSvc(Service::Logger* logger, Ref<SoapSvc>& out) {
   out = new ConsoleSoapSvc(logger, true);
}

void CreateSoapSvcOnStdio(Service::Logger* logger, Ref<SoapSvc>& out) {
   out = new ConsoleSoapSvc(logger, false);
}

}  // namespace Soap
}  // namespace Lumarin
