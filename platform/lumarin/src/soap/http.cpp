#include <memory>
#include <mutex>

#include <lumarin/string_util.h>

#include "http/server/exchange.h"
#include "http/server/handler_call.h"
#include "reply.h"
#include "threads/pool_work.h"

namespace Lumarin {
namespace Soap {
namespace {

// What a handler is taken to hold of a request until it is answered: its parser; the text, perhaps twice and
// in buffers that double; and something for each element and attribute.
const long long HELD_FOR_REQUEST = 32 * 1024;
const long long HELD_FOR_BYTE = 4;
const long long HELD_FOR_NAME = 96;

// A request that comes whole, in a piece of this size, holds nothing to speak of.
const int SMALL_PIECE = 2000;

long long EstimateHeldBytes(std::string_view text) {
   long long names = std::count(text.begin(), text.end(), '=');
   for (std::size_t tag = text.find('<'); tag < text.size() - 1; tag = text.find('<', tag + 1)) {
      const char next = text[tag + 1];
      names += next != '/' && next != '<' && next != '!';
   }
   return text.size() * HELD_FOR_BYTE + names * HELD_FOR_NAME;
}

class HttpReply : public EnvelopeReply {
public:
   explicit HttpReply(Http::ServerResponse* response) : _response(response) {}
   ~HttpReply() override { AnswerIfOpen(); }

   bool AddHeldBytes(long long bytes) override { return _response->AddHeldBytes(bytes); }
   void WhenGone(const Functor<void>& work) override { _response->WhenGone(work); }

protected:
   void Deliver(bool isFault, std::list<std::string>&& envelope) override {
      _response->SetContentType("text/xml", "utf-8");
      _response->SendBody(isFault ? Http::ResponseCode::InternalServerError : Http::ResponseCode::Ok,
                          std::move(envelope));
   }

private:
   const Ref<Http::ServerResponse> _response;
};

// Completes reads on the pool thread that is serving the request anyway, as long as the client's bytes are
// there; when they are not, no thread waits for them.
class HttpSoapRequest : public virtual SoapRequest, public ObjectImpl {
public:
   HttpSoapRequest(Http::ServerRequest* request, Http::ServerResponse* response, Service::Logger* logger)
      : _request(request), _response(response), _logger(logger) {}

   bool GetSoapAction(std::string& out) override { return _request->GetHeader("SOAPAction", out); }
   bool GetUserAgent(std::string& out) override { return _request->GetHeader("User-Agent", out); }
   void ReadBody(char* buffer, int size, const ReadDone& done) override;
   bool IsBodyRead() override { return _request->IsBodyRead(); }

   // Calls the handler and goes on with the reads that it started.
   void Serve(SoapRequestHandler* handler, Reply* reply, Session* session);

private:
   // Completes the read that was started, and those that its completion starts. The caller holds the handler,
   // if any: all requests would wait for its count.
   void ServeReads(SoapRequestHandler* handler);

   // What the handler holds for the text, and with the first of it what each request takes.
   void CountHeldBytes(std::string_view text) {
      const long long bytes = std::exchange(_isCounted, true) ? 0 : HELD_FOR_REQUEST;
      _response->AddHeldBytes(bytes + EstimateHeldBytes(text));
   }

   struct Read {
      char* buffer = nullptr;
      int size = 0;
      ReadDone done;
   };

   const Ref<Http::ServerRequest> _request;
   const Ref<Http::ServerResponse> _response;
   const Ref<Service::Logger> _logger;
   bool _isCounted = false;  // for ServeReads alone
   std::mutex _mutex;
   Read _read;            // the one that was started; guarded by _mutex
   bool _serving = true;  // Serve or ServeReads will look at _read; guarded by _mutex
};

void HttpSoapRequest::ReadBody(char* buffer, int size, const ReadDone& done) {
   if (size <= 0)
      throw InvalidArgumentException("a read needs room");
   std::lock_guard<std::mutex> lock(_mutex);
   if (_read.done.IsSet())
      throw Exception("The body is being read already");
   Read read = {buffer, size, done};
   if (!_serving)
      QueuePoolWork(MakeFunctor(this, &HttpSoapRequest::ServeReads, nullptr));
   _read = std::move(read);  // only now, since what precedes may run out of memory
   _serving = true;
}

void HttpSoapRequest::Serve(SoapRequestHandler* handler, Reply* reply, Session* session) {
   CallHandler(_logger, _request->GetUri(), [&] { handler->HandleRequest(this, reply, session); });
   ServeReads(handler);
}

void HttpSoapRequest::ServeReads(SoapRequestHandler* handler) {
   while (true) {
      Read read;
      {
         std::lock_guard<std::mutex> lock(_mutex);
         if (!_read.done.IsSet()) {
            _serving = false;
            return;
         }
         read.buffer = _read.buffer;
         read.size = _read.size;
      }
      int count = 0;
      std::unique_ptr<Exception> error;
      try {
         try {
            count = _request->TryRead(read.buffer, read.size);
         } catch (const Exception& failure) {
            error.reset(failure.Clone());
         }
         if (count == 0 && !error) {
            CountHeldBytes({});
            return _request->WhenReadable(
               MakeFunctor(this, &HttpSoapRequest::ServeReads, Ref<SoapRequestHandler>(handler)));
         }
      } catch (const std::bad_alloc&) {
         Read dropped;  // this releases the reader, and the client gets its answer
         const std::lock_guard<std::mutex> lock(_mutex);
         std::swap(dropped, _read);
         _serving = false;
         throw;
      }
      if (count > SMALL_PIECE || (count > 0 && !IsBodyRead()))
         CountHeldBytes(std::string_view(read.buffer, count));
      {
         std::lock_guard<std::mutex> lock(_mutex);
         read.done = std::move(_read.done);
      }
      CallHandler(_logger, _request->GetUri(), [&] { read.done(this, error.get(), count); });
   }
}

// The addresses that a service answers at: one path and all below it, or all there are.
class Addresses {
public:
   Addresses() {}
   explicit Addresses(const std::string& path) : _path(path) {
      if (!StringUtil::StartsWith(_path, "/"))
         _path.insert(0, "/");
      while (StringUtil::EndsWith(_path, "/"))
         _path.pop_back();
      _limited = !_path.empty();
   }

