#pragma once

#include <map>
#include <mutex>

#include <boost/intrusive/list.hpp>

#include <lumarin/http_client.h>
#include <lumarin/thread.h>

#include "base/deadline.h"
#include "base/file_descriptor.h"
#include "socket_watch.h"
#include "tcp_connection_spec.h"

// The connections of HTTP clients, and which request may have one.
//
// A request takes a place in its pool, with a connection that was kept or with leave to open one, and gives
// both back when it ends. What must stay true:
//
// - An open connection has either a user or a place in the two idle lists; only for a moment, on its way from
//   one to the other, neither.
// - Locks are taken in the order request, pool, connection. The pool calls requests without its lock.
// - Whoever calls the pool holds a reference to it: a connection that it closes may hold the last other one.

namespace Lumarin {
namespace Http {

class ClientConnection;
class Route;

// A request, as its pool and its connection see it.
class ConnectionUser : public virtual SocketListener {
public:
   virtual Route* GetRoute() const = 0;
   virtual unsigned long long GetNumber() const = 0;  // the lower goes first

   // It has a place now, which it gives back even if it has ended meanwhile. `kept` may be null, and the
   // server may have closed it.
   virtual void OnTurn(ClientConnection* kept) = 0;
};

// A socket that never blocks. The request or the pool that has it calls it under its own lock.
class ClientConnection : public virtual SocketListener, public ObjectImpl {
public:
   // Watched for input or room from now on, until Close.
   static Ref<ClientConnection> Create(FileDescriptor socket, Route* route, ConnectionUser* user);

   // Stays open while the object lives, so that a thread may wait on it without a lock.
   int GetSocket() const { return _socket.Get(); }

   // The user hears of the socket's news. Without one (null), the pool does.
   void SetUser(ConnectionUser* user);
   SocketInterest GetInterest() const { return _interest; }
   void SetInterest(SocketInterest interest);

   // Whether the server has neither closed it nor sent anything.
   bool IsQuiet() const;

   // Wakes a thread that waits on the socket. May release the last reference.
   void Close();

   void OnSocketEvent() override;

   boost::intrusive::list_member_hook<> inPool, inRoute;

private:
   friend class ConnectionPool;
   ClientConnection(FileDescriptor socket, Route* route, ConnectionUser* user);

   const FileDescriptor _socket;
   const Ref<Route> _route;
   const unsigned _resets;  // of the route, when it was opened
   SocketInterest _interest = SocketInterest::Room;
   Deadline _idleEnd = Deadline::ForTimeout(-1);
   pthread_t _lastThread = {};  // the one that gave it back
   std::mutex _lock;
   Ref<ConnectionUser> _user;  // guarded by _lock
};

// The longest idle first.
template<boost::intrusive::list_member_hook<> ClientConnection::*hook>
using IdleList =
   boost::intrusive::list<ClientConnection, boost::intrusive::member_hook<
                                               ClientConnection, boost::intrusive::list_member_hook<>, hook>>;

class ConnectionPool : public virtual HttpConnectionPool, public ObjectImpl {
public:
   ConnectionPool(int maxConnections, long long idleLimit, int maxIdle);

   // The user gets its turn now or later, unless it stops waiting before.
   void Enter(ConnectionUser* user);
   void StopWaiting(ConnectionUser* user);

   // Frees a place. `reusable`, which may be null, is kept or closed. ServeWaiting follows, once the caller
   // holds no lock.
   void Leave(ClientConnection* reusable);
   void ServeWaiting();

   // Closes the route's idle connections, and the others when they come back; with `forGood` later ones too.
   void Reset(Route* route, bool forGood);

   void CloseIfIdleAndEnded(ClientConnection* connection);

private:
   ClientConnection& ChooseIdleNoLock(Route& route);
   bool TakePlaceNoLock(Route* route, Ref<ClientConnection>& kept);
   void UnlistNoLock(ClientConnection& idle);
   void CloseNoLock(ClientConnection& idle);
   void AdjustTimerNoLock();
   void CloseExpired(System::ScheduledItem* timer);

   const int _maxConnections;
   const long long _idleLimit;
   const int _maxIdle;

   std::mutex _lock;  // guards all that follows
   int _places = 0;   // those taken by requests
   IdleList<&ClientConnection::inPool> _idle;
   RefMap<unsigned long long, ConnectionUser> _waiting;
   bool _isServing = false;
   Ref<System::ScheduledItem> _timer;  // runs while there are idle connections
};

// What an agent's requests and connections share. They may outlive the agent.
class Route : public ObjectImpl {
public:
   Route(TcpConnectionSpec* spec, ConnectionPool* pool) : spec(spec), pool(pool) {}

   // Of the latest connection.
   void SetEnds(const SocketAddress& peer, int socket);
   void GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own);

   const Ref<TcpConnectionSpec> spec;
   const Ref<ConnectionPool> pool;

private:
   friend class ClientConnection;
   friend class ConnectionPool;

   // Changed under the pool's lock.
   IdleList<&ClientConnection::inRoute> _idle;
   std::atomic<unsigned> _resets{0};
   bool _isAbandoned = false;

   std::mutex _endsLock;
   Ref<System::BindingInfo> _peer, _own;  // guarded by _endsLock
};

}  // namespace Http
}  // namespace Lumarin
