#include "connection.h"

#include <condition_variable>
#include <limits>
#include <mutex>

#include <lumarin/date_time.h>

#include "base/final_class.h"
#include "claim.h"
#include "client_socket.h"
#include "handler_call.h"
#include "keeper_seat.h"
#include "request.h"
#include "threads/pool_work.h"

namespace Lumarin {
namespace Http {

namespace http = boost::beast::http;

namespace {

typedef ClientSocket::Transfer Transfer;

const long long NEVER = std::numeric_limits<long long>::max();

// How long a thread that has answered waits for the next request, in microseconds.
const int KEEP_TIME = 5000;

// What a writer may leave unsent before it has to wait.
const std::size_t MOST_UNSENT = 1024 * 1024;

// What a request may hold for a client that has gone.
const long long MUCH_HELD = 1024 * 1024;

// What is asked of the socket at once.
const std::size_t HEAD_PORTION = 8 * 1024;
const std::size_t BODY_PORTION = 64 * 1024;

typedef void (RequestHandler::*Operation)(Request*, Response*);

// Null for a method that no handler knows.
Operation FindOperation(http::verb method) {
   switch (method) {
      case http::verb::get: return &RequestHandler::HandleGet;
      case http::verb::head: return &RequestHandler::HandleHead;
      case http::verb::post: return &RequestHandler::HandlePost;
      case http::verb::put: return &RequestHandler::HandlePut;
      case http::verb::delete_: return &RequestHandler::HandleDelete;
      default: return nullptr;
   }
}

class ConnectionImpl;
class RequestImpl;

// A request that is ready for its handler, as work for the thread that begins with it.
struct Call final : public WorkItem {
   void Run() override;

   Ref<ConnectionImpl> connection;
   Ref<RequestHandler> handler;
   Operation operation;
   Ref<RequestImpl> request;
   Ref<ServerResponse> response;
};

// A pool thread's time with a connection.
struct Stay {
   const Call& call;
   KeeperSeat seat;
};

thread_local Stay* ownStay = nullptr;

// What must stay true:
//
// - While the state is Kept, only the keeper touches the socket and the input, and nobody closes them.
// - In every other state but Closed, somebody will look at the connection again: its loop, who has the
//   response, or CheckKeeper.
// - When the lock is released the claim says what the connection holds.
// - What throws in the middle of a step leads to Close, which allocates nothing.
// - No response is released under the lock, so creating one comes last.
class ConnectionImpl : public virtual Connection, public ObjectImpl, private WorkItem {
public:
   ConnectionImpl(FileDescriptor socket, System::BindingInfo* peer, System::BindingInfo* own,
                  ConnectionOwner* owner)
      : _peer(peer),
        _own(own),
        _owner(owner),
        _limits(owner->GetLimits()),
        _socket(std::move(socket), _limits.probing),
        _claim(this, _limits.held) {}

   void Start() override;
   void CheckDeadline(long long now) override;
   void CheckKeeper() override;
   bool GiveWay(Shortage what, long long lastMove) override;
   void Retire() override;
   bool DecideReuse(bool allowed) override;
   void HoldVisit(Visit* visit) override;
   void WhenGone(const Functor<void>& work) override;
   void TakeVisit(Ref<Visit>& visit, Functor<void>& whenGone) override;
   bool AddHeldBytes(long long bytes) override;
   void Send(std::list<std::string>&& text) override;
   void WaitForRoom() override;
   void SendLast(std::list<std::string>&& text) override;
   void BreakOff(bool endsWithConnection) override;

   // Serves the call, and those that follow it closely.
   void Serve(Call& call);

   // For the request that was made last.
   int TryRead(RequestImpl* request, char* buffer, int length);
   int Read(RequestImpl* request, char* buffer, int length);
   void WhenReadable(RequestImpl* request, const Functor<void>& work);
   void GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) const {
      peer = _peer;
      own = _own;
   }

private:
   enum class State {
      AwaitingRequest,
      Answering,
      AwaitingKeeper,  // the answer is out, and the thread that gave it is still in the handler
      Kept,            // that thread waits for the next request
      Lingering,       // the last answer is out, and what the client still sends is dropped
      Closed
   };

