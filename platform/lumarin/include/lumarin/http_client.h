#pragma once

#include <string>
#include <typeinfo>

#include <lumarin/functor.h>
#include <lumarin/http.h>
#include <lumarin/session.h>
#include <lumarin/stream.h>
#include <lumarin/visibility.h>

// Asking an HTTP server.
//
//    Ref<ConnectionSpec> server;
//    CreateTcpConnectionSpec("127.0.0.1", 8080, server);
//    Ref<UserAgent> agent;
//    CreateHttpUserAgent(server, nullptr, nullptr, agent);
//
//    Ref<ClientRequest> request;
//    CreateHttpRequest(METHOD_GET, "/soap/service", request);
//    Ref<PendingRequestItem> item;
//    agent->SendRequest(request, {}, item);
//    Ref<ClientResponse> response;
//    agent->WaitForResponse(item, 5000000, response);
//
// Many requests of one agent run at once, each on a connection of its own, which is kept for the next one. A
// request is never repeated and ends exactly once: with the whole response, whatever its status, or with an
// exception. Redirects are not followed.
//
// Everything travels in the clear, cookies too. Where others can read the way, put a tunnel in between that
// checks the server's certificate.
//
// One thread at a time uses a request or a response. All else works on any thread and at any time, also
// before main and in exit handlers. But a child that was forked after its parent had used the thread pool, a
// timer, a connection or a request makes no requests: SendRequest and WaitForResponse throw
// InvalidStateException there, and the parent's requests and connections are left alone. Durations are
// microseconds; -1 means no limit.

namespace LUMARIN_PUBLIC Lumarin {
namespace Http {

// The server can't be reached, or the connection ended before the response did.
class ConnectionException : public Exception {
public:
   explicit ConnectionException(const std::string& text) : Exception(text) {}
   LUMARIN_EXCEPTION(ConnectionException)
};

// Where a server is. Prints as "host:port".
class ConnectionSpec : public virtual Object {};

// Limits the connections of the agents that share it.
class HttpConnectionPool : public virtual Object {};

// The cookies of one server. A client's session lives in one of them: without a store,
// each request has a new session.
class CookieStore : public virtual Object {
public:
   virtual std::string GetCookies() = 0;  // "a=1; b=2", may be ""
   // Takes the value of a Set-Cookie header. "Max-Age=0" or a date in the past removes the cookie.
   virtual void SetCookie(const std::string& setCookieValue) = 0;
   // The same from the answer to a request that carried the cookies `sent`. A cookie that has changed since
   // stays: requests run side by side, and a late answer must not take the session away in which a quick one
   // has logged in.
   virtual void UpdateCookie(const std::string& setCookieValue, const std::string& /*sent*/) {
      SetCookie(setCookieValue);
   }
};

// Sends the cookies of a store, which may be null, and never changes them.
class CookieStoreReadOnlyProxy : public virtual CookieStore, public ObjectImpl {
public:
   explicit CookieStoreReadOnlyProxy(CookieStore* store);
   std::string GetCookies() override;
   void SetCookie(const std::string& setCookieValue) override;

private:
   const Ref<CookieStore> _store;
};

// What is written to it is the body.
class ClientRequest : public virtual Writer {
public:
   // Replaces a header of that name. Host, Content-Length and Cookie are the agent's, unless they are set
   // here. Throws InvalidArgumentException for what would break the head, such as a line break.
   virtual void SetHeader(const std::string& name, const std::string& value) = 0;

   // Promises that WaitForResponse follows SendRequest. No other thread looks for the response then, which
   // spares up to half of the processor time.
   virtual void PromiseToWait() {}

   // Promises that the completion waits for nothing. It then needs no thread that others may have taken.
   virtual void PromiseShortCompletion() {}
};

// Reads the body, which has come whole: it never waits, and it holds no connection.
class ClientResponse : public virtual Reader {
public:
   virtual ResponseCode::Info GetResponseCode() = 0;
};

// A request under way. Prints as its method, its path and a number.
class PendingRequestItem : public virtual Object {
public:
   // Ends the request with a copy of `error`, for null with CanceledException, and closes its connection.
   // False when it had ended before. Waits for nothing, and works after the agent is gone.
   virtual bool Terminate(const Exception* error) = 0;
};

// Gets (exception, null, item) or (null, response, item). The exception lives only during the call.
typedef Functor<void, Exception*, ClientResponse*, PendingRequestItem*> RequestDone;

// A client of one server.
class UserAgent : public virtual Object {
public:
   // Sets `item`, starts the request and returns without waiting for anything, so callers may hold locks.
   //
   // `done`, which may be empty, runs once: on a pool thread, perhaps before this has returned, or inside
   // WaitForResponse. What it throws is logged. Failures of the network and of the server reach it as
   // ConnectionException, answers that are no HTTP or have a body above 256 MB as MalformedHeaderException.
   // If SendRequest itself throws, `done` never runs.
   virtual void SendRequest(ClientRequest* request, const RequestDone& done,
                            Ref<PendingRequestItem>& item) = 0;

   // Gives the request's response or throws its exception. When the time is over, the request ends with
   // TimeoutException. Needs no pool thread.
   virtual void WaitForResponse(PendingRequestItem* item, long long timeout,
                                Ref<ClientResponse>& response) = 0;

   // Closes idle connections now and busy ones when their requests end. Later requests get new ones.
   virtual void Reset() = 0;

   virtual ConnectionSpec* GetConnectionSpec() = 0;
   virtual CookieStore* GetCookieStore() = 0;  // may be null

   // For typeid(System::TCPBindingInfo) both ends of the latest connection, the server's first; else null.
   virtual void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                               Ref<System::BindingInfo>& second) = 0;
};

enum RequestMethod { METHOD_GET = 1, METHOD_POST = 3 };

// The path goes out as it is given, "" as "/". Throws InvalidArgumentException for another method, and for a
// path with blanks or control characters.
void CreateHttpRequest(int method, const std::string& path, Ref<ClientRequest>& out);

// The host is a name or an address. A name is looked up for new connections, and its addresses are tried in
// turn. Throws InvalidArgumentException for what can't be a host or a port.
void CreateTcpConnectionSpec(const std::string& host, int port, Ref<ConnectionSpec>& out);

// Keeps 16 KB of cookies, the latest.
void CreateCookieStore(Ref<CookieStore>& out);

// With `maxConnections` open (0: no limit), requests wait their turn. At most `maxIdle` connections are kept
// without a request (-1: all), each for `idleLimit` at most.
void CreateHttpConnectionPool(int maxConnections, long long idleLimit, int maxIdle,
                              Ref<HttpConnectionPool>& out);

// `cookies` may be null. Without a pool the agent opens as many connections as it has requests, and keeps
// each for half a minute after its last one.
void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* cookies, HttpConnectionPool* pool,
                         Ref<UserAgent>& out);

}  // namespace Http
}  // namespace Lumarin
