#include <lumarin/http_server.h>

#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <chrono>
#include <cstring>
#include <memory>
#include <mutex>

#include <lumarin/app.h>
#include <lumarin/date_time.h>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <boost/asio/steady_timer.hpp>

#include "file_descriptor.h"
#include "http_connection.h"
#include "io_context.h"
#include "socket_address.h"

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

// Seconds that the host has set, or else the default, in microseconds.
long long GetSetting(const std::string& key, int seconds) {
   Ref<Service::Config::View> settings;
   Service::GetApp()->GetConfig()->GetView(settings);
   settings->GetInt("lumarin/http/" + key, seconds);
   return seconds * 1000000LL;
}

// Accepts connections and looks after them. It outlives its service for as long as answers are under way.
class Server : public virtual ConnectionOwner, public ObjectImpl {
public:
   explicit Server(Service::Logger* logger)
      : _logger(logger),
        _patience{GetSetting("stallTimeout", 60), GetSetting("idleTimeout", 20 * 60),
                  GetSetting("lingerTimeout", 30)},
        _clock(GetIoContext()) {}

   void SetHandler(RequestHandler* handler);
   void Start(ServerSocketImpl* socket);
   void Stop();

   void GetHandler(Ref<RequestHandler>& out) override;
   Service::Logger* GetLogger() override { return _logger; }
   const Patience& GetPatience() override { return _patience; }
   void Forget(Connection* connection) override;

private:
   typedef asio::posix::basic_stream_descriptor<Executor> Listener;

   // These expect the lock held.
   void AwaitClients();
   void AwaitTick();
   void Accept(RefVector<Connection>& accepted);

   // The listener is ready, the time has come. These take the lock, but never hold it while a connection
   // takes its own: connections call back with theirs held.
   void OnClients(const Listener* listener);
   void OnTick();

   const Ref<Service::Logger> _logger;
   const Patience _patience;

   std::mutex _mutex;  // guards all that follows
   Ref<RequestHandler> _handler;
   std::shared_ptr<Listener> _listener;  // null while stopped
   bool _outOfDescriptors = false;       // accepting pauses until the next tick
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
   RefVector<Connection> accepted;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (listener != _listener.get())
         return;
      Accept(accepted);
      if (!_outOfDescriptors)
         AwaitClients();
      AwaitTick();
   }
   for (Connection* connection : accepted)
      connection->Start();
}

void Server::Accept(RefVector<Connection>& accepted) {
   while (true) {
      SocketAddress peer, own;
      FileDescriptor socket(
         accept4(_listener->native_handle(), peer.Get(), &peer.length, SOCK_CLOEXEC | SOCK_NONBLOCK));
      if (!socket.IsOpen()) {
         _outOfDescriptors = errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM;
         return;
      }
      const int on = 1;
      setsockopt(socket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      getsockname(socket.Get(), own.Get(), &own.length);
      Ref<Connection> connection;
      CreateConnection(socket.Release(), peer.Describe(), own.Describe(), this, connection);
      _connections.emplace(connection, connection);
      accepted.push_back(connection);
   }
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