   enum class Head { None, Partial, Malformed, TooLarge, UnknownMethod, Whole };

   // Does what others want of the connection, with the lock held.
   template<class F>
   void TakeStep(const F& step);

   // Takes the lock.
   bool TakeNextCall(const Stay& stay, Call& call);

   // What is done on the pool, because it is foreign.
   void Run() override;

   // Waits for the client with the caller's thread, which others may need.
   template<class F>
   void KeepThread(std::unique_lock<std::mutex>& lock, const F& isOver);

   // All of these expect the lock held.
   void QueueErrand();
   void UpdateClaim();
   Head ParseHead();
   void AwaitRequest(Head head);
   void Dispatch(Head head);
   void QueueCall();
   void BeginCall(Call& call);
   void BeginAnswer();
   void Refuse(const char* status);
   void SendNoLock(std::list<std::string>&& text);
   void AwaitBody();
   void EndLateBody();
   void WakeReader();
   void Flush();
   void SendUnsent();
   void Proceed();
   void EndRequest();
   void Linger();
   void Close();
   void DropInput();
   void WaitForInput(long long patience);
   void ListenForInput();
   void Receive(std::size_t wanted);

   // The socket is ready. These take the lock.
   void OnInput();
   void OnOutput();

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
   Ref<RequestImpl> _request;  // the one that is parsed or answered
   Ref<Visit> _visit;          // of that request, like the next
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

class RequestImpl : public virtual ServerRequest, public ObjectImpl {
public:
   explicit RequestImpl(ConnectionImpl* connection) : _connection(connection) {}

   const std::string& GetUri() override { return parser.GetTarget(); }
   bool GetHeader(const std::string& name, std::string& out) override { return parser.GetHeader(name, out); }
   bool GetCredentials(std::string& user, std::string& password) override {
      return parser.GetCredentials(user, password);
   }
   int GetVersion() override { return parser.IsOldVersion() ? 0x100 : 0x110; }

   int Read(char* buffer, int length) override { return _connection->Read(this, buffer, length); }
   void Close() override {}

   int TryRead(char* buffer, int length) override { return _connection->TryRead(this, buffer, length); }
   bool IsBodyRead() override { return isBodyRead; }
   void WhenReadable(const Functor<void>& work) override { _connection->WhenReadable(this, work); }
   void GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) override {
      _connection->GetEnds(peer, own);
   }

