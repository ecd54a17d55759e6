#include "exchange.h"

#include <cerrno>
#include <cstring>

#include <netinet/tcp.h>
#include <poll.h>

#include "base/foreign_call.h"
#include "threads/thread_record.h"

namespace Lumarin {
namespace Http {
namespace {

const int READ_SIZE = 16 * 1024;
const int MOST_READS_IN_A_ROW = 16;  // then other connections have their turn

std::atomic<unsigned long long> lastNumber{0};

// Made while there is memory, and never freed: exit handlers may still need it.
const std::shared_ptr<Exception>& outOfMemory =
   *new std::shared_ptr<Exception>(new InternalErrorException("Out of memory"));

// A copy that outlives the handler; without memory for it, the exception that says so.
std::shared_ptr<Exception> Keep(const std::exception& error) {
   try {
      const auto* const own = dynamic_cast<const Exception*>(&error);
      return std::shared_ptr<Exception>(own ? own->Clone() : new InternalErrorException(error.what()));
   } catch (const std::bad_alloc&) {
      return outOfMemory;
   }
}

// 0 when it is connected, EINPROGRESS while it tries, else why it failed. May be asked again and again.
int Connect(int socket, const SocketAddress& address) {
   if (connect(socket, address.Get(), address.length) == 0 || errno == EISCONN)
      return 0;
   return errno == EALREADY || errno == EINTR ? EINPROGRESS : errno;
}

void WaitForInput(int socket, const Deadline& deadline) {
   pollfd input = {socket, POLLIN, 0};
   poll(&input, 1, static_cast<int>((std::min(deadline.GetRest(), Deadline::LONGEST_SLEEP) + 999) / 1000));
}

}  // namespace

class ClientExchange::Response : public virtual ClientResponse, public ObjectImpl {
public:
   explicit Response(ReceivedResponse&& received) : received(std::move(received)) {}

   ResponseCode::Info GetResponseCode() override { return {received.code, received.reason}; }

   int Read(char* buffer, int length) override {
      if (_piece >= received.body.size())
         return -1;
      std::string& piece = received.body[_piece];
      const std::size_t count = piece.copy(buffer, std::max(length, 0), _position);
      _position += count;
      if (_position == piece.size()) {
         std::string().swap(piece);
         ++_piece;
         _position = 0;
      }
      return static_cast<int>(count);
   }

   void Close() override { received.body.clear(); }

