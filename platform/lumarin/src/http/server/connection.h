#pragma once

#include <lumarin/http_server.h>

#include "base/file_descriptor.h"
#include "exchange.h"
#include "giving_way.h"

namespace Lumarin {
namespace Http {

// What the connections of a service are held to. Times are microseconds.
struct Limits {
   long long stalled;    // how long one waits for the next byte of a request, or for the client to take one
   long long idle;       // for the next request
   long long lingering;  // for the client to read the last answer and hang up
   long long probing;    // until it asks whether a silent client is still there
   long long held;       // bytes that may be held for all clients of the process together
};

// One client's connection: turns bytes into requests, one after the other, and sends their answers.
//
// The next request is looked at only when the answer to the last one is complete and sent, so a client that
// does not read cannot make the server pile up answers. Nothing foreign runs on the threads that move bytes,
// nor while the connection's lock is held: handlers are started on the thread pool. When memory runs out, the
// connection ends, which takes none.
//
// The way from a loop to the pool takes longer than a short call. So when a client asks again as soon as it
// has its answer, the pool thread that has answered keeps the connection for a moment and takes the next
// request itself. The connection goes back to its loop when that request is slow to come, when its answer is
// left to another thread or has to wait for the client, and when the handler stays on after it has answered.
class Connection : public virtual Object {
public:
   // Begins with the first request.
   virtual void Start() = 0;

   // Closes the connection when its time is over, or its client is gone.
   virtual void CheckDeadline(long long now) = 0;

   // Takes the connection from a thread that has answered before the last check,
   // and has not come back for it.
   virtual void CheckKeeper() = 0;

   // Closes it because others need what runs short. False when its client, who was stuck since `lastMove`,
   // turns out to have got on.
   virtual bool GiveWay(Shortage what, long long lastMove) = 0;

   // Closes it as soon as no answer is under way.
   virtual void Retire() = 0;

   // The rest is for the response to the current request. None of it throws or blocks but WaitForRoom.

   // Whether another request may follow, if the answer allows it. This settles the question: the answer's
   // head tells the client.
   virtual bool DecideReuse(bool allowed) = 0;

   // Keeps these while the request is under way: until TakeVisit, or until the client is gone. Then the work
   // is done, on the pool.
   virtual void HoldVisit(Visit* visit) = 0;
   virtual void WhenGone(const Functor<void>& work) = 0;
   virtual void TakeVisit(Ref<Visit>& visit, Functor<void>& whenGone) = 0;

   // Counts what others hold for the request. False when the client is gone, perhaps for that reason.
   virtual bool AddHeldBytes(long long bytes) = 0;

   virtual void Send(std::list<std::string>&& text) = 0;

   // The same, and the answer ends with it.
   virtual void SendLast(std::list<std::string>&& text) = 0;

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
   // Whether GetHandler would give this one. Takes no lock.
   virtual bool HasHandler(const RequestHandler* handler) = 0;
   virtual Service::Logger* GetLogger() = 0;
   virtual const Limits& GetLimits() = 0;
   // Says in the log, now and then, what clients have to give way for.
   virtual void WarnOfShortage(Shortage what) = 0;
   virtual void Forget(Connection* connection) = 0;
};

void CreateConnection(FileDescriptor socket, System::BindingInfo* peer, System::BindingInfo* own,
                      ConnectionOwner* owner, Ref<Connection>& out);

// What of a request decides how its response looks on the wire.
struct ResponseForm {
   bool isHead;
   bool isOldVersion;  // HTTP/1.0: neither chunks nor connections that stay open unasked
};

void CreateResponse(Connection* connection, const ResponseForm& form, Ref<ServerResponse>& out);

// The whole answer to a request that no handler gets, such as "400 Bad Request".
std::string ComposeRefusal(const char* status);

}  // namespace Http
}  // namespace Lumarin