   RequestParser parser;     // its parsing side belongs to the connection
   long long heldBytes = 0;  // guarded by the connection's lock
   bool isBodyRead = false;  // only its reader touches this

private:
   const Ref<ConnectionImpl> _connection;
};

void Call::Run() {
   const std::unique_ptr<Call> self(this);
   CallWorkItem([this] { connection->Serve(*this); });
}

template<class F>
void ConnectionImpl::TakeStep(const F& step) {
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

void ConnectionImpl::UpdateClaim() {
   if (_state == State::Kept || _state == State::Closed)
      return;
   const bool awaitsClient =
      _state == State::AwaitingRequest || _state == State::Lingering || _isBodyLate || _awaitsOutput;
   long long held = _socket.GetHeld();
   if (_request && !_answerComplete)
      held +=
         2 * _input.size() + _request->parser.GetHeldBytes() + _request->heldBytes;  // as the buffer grows
   const bool isIdle = _state == State::AwaitingRequest && !_request && _socket.GetMoved() > 0;
   _claim.Update({!awaitsClient, _hasHungUp, isIdle, _keptThreads > 0, held, _socket.GetMoved()});
}

void ConnectionImpl::Start() {
   TakeStep([this] {
      if (_state == State::Closed)
         return;
      _claim.Begin();
      AwaitRequest(ParseHead());
   });
}

void ConnectionImpl::CheckDeadline(long long now) {
   TakeStep([this, now] {
      // The system tells late that a slow client has taken something.
      if (now >= _outputDeadline)
         SendUnsent();
      if (now >= _inputDeadline || now >= _outputDeadline) {
         Close();
      } else if (_state == State::AwaitingRequest && _input.size() == 0) {
         _input.shrink_to_fit();  // idle connections need no buffer
      } else if (_state == State::Answering && now >= _nextProbe) {
         // Nobody reads while an answer is due, so nobody else would hear what the system has found out.
         _nextProbe = now + _limits.probing;
         if (_socket.IsBroken())
            Close();
      }
   });
}

void ConnectionImpl::CheckKeeper() {
   TakeStep([this] {
      if (_state == State::AwaitingKeeper && std::exchange(_keeperIsDue, true))
         AwaitRequest(ParseHead());
   });
}

bool ConnectionImpl::GiveWay(Shortage what, long long lastMove) {
   const std::lock_guard<std::mutex> lock(_mutex);
   if (_awaitsOutput)  // the system tells late that a slow client has taken something
      ContainExceptions([this] { SendUnsent(); }, [this](const char*) { Close(); });
   UpdateClaim();
   if (_state == State::Closed)
      return true;
   if (_state == State::Kept || _claim.HasGotOnSince(lastMove))
      return false;
   _owner->WarnOfShortage(what);
   if (_visit && what == Shortage::Memory)
      _visit->GiveWay();
   Close();
   return true;
}

void ConnectionImpl::Retire() {
   TakeStep([this] {
      _retired = true;
      if (_state == State::AwaitingRequest || _state == State::AwaitingKeeper)
         Close();
   });
}

// Leaves the next request to the loop, unless it is there already.
void ConnectionImpl::AwaitRequest(Head head) {
   if (_retired)
      return Close();
   const long long now = System::GetMonotonicTime();
   _state = State::AwaitingRequest;
   _inputDeadline = now + _limits.idle;
   Dispatch(head);
}

// Goes on with a head as far as it has come.
void ConnectionImpl::Dispatch(Head head) {
   switch (head) {
      case Head::None: return _inputEnded ? Close() : ListenForInput();
      case Head::Partial: return _inputEnded ? Refuse("400 Bad Request") : WaitForInput(_limits.stalled);
      case Head::Malformed: return Refuse("400 Bad Request");
      case Head::TooLarge: return Refuse("431 Request Header Fields Too Large");
      case Head::UnknownMethod: return Refuse("501 Not Implemented");
      case Head::Whole: return QueueCall();
   }
}

ConnectionImpl::Head ConnectionImpl::ParseHead() {
   if (!_request) {
      RequestParser::SkipEmptyLines(_input);
      if (_input.size() == 0)
         return Head::None;
      _request = new RequestImpl(this);
   }
   switch (_request->parser.ParseHead(_input)) {
      case RequestParser::Outcome::NeedsMore: return Head::Partial;
      case RequestParser::Outcome::Malformed: return Head::Malformed;
      case RequestParser::Outcome::TooLarge: return Head::TooLarge;
      case RequestParser::Outcome::Done: break;
   }
   return FindOperation(_request->parser.GetVerb()) ? Head::Whole : Head::UnknownMethod;
}

void ConnectionImpl::QueueCall() {
   auto call = std::make_unique<Call>();
   _owner->GetHandler(call->handler);
   if (!call->handler)
      return Close();
   call->connection = this;
   _isQuick = System::GetMonotonicTime() < _quickUntil;
   BeginCall(*call);
   QueueWorkItem(call.release());
}

void ConnectionImpl::BeginCall(Call& call) {
   BeginAnswer();
   const RequestParser& parser = _request->parser;
   call.operation = FindOperation(parser.GetVerb());
   call.request = _request;
   CreateResponse(this, {call.operation == &RequestHandler::HandleHead, parser.IsOldVersion()},
                  call.response);
}

void ConnectionImpl::BeginAnswer() {
   _state = State::Answering;
   _inputDeadline = NEVER;
}

void ConnectionImpl::Refuse(const char* status) {
   BeginAnswer();
   _reuse = false;
   _answerComplete = true;
   SendNoLock({ComposeRefusal(status)});
}

void ConnectionImpl::Serve(Call& call) {
   Stay stay{call, KeeperSeat(this)};
   do {
      ownStay = &stay;
      CallHandler(_owner->GetLogger(), call.request->GetUri(),
                  [&] { (call.handler.Get()->*call.operation)(call.request, call.response); });
      call.response = nullptr;  // which answers, if nobody else has it
      ownStay = nullptr;
      call.request = nullptr;
   } while (TakeNextCall(stay, call));
}

// False when the connection is not this thread's any more.
bool ConnectionImpl::TakeNextCall(const Stay& stay, Call& call) {
   bool goesOn = false;
   {
      std::unique_lock<std::mutex> lock(_mutex);
      const auto goOn = [&] {
         if (_state == State::Answering) {  // another thread answers
            _input.shrink_to_fit();
            ListenForInput();  // spares that thread the work
         }
         if (_state != State::AwaitingKeeper || _keeper != &stay)
            return;
         _state = State::Kept;
         _socket.LeaveLoop(KEEP_TIME);
         _listens = false;
         if (_input.size() == 0) {
            lock.unlock();
            const Transfer outcome = _socket.AwaitInput(_input, HEAD_PORTION);
            lock.lock();
            _inputEnded = outcome == Transfer::Ended;
         }
         const Head head = ParseHead();
         goesOn = head == Head::Whole && !_retired && _owner->HasHandler(call.handler);
         goesOn ? BeginCall(call) : AwaitRequest(head);
      };
      ContainExceptions(goOn, [&](const char*) {
         if (!lock.owns_lock())
            lock.lock();
         goesOn = false;
         Close();
      });
      UpdateClaim();
   }
   _claim.KeepCeiling();
   return goesOn;
}

int ConnectionImpl::TryRead(RequestImpl* request, char* buffer, int length) {
   int count;
   {
      const std::lock_guard<std::mutex> lock(_mutex);
      if (request != _request)
         throw Exception("The request is over: it was answered, or its client is gone");
      count = request->parser.ReadBody(_input, buffer, length);
      if (count == 0 && length > 0 && !_inputEnded) {
         Receive(BODY_PORTION);
         count = request->parser.ReadBody(_input, buffer, length);
      }
      if (count == 0 && length > 0 && _inputEnded)
         throw Exception("The client hung up in the middle of its request");
      request->isBodyRead = request->parser.IsBodyRead();
      if (request->isBodyRead)
         EndLateBody();
      UpdateClaim();
   }
   _claim.KeepCeiling();
   return count;
}

template<class F>
void ConnectionImpl::KeepThread(std::unique_lock<std::mutex>& lock, const F& isOver) {
   if (isOver())
      return;
   ++_keptThreads;
   UpdateClaim();
   _changed.wait(lock, isOver);
   --_keptThreads;
   UpdateClaim();
}

int ConnectionImpl::Read(RequestImpl* request, char* buffer, int length) {
   if (length <= 0)
      return 0;
   while (true) {
      if (const int count = TryRead(request, buffer, length))
         return count;
      TakeStep([&] {
         if (request == _request)
            AwaitBody();
      });
      std::unique_lock<std::mutex> lock(_mutex);
      KeepThread(lock, [this, request] { return !_awaitsBody || request != _request; });
   }
}

void ConnectionImpl::WhenReadable(RequestImpl* request, const Functor<void>& work) {
   bool isQueuedLater = false;
   TakeStep([&] {
      if (request != _request || _inputEnded)
         return;
      _reader = work;
      isQueuedLater = true;
      AwaitBody();
   });
   if (!isQueuedLater)
      QueuePoolWork(work);
}

void ConnectionImpl::AwaitBody() {
   if (!std::exchange(_isBodyLate, true) && _visit)
      _visit->Pause();
   if (_request->parser.TakeContinue())
      SendNoLock({"HTTP/1.1 100 Continue\r\n\r\n"});
   if (_state != State::Closed) {
      _awaitsBody = true;
      _input.shrink_to_fit();
      WaitForInput(_limits.stalled);
   }
}

void ConnectionImpl::EndLateBody() {
   if (std::exchange(_isBodyLate, false) && _visit)
      _visit->Resume();
}

void ConnectionImpl::WakeReader() {
   _awaitsBody = false;
   if (_reader.IsSet())
      QueueErrand();
   _changed.notify_all();
}

void ConnectionImpl::QueueErrand() {
   if (std::exchange(_isErrandQueued, true))
      return;
   IncRef();  // for the queue
   QueueWorkItem(this);
}

void ConnectionImpl::Run() {
   const Ref<ConnectionImpl> self(this);
   DecRef();  // the queue's
   Functor<void> reader, whenGone;
   {
      Ref<Visit> visit;  // released after the lock
      const std::lock_guard<std::mutex> lock(_mutex);
      _isErrandQueued = false;
      if (!_awaitsBody)
         reader = std::move(_reader);
      if (_state == State::Closed) {
         std::swap(visit, _visit);
         std::swap(whenGone, _whenGone);
      }
   }
   if (reader.IsSet())
      CallWorkItem(reader);
   if (whenGone.IsSet())
      CallWorkItem(whenGone);
}

bool ConnectionImpl::DecideReuse(bool allowed) {
   std::lock_guard<std::mutex> lock(_mutex);
   _reuse = allowed && _state == State::Answering && !_retired && !_inputEnded &&
            _request->parser.WantsReuse() && _request->parser.FinishBody(_input);
   return _reuse;
}

void ConnectionImpl::HoldVisit(Visit* visit) {
   Ref<Visit> previous(visit);  // released after the lock
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state != State::Closed)
      std::swap(previous, _visit);
}

void ConnectionImpl::WhenGone(const Functor<void>& work) {
   Functor<void> previous(work);  // released after the lock
   std::lock_guard<std::mutex> lock(_mutex);
   std::swap(previous, _whenGone);
   if (_state == State::Closed)
      QueueErrand();
}

void ConnectionImpl::TakeVisit(Ref<Visit>& visit, Functor<void>& whenGone) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state == State::Closed)  // the end of a visit may close the session, which only the pool may do
      return;
   std::swap(visit, _visit);
   std::swap(whenGone, _whenGone);
}

