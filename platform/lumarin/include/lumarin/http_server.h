#pragma once

#include <string>

#include <lumarin/http.h>
#include <lumarin/log.h>
#include <lumarin/session.h>
#include <lumarin/stream.h>
#include <lumarin/visibility.h>

// The HTTP server: a service listens on a port and hands each request to one handler.
//
// Handlers run on the thread pool, several at once. A handler may return first and let any thread complete
// the response later; an open response costs no thread. Each request gets exactly one answer: a response that
// is released without being completed answers with status 500 by itself.
//
// A connection takes its next request when the answer to the last one is complete. No client can hold on to
// what others need:
//
// - Clients that stall for a minute in the middle of something are hung up on ("stallTimeout"), and the last
//   answer has 30 seconds to get through ("lingerTimeout").
// - Idle connections live for 20 minutes, longer than clients keep theirs ("idleTimeout").
// - A client that has vanished is found within three minutes, also while its answer is due. What is answered
//   then is dropped, and so is its session if the request held more than a megabyte and no user has logged
//   in. A client that has only closed its sending side still gets its answer.
// - What is held for all clients of the process together has a ceiling: unfinished requests, large ones that
//   wait for their answers, and answers that nobody takes. It is 1,024 MB, or 512 at 32 bits
//   ("maxUnfinishedMegabytes"). Half as much again may be about to be freed. A request that takes more than
//   all of it ends.
// - When that is reached, or descriptors, threads or sessions run out, some clients are hung up on. First go
//   those that have closed their side or have moved next to nothing for half a second, then those without a
//   request. The others go only if they are too many. For a descriptor that means: newcomers would wait for
//   more than some three seconds, or for clients that don't get done. While descriptors are short, no
//   connection is kept between two requests.
// - A host needs a third more descriptors than it has clients that wait for long. If it has fewer, some of
//   these take turns, so that others get in.
// - Memory that runs out all the same ends a request or a connection, never the process.
//
// The names are settings below "lumarin/http/", times in seconds, for the services that are made afterwards.
// A value that is no number or below 1 leaves the default, with a warning.
namespace LUMARIN_PUBLIC Lumarin {

namespace System {
// A port that is kept for this process. Clients are refused there while no service listens on it.
class ServerSocket : public virtual Object {
public:
   virtual int GetPort() = 0;
};

// Port 0 takes any free one; the address "" stands for all of the machine's. Throws when the port is taken,
// or none from 0 to 65535.
void CreateServerSocket(const std::string& address, int port, Ref<ServerSocket>& out);
}  // namespace System

namespace Http {
// A request; read, it gives the body, and throws when the client fails to send all of it. The body has no
// size limit here.
class Request : public virtual Reader {
public:
   // The path and the query as they were received, with nothing decoded.
   virtual const std::string& GetUri() = 0;

   // Finds a header by name, in any letter case. Several lines of one name are joined by ",". False, and
   // `out` untouched, when there is none.
   virtual bool GetHeader(const std::string& name, std::string& out) = 0;

   // The name and password that the client sent along; false when there are none.
   virtual bool GetCredentials(std::string& user, std::string& password) = 0;

   virtual int GetVersion() = 0;  // 0x110 for HTTP/1.1, 0x100 for 1.0
};

// The answer to a request; written to, it takes the text of the body.
//
// The first 64 KB of text are held back, and until there is more the status and the headers may still change.
// Text stays in the body whatever completes the response. When the status changes after the head has left,
// the connection breaks off instead of ending properly, so that the client notices.
//
// Once the response is complete every further call is ignored. The completing calls neither wait for the
// client nor throw when it has gone; Write waits while too much is unsent, and throws when the client takes
// nothing any more. Names, values and reasons that hold line breaks are refused with an
// InvalidArgumentException.
class Response : public virtual Writer {
public:
   // Replaces a header of the same name, but for Set-Cookie, which adds one. The date and how the message
   // is framed are the service's own business: it ignores such headers.
   virtual void SetHeader(const std::string& name, const std::string& value) = 0;

   // These complete the response.
   virtual void SendStatus(const ResponseCode::Info& code) = 0;
   virtual void SendStatus(const ResponseCode::Info& code, const std::string& body) = 0;
   virtual void Redirect(const std::string& address) = 0;
   virtual void RequestAuthentication(const std::string& realm) = 0;

   // A body without a type is sent as "text/html; charset=utf-8".
   virtual void SetContentType(const std::string& type, const std::string& charset) = 0;

