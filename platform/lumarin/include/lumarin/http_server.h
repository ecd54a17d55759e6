#pragma once

#include <string>

#include <lumarin/http.h>
#include <lumarin/log.h>
#include <lumarin/session.h>
#include <lumarin/stream.h>
#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace System {
class ServerSocket : public virtual Object {
public:
   virtual int GetPort() = 0;
};

void CreateServerSocket(const std::string& address, int port, Ref<ServerSocket>& out);  // host; port 0 = any
}  // namespace System

namespace Http {
class Request : public virtual Reader {
public:
   virtual const std::string& GetUri() = 0;
   virtual bool GetHeader(const std::string& name, std::string& out) = 0;
   virtual bool GetCredentials(std::string& user, std::string& password) = 0;
   virtual int GetVersion() = 0;  // 0x110 = HTTP/1.1, 0x100 = 1.0
};

class Response : public virtual Writer {
public:
   virtual void SetHeader(const std::string& name, const std::string& value) = 0;
   virtual void SendStatus(const ResponseCode::Info& code) = 0;                           // completes
   virtual void SendStatus(const ResponseCode::Info& code, const std::string& body) = 0;  // completes
   virtual void Redirect(const std::string& address) = 0;                                 // completes
   virtual void RequestAuthentication(const std::string& realm) = 0;                      // completes
   virtual void SetContentType(const std::string& type, const std::string& charset) = 0;
   virtual void SetContentLength(long long length) = 0;
   virtual void SetChunked() = 0;
   virtual void Finish() = 0;  // completes
   virtual void SetStatus(const ResponseCode::Info& code) = 0;
};

typedef Functor<void, Request*, Response*> UriHandler;
class RequestHandler : public virtual Object {
public:
   virtual void HandleDelete(Request* request, Response* response) = 0;
   virtual void HandlePost(Request* request, Response* response) = 0;
   virtual void HandleHead(Request* request, Response* response) = 0;
   virtual void HandleGet(Request* request, Response* response) = 0;
   virtual void HandlePut(Request* request, Response* response) = 0;
   virtual void RegisterURIHandler(const std::string& path, const UriHandler& handler) = 0;
   virtual void UnregisterURIHandler(const std::string& path) = 0;
   virtual bool GetURIHandler(const std::string& path, UriHandler& out) = 0;
};

class RequestHandlerMixin : public virtual RequestHandler {  // overrides the five Handle... operations
public:
   explicit RequestHandlerMixin(Service::Logger* logger);
};

class HttpSvc : public virtual Object {
public:
   virtual void SetHandler(RequestHandler* handler) = 0;
   virtual void Start() = 0;
   virtual void Stop() = 0;
};

void CreateHttpSvc(System::ServerSocket* socket, Service::Logger* logger, Ref<HttpSvc>& out);
int ResolveSession(Request* request, const std::string& cookieName, Response* response, Ref<Session>& out);
typedef Functor<int, Request*, const std::string&, Response*, Ref<Session>&> SessionResolver;
void SetSessionResolver(const SessionResolver& resolver);  // host; empty = built-in
}  // namespace Http

}  // namespace Lumarin