bool ConnectionImpl::AddHeldBytes(long long bytes) {
   TakeStep([&] {
      if (_request)
         _request->heldBytes += bytes;
   });
   const std::lock_guard<std::mutex> lock(_mutex);  // this one may have had to give way
   return _state != State::Closed;
}

void ConnectionImpl::Send(std::list<std::string>&& text) {
   TakeStep([&] {
      if (_state == State::Closed)
         return;
      _request->parser.TakeContinue();  // too late for that
      SendNoLock(std::move(text));
   });
}

void ConnectionImpl::SendLast(std::list<std::string>&& text) {
   TakeStep([&] {
      if (_state == State::Closed)
         return;
      _answerComplete = true;
      SendNoLock(std::move(text));
   });
}

void ConnectionImpl::SendNoLock(std::list<std::string>&& text) {
   _socket.AddOutput(std::move(text));
   Flush();
}

void ConnectionImpl::WaitForRoom() {
   std::unique_lock<std::mutex> lock(_mutex);
   KeepThread(lock, [this] { return _socket.GetUnsent() <= MOST_UNSENT || _state == State::Closed; });
   if (_state == State::Closed)
      throw Exception("The client is gone, or takes nothing any more");
}

void ConnectionImpl::BreakOff(bool endsWithConnection) {
   TakeStep([&] {
      if (_state == State::Closed)
         return;
      if (endsWithConnection) {
         _socket.ResetOnClose();
         return Close();
      }
      _reuse = false;
      _answerComplete = true;
      Flush();
   });
}

