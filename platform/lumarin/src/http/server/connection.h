#pragma once

#include <condition_variable>
#include <functional>
#include <limits>
#include <list>
#include <mutex>
#include <string>

#include <lumarin/http_server.h>

#include "base/file_descriptor.h"
#include "base/foreign_call.h"
#include "base/origin.h"
#include "claim.h"
#include "client_socket.h"
#include "exchange.h"
#include "request.h"
#include "threads/work_queue.h"

namespace Lumarin {
namespace Http {

class ServedRequest;
struct ServedCall;
struct Stay;

// What the connections of a service are held to. Times are microseconds.
struct Limits {
   long long stalled;    // how long one waits for the next byte of a request, or for the client to take one
   long long idle;       // for the next request
   long long lingering;  // for the client to read the last answer and hang up
   long long probing;    // until it asks whether a silent client is still there
   long long held;       // bytes that may be held for all clients of the process together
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
   // Whether new clients lack descriptors, so that none should be kept between requests. Takes no lock.
   virtual bool IsCrowded() = 0;
   // Says in the log, now and then, what clients have to give way for.
   virtual void WarnOfShortage(Shortage what) = 0;
   virtual void Forget(Connection* connection) = 0;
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
//
// What must stay true:
//
// - While the state is Kept, only the keeper touches the socket and the input, and nobody closes them.
// - In every other state but Closed, somebody will look at the connection again: its loop, whoever has
//   the response, or CheckKeeper.
// - When the lock is released the claim says what the connection holds.
// - What throws in the middle of a step leads to Close, which allocates nothing.
// - No response is released under the lock, so creating one comes last.
class Connection : public ObjectImpl, private WorkItem {
public:
   Connection(FileDescriptor socket, System::BindingInfo* peer, System::BindingInfo* own,
              ConnectionOwner* owner);
   ~Connection() override;

   bool IsOf(const ConnectionOwner* owner) const { return _owner.Get() == owner; }

   // Begins with the first request.
   void Start();

   // Closes the connection when its time is over, or its client is gone.
   void CheckDeadline(long long now);

   // Takes the connection from a thread that has answered before the last check,
   // and has not come back for it.
   void CheckKeeper();

   // Closes it because others need what runs short. False when its client, which was stuck since `lastMove`,
   // turns out to have got on.
   bool GiveWay(Shortage what, long long lastMove);

   // Closes it as soon as no answer is under way.
   void Retire();

   // The next are for the response to the current request. None of them throws or blocks but WaitForRoom.

   // Whether another request may follow, if the answer allows it. This settles the question: the answer's
   // head tells the client.
   bool DecideReuse(bool allowed);

   // Keeps these while the request is under way: until TakeVisit, or until the client is gone. Then the work
   // is done, on the pool. In a forked child TakeVisit throws: the client waits for its parent's answer.
   void HoldVisit(Visit* visit);
   void WhenGone(const Functor<void>& work);
   void TakeVisit(Ref<Visit>& visit, Functor<void>& whenGone);

   // Counts what others hold for the request. False when the client is gone, perhaps for that reason.
   bool AddHeldBytes(long long bytes);

   void Send(std::list<std::string>&& text);

   // The same, and the answer ends with it.
   void SendLast(std::list<std::string>&& text);

   // Waits until little enough is unsent. Throws when the client is gone or takes nothing.
   void WaitForRoom();

   // The answer breaks off: the client must notice, whichever way it finds the end of a message.
   void BreakOff(bool endsWithConnection);

   // For the request that was made last, whose body they read. They stand in body.cpp.
   int TryRead(ServedRequest* request, char* buffer, int length);
   int Read(ServedRequest* request, char* buffer, int length);
   void WhenReadable(ServedRequest* request, const Functor<void>& work);
   void GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) const;

private:
   friend struct ServedCall;

