#include "http_connection.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <condition_variable>
#include <deque>
#include <limits>
#include <mutex>

#include <lumarin/date_time.h>
#include <lumarin/string_util.h>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>

#include "handler_call.h"
#include "http_exchange.h"
#include "http_request.h"
#include "io_context.h"
#include "pool_work.h"

namespace Lumarin {
namespace Http {

namespace asio = boost::asio;
namespace http = boost::beast::http;

namespace {

const long long NEVER = std::numeric_limits<long long>::max();

// What a writer may leave unsent before it has to wait.
const std::size_t MOST_UNSENT = 1024 * 1024;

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

class RequestImpl;

class ConnectionImpl : public virtual Connection, public ObjectImpl {
public:
   ConnectionImpl(int socket, System::BindingInfo* peer, System::BindingInfo* own, ConnectionOwner* owner)
      : _socket(GetIoContext(), socket), _peer(peer), _own(own), _owner(owner) {}

   void Start() override;
   void CheckDeadline(long long now) override;
   void Retire() override;
   bool DecideReuse(bool allowed) override;
   void Send(std::string&& head, std::string&& body) override;
   void WaitForRoom() override;
   void SendLast(std::string&& head, std::string&& body) override;
   void BreakOff(bool endsWithConnection) override;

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
      Lingering,  // the last answer is out, and what the client still sends is dropped
      Closed
   };

   // All of these expect the lock held.
   void AwaitRequest();
   void ParseHead();
   void Dispatch();
   void Refuse(const char* status);
   void SendNoLock(std::string&& head, std::string&& body = std::string());
   int TryReadNoLock(RequestImpl* request, char* buffer, int length);
   void AwaitBody();
   void WakeReader();
   void Flush();
   void DropSent(std::size_t count);
   void Proceed();
   void Close();
   void WaitForInput(long long patience);
   void ListenForInput();
   void Receive();
   void WaitForOutput();

   // The socket is ready. These take the lock.
   void OnInput();
   void OnOutput();

   asio::posix::basic_stream_descriptor<asio::io_context::executor_type> _socket;
   const Ref<System::BindingInfo> _peer, _own;
   const Ref<ConnectionOwner> _owner;

   std::mutex _mutex;  // guards all that follows, and the socket
   std::condition_variable _changed;
   State _state = State::AwaitingRequest;
   bool _retired = false;

   RequestParser::Input _input;
   bool _inputEnded = false;
   bool _listens = false;  // for input
   long long _inputDeadline = NEVER;
   Ref<RequestImpl> _request;  // the one that is parsed or answered
   bool _awaitsBody = false;   // somebody waits for more of it
   Functor<void> _reader;      // to be queued when there is more

   std::deque<std::string> _output;
   std::size_t _sent = 0;    // of the first piece
   std::size_t _unsent = 0;  // of all pieces
   bool _awaitsOutput = false;
   long long _outputDeadline = NEVER;
   bool _answerComplete = false;
   bool _reuse = false;
};

class RequestImpl : public virtual ServerRequest, public ObjectImpl {
public:
   explicit RequestImpl(ConnectionImpl* connection) : _connection(connection) {}

   const std::string& GetUri() override { return parser.GetTarget(); }
   bool GetHeader(const std::string& name, std::string& out) override { return parser.GetHeader(name, out); }
   bool GetCredentials(std::string& user, std::string& password) override;
   int GetVersion() override { return parser.IsOldVersion() ? 0x100 : 0x110; }

   int Read(char* buffer, int length) override { return _connection->Read(this, buffer, length); }
   void Close() override {}

   int TryRead(char* buffer, int length) override { return _connection->TryRead(this, buffer, length); }
   void WhenReadable(const Functor<void>& work) override { _connection->WhenReadable(this, work); }
   void GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) override {
      _connection->GetEnds(peer, own);
   }

   RequestParser parser;  // its parsing side belongs to the connection

private:
   const Ref<ConnectionImpl> _connection;
};

bool RequestImpl::GetCredentials(std::string& user, std::string& password) {
   const std::string scheme = "basic ";
   std::string header;
   if (!GetHeader("Authorization", header) || StringUtil::ToLower(header.substr(0, scheme.size())) != scheme)
      return false;
   std::vector<unsigned char> bytes;
   try {
      StringUtil::Base64Decode(header.substr(scheme.size()), bytes);
   } catch (const InvalidArgumentException&) {
      return false;
   }
   const std::string text(bytes.begin(), bytes.end());
   const std::size_t colon = text.find(':');
   if (colon == std::string::npos)
      return false;
   user = text.substr(0, colon);
   password = text.substr(colon + 1);
   return true;
}

void ConnectionImpl::Start() {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state != State::Closed)
      AwaitRequest();
}

void ConnectionImpl::CheckDeadline(long long now) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (now >= _inputDeadline || now >= _outputDeadline)
      Close();
   else if (_state == State::AwaitingRequest && _input.size() == 0)
      _input.shrink_to_fit();  // idle connections need no buffer
}