void ConnectionImpl::Flush() {
   if (!_awaitsOutput)
      SendUnsent();
}

void ConnectionImpl::SendUnsent() {
   const long long before = _socket.GetMoved();
   const Transfer outcome = _socket.Flush();
   if (outcome == Transfer::Done) {
      _awaitsOutput = false;
      _outputDeadline = NEVER;
      if (_answerComplete)
         Proceed();
      return;
   }
   if (!_awaitsOutput || _socket.GetMoved() > before)
      _outputDeadline = System::GetMonotonicTime() + _limits.stalled;
   const bool isWatched = std::exchange(_awaitsOutput, true);
   if (outcome == Transfer::Ended ||
       (!isWatched && !_socket.WhenWritable(MakeFunctor(this, &ConnectionImpl::OnOutput))))
      Close();
}

// The answer is out.
void ConnectionImpl::Proceed() {
   const bool isByOwnHandler = ownStay && ownStay->call.request == _request;
   EndRequest();
   if (_inputEnded)
      return Close();
   if (!_reuse || _retired)
      return Linger();
   if (_isQuick && isByOwnHandler && ownStay->seat.Take()) {
      _state = State::AwaitingKeeper;
      _keeper = ownStay;
      _keeperIsDue = false;
   } else {
      _quickUntil = System::GetMonotonicTime() + KEEP_TIME;
      AwaitRequest(ParseHead());
   }
}

