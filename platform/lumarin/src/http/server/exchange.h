#pragma once

#include <list>
#include <string>

#include <lumarin/http_server.h>

// What the services in here may ask of the server's requests and responses beyond the public interface.
namespace Lumarin {
namespace Http {

class ServerRequest : public virtual Request {
public:
   // Reads of the body what has arrived: a count, -1 at the end, 0 when nothing is there yet. Throws when the
   // rest will never come.
   virtual int TryRead(char* buffer, int length) = 0;

   // Whether TryRead has given all of the body. For its caller only.
   virtual bool IsBodyRead() = 0;

   // Queues `work` on the thread pool as soon as TryRead has something to say. After a TryRead that gave 0,
   // and by its caller only.
   virtual void WhenReadable(const Functor<void>& work) = 0;

   virtual void GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) = 0;
};

// A client's time with its session, which is busy for as long as this object lives. None of these throws.
class Visit : public virtual Object {
public:
   // The client leaves its request unfinished, which keeps only a user's session busy, or it is whole after
   // all.
   virtual void Pause() = 0;
   virtual void Resume() = 0;

   // Others need the session's place, or the memory that the request holds: what waits for an answer there
   // would go on holding that. The session is closed, unless a user has logged in to it.
   virtual void GiveWay() = 0;
   // Whether that would free a place.
   virtual bool CanGiveWay() = 0;
};

class ServerResponse : public virtual Response {
public:
   // Completes the response with a whole body, in pieces that are taken and not copied.
   virtual void SendBody(const ResponseCode::Info& code, std::list<std::string>&& body) = 0;

   // Keeps the visit until the response is complete, or its client is gone.
   virtual void HoldWhileUnderWay(Visit* visit) = 0;

   // Does the work on the pool if the client is gone before the response is complete.
   virtual void WhenGone(const Functor<void>& work) = 0;
};

// Null for what is not the server's own.
ServerRequest* AsServed(Request* request);
ServerResponse* AsServed(Response* response);

}  // namespace Http
}  // namespace Lumarin
