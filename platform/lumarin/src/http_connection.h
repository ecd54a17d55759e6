#pragma once

#include <lumarin/http_server.h>

namespace Lumarin {
namespace Http {

// How long a connection waits, in microseconds.
struct Patience {
   long long stalled;    // for the next byte of a request, or for the client to take one
   long long idle;       // for the next request
   long long lingering;  // for the client to read the last answer and hang up
};

// One client's connection: turns bytes into requests, one after the other, and sends their answers.
//
// The next request is looked at only when the answer to the last one is complete and sent, so a client that
// does not read cannot make the server pile up answers. Nothing foreign runs on the threads that move bytes,
// nor while the connection's lock is held: handlers are started on the thread pool.
class Connection : public virtual Object {
public:
   // Begins with the first request.
   virtual void Start() = 0;

   // Closes the connection when its time is over.
   virtual void CheckDeadline(long long now) = 0;

   // Closes it as soon as no answer is under way.
   virtual void Retire() = 0;

   // The rest is for the response to the current request. None of it throws or blocks but WaitForRoom.

   // Whether another request may follow, if the answer allows it. This settles the question: the answer's
   // head tells the client.
   virtual bool DecideReuse(bool allowed) = 0;

   virtual void Send(std::string&& head, std::string&& body) = 0;

   // The same, and the answer ends with it.
   virtual void SendLast(std::string&& head, std::string&& body) = 0;

   // Waits until little enough is unsent. Throws when the client is gone or takes nothing.
   virtual void WaitForRoom() = 0;

   // The answer breaks off: the client must notice, whichever way it finds the end of a message.
   virtual void BreakOff(bool endsWithConnection) = 0;
};

// What a connection needs of its service.
class ConnectionOwner : public virtual Object {
public:
   // Null once the service was stopped.
   virtual void GetHandler(Ref<RequestHandler>& out) = 0;
   virtual Service::Logger* GetLogger() = 0;
   virtual const Patience& GetPatience() = 0;
   virtual void Forget(Connection* connection) = 0;
};

// Takes over the socket, which must not block.
void CreateConnection(int socket, System::BindingInfo* peer, System::BindingInfo* own, ConnectionOwner* owner,
                      Ref<Connection>& out);

// What of a request decides how its response looks on the wire.
struct ResponseForm {
   bool isHead;
   bool isOldVersion;  // HTTP/1.0: neither chunks nor connections that stay open unasked
};

void CreateResponse(Connection* connection, const ResponseForm& form, Ref<Response>& out);

}  // namespace Http
}  // namespace Lumarin