   bool Include(const std::string& uri) const {
      if (!_limited)
         return true;
      const std::string path = CutQuery(uri);
      return path == _path || StringUtil::StartsWith(path, _path + "/");
   }

   // Whether clients ask there which run of the server answers.
   bool IsServiceInfo(const std::string& uri) const {
      const std::string path = CutQuery(uri);
      return _limited ? path == _path + "/service" : StringUtil::EndsWith(path, "/service");
   }

private:
   static std::string CutQuery(const std::string& uri) { return uri.substr(0, uri.find('?')); }

   std::string _path;
   bool _limited = false;
};

// One run of the service, from Start to Stop.
class HttpHandler : public virtual Http::RequestHandler, public Http::RequestHandlerMixin, public ObjectImpl {
public:
   HttpHandler(Service::Logger* logger, const Addresses& addresses, SoapRequestHandler* handler)
      : RequestHandlerMixin(logger),
        _logger(logger),
        _addresses(addresses),
        _handler(handler),
        _serviceInfo("<?xml version=\"1.0\" encoding=\"UTF-8\"?><service><instanceId>" +
                     StringUtil::GenerateUuid() + "</instanceId></service>") {}

   void HandlePost(Http::Request* request, Http::Response* response) override;
   void HandleGet(Http::Request* request, Http::Response* response) override;
   void HandleDelete(Http::Request* request, Http::Response* response) override { Refuse(request, response); }
   void HandleHead(Http::Request* request, Http::Response* response) override { Refuse(request, response); }
   void HandlePut(Http::Request* request, Http::Response* response) override { Refuse(request, response); }

   void RegisterURIHandler(const std::string&, const Http::UriHandler&) override {}
   void UnregisterURIHandler(const std::string&) override {}
   bool GetURIHandler(const std::string&, Http::UriHandler&) override { return false; }

private:
   void Refuse(Http::Request* request, Http::Response* response) {
      const bool known = _addresses.Include(request->GetUri());
      response->SendStatus(known ? Http::ResponseCode::MethodNotAllowed : Http::ResponseCode::NotFound);
   }

   const Ref<Service::Logger> _logger;
   const Addresses _addresses;
   const Ref<SoapRequestHandler> _handler;
   const std::string _serviceInfo;
   const std::string _cookieName = "halden_soap_session";
};

void HttpHandler::HandlePost(Http::Request* request, Http::Response* response) {
   if (!_addresses.Include(request->GetUri()))
      return response->SendStatus(Http::ResponseCode::NotFound);
   Ref<Session> session;
   switch (Http::ResolveSession(request, _cookieName, response, session)) {
      case Http::SessionOutcome::NoRoom: return response->SendStatus(Http::ResponseCode::ServiceUnavailable);
      case Http::SessionOutcome::MustAuthenticate:
         return response->SendStatus(Http::ResponseCode::Unauthorized);
   }
   Http::ServerRequest* servedRequest = AsServed(request);
   Http::ServerResponse* servedResponse = AsServed(response);
   if (!servedRequest || !servedResponse)
      throw InvalidArgumentException("a SOAP service needs an HTTP service from CreateHttpSvc");
   Ref<HttpSoapRequest> soapRequest(new HttpSoapRequest(servedRequest, servedResponse, _logger));
   Ref<Reply> reply(new HttpReply(servedResponse));
   soapRequest->Serve(_handler, reply, session);
}

void HttpHandler::HandleGet(Http::Request* request, Http::Response* response) {
   if (!_addresses.IsServiceInfo(request->GetUri()))
      return Refuse(request, response);
   response->SetContentType("text/xml", "utf-8");
   response->SendStatus(Http::ResponseCode::Ok, _serviceInfo);
}

class HttpSoapSvc : public virtual SoapSvc, public ObjectImpl {
public:
   HttpSoapSvc(Service::Logger* logger, Http::HttpSvc* http, const Addresses& addresses)
      : _logger(logger), _http(http), _addresses(addresses) {}

   void SetHandler(SoapRequestHandler* handler) override { _handler = handler; }
   void Start() override {
      _http->SetHandler(Ref<HttpHandler>(new HttpHandler(_logger, _addresses, _handler)));
      _http->Start();
   }
   void Stop() override {
      _http->Stop();
      _handler = nullptr;
   }

private:
   const Ref<Service::Logger> _logger;
   const Ref<Http::HttpSvc> _http;
   const Addresses _addresses;
   Ref<SoapRequestHandler> _handler;
};

}  // namespace

void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* http, Ref<SoapSvc>& out) {
   out = new HttpSoapSvc(logger, http, Addresses());
}

void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* http, const std::string& path,
                         Ref<SoapSvc>& out) {
   out = new HttpSoapSvc(logger, http, Addresses(path));
}

}  // namespace Soap
}  // namespace Lumarin