   ReceivedResponse received;

private:
   std::size_t _piece = 0;     // the first that isn't read to its end
   std::size_t _position = 0;  // in that piece
};

ClientExchange::ClientExchange(Route* route, std::string text, const Traits& traits,
                               const std::string& sentCookies, CookieStore* cookies, const RequestDone& done)
   : WorkItem(traits.hasShortCompletion),
     _route(route),
     _number(++lastNumber),
     _title(text, 0, text.find(" HTTP/")),
     _traits(traits),
     _text(std::move(text)),
     _parser(std::in_place),
     _sentCookies(sentCookies),
     _cookies(cookies),
     _done(done) {}

ClientExchange::~ClientExchange() {}

std::string ClientExchange::ToString() const {
   return _title + " #" + std::to_string(_number);
}

template<class F>
bool ClientExchange::Advance(Lock lock, const F& step) {
   if (_phase == Phase::Ended)
      return false;
   try {
      step();
   } catch (const std::exception& error) {
      _error = Keep(error);
   }
   if (!_error && !_response)
      return true;
   End();
   const bool isAwaited = _isAwaited;
   lock.unlock();
   if (isAwaited) {
      _ended.notify_all();
   } else {
      IncRef();  // for the thread pool
      QueueWorkItem(this);
   }
   _route->pool->ServeWaiting();
   return true;
}

void ClientExchange::OnTurn(ClientConnection* kept) {
   const bool isWanted = Advance(Lock(_lock), [&] {
      _phase = Phase::Sending;
      if (kept && kept->IsQuiet()) {
         _connection = kept;
         kept->SetUser(this);
         return Send();
      }
      if (kept)
         kept->Close();
      Open();
   });
   if (!isWanted) {
      _route->pool->Leave(kept);
      _route->pool->ServeWaiting();
   }
}

void ClientExchange::Open() {
   _addresses = _route->spec->GetFixedAddresses();
   if (!_addresses.empty())
      return ConnectToNext(0);
   _phase = Phase::LookingUp;
   _route->spec->LookUp(MakeFunctor(this, &ClientExchange::OnAddresses));
}

void ClientExchange::OnAddresses(const TcpConnectionSpec::Addresses& addresses, const std::string& failure) {
   Advance(Lock(_lock), [&] {
      if (addresses.empty())
         Fail("Cannot find", failure);
      _addresses = addresses;
      ConnectToNext(0);
   });
}

void ClientExchange::ConnectToNext(int lastError) {
   _phase = Phase::Connecting;
   for (; !_addresses.empty(); _addresses.erase(_addresses.begin())) {
      const SocketAddress& address = _addresses.front();
      FileDescriptor opened(socket(address.storage.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
      lastError = opened.IsOpen() ? Connect(opened.Get(), address) : errno;
      if (lastError != 0 && lastError != EINPROGRESS)
         continue;
      const int on = 1;
      setsockopt(opened.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      _connection = ClientConnection::Create(std::move(opened), _route, this);
      return;
   }
   Fail("Cannot connect to", DescribeSystemError(lastError));
}

void ClientExchange::FinishConnecting() {
   const int error = Connect(_connection->GetSocket(), _addresses.front());
   if (error == 0) {
      _route->SetEnds(_addresses.front(), _connection->GetSocket());
      _phase = Phase::Sending;
   } else if (error != EINPROGRESS) {
      std::exchange(_connection, nullptr)->Close();
      _addresses.erase(_addresses.begin());
      ConnectToNext(error);
   }
}

void ClientExchange::OnSocketEvent() {
   Advance(Lock(_lock), [this] {
      if (_phase == Phase::Connecting)
         FinishConnecting();
      if (_phase == Phase::Sending)
         Send();
      if (_hasReader)
         _connection->SetInterest(SocketInterest::Nothing);  // the reader has the same news
      else if (_phase == Phase::Sending || _phase == Phase::Receiving)
         Receive();  // a server may answer before it has read everything
   });
}

// A failure is not reported here: the server may have answered before it closed, and reading will tell.
void ClientExchange::Send() {
   const ssize_t count =
      send(_connection->GetSocket(), _text.data() + _sent, _text.size() - _sent, MSG_NOSIGNAL);
   const bool isBroken = count < 0 && errno != EAGAIN && errno != EINTR;
   _sent += std::max<ssize_t>(count, 0);
   _isSentWhole = _sent == _text.size();
   if (!_isSentWhole && !isBroken)
      return _connection->SetInterest(SocketInterest::Room);
   _phase = Phase::Receiving;
   std::string().swap(_text);
   // A thread that already waits sleeps until the end; one that is still to come reads the answer itself.
   _connection->SetInterest(_traits.willBeAwaited && !_isAwaited ? SocketInterest::End
                                                                 : SocketInterest::Input);
}

void ClientExchange::Receive() {
   char buffer[READ_SIZE];
   for (int i = 0; i < MOST_READS_IN_A_ROW; ++i) {
      const ssize_t count = recv(_connection->GetSocket(), buffer, sizeof buffer, 0);
      if (count < 0 && (errno == EAGAIN || errno == EINTR))
         return;
      if (count < 0)
         Fail("Lost the connection to", DescribeSystemError(errno));
      if (count == 0 && !_parser->PutEnd())
         Fail("Lost the connection to", "Closed before the end of the response");
      if (count == 0 || _parser->Put(std::string_view(buffer, count))) {
         _response = new Response(std::move(_parser->GetResponse()));
         return;
      }
      if (count < READ_SIZE)
         return;
   }
}

void ClientExchange::Fail(const char* what, const std::string& reason) const {
   throw ConnectionException(MessageFormatter::ASPrint("%1 %2: %3", what, _route->spec->GetName(), reason));
}

void ClientExchange::End() {
   const bool isReusable = _response && _response->received.allowsReuse && _isSentWhole;
   if (isReusable) {
      _connection->SetUser(nullptr);
      _connection->SetInterest(std::max(_connection->GetInterest(), SocketInterest::End));
   } else if (_connection) {
      _connection->Close();
   }
   if (_phase == Phase::Queued)
      _route->pool->StopWaiting(this);
   else
      _route->pool->Leave(isReusable ? _connection.Get() : nullptr);
   _phase = Phase::Ended;
   _connection = nullptr;
   _parser.reset();
   std::string().swap(_text);
}

// A thread of the parent may have held the lock when it forked, and then nobody in the child gives it back.
bool ClientExchange::Terminate(const Exception* error) {
   if (HasLostServingThreads())
      return false;
   const Ref<ClientExchange> self(this);  // `done` may release the caller's reference meanwhile
   return Advance(Lock(_lock), [&] { _error.reset(error ? error->Clone() : new CanceledException()); });
}

void ClientExchange::Wait(long long timeout, Ref<ClientResponse>& response) {
   if (HasLostServingThreads())
      throw InvalidStateException();
   const Ref<ClientExchange> self(this);
   const Deadline deadline = Deadline::ForTimeout(timeout);
   Lock lock(_lock);
   _isAwaited = true;
   while (_phase != Phase::Ended && deadline.GetRest() > 0) {
      if (_phase == Phase::Receiving && !_hasReader)
         ReadHere(deadline, lock);
      else
         deadline.Wait(_ended, lock);
   }
   Advance(std::move(lock), [this] { _error.reset(new TimeoutException()); });
   Report();
   if (_error)
      _error->Throw();
   response = _response;
}

// Spares the answer its way through another thread. If another one ends the exchange meanwhile, it closes the
// connection, which wakes this one.
void ClientExchange::ReadHere(const Deadline& deadline, Lock& lock) {
   const Ref<ClientConnection> connection = _connection;
   connection->SetInterest(SocketInterest::End);
   _hasReader = true;
   lock.unlock();
   WaitForInput(connection->GetSocket(), deadline);
   Advance(Lock(_lock), [this] { Receive(); });
   lock.lock();
   _hasReader = false;
}

void ClientExchange::Run() {
   const Ref<ClientExchange> self(this);
   DecRef();  // the pool's
   Report();
}

// The first thread that comes does it. None returns before the cookies are stored: its next request needs
// them.
void ClientExchange::Report() {
   Lock lock(_reportLock);
   const Ref<CookieStore> cookies = std::move(_cookies);
   const RequestDone done = std::move(_done);
   if (cookies && _response)
      CallForeign("Unhandled exception in a cookie store: %1", [&] {
         for (const std::string& cookie : _response->received.cookies) {
            cookies->UpdateCookie(cookie, _sentCookies);
            _sentCookies += "; " + cookie.substr(0, cookie.find(';'));  // a later one here may replace it
         }
      });
   lock.unlock();
   if (done.IsSet())
      CallForeign("Unhandled exception in the completion of a request: %1",
                  [&] { done(_error.get(), _response.Get(), this); });
}

}  // namespace Http
}  // namespace Lumarin
