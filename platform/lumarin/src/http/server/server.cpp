#include <lumarin/http_server.h>

#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <memory>
#include <mutex>

#include <lumarin/date_time.h>
#include <lumarin/setting.h>
#include <boost/asio/bind_allocator.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <boost/asio/steady_timer.hpp>

#include "base/file_descriptor.h"
#include "base/origin.h"
#include "connection.h"
#include "http/socket_address.h"
#include "threads/io_context.h"
#include "threads/pool_work.h"
#include "threads/work_queue.h"

namespace Lumarin {

namespace asio = boost::asio;

namespace {

FileDescriptor Bind(const SocketAddress& address) {
   FileDescriptor socket(::socket(address.storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
   const int on = 1;
   setsockopt(socket.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
   if (!socket.IsOpen() || bind(socket.Get(), address.Get(), address.length) != 0)
      return FileDescriptor();
   return socket;
}

// Keeps the port for as long as the object lives. A second socket on the same port does the listening, so
// that clients are refused, not left waiting, while no service runs.
class ServerSocketImpl : public virtual System::ServerSocket, public ObjectImpl {
public:
   ServerSocketImpl(const std::string& address, int port) : _name(address + ":" + std::to_string(port)) {
      if (port < 0 || port > 65535)
         Fail("there is no such port");
      addrinfo hints = {};
      hints.ai_family = AF_UNSPEC;
      hints.ai_socktype = SOCK_STREAM;
      hints.ai_flags = AI_PASSIVE;
      addrinfo* found = nullptr;
      const int error = getaddrinfo(address.empty() ? nullptr : address.c_str(), std::to_string(port).c_str(),
                                    &hints, &found);
      if (error != 0)
         Fail(gai_strerror(error));
      std::memcpy(&_address.storage, found->ai_addr, found->ai_addrlen);
      _address.length = found->ai_addrlen;
      freeaddrinfo(found);

      _reserved = Bind(_address);
      if (!_reserved.IsOpen())
         Fail(std::strerror(errno));
      getsockname(_reserved.Get(), _address.Get(), &_address.length);
   }

   int GetPort() override { return _address.GetPort(); }

   FileDescriptor Listen() const {
      FileDescriptor socket = Bind(_address);
      if (!socket.IsOpen() || listen(socket.Get(), SOMAXCONN) != 0)
         Fail(std::strerror(errno));
      return socket;
   }

private:
   [[noreturn]] void Fail(const char* reason) const {
      throw Exception("Cannot serve on " + _name + ": " + reason);
   }

   const std::string _name;
   SocketAddress _address;
   FileDescriptor _reserved;
};

}  // namespace

namespace System {

void CreateServerSocket(const std::string& address, int port, Ref<ServerSocket>& out) {
   out = new ServerSocketImpl(address, port);
}

}  // namespace System

namespace Http {
namespace {

typedef asio::io_context::executor_type Executor;

// How often deadlines are looked at, and whether threads are short.
const std::chrono::milliseconds TICK(250);

// This many clients are let in before the loop looks after those that it has.
const int MOST_AT_ONCE = 32;

const long long SECOND = 1000000;
const long long MEGABYTE = 1024 * 1024;

// With the probes that the system sends, a client that has vanished is found within three minutes.
const long long LONGEST_PROBE_TIME = 15 * SECOND;
const int LEFT_FILES = 32;  // which the host can still open

long long GetSetting(const std::string& name, int byDefault) {
   return Service::GetPositiveSetting("lumarin/http/" + name, byDefault);
}

Limits ReadLimits() {
   Limits limits;
   limits.stalled = GetSetting("stallTimeout", 60) * SECOND;
   limits.idle = GetSetting("idleTimeout", 20 * 60) * SECOND;
   limits.lingering = GetSetting("lingerTimeout", 30) * SECOND;
   limits.probing = std::min(limits.stalled, LONGEST_PROBE_TIME);
   limits.held = GetSetting("maxUnfinishedMegabytes", sizeof(void*) == 4 ? 512 : 1024) * MEGABYTE;
   return limits;
}

// Where a socket or timer keeps the one event that it awaits. So it can always be waited for again, also when
// memory has run out.
class EventMemory {
public:
   template<class T>
   struct Allocator {
      typedef T value_type;
      explicit Allocator(EventMemory* memory) : memory(memory) {}
      template<class U>
      Allocator(const Allocator<U>& other) : memory(other.memory) {}
      T* allocate(std::size_t) {
         static_assert(sizeof(T) <= sizeof memory->_room);
         return reinterpret_cast<T*>(memory->_room);
      }
      void deallocate(T*, std::size_t) {}
      bool operator==(const Allocator& other) const { return memory == other.memory; }
      bool operator!=(const Allocator& other) const { return memory != other.memory; }

      EventMemory* memory;
   };

private:
   alignas(std::max_align_t) char _room[512];
};

// Accepts connections and looks after them. It outlives its service for as long as answers are under way.
class Server : public virtual ConnectionOwner, public ObjectImpl {
public:
   explicit Server(Service::Logger* logger)
      : _logger(logger), _limits(ReadLimits()), _clock(GetIoContext()) {}

   void SetHandler(RequestHandler* handler);
   void Start(ServerSocketImpl* socket);
   void Stop();

   void GetHandler(Ref<RequestHandler>& out) override;
   bool HasHandler(const RequestHandler* handler) override { return handler == _currentHandler; }
   Service::Logger* GetLogger() override { return _logger; }
   const Limits& GetLimits() override { return _limits; }
   bool IsCrowded() override { return _isCrowded; }
   void WarnOfShortage(Shortage what) override;
   void Forget(Connection* connection) override;

private:
   struct Listener : asio::posix::basic_stream_descriptor<Executor> {
      using basic_stream_descriptor::basic_stream_descriptor;
      EventMemory memory;
   };
   enum class Next { Accept, AwaitClients, Pause };

   // Needs no memory, which may be what has run out.
   template<class F>
   void ForEachConnection(const F& visit) {
      for (Ref<Connection> connection = GetNext(nullptr); connection; connection = GetNext(connection))
         visit(*connection.Get());
   }

   // These expect the lock held.
   void AwaitClients();
   bool AwaitTick();

   // These take the lock, but never hold it while a connection takes its own: connections call back with
   // theirs held.
   Ref<Connection> GetNext(Connection* connection);
   void OnClients(const Listener* listener);
   Next Accept(const Listener* listener);
   void Connect(const Listener* listener, FileDescriptor socket, const SocketAddress& peer);
   long long CountNewcomers();
   Next MakeRoom();
   void OnTick();

   const Origin _origin;
   const Ref<Service::Logger> _logger;
   const Limits _limits;
   std::atomic<const RequestHandler*> _currentHandler{nullptr};  // the same as _handler, to compare with
   std::atomic<bool> _isCrowded{false};                          // since the last tick, or before

   std::mutex _mutex;  // guards all that follows
   Ref<RequestHandler> _handler;
   std::shared_ptr<Listener> _listener;  // null while stopped
   bool _isPaused = false;               // accepts nobody until the next tick, or until a connection ends
   bool _hasEnded = false;               // a connection has, since somebody was last let in or not
   long long _nextWarning = 0;           // of a shortage
   RefMap<Connection*, Connection> _connections;
   asio::basic_waitable_timer<std::chrono::steady_clock, asio::wait_traits<std::chrono::steady_clock>,
                              Executor>
      _clock;
   EventMemory _clockMemory;
   bool _ticking = false;
};

void Server::SetHandler(RequestHandler* handler) {
   Ref<RequestHandler> previous(handler);  // released after the lock
   std::lock_guard<std::mutex> lock(_mutex);
   std::swap(_handler, previous);
   _currentHandler = handler;
}

void Server::Start(ServerSocketImpl* socket) {
   asio::io_context& loop = GetIoContext();  // first: a forked child gets none, and seems to have a listener
   std::lock_guard<std::mutex> lock(_mutex);
   if (!_listener) {
      FileDescriptor file = socket->Listen();
      _listener = std::make_shared<Listener>(loop, file.Get());
      file.Release();  // it is the listener's now
      AwaitClients();
   }
}

void Server::Stop() {
   if (_origin.IsForked())
      return;
   SetHandler(nullptr);
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (_listener) {
         // A child process that is being started may have the socket too, and would keep the port.
         shutdown(_listener->native_handle(), SHUT_RDWR);
         _listener->close();
         _listener = nullptr;
         _isPaused = false;
      }
   }
   ForEachConnection([](Connection& connection) { connection.Retire(); });
}

// The first one for null; null after the last.
Ref<Connection> Server::GetNext(Connection* connection) {
   std::lock_guard<std::mutex> lock(_mutex);
   const auto next = _connections.upper_bound(connection);
   return next == _connections.end() ? nullptr : next->second;
}

void Server::GetHandler(Ref<RequestHandler>& out) {
   std::lock_guard<std::mutex> lock(_mutex);
   out = _handler;
}

void Server::Forget(Connection* connection) {
   std::lock_guard<std::mutex> lock(_mutex);
   _connections.erase(connection);
   _hasEnded = true;
   if (std::exchange(_isPaused, false))  // there is a descriptor
      AwaitClients();
}

void Server::AwaitClients() {
   _listener->async_wait(_listener->wait_read,
                         asio::bind_allocator(EventMemory::Allocator<char>(&_listener->memory),
                                              [self = Ref<Server>(this),
                                               listener = _listener](const boost::system::error_code& error) {
                                                 if (!error)
                                                    self->OnClients(listener.get());
                                              }));
}

void Server::OnClients(const Listener* listener) {
   Next next = Next::Accept;
   for (int i = 0; i < MOST_AT_ONCE && next == Next::Accept; ++i)  // what it throws ends only that connection
      ContainExceptions([&] { next = Accept(listener); },
                        [](const char* error) {
                           Claim::MakeRoom(Shortage::Memory);
                           ReportLoopError(error);
                        });
   std::lock_guard<std::mutex> lock(_mutex);
   if (listener == _listener.get()) {
      _isPaused = next == Next::Pause && !_hasEnded && AwaitTick();
      if (!_isPaused)
         AwaitClients();
   }
}

Server::Next Server::Accept(const Listener* listener) {
   std::unique_lock<std::mutex> lock(_mutex);
   if (listener != _listener.get())
      return Next::Pause;
   _hasEnded = false;
   const int file = _listener->native_handle();
   if (!HasDescriptor(file, LEFT_FILES)) {
      pollfd client = {file, POLLIN, 0};
      const bool isWanted = poll(&client, 1, 0) > 0;
      lock.unlock();
      return isWanted ? MakeRoom() : Next::AwaitClients;
   }
   SocketAddress peer;
   FileDescriptor socket(accept4(file, peer.Get(), &peer.length, SOCK_CLOEXEC | SOCK_NONBLOCK));
   const int error = errno;
   lock.unlock();
   if (socket.IsOpen()) {
      Connect(listener, std::move(socket), peer);
      return Next::Accept;
   }
   if (error == EMFILE || error == ENFILE)
      return MakeRoom();
   return error == ENOBUFS || error == ENOMEM ? Next::Pause : Next::AwaitClients;
}

void Server::Connect(const Listener* listener, FileDescriptor socket, const SocketAddress& peer) {
   SocketAddress own;
   getsockname(socket.Get(), own.Get(), &own.length);
   const Ref<Connection> connection(new Connection(std::move(socket), peer.Describe(), own.Describe(), this));
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (listener != _listener.get() || !AwaitTick())
         return;
      _connections.emplace(connection, connection);
   }
   connection->Start();
}

// How many clients wait to be let in; 0 if the system doesn't say, or turns clients away because they are too
// many.
long long Server::CountNewcomers() {
   std::lock_guard<std::mutex> lock(_mutex);
   tcp_info info = {};
   socklen_t length = sizeof info;
   if (_listener)
      getsockopt(_listener->native_handle(), IPPROTO_TCP, TCP_INFO, &info, &length);
   // Of a socket that listens, these are how many wait and how many may.
   return info.tcpi_unacked < info.tcpi_sacked ? info.tcpi_unacked : 0;
}

// Frees descriptors for the next clients.
Server::Next Server::MakeRoom() {
   _isCrowded = true;
   if (Claim::MakeRoom(Shortage::Descriptors, 0, CountNewcomers(), this))
      return Next::Accept;
   WarnOfShortage(Shortage::Descriptors);
   return Next::Pause;
}

void Server::WarnOfShortage(Shortage what) {
   const long long now = System::GetMonotonicTime();
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (now < _nextWarning)
         return;
      _nextWarning = now + 60 * SECOND;
   }
   RunLoopStep([&] {
      const char* const name = what == Shortage::Descriptors ? "file descriptors"
                               : what == Shortage::Memory    ? "memory for clients"
                               : what == Shortage::Threads   ? "threads"
                                                             : "sessions";
      QueuePoolWork([logger = _logger, name] {
         LUMARIN_LOG(
            logger, Service::Logger::Warning,
            "Running out of %1: clients that have been stuck longest are hung up on, and new ones may "
            "have to wait",
            name);
      });
   });
}

// False when there is no memory for the first one.
bool Server::AwaitTick() {
   if (_ticking)
      return true;
   const auto await = [this] {
      _clock.expires_after(TICK);
      _clock.async_wait(asio::bind_allocator(
         EventMemory::Allocator<char>(&_clockMemory),
         [self = Ref<Server>(this)](const boost::system::error_code&) { self->OnTick(); }));
      _ticking = true;
   };
   RunLoopStep(await);
   return _ticking;
}

void Server::OnTick() {
   _isCrowded = false;
   if (IsPoolWanted())
      Claim::MakeRoom(Shortage::Threads);
   {
      std::lock_guard<std::mutex> lock(_mutex);
      _ticking = false;
      if (_isPaused && _listener) {
         _isPaused = false;
         AwaitClients();
      }
      if (!_connections.empty())
         AwaitTick();
   }
   const long long now = System::GetMonotonicTime();
   ForEachConnection([now](Connection& connection) { connection.CheckDeadline(now); });
}

class HttpSvcImpl : public virtual HttpSvc, public ObjectImpl {
public:
   HttpSvcImpl(ServerSocketImpl* socket, Service::Logger* logger)
      : _socket(socket), _server(new Server(logger)) {}
   ~HttpSvcImpl() override { _server->Stop(); }

   void SetHandler(RequestHandler* handler) override { _server->SetHandler(handler); }
   void Start() override { _server->Start(_socket); }
   void Stop() override { _server->Stop(); }

private:
   const Ref<ServerSocketImpl> _socket;
   const Ref<Server> _server;
};

}  // namespace

RequestHandlerMixin::RequestHandlerMixin(Service::Logger* logger) : _logger(logger) {}

void RequestHandlerMixin::HandleDelete(Request* request, Response* response) {
   Refuse("DELETE", request, response);
}
void RequestHandlerMixin::HandlePost(Request* request, Response* response) {
   Refuse("POST", request, response);
}
void RequestHandlerMixin::HandleHead(Request* request, Response* response) {
   Refuse("HEAD", request, response);
}
void RequestHandlerMixin::HandleGet(Request* request, Response* response) {
   Refuse("GET", request, response);
}
void RequestHandlerMixin::HandlePut(Request* request, Response* response) {
   Refuse("PUT", request, response);
}

void RequestHandlerMixin::Refuse(const char* method, Request* request, Response* response) {
   LUMARIN_LOG(_logger, Service::Logger::Verbose, "%1 is not served: %2", method, request->GetUri());
   response->SendStatus(ResponseCode::MethodNotAllowed);
}

void CreateHttpSvc(System::ServerSocket* socket, Service::Logger* logger, Ref<HttpSvc>& out) {
   out = new HttpSvcImpl(NarrowToType<ServerSocketImpl>(socket), logger);
}

}  // namespace Http
}  // namespace Lumarin
