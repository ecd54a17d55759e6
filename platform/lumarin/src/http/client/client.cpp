#include <lumarin/http_client.h>

#include <algorithm>
#include <cstring>

#include <lumarin/string_util.h>

#include "base/final_class.h"
#include "exchange.h"
#include "threads/thread_record.h"

namespace Lumarin {
namespace Http {
namespace {

const long long DEFAULT_IDLE_LIMIT = 30 * 1000000;
const std::size_t USUAL_BODY = 1000;
const std::size_t USUAL_HEAD = 300;

bool IsNameCharacter(unsigned char c) {
   return c > ' ' && c < 127 && c != ':';
}

bool IsValueCharacter(unsigned char c) {
   return c != '\r' && c != '\n' && c != '\0';
}

bool IsPathCharacter(unsigned char c) {
   return c > ' ' && c != 127;
}

// The value is not shown: it may be a secret.
void CheckHeader(const std::string& name, const std::string& value) {
   if (name.empty() || !std::all_of(name.begin(), name.end(), IsNameCharacter))
      throw InvalidArgumentException("header name \"" + URLEncode(name) + "\"");
   if (!std::all_of(value.begin(), value.end(), IsValueCharacter))
      throw InvalidArgumentException("value of the header " + name);
}

void AppendHeader(std::string& text, std::string_view name, std::string_view value) {
   text.append(name).append(": ").append(value).append("\r\n");
}

class ClientRequestImpl : public virtual ClientRequest, public ObjectImpl {
public:
   ClientRequestImpl(bool isPost, const std::string& path) : _isPost(isPost), _path(path) {
      _headers.reserve(2);
      _body.reserve(isPost ? USUAL_BODY : 0);
   }

   void Write(const char* data, int length) override { _body.append(data, length); }
   void Close() override {}

   void SetHeader(const std::string& name, const std::string& value) override {
      CheckHeader(name, value);
      if (Header* header = Find(name))
         *header = {name, value};
      else
         _headers.push_back({name, value});
   }

   void PromiseToWait() override { _traits.willBeAwaited = true; }
   void PromiseShortCompletion() override { _traits.hasShortCompletion = true; }
   const ClientExchange::Traits& GetTraits() const { return _traits; }

   // As it goes over the wire.
   std::string GetText(const std::string& host, const std::string& cookies) {
      std::string text;
      text.reserve(USUAL_HEAD + _body.size());
      text.append(_isPost ? "POST " : "GET ").append(_path).append(" HTTP/1.1\r\n");
      AppendUnlessSet(text, "Host", host);
      for (const Header& header : _headers)
         AppendHeader(text, header.name, header.value);
      if (!cookies.empty())
         AppendUnlessSet(text, "Cookie", cookies);
      if (_isPost || !_body.empty())
         AppendUnlessSet(text, "Content-Length", std::to_string(_body.size()));
      text.append("\r\n").append(_body);
      return text;
   }

private:
   struct Header {
      std::string name, value;
   };

   Header* Find(std::string_view name) {
      for (Header& header : _headers)
         if (header.name.size() == name.size() &&
             StringUtil::ToLower(header.name) == StringUtil::ToLower(std::string(name)))
            return &header;
      return nullptr;
   }

   void AppendUnlessSet(std::string& text, std::string_view name, std::string_view value) {
      if (!Find(name))
         AppendHeader(text, name, value);
   }

   const bool _isPost;
   const std::string _path;
   std::vector<Header> _headers;
   std::string _body;
   ClientExchange::Traits _traits;
};

// The object as the class that this library makes. Throws for null, and for any other implementation.
template<class T, class Interface>
T* GetOwn(Interface* object, const char* name) {
   T* const own = CastToFinalClass<T>(object);
   if (!own)
      throw InvalidArgumentException(name);
   return own;
}

class UserAgentImpl : public virtual UserAgent, public ObjectImpl {
public:
   UserAgentImpl(TcpConnectionSpec* spec, CookieStore* cookies, ConnectionPool* pool)
      : _route(new Route(spec, pool)), _cookies(cookies) {}
   ~UserAgentImpl() override { _route->pool->Reset(_route, true); }

   void SendRequest(ClientRequest* request, const RequestDone& done, Ref<PendingRequestItem>& item) override {
      if (HasLostServingThreads())
         throw InvalidStateException();
      const std::string cookies = _cookies ? _cookies->GetCookies() : "";
      CheckHeader("Cookie", cookies);
      ClientRequestImpl* const own = GetOwn<ClientRequestImpl>(request, "request");
      const Ref<ClientExchange> exchange(new ClientExchange(
         _route, own->GetText(_route->spec->GetName(), cookies), own->GetTraits(), cookies, _cookies, done));
      item = exchange;
      _route->pool->Enter(exchange);
   }

   void WaitForResponse(PendingRequestItem* item, long long timeout, Ref<ClientResponse>& response) override {
      GetOwn<ClientExchange>(item, "item")->Wait(timeout, response);
   }

   void Reset() override { _route->pool->Reset(_route, false); }
   ConnectionSpec* GetConnectionSpec() override { return _route->spec; }
   CookieStore* GetCookieStore() override { return _cookies; }

   void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                       Ref<System::BindingInfo>& second) override {
      first = second = nullptr;
      if (kind == typeid(System::TCPBindingInfo))
         _route->GetEnds(first, second);
   }

private:
   const Ref<Route> _route;
   const Ref<CookieStore> _cookies;
};

}  // namespace

void CreateHttpRequest(int method, const std::string& path, Ref<ClientRequest>& out) {
   if (method != METHOD_GET && method != METHOD_POST)
      throw InvalidArgumentException("method " + std::to_string(method));
   if (!std::all_of(path.begin(), path.end(), IsPathCharacter))
      throw InvalidArgumentException("path \"" + URLEncode(path) + "\"");
   out = new ClientRequestImpl(method == METHOD_POST, path.empty() ? "/" : path);
}

void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* cookies, HttpConnectionPool* pool,
                         Ref<UserAgent>& out) {
   Ref<HttpConnectionPool> used(pool);
   if (!used)
      CreateHttpConnectionPool(0, DEFAULT_IDLE_LIMIT, -1, used);
   TcpConnectionSpec* const server = GetOwn<TcpConnectionSpec>(spec, "spec");
   ConnectionPool* const connections = GetOwn<ConnectionPool>(used.Get(), "pool");
   out = new UserAgentImpl(server, cookies, connections);
}

}  // namespace Http
}  // namespace Lumarin
