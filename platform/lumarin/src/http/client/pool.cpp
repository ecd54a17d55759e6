/*
 * Hands out places to requests and keeps connections between them. Enter gives a request its turn
 * at once or queues it; Leave frees the place and lists a reusable connection as idle, and
 * ServeWaiting then passes free places on, lowest request number first. Places and idle
 * connections count together against the limit, so one lock guards both.
 */
#include "pool.h"

#include <cerrno>

#include "threads/thread_record.h"

namespace Lumarin {
namespace Http {
namespace {

const int MOST_LOOKS = 64;  // at idle connections, under the lock

}  // namespace

ClientConnection::ClientConnection(FileDescriptor socket, Route* route, ConnectionUser* user)
   : _socket(std::move(socket)), _route(route), _resets(route->_resets), _user(user) {}

Ref<ClientConnection> ClientConnection::Create(FileDescriptor socket, Route* route, ConnectionUser* user) {
   const Ref<ClientConnection> connection(new ClientConnection(std::move(socket), route, user));
   // The watch holds a reference from here until Close. It keeps an idle connection alive, as the
   // intrusive lists own nothing.
   WatchSocket(connection->GetSocket(), connection->_interest, connection);
   return connection;
}

void ClientConnection::SetUser(ConnectionUser* user) {
   // Declared before the lock, so that the old user is released after unlocking.
   Ref<ConnectionUser> other(user);
   const std::lock_guard<std::mutex> lock(_lock);
   std::swap(_user, other);
}

void ClientConnection::SetInterest(SocketInterest interest) {
   if (std::exchange(_interest, interest) != interest)
      ChangeSocketInterest(GetSocket(), interest);
}

bool ClientConnection::IsQuiet() const {
   char byte;
   // 0 means that the server has closed it, 1 that a byte waits, which peeking leaves in place. Of
   // the errors, only EAGAIN means quiet.
   return recv(GetSocket(), &byte, 1, MSG_PEEK) < 0 && errno == EAGAIN;
}

void ClientConnection::Close() {
   const Ref<ClientConnection> self(this);
   SetUser(nullptr);
   UnwatchSocket(GetSocket());
   shutdown(GetSocket(), SHUT_RDWR);
}

void ClientConnection::OnSocketEvent() {
   std::unique_lock<std::mutex> lock(_lock);
   // The user is called without this lock, since it takes its own, which comes earlier in the lock
   // order.
   const Ref<ConnectionUser> user = _user;
   lock.unlock();
   if (user)
      user->OnSocketEvent();
   else
      _route->pool->CloseIfIdleAndEnded(this);
}

ConnectionPool::ConnectionPool(int maxConnections, long long idleLimit, int maxIdle)
   : _maxConnections(maxConnections), _idleLimit(idleLimit), _maxIdle(maxIdle) {}

void ConnectionPool::Enter(ConnectionUser* user) {
   Ref<ClientConnection> kept;
   {
      const std::lock_guard<std::mutex> lock(_lock);
      // Who comes while others wait must queue too, even if its route has an idle connection, so
      // that it can't overtake them.
      if (!_waiting.empty() || !TakePlaceNoLock(user->GetRoute(), kept)) {
         _waiting.emplace(user->GetNumber(), user);
         return;
      }
   }
   user->OnTurn(kept);
}

void ConnectionPool::StopWaiting(ConnectionUser* user) {
   const std::lock_guard<std::mutex> lock(_lock);
   _waiting.erase(user->GetNumber());
}

// The connection that this thread has used last, if it is among the latest: the processors of both ends still
// have its data at hand. Else the latest, so that connections that aren't needed any more expire.
ClientConnection& ConnectionPool::ChooseIdleNoLock(Route& route) {
   int looks = 0;
   for (auto idle = route._idle.rbegin(); idle != route._idle.rend() && looks < MOST_LOOKS; ++idle, ++looks)
      if (idle->_lastThread == pthread_self())
         return *idle;
   return route._idle.back();
}

bool ConnectionPool::TakePlaceNoLock(Route* route, Ref<ClientConnection>& kept) {
   // A kept connection turns from idle to taken, so the sum stays the same. With a limit of 4, 3
   // places taken and 1 idle connection of another route, that one is closed to make room. `kept`
   // stays null then, and the request has to open its own.
   if (!route->_idle.empty()) {
      kept = &ChooseIdleNoLock(*route);
      UnlistNoLock(*kept);
   } else if (_maxConnections > 0 && _places + static_cast<int>(_idle.size()) >= _maxConnections) {
      if (_idle.empty())
         return false;
      CloseNoLock(_idle.front());  // another agent's
   }
   ++_places;
   return true;
}

void ConnectionPool::Leave(ClientConnection* reusable) {
   const std::lock_guard<std::mutex> lock(_lock);
   --_places;
   if (reusable) {
      Route* const route = reusable->_route;
      reusable->_idleEnd = Deadline::ForTimeout(_idleLimit);
      reusable->_lastThread = pthread_self();
      // Listed even if it is closed at once, since CloseNoLock takes it off both lists. New ones
      // go to the back, so the front expires first.
      _idle.push_back(*reusable);
      route->_idle.push_back(*reusable);
      // A connection opened when the count was 0 and given back after a Reset has made it 1 is
      // closed here.
      if (route->_isAbandoned || reusable->_resets != route->_resets)
         CloseNoLock(*reusable);
      else if (_maxIdle >= 0 && static_cast<int>(_idle.size()) > _maxIdle)
         CloseNoLock(_idle.front());
   }
   AdjustTimerNoLock();
}

// A request that fails at once frees its place and comes here again: the loop spares that recursion.
void ConnectionPool::ServeWaiting() {
   if (_maxConnections == 0)
      return;
   std::unique_lock<std::mutex> lock(_lock);
   // A second caller can leave at once: the flag changes under the lock, and the running loop
   // looks for free places again after each turn.
   if (std::exchange(_isServing, true))
      return;
   while (!_waiting.empty()) {
      const Ref<ConnectionUser> user = _waiting.begin()->second;
      Ref<ClientConnection> kept;
      if (!TakePlaceNoLock(user->GetRoute(), kept))
         break;
      _waiting.erase(_waiting.begin());
      lock.unlock();
      user->OnTurn(kept);
      lock.lock();
   }
   _isServing = false;
}

void ConnectionPool::Reset(Route* route, bool forGood) {
   if (HasLostServingThreads())
      return;  // the connections are the parent's, and the lock may be lost
   const std::lock_guard<std::mutex> lock(_lock);
   ++route->_resets;
   route->_isAbandoned = forGood;
   while (!route->_idle.empty())
      CloseNoLock(route->_idle.front());
   AdjustTimerNoLock();
}

void ConnectionPool::CloseIfIdleAndEnded(ClientConnection* connection) {
   const std::lock_guard<std::mutex> lock(_lock);
   // A request may have taken it since the event, and then it is left alone. Data that nobody
   // asked for closes it just as an end does.
   if (!connection->inPool.is_linked() || connection->IsQuiet())
      return;
   CloseNoLock(*connection);
   AdjustTimerNoLock();
}

void ConnectionPool::UnlistNoLock(ClientConnection& idle) {
   _idle.erase(_idle.iterator_to(idle));
   idle._route->_idle.erase(idle._route->_idle.iterator_to(idle));
}

void ConnectionPool::CloseNoLock(ClientConnection& idle) {
   // Unlisted first, as Close may free the object; callers must not use it afterwards.
   UnlistNoLock(idle);
   idle.Close();
}

// The timer holds the pool, so it goes with the last connection. It is not moved when the connection that it
// was set for is used again: it finds nothing to do then, and is set anew.
void ConnectionPool::AdjustTimerNoLock() {
   if (_timer && _idle.empty() && _places == 0)
      std::exchange(_timer, nullptr)->Cancel();
   if (_timer || _idle.empty() || _idleLimit < 0)
      return;
   try {
      System::GetThreadPool()->ScheduleTimer(MakeFunctor(this, &ConnectionPool::CloseExpired),
                                             _idle.front()._idleEnd.GetRest(), _timer);
   } catch (const std::bad_alloc&) {  // the next request that ends sets it
   }
}

void ConnectionPool::CloseExpired(System::ScheduledItem* timer) {
   const std::lock_guard<std::mutex> lock(_lock);
   // A cancelled timer may still run. One that fires while AdjustTimerNoLock is setting it waits
   // for the lock, and so finds itself in _timer.
   if (timer != _timer)
      return;
   _timer = nullptr;
   // The first with time left ends the loop, as those behind it expire later. With a limit of 30,
   // a connection given back at 0, and again at 20 after another use, outlives the timer at 30,
   // which is then set for the remaining 20.
   while (!_idle.empty() && _idle.front()._idleEnd.GetRest() == 0)
      CloseNoLock(_idle.front());
   AdjustTimerNoLock();
}

void Route::SetEnds(const SocketAddress& peer, int socket) {
   SocketAddress own = {};
   getsockname(socket, own.Get(), &own.length);
   const std::lock_guard<std::mutex> lock(_endsLock);
   _peer = peer.Describe();
   _own = own.Describe();
}

void Route::GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) {
   const std::lock_guard<std::mutex> lock(_endsLock);
   peer = _peer;
   own = _own;
}

void CreateHttpConnectionPool(int maxConnections, long long idleLimit, int maxIdle,
                              Ref<HttpConnectionPool>& out) {
   // 0 sets no limit. With a negative idleLimit idle connections never expire, and a negative
   // maxIdle doesn't bound their number.
   if (maxConnections < 0)
      throw InvalidArgumentException("maxConnections " + std::to_string(maxConnections));
   out = new ConnectionPool(maxConnections, idleLimit, maxIdle);
}

}  // namespace Http
}  // namespace Lumarin