   // Tells how many more bytes the work on the request holds until the response is complete; a negative
   // number gives some back. They count against the ceiling for all clients, so a client may have to give way
   // for them. False when the response is complete, or when the client has gone, perhaps for that reason.
   // Then nobody waits for the work any more.
   virtual bool AddHeldBytes(long long bytes) = 0;

   // For answers without a body: the length that it would have.
   virtual void SetContentLength(long long length) = 0;
   virtual void SetChunked() = 0;

   // Completes the response with the status of SetStatus, or else 200.
   virtual void Finish() = 0;
   virtual void SetStatus(const ResponseCode::Info& code) = 0;
};

// Gets the requests of a service, by method. Both objects are borrowed for the call;
// hold them to answer later.
typedef Functor<void, Request*, Response*> UriHandler;
class RequestHandler : public virtual Object {
public:
   virtual void HandleDelete(Request* request, Response* response) = 0;
   virtual void HandlePost(Request* request, Response* response) = 0;
   virtual void HandleHead(Request* request, Response* response) = 0;
   virtual void HandleGet(Request* request, Response* response) = 0;
   virtual void HandlePut(Request* request, Response* response) = 0;

   // For handlers that let others serve single addresses. The service itself does not ask.
   virtual void RegisterURIHandler(const std::string& path, const UriHandler& handler) = 0;
   virtual void UnregisterURIHandler(const std::string& path) = 0;
   virtual bool GetURIHandler(const std::string& path, UriHandler& out) = 0;
};

// Answers every method with status 405, for handlers that serve only some.
class RequestHandlerMixin : public virtual RequestHandler {
public:
   explicit RequestHandlerMixin(Service::Logger* logger);
   void HandleDelete(Request* request, Response* response) override;
   void HandlePost(Request* request, Response* response) override;
   void HandleHead(Request* request, Response* response) override;
   void HandleGet(Request* request, Response* response) override;
   void HandlePut(Request* request, Response* response) override;

private:
   void Refuse(const char* method, Request* request, Response* response);

   const Ref<Service::Logger> _logger;
};

class HttpSvc : public virtual Object {
public:
   // The handler is held until the end of Stop.
   virtual void SetHandler(RequestHandler* handler) = 0;

   virtual void Start() = 0;

   // Returns at once. Clients are refused from now on, and answers under way are still sent. The service can
   // be given a handler and started again.
   virtual void Stop() = 0;
};

// The service also stops when its last reference goes.
void CreateHttpSvc(System::ServerSocket* socket, Service::Logger* logger, Ref<HttpSvc>& out);

namespace SessionOutcome {
enum : int {
   NoRoom = -1,  // no more sessions can be made
   Found = 0,
   Made = 1,
   MustAuthenticate = 2,  // the client, and ask again
};
}

// Finds the session of the client that sent the request, by its cookie, or makes one and sets the cookie on
// the response. Gives one of the outcomes above; without a session `out` is untouched.
//
// All cookie names share one table of sessions. A session is closed after 30 minutes without a request. When
// there are too many, the one without a request for longest goes earlier, or else some whose clients wait for
// news. Sessions stay if a user has logged in to them and their cookies have come back. Only when such take
// nearly all the places, some go that have had no request for a minute, and for more than twice their longest
// pause so far. Where no user has logged in, a request that its client leaves unfinished doesn't count.
int ResolveSession(Request* request, const std::string& cookieName, Response* response, Ref<Session>& out);

// Lets the host decide in place of all that; an empty resolver brings the built-in one back. It is for hosts
// that must ask who calls with every request. Most are better served by a method that checks name and
// password once, and gives the caller's session its SessionAuthData.
//
// - It decides for all HTTP services of the process, and runs on several threads at once.
// - To ask for a password, call the response's RequestAuthentication first, then give MustAuthenticate.
//   Without that the client gets a bare 401, which most take for a refusal.
// - Each client needs a session of its own. With a session for each user, that user's clients would share
//   what it keeps, and end each other's waits for updates.
// - The host closes the sessions that it makes: they never time out.
typedef Functor<int, Request*, const std::string&, Response*, Ref<Session>&> SessionResolver;
void SetSessionResolver(const SessionResolver& resolver);

// For tests that can't wait 30 minutes: sessions are closed after this many microseconds. 0 brings the 30
// minutes back.
void SetSessionIdleTimeForTests(long long duration);
}  // namespace Http

}  // namespace Lumarin