   enum class State {
      AwaitingRequest,
      Answering,
      AwaitingKeeper,  // the answer is out, and the thread that gave it is still in the handler
      Kept,            // that thread waits for the next request
      Lingering,       // the last answer is out, and what the client still sends is dropped
      Closed
   };

   enum class Head { None, Partial, Malformed, TooLarge, UnknownMethod, Whole };

   static constexpr long long NEVER = std::numeric_limits<long long>::max();
   static constexpr std::size_t BODY_PORTION = 64 * 1024;  // is asked of the socket at once

   // Does what others want of the connection, with the lock held.
   template<class F>
   void TakeStep(const F& step) {
      if (_origin.IsForked())
         return;
      bool hasFailed = false;
      {
         const std::lock_guard<std::mutex> lock(_mutex);
         ContainExceptions(step, [&](const char*) {
            hasFailed = true;
            Close();
         });
         UpdateClaim();
      }
      if (hasFailed)
         Claim::MakeRoom(Shortage::Memory);
      _claim.KeepCeiling();
   }

   // Serves the call, and those that follow it closely.
   void Serve(ServedCall& call);

   // Takes the lock.
   bool TakeNextCall(const Stay& stay, ServedCall& call);

   // What is done on the pool, because it is foreign.
   void Run() override;

   // All of these expect the lock held.
   void QueueErrand();
   Turn GetTurn() const;
   void UpdateClaim();
   Head ParseHead();
   void CheckKeeperNoLock();
   void AwaitRequest(Head head);
   void Dispatch(Head head);
   void QueueCall();
   void BeginCall(ServedCall& call);
   void BeginAnswer();
   void LeaveAnswer(ServedRequest* request);
   void Refuse(const char* status);
   void SendNoLock(std::list<std::string>&& text);
   void Flush();
   void SendUnsent();
   void Proceed();
   void EndRequest();
   void Linger();
   void LookForClient();
   void Close();
   void DropInput();
   void WaitForInput(long long patience);
   void ListenForInput();
   void Receive(std::size_t wanted);

   // Waits for the client with the caller's thread, which others may need.
   void KeepThread(std::unique_lock<std::mutex>& lock, const std::function<bool()>& isOver);

   // In body.cpp, like those that read it.
   void AwaitBody();
   void EndLateBody();
   void WakeReader();

   // The socket is ready. These take the lock.
   void OnInput();
   void OnOutput();

   const Origin _origin;
   const Ref<System::BindingInfo> _peer, _own;
   const Ref<ConnectionOwner> _owner;
   const Limits& _limits;  // the owner's

   std::mutex _mutex;  // guards all that follows
   std::condition_variable _changed;
   ClientSocket _socket;
   State _state = State::AwaitingRequest;
   bool _retired = false;
   Claim _claim;

   long long _quickUntil = 0;      // a request until then shows a client that asks again at once
   bool _isQuick = false;          // the last request did
   const Stay* _keeper = nullptr;  // while AwaitingKeeper
   bool _keeperIsDue = false;      // it was awaited at the last check already

   RequestParser::Input _input;
   bool _inputEnded = false;
   bool _listens = false;  // for input
   long long _inputDeadline = NEVER;
   Ref<ServedRequest> _request;  // the one that is parsed or answered
   Ref<Visit> _visit;            // of that request, like the next
   Functor<void> _whenGone;
   bool _hasHungUp = false;   // its client has, though it may still read the answer
   int _keptThreads = 0;      // that wait for its client
   bool _isBodyLate = false;  // its client has let somebody wait for its body, which isn't whole yet
   bool _awaitsBody = false;  // somebody waits for more of it
   Functor<void> _reader;     // to be called on the pool when there is more
   bool _isErrandQueued = false;

   bool _awaitsOutput = false;
   long long _outputDeadline = NEVER;
   long long _nextProbe = 0;  // of a client whose answer is due
   bool _answerComplete = false;
   bool _reuse = false;
};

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
