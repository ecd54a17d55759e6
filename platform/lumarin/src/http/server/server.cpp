#include <lumarin/http_server.h>

#include <fcntl.h>
#include <netdb.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <memory>
#include <mutex>

#include <lumarin/date_time.h>
#include <lumarin/setting.h>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <boost/asio/steady_timer.hpp>

#include "base/file_descriptor.h"
#include "commons.h"
#include "http/socket_address.h"
#include "threads/io_context.h"
#include "threads/pool_work.h"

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

// How often deadlines are looked at.
const std::chrono::seconds TICK(1);

const long long SECOND = 1000000;
const long long MEGABYTE = 1024 * 1024;

// With the probes that the system sends, a client that has vanished is found within three minutes.
const long long LONGEST_PROBE_TIME = 15 * SECOND;

long long GetSetting(const std::string& name, int byDefault) {
   return Service::GetPositiveSetting("lumarin/http/" + name, byDefault);
}

Limits ReadLimits() {
   Limits limits;
   limits.stalled = GetSetting("stallTimeout", 60) * SECOND;
   limits.idle = GetSetting("idleTimeout", 20 * 60) * SECOND;
   limits.lingering = GetSetting("lingerTimeout", 30) * SECOND;
   limits.probing = std::min(limits.stalled, LONGEST_PROBE_TIME);
   limits.unfinished = GetSetting("maxUnfinishedMegabytes", sizeof(void*) == 4 ? 512 : 1024) * MEGABYTE;
   return limits;
}

// Whether it is one of the last descriptors, which are left to the host. The system always gives the lowest
// that is free.
bool IsAmongLast(const FileDescriptor& file) {
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   return static_cast<rlim_t>(file.Get()) >= files.rlim_cur - std::min<rlim_t>(32, files.rlim_cur / 8);
}

// Gives the file a descriptor that has become free, so that its own is.
void MoveDown(FileDescriptor& file) {
   FileDescriptor lower(fcntl(file.Get(), F_DUPFD_CLOEXEC, 0));
   if (lower.IsOpen() && lower.Get() < file.Get())
      file = std::move(lower);
}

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
   void Forget(Connection* connection) override;

private:
   typedef asio::posix::basic_stream_descriptor<Executor> Listener;
   enum class Next { Accept, AwaitClients, Pause };

   // These expect the lock held.
   void AwaitClients();
   void AwaitTick();

   // These take the lock, but never hold it while a connection takes its own: connections call back with
   // theirs held.
   void OnClients(const Listener* listener);
   Next Accept(const Listener* listener);
   void Connect(const Listener* listener, FileDescriptor socket, const SocketAddress& peer);
   bool MakeRoom();
   void OnTick();

   const Ref<Service::Logger> _logger;
   const Limits _limits;
   std::atomic<const RequestHandler*> _currentHandler{nullptr};  // _handler, for who only compares

   std::mutex _mutex;  // guards all that follows
   Ref<RequestHandler> _handler;
   std::shared_ptr<Listener> _listener;  // null while stopped
   bool _outOfDescriptors = false;       // accepting pauses until the next tick
   long long _nextWarning = 0;           // of that
   RefHashMap<Connection*, Connection> _connections;
   asio::basic_waitable_timer<std::chrono::steady_clock, asio::wait_traits<std::chrono::steady_clock>,
                              Executor>
      _clock;
   bool _ticking = false;
};

void Server::SetHandler(RequestHandler* handler) {
   Ref<RequestHandler> previous(handler);  // released after the lock
   std::lock_guard<std::mutex> lock(_mutex);
   std::swap(_handler, previous);
   _currentHandler = handler;
}

void Server::Start(ServerSocketImpl* socket) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (!_listener) {
      _listener = std::make_shared<Listener>(GetIoContext(), socket->Listen().Release());
      AwaitClients();
   }
}

void Server::Stop() {
   SetHandler(nullptr);
   RefVector<Connection> connections;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (_listener) {
         _listener->close();
         _listener = nullptr;
         _outOfDescriptors = false;
      }
      for (auto& entry : _connections)
         connections.push_back(entry.second);
   }
   for (Connection* connection : connections)
      connection->Retire();
}

void Server::GetHandler(Ref<RequestHandler>& out) {
   std::lock_guard<std::mutex> lock(_mutex);
   out = _handler;
}

void Server::Forget(Connection* connection) {
   std::lock_guard<std::mutex> lock(_mutex);
   _connections.erase(connection);
}

void Server::AwaitClients() {
   _listener->async_wait(_listener->wait_read, [self = Ref<Server>(this), listener = _listener](
                                                  const boost::system::error_code& error) {
      if (!error)
         self->OnClients(listener.get());
   });
}

void Server::OnClients(const Listener* listener) {
   Next next;
   do {
      next = Accept(listener);
   } while (next == Next::Accept);
   std::lock_guard<std::mutex> lock(_mutex);
   if (listener == _listener.get()) {
      _outOfDescriptors = next == Next::Pause;
      if (!_outOfDescriptors)
         AwaitClients();
   }
   AwaitTick();
}

Server::Next Server::Accept(const Listener* listener) {
   std::unique_lock<std::mutex> lock(_mutex);
   if (listener != _listener.get())
      return Next::Pause;
   SocketAddress peer;
   FileDescriptor socket(
      accept4(_listener->native_handle(), peer.Get(), &peer.length, SOCK_CLOEXEC | SOCK_NONBLOCK));
   const int error = errno;
   lock.unlock();
   if (!socket.IsOpen()) {
      if (error == EMFILE || error == ENFILE)
         return MakeRoom() ? Next::Accept : Next::Pause;
      return error == ENOBUFS || error == ENOMEM ? Next::Pause : Next::AwaitClients;
   }
   Next next = Next::Accept;
   if (IsAmongLast(socket)) {
      if (MakeRoom())
         MoveDown(socket);
      else
         next = Next::Pause;
   }
   Connect(listener, std::move(socket), peer);
   return next;
}

void Server::Connect(const Listener* listener, FileDescriptor socket, const SocketAddress& peer) {
   SocketAddress own;
   getsockname(socket.Get(), own.Get(), &own.length);
   Ref<Connection> connection;
   CreateConnection(std::move(socket), peer.Describe(), own.Describe(), this, connection);
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (listener != _listener.get())
         return;
      _connections.emplace(connection, connection);
      AwaitTick();
   }
   connection->Start();
}

// Frees a descriptor. False when no connection is idle.
bool Server::MakeRoom() {
   const long long now = System::GetMonotonicTime();
   std::unique_lock<std::mutex> lock(_mutex);
   if (now >= _nextWarning) {
      _nextWarning = now + 60 * SECOND;
      QueuePoolWork([logger = _logger] {
         LUMARIN_LOG(logger, Service::Logger::Warning,
                     "Running out of file descriptors: new clients take the place of idle ones, or wait");
      });
   }
   lock.unlock();
   return IdlePlace::CloseLongestIdle();
}

void Server::AwaitTick() {
   if (_ticking)
      return;
   _ticking = true;
   _clock.expires_after(TICK);
   _clock.async_wait([self = Ref<Server>(this)](const boost::system::error_code&) { self->OnTick(); });
}

void Server::OnTick() {
   RefVector<Connection> connections;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      _ticking = false;
      if (_outOfDescriptors && _listener) {
         _outOfDescriptors = false;
         AwaitClients();
      }
      for (auto& entry : _connections)
         connections.push_back(entry.second);
      if (!connections.empty())
         AwaitTick();
   }
   const long long now = System::GetMonotonicTime();
   for (Connection* connection : connections)
      connection->CheckDeadline(now);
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