void ConnectionImpl::Retire() {
   std::lock_guard<std::mutex> lock(_mutex);
   _retired = true;
   if (_state == State::AwaitingRequest)
      Close();
}

void ConnectionImpl::AwaitRequest() {
   _state = State::AwaitingRequest;
   _request = nullptr;
   _answerComplete = false;
   if (_input.size() > 0)
      ParseHead();
   else
      WaitForInput(_owner->GetPatience().idle);
}

void ConnectionImpl::ParseHead() {
   if (!_request)
      _request = new RequestImpl(this);
   switch (_request->parser.ParseHead(_input)) {
      case RequestParser::Outcome::NeedsMore: return WaitForInput(_owner->GetPatience().stalled);
      case RequestParser::Outcome::Malformed: return Refuse("400 Bad Request");
      case RequestParser::Outcome::TooLarge: return Refuse("431 Request Header Fields Too Large");
      case RequestParser::Outcome::Done: return Dispatch();
   }
}

void ConnectionImpl::Dispatch() {
   const RequestParser& parser = _request->parser;
   Operation operation = FindOperation(parser.GetVerb());
   if (!operation)
      return Refuse("501 Not Implemented");
   Ref<RequestHandler> handler;
   _owner->GetHandler(handler);
   if (!handler)
      return Close();
   _state = State::Answering;
   _inputDeadline = NEVER;
   Ref<Response> response;
   CreateResponse(this, {operation == &RequestHandler::HandleHead, parser.IsOldVersion()}, response);
   QueuePoolWork([handler = std::move(handler), operation, request = _request, response = std::move(response),
                  logger = Ref<Service::Logger>(_owner->GetLogger())] {
      CallHandler(logger, request->GetUri(), [&] { (handler.Get()->*operation)(request, response); });
   });
   // The next request usually comes after the answer. Listening from here on spares the answering thread the
   // work.
   ListenForInput();
}

void ConnectionImpl::Refuse(const char* status) {
   _state = State::Answering;
   _inputDeadline = NEVER;
   _reuse = false;
   _answerComplete = true;
   SendNoLock(std::string("HTTP/1.1 ") + status + "\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
}

int ConnectionImpl::TryRead(RequestImpl* request, char* buffer, int length) {
   std::lock_guard<std::mutex> lock(_mutex);
   return TryReadNoLock(request, buffer, length);
}

int ConnectionImpl::TryReadNoLock(RequestImpl* request, char* buffer, int length) {
   if (request != _request)
      throw Exception("The request is over: it was answered, or its client is gone");
   int count = request->parser.ReadBody(_input, buffer, length);
   if (count == 0 && length > 0 && _inputEnded)
      throw Exception("The client hung up in the middle of its request");
   return count;
}

int ConnectionImpl::Read(RequestImpl* request, char* buffer, int length) {
   if (length <= 0)
      return 0;
   std::unique_lock<std::mutex> lock(_mutex);
   while (true) {
      if (int count = TryReadNoLock(request, buffer, length))
         return count;
      AwaitBody();
      _changed.wait(lock, [this, request] { return !_awaitsBody || request != _request; });
   }
}

void ConnectionImpl::WhenReadable(RequestImpl* request, const Functor<void>& work) {
   std::lock_guard<std::mutex> lock(_mutex);
   _reader = work;
   if (request != _request || _inputEnded)
      WakeReader();
   else
      AwaitBody();
}

void ConnectionImpl::AwaitBody() {
   if (_request->parser.TakeContinue())
      SendNoLock("HTTP/1.1 100 Continue\r\n\r\n");
   if (_state != State::Closed) {
      _awaitsBody = true;
      WaitForInput(_owner->GetPatience().stalled);
   }
}

void ConnectionImpl::WakeReader() {
   _awaitsBody = false;
   if (_reader.IsSet())
      QueuePoolWork(std::move(_reader));
   _changed.notify_all();
}

bool ConnectionImpl::DecideReuse(bool allowed) {
   std::lock_guard<std::mutex> lock(_mutex);
   _reuse = allowed && _state == State::Answering && !_retired && !_inputEnded &&
            _request->parser.WantsReuse() && _request->parser.FinishBody(_input);
   return _reuse;
}

void ConnectionImpl::Send(std::string&& head, std::string&& body) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state != State::Closed) {
      _request->parser.TakeContinue();  // too late for that
      SendNoLock(std::move(head), std::move(body));
   }
}

void ConnectionImpl::SendLast(std::string&& head, std::string&& body) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state != State::Closed) {
      _answerComplete = true;
      SendNoLock(std::move(head), std::move(body));
   }
}

void ConnectionImpl::SendNoLock(std::string&& head, std::string&& body) {
   for (std::string* piece : {&head, &body}) {
      if (!piece->empty()) {
         _unsent += piece->size();
         _output.push_back(std::move(*piece));
      }
   }
   Flush();
}