void ConnectionImpl::EndRequest() {
   _request = nullptr;
   _isBodyLate = false;
   _nextProbe = 0;
   _hasHungUp = false;
   _answerComplete = false;
   _inputDeadline = NEVER;
   if (_awaitsBody)
      WakeReader();
}

// Closing at once would reset the connection if the client is still sending, and take the answer from it.
void ConnectionImpl::Linger() {
   _socket.EndSending();
   _state = State::Lingering;
   DropInput();
   WaitForInput(_limits.lingering);
}

void ConnectionImpl::Close() {
   if (_state == State::Closed)
      return;
   _state = State::Closed;
   const long long held = _request && !_answerComplete ? _request->heldBytes : 0;
   _claim.End(held);
   if (_visit && held > MUCH_HELD)
      _visit->GiveWay();
   _socket.Close();
   DropInput();
   EndRequest();
   WakeReader();
   if (_visit || _whenGone.IsSet())
      QueueErrand();
   _owner->Forget(this);
}

void ConnectionImpl::DropInput() {
   _input.clear();
   _input.shrink_to_fit();
}

void ConnectionImpl::WaitForInput(long long patience) {
   _inputDeadline = System::GetMonotonicTime() + patience;
   ListenForInput();
}

void ConnectionImpl::ListenForInput() {
   if (!std::exchange(_listens, true) && !_socket.WhenReadable(MakeFunctor(this, &ConnectionImpl::OnInput)))
      Close();
}

void ConnectionImpl::Receive(std::size_t wanted) {
   _inputEnded = _socket.Receive(_input, wanted) == Transfer::Ended;
}

// It may be told of bytes that another thread has taken since.
void ConnectionImpl::OnInput() {
   TakeStep([this] {
      _listens = false;
      if (_state == State::AwaitingRequest) {
         Receive(HEAD_PORTION);
         Dispatch(ParseHead());
      } else if (_state == State::Answering && _awaitsBody) {
         _inputDeadline = NEVER;
         WakeReader();
      } else if (_state == State::Lingering) {
         Receive(BODY_PORTION);
         DropInput();
         _inputEnded ? Close() : ListenForInput();
      } else if (_state == State::Answering) {
         _hasHungUp = _socket.HasHungUp();
         if (_socket.IsBroken())
            Close();
      }
   });
}

void ConnectionImpl::OnOutput() {
   TakeStep([this] {
      if (_state == State::Closed)
         return;
      _awaitsOutput = false;
      Flush();
      _changed.notify_all();
   });
}

}  // namespace

ServerRequest* AsServed(Request* request) {
   return CastToFinalClass<RequestImpl>(request);
}

void CreateConnection(FileDescriptor socket, System::BindingInfo* peer, System::BindingInfo* own,
                      ConnectionOwner* owner, Ref<Connection>& out) {
   out = new ConnectionImpl(std::move(socket), peer, own, owner);
}

}  // namespace Http
}  // namespace Lumarin
