#include "connection.h"

#include <lumarin/date_time.h>

#include "body.h"
#include "handler_call.h"
#include "keeper_seat.h"

namespace Lumarin {
namespace Http {

namespace http = boost::beast::http;

namespace {

typedef ClientSocket::Transfer Transfer;

// How long a thread that has answered waits for the next request, in microseconds.
const int KEEP_TIME = 5000;

// What a writer may leave unsent before it has to wait.
const std::size_t MOST_UNSENT = 1024 * 1024;

// What a request may hold for a client that has gone.
const long long MUCH_HELD = 1024 * 1024;

// What is asked of the socket at once while a head is awaited.
const std::size_t HEAD_PORTION = 8 * 1024;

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

}  // namespace

// A request that is ready for its handler, as work for the thread that begins with it.
struct ServedCall final : public WorkItem {
   void Run() override {
      const std::unique_ptr<ServedCall> self(this);
      CallWorkItem([this] { connection->Serve(*this); });
   }

   Ref<Connection> connection;
   Ref<RequestHandler> handler;
   Operation operation;
   Ref<ServedRequest> request;
   Ref<ServerResponse> response;
};

// A pool thread's time with a connection.
struct Stay {
   const ServedCall& call;
   KeeperSeat seat;
};

static thread_local Stay* ownStay = nullptr;

Connection::Connection(FileDescriptor socket, System::BindingInfo* peer, System::BindingInfo* own,
                       ConnectionOwner* owner)
   : _peer(peer),
     _own(own),
     _owner(owner),
     _limits(owner->GetLimits()),
     _socket(std::move(socket), _limits.probing),
     _claim(this, _limits.held) {}

Connection::~Connection() {}

Turn Connection::GetTurn() const {
   switch (_state) {
      case State::AwaitingRequest: return _request || _socket.GetMoved() == 0 ? Turn::Client : Turn::Nobody;
      case State::Answering:
         if (_isBodyLate || _awaitsOutput)
            return Turn::Client;
         return _request->threads > 0 ? Turn::Host : Turn::News;
      case State::Lingering: return Turn::Nobody;
      default: return Turn::Host;
   }
}

void Connection::UpdateClaim() {
   if (_state == State::Kept || _state == State::Closed)
      return;
   long long held = _socket.GetHeld();
   if (_request && !_answerComplete)
      held +=
         2 * _input.size() + _request->parser.GetHeldBytes() + _request->heldBytes;  // as the buffer grows
   const Turn turn = GetTurn();
   const bool keepsSession = turn != Turn::Host && _visit && _visit->CanGiveWay();
   _claim.Update({turn, _hasHungUp, _keptThreads > 0, keepsSession, held, _socket.GetMoved()});
}

void Connection::Start() {
   TakeStep([this] {
      if (_state == State::Closed)
         return;
      _claim.Begin();
      AwaitRequest(ParseHead());
   });
}

void Connection::CheckDeadline(long long now) {
   TakeStep([this, now] {
      CheckKeeperNoLock();  // the keepers' own checks may have found no memory to go on
      // The system tells late that a slow client has taken something.
      if (now >= _outputDeadline)
         SendUnsent();
      if (now >= _inputDeadline || now >= _outputDeadline) {
         Close();
      } else if (_state == State::AwaitingRequest) {
         _input.shrink_to_fit();  // idle connections need no buffer, and half a head only its own size
      } else if (_state == State::Answering && now >= _nextProbe) {
         // Nobody reads while an answer is due, so nobody else would hear what the system has found out.
         _nextProbe = now + _limits.probing;
         LookForClient();
      }
   });
}

void Connection::CheckKeeper() {
   TakeStep([this] { CheckKeeperNoLock(); });
}

void Connection::CheckKeeperNoLock() {
   if (_state == State::AwaitingKeeper && std::exchange(_keeperIsDue, true))
      AwaitRequest(ParseHead());
}

bool Connection::GiveWay(Shortage what, long long lastMove) {
   const std::lock_guard<std::mutex> lock(_mutex);
   if (_awaitsOutput)  // the system tells late that a slow client has taken something
      ContainExceptions([this] { SendUnsent(); }, [this](const char*) { Close(); });
   UpdateClaim();
   if (_state == State::Closed)
      return true;
   if (_state == State::Kept || _claim.HasGotOnSince(lastMove))
      return false;
   _owner->WarnOfShortage(what);
   if (_visit && (what == Shortage::Memory || what == Shortage::Sessions))
      _visit->GiveWay();
   Close();
   return true;
}

void Connection::Retire() {
   TakeStep([this] {
      _retired = true;
      if (_state == State::AwaitingRequest || _state == State::AwaitingKeeper)
         Close();
   });
}

// Leaves the next request to the loop, unless it is there already.
void Connection::AwaitRequest(Head head) {
   if (_retired)
      return Close();
   const long long now = System::GetMonotonicTime();
   _state = State::AwaitingRequest;
   _inputDeadline = now + _limits.idle;
   Dispatch(head);
}

// Goes on with a head as far as it has come.
void Connection::Dispatch(Head head) {
   switch (head) {
      case Head::None: return _inputEnded ? Close() : ListenForInput();
      case Head::Partial: return _inputEnded ? Refuse("400 Bad Request") : WaitForInput(_limits.stalled);
      case Head::Malformed: return Refuse("400 Bad Request");
      case Head::TooLarge: return Refuse("431 Request Header Fields Too Large");
      case Head::UnknownMethod: return Refuse("501 Not Implemented");
      case Head::Whole: return QueueCall();
   }
}

Connection::Head Connection::ParseHead() {
   if (!_request) {
      RequestParser::SkipEmptyLines(_input);
      if (_input.size() == 0)
         return Head::None;
      _request = new ServedRequest(this);
   }
   switch (_request->parser.ParseHead(_input)) {
      case RequestParser::Outcome::NeedsMore: return Head::Partial;
      case RequestParser::Outcome::Malformed: return Head::Malformed;
      case RequestParser::Outcome::TooLarge: return Head::TooLarge;
      case RequestParser::Outcome::Done: break;
   }
   return FindOperation(_request->parser.GetVerb()) ? Head::Whole : Head::UnknownMethod;
}

void Connection::QueueCall() {
   auto call = std::make_unique<ServedCall>();
   _owner->GetHandler(call->handler);
   if (!call->handler)
      return Close();
   call->connection = this;
   _isQuick = System::GetMonotonicTime() < _quickUntil;
   BeginCall(*call);
   QueueWorkItem(call.release());
}

void Connection::BeginCall(ServedCall& call) {
   BeginAnswer();
   ++_request->threads;
   const RequestParser& parser = _request->parser;
   call.operation = FindOperation(parser.GetVerb());
   call.request = _request;
   CreateResponse(this, {call.operation == &RequestHandler::HandleHead, parser.IsOldVersion()},
                  call.response);
}

void Connection::BeginAnswer() {
   _state = State::Answering;
   _inputDeadline = NEVER;
}

// A thread has done what it could for the request. If it has given no answer, another one will.
void Connection::LeaveAnswer(ServedRequest* request) {
   --request->threads;
   if (request == _request && _state == State::Answering) {
      _input.shrink_to_fit();
      ListenForInput();  // spares the other thread the work, and hears when the client goes
   }
}

void Connection::Refuse(const char* status) {
   BeginAnswer();
   _reuse = false;
   _answerComplete = true;
   SendNoLock({ComposeRefusal(status)});
}

void Connection::Serve(ServedCall& call) {
   Stay stay{call, KeeperSeat(this)};
   do {
      ownStay = &stay;
      CallHandler(_owner->GetLogger(), call.request->GetUri(),
                  [&] { (call.handler.Get()->*call.operation)(call.request, call.response); });
      call.response = nullptr;  // which answers, if nobody else has it
      ownStay = nullptr;
   } while (TakeNextCall(stay, call));
}

// False when the connection is not this thread's any more.
bool Connection::TakeNextCall(const Stay& stay, ServedCall& call) {
   bool goesOn = false;
   {
      std::unique_lock<std::mutex> lock(_mutex);
      const auto goOn = [&] {
         LeaveAnswer(call.request);
         if (_state != State::AwaitingKeeper || _keeper != &stay)
            return;
         _state = State::Kept;
         _socket.LeaveLoop(KEEP_TIME);
         _listens = false;
         if (_input.size() == 0) {
            lock.unlock();
            call.request = nullptr;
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

void Connection::QueueErrand() {
   if (std::exchange(_isErrandQueued, true))
      return;
   IncRef();  // for the queue
   QueueWorkItem(this);
}

void Connection::Run() {
   const Ref<Connection> self(this);
   DecRef();  // the queue's
   Functor<void> reader, whenGone;
   Ref<ServedRequest> request;
   {
      Ref<Visit> visit;  // released after the lock
      const std::lock_guard<std::mutex> lock(_mutex);
      _isErrandQueued = false;
      if (!_awaitsBody && _reader.IsSet()) {
         std::swap(reader, _reader);
         request = _request;
         if (request)
            ++request->threads;
      }
      if (_state == State::Closed) {
         std::swap(visit, _visit);
         std::swap(whenGone, _whenGone);
      }
   }
   if (reader.IsSet())
      CallWorkItem(reader);
   if (request)
      TakeStep([&] { LeaveAnswer(request); });
   if (whenGone.IsSet())
      CallWorkItem(whenGone);
}

bool Connection::DecideReuse(bool allowed) {
   std::lock_guard<std::mutex> lock(_mutex);
   _reuse = allowed && _state == State::Answering && !_retired && !_inputEnded && !_owner->IsCrowded() &&
            _request->parser.WantsReuse() && _request->parser.FinishBody(_input);
   return _reuse;
}

void Connection::HoldVisit(Visit* visit) {
   Ref<Visit> previous(visit);  // released after the lock
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state != State::Closed)
      std::swap(previous, _visit);
}

void Connection::WhenGone(const Functor<void>& work) {
   Functor<void> previous(work);  // released after the lock
   std::lock_guard<std::mutex> lock(_mutex);
   std::swap(previous, _whenGone);
   if (_state == State::Closed)
      QueueErrand();
}

void Connection::TakeVisit(Ref<Visit>& visit, Functor<void>& whenGone) {
   if (_origin.IsForked())
      throw InvalidStateException();
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state == State::Closed)  // the end of a visit may close the session, which only the pool may do
      return;
   std::swap(visit, _visit);
   std::swap(whenGone, _whenGone);
}

bool Connection::AddHeldBytes(long long bytes) {
   TakeStep([&] {
      if (_state == State::Closed)
         return _claim.AddEndedBytes(bytes);
      if (_request)
         _request->heldBytes += bytes;
      if (_socket.IsBroken())  // nobody else may have heard of it yet
         Close();
   });
   const std::lock_guard<std::mutex> lock(_mutex);  // this one may have had to give way
   return _state != State::Closed;
}

void Connection::Send(std::list<std::string>&& text) {
   TakeStep([&] {
      if (_state == State::Closed)
         return;
      _request->parser.TakeContinue();  // too late for that
      SendNoLock(std::move(text));
   });
}

void Connection::SendLast(std::list<std::string>&& text) {
   TakeStep([&] {
      if (_state == State::Closed)
         return;
      _answerComplete = true;
      SendNoLock(std::move(text));
   });
}

void Connection::SendNoLock(std::list<std::string>&& text) {
   _socket.AddOutput(std::move(text));
   Flush();
}

void Connection::KeepThread(std::unique_lock<std::mutex>& lock, const std::function<bool()>& isOver) {
   if (isOver())
      return;
   ++_keptThreads;
   UpdateClaim();
   _changed.wait(lock, isOver);
   --_keptThreads;
   UpdateClaim();
}

void Connection::WaitForRoom() {
   std::unique_lock<std::mutex> lock(_mutex);
   KeepThread(lock, [this] { return _socket.GetUnsent() <= MOST_UNSENT || _state == State::Closed; });
   if (_state == State::Closed)
      throw Exception("The client is gone, or takes nothing any more");
}

void Connection::BreakOff(bool endsWithConnection) {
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

void Connection::Flush() {
   if (!_awaitsOutput)
      SendUnsent();
}

void Connection::SendUnsent() {
   const long long before = _socket.GetMoved();
   const Transfer outcome = _socket.Flush();
   _changed.notify_all();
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
       (!isWatched && !_socket.WhenWritable(MakeFunctor(this, &Connection::OnOutput))))
      Close();
}

// The answer is out.
void Connection::Proceed() {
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

void Connection::EndRequest() {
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
void Connection::Linger() {
   _socket.EndSending();
   _state = State::Lingering;
   DropInput();
   WaitForInput(_limits.lingering);
}

void Connection::LookForClient() {
   _hasHungUp = _socket.HasHungUp();
   if (_hasHungUp && _socket.IsBroken())
      Close();
}

void Connection::Close() {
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

void Connection::DropInput() {
   _input.clear();
   _input.shrink_to_fit();
}

void Connection::WaitForInput(long long patience) {
   _inputDeadline = System::GetMonotonicTime() + patience;
   ListenForInput();
}

void Connection::ListenForInput() {
   if (!std::exchange(_listens, true) && !_socket.WhenReadable(MakeFunctor(this, &Connection::OnInput)))
      Close();
}

void Connection::Receive(std::size_t wanted) {
   _inputEnded = _socket.Receive(_input, wanted) == Transfer::Ended;
}

// It may be told of bytes that another thread has taken since.
void Connection::OnInput() {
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
         LookForClient();
      }
   });
}

void Connection::OnOutput() {
   TakeStep([this] {
      if (_state == State::Closed)
         return;
      _awaitsOutput = false;
      Flush();
   });
}

}  // namespace Http
}  // namespace Lumarin