void ConnectionImpl::WaitForRoom() {
   std::unique_lock<std::mutex> lock(_mutex);
   _changed.wait(lock, [this] { return _unsent <= MOST_UNSENT || _state == State::Closed; });
   if (_state == State::Closed)
      throw Exception("The client is gone, or takes nothing any more");
}

void ConnectionImpl::BreakOff(bool endsWithConnection) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state == State::Closed)
      return;
   if (endsWithConnection) {
      // An ordinary close would pass for the end of the answer; this one resets the connection.
      const linger atOnce = {1, 0};
      setsockopt(_socket.native_handle(), SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
      return Close();
   }
   _reuse = false;
   _answerComplete = true;
   Flush();
}

void ConnectionImpl::Flush() {
   while (!_output.empty()) {
      if (_awaitsOutput)
         return;
      iovec pieces[8];
      msghdr message = {};
      message.msg_iov = pieces;
      std::size_t skipped = _sent;
      for (std::string& piece : _output) {
         pieces[message.msg_iovlen++] = {&piece[skipped], piece.size() - skipped};
         skipped = 0;
         if (message.msg_iovlen == std::size(pieces))
            break;
      }
      const ssize_t count = sendmsg(_socket.native_handle(), &message, MSG_NOSIGNAL | MSG_DONTWAIT);
      if (count >= 0)
         DropSent(count);
      else if (errno == EAGAIN)
         WaitForOutput();
      else if (errno != EINTR)
         return Close();
   }
   _outputDeadline = NEVER;
   if (_answerComplete)
      Proceed();
}

void ConnectionImpl::DropSent(std::size_t count) {
   _unsent -= count;
   _sent += count;
   while (!_output.empty() && _sent >= _output.front().size()) {
      _sent -= _output.front().size();
      _output.pop_front();
   }
}

void ConnectionImpl::Proceed() {
   if (_reuse && !_retired && !_inputEnded)
      return AwaitRequest();
   if (_inputEnded)
      return Close();
   // Closing at once would reset the connection if the client is still sending, and take the answer from it.
   shutdown(_socket.native_handle(), SHUT_WR);
   _state = State::Lingering;
   _request = nullptr;
   _input.clear();
   WakeReader();
   WaitForInput(_owner->GetPatience().lingering);
}

void ConnectionImpl::Close() {
   if (_state == State::Closed)
      return;
   _state = State::Closed;
   boost::system::error_code ignored;
   _socket.close(ignored);
   _request = nullptr;
   _input.clear();
   _output.clear();
   _unsent = 0;
   WakeReader();
   _owner->Forget(this);
}

void ConnectionImpl::WaitForInput(long long patience) {
   _inputDeadline = System::GetMonotonicTime() + patience;
   ListenForInput();
}

void ConnectionImpl::ListenForInput() {
   if (_listens)
      return;
   _listens = true;
   _socket.async_wait(_socket.wait_read, [self = Ref<ConnectionImpl>(this)](auto) { self->OnInput(); });
}

void ConnectionImpl::OnInput() {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state == State::Closed)
      return;
   _listens = false;
   if (_state == State::Answering && !_awaitsBody)
      return;  // it is read when somebody wants it
   Receive();
   switch (_state) {
      case State::AwaitingRequest:
         if (!_inputEnded)
            ParseHead();
         else if (_request)
            Refuse("400 Bad Request");
         else
            Close();
         break;
      case State::Answering:
         _inputDeadline = NEVER;
         WakeReader();
         break;
      case State::Lingering:
         _input.clear();
         _inputEnded ? Close() : ListenForInput();
         break;
      case State::Closed: break;
   }
}

void ConnectionImpl::Receive() {
   const std::size_t wanted = _state == State::AwaitingRequest ? 8 * 1024 : 64 * 1024;
   const auto room = _input.prepare(wanted);
   const ssize_t count = recv(_socket.native_handle(), room.data(), room.size(), MSG_DONTWAIT);
   if (count > 0)
      _input.commit(count);
   else
      _inputEnded = count == 0 || (errno != EAGAIN && errno != EINTR);
}

void ConnectionImpl::WaitForOutput() {
   _outputDeadline = System::GetMonotonicTime() + _owner->GetPatience().stalled;
   _awaitsOutput = true;
   _socket.async_wait(_socket.wait_write, [self = Ref<ConnectionImpl>(this)](auto) { self->OnOutput(); });
}

void ConnectionImpl::OnOutput() {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_state == State::Closed)
      return;
   _awaitsOutput = false;
   Flush();
   _changed.notify_all();
}

}  // namespace

void CreateConnection(int socket, System::BindingInfo* peer, System::BindingInfo* own, ConnectionOwner* owner,
                      Ref<Connection>& out) {
   out = new ConnectionImpl(socket, peer, own, owner);
}

}  // namespace Http
}  // namespace Lumarin
