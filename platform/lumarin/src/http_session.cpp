#include <list>
#include <unordered_map>

#include <lumarin/date_time.h>
#include <lumarin/http_server.h>
#include <lumarin/thread.h>

#include "http_exchange.h"
#include "pool_work.h"
#include "secret.h"

namespace Lumarin {
namespace Http {
namespace {

const std::size_t MOST_SESSIONS = 10000;
const long long IDLE_TIME = 30 * 60 * 1000000LL;
const long long SWEEP_PERIOD = 60 * 1000000LL;

// A session whose client proves itself with a cookie. The cookie's value is a secret, unlike the session's
// id.
class CookieSession : public SessionMixin, public ObjectImpl {
public:
   void CloseSession() override;

   bool IsAnonymous() { return !HasAuthData(); }
   bool HasNobodyToTell() { return !HasAuthData() && !HasObjects(); }
   bool IsIdleSince(long long time) const { return requests == 0 && GetLastActive() < time; }

   const std::string secret = MakeSecret();

   // These belong to the table, and its lock guards them.
   int requests = 0;  // under way
   bool isOpen = false;
   bool isEvictable = false;
   std::list<CookieSession*>::iterator place;  // while evictable
};

// The open sessions by their secrets.
class SessionTable {
public:
   // Begins a request of the session with that secret; null when there is none.
   Ref<CookieSession> Enter(const std::string& secret);

   // Takes in a new session and begins its first request. False when there is no room.
   bool Add(CookieSession* session);

   // Ends a request.
   void Leave(CookieSession* session);

   // Gives the table's own reference back.
   Ref<CookieSession> Remove(CookieSession* session);

private:
   // These expect the lock held.
   Ref<CookieSession> RemoveNoLock(CookieSession* session);
   Ref<CookieSession> RemoveLongestIdle();
   void Pin(CookieSession* session);
   void ScheduleSweep();

   void Sweep();

   std::mutex _mutex;  // guards all that follows
   std::unordered_map<std::string, Ref<CookieSession>> _sessions;
   std::list<CookieSession*>
      _evictable;  // without request, and without user when listed; the longest idle first
   bool _sweepScheduled = false;
};

SessionTable& Table() {
   static auto* table = new SessionTable;
   return *table;
}

void CookieSession::CloseSession() {
   Ref<CookieSession> alive = Table().Remove(this);
   SessionMixin::CloseSession();
}

Ref<CookieSession> SessionTable::Enter(const std::string& secret) {
   std::lock_guard<std::mutex> lock(_mutex);
   auto entry = _sessions.find(secret);
   if (entry == _sessions.end())
      return nullptr;
   CookieSession* session = entry->second;
   Pin(session);
   ++session->requests;
   return session;
}

bool SessionTable::Add(CookieSession* session) {
   Ref<CookieSession> evicted;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (_sessions.size() >= MOST_SESSIONS) {
         evicted = RemoveLongestIdle();
         if (!evicted)
            return false;
      }
      session->requests = 1;
      session->isOpen = true;
      _sessions.emplace(session->secret, session);
      ScheduleSweep();
   }
   if (evicted && evicted->HasNobodyToTell())
      evicted->CloseSession();
   else if (evicted)
      QueuePoolWork([evicted] { evicted->CloseSession(); });
   return true;
}

void SessionTable::Leave(CookieSession* session) {
   session->UpdateLastActive();
   std::lock_guard<std::mutex> lock(_mutex);
   --session->requests;
   if (session->requests == 0 && session->isOpen && session->IsAnonymous()) {
      session->place = _evictable.insert(_evictable.end(), session);
      session->isEvictable = true;
   }
}

Ref<CookieSession> SessionTable::Remove(CookieSession* session) {
   std::lock_guard<std::mutex> lock(_mutex);
   return RemoveNoLock(session);
}

Ref<CookieSession> SessionTable::RemoveNoLock(CookieSession* session) {
   Pin(session);
   session->isOpen = false;
   Ref<CookieSession> own;
   auto entry = _sessions.find(session->secret);
   if (entry != _sessions.end()) {
      own = std::move(entry->second);
      _sessions.erase(entry);
   }
   return own;
}

Ref<CookieSession> SessionTable::RemoveLongestIdle() {
   while (!_evictable.empty()) {
      CookieSession* session = _evictable.front();
      if (session->IsAnonymous())
         return RemoveNoLock(session);
      Pin(session);  // somebody has logged in since
   }
   return nullptr;
}

void SessionTable::Pin(CookieSession* session) {
   if (session->isEvictable) {
      _evictable.erase(session->place);
      session->isEvictable = false;
   }
}

void SessionTable::ScheduleSweep() {
   if (!_sweepScheduled) {
      _sweepScheduled = true;
      Ref<System::ScheduledItem> timer;
      System::GetThreadPool()->ScheduleTimer([this](System::ScheduledItem*) { Sweep(); }, SWEEP_PERIOD,
                                             timer);
   }
}

void SessionTable::Sweep() {
   const long long limit = System::GetMonotonicTime() - IDLE_TIME;
   RefVector<CookieSession> expired;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      for (auto& entry : _sessions)
         if (entry.second->IsIdleSince(limit))
            expired.push_back(entry.second);
      for (CookieSession* session : expired)
         RemoveNoLock(session);  // no request may enter it any more
      _sweepScheduled = false;
      if (!_sessions.empty())
         ScheduleSweep();
   }
   for (CookieSession* session : expired)
      session->CloseSession();
}

// A request under way, as seen from its session: the response holds it until it is complete.
class Visit : public ObjectImpl {
public:
   explicit Visit(CookieSession* session) : _session(session) {}
   ~Visit() override { Table().Leave(_session); }

private:
   const Ref<CookieSession> _session;
};

// Begins a request of the session that a cookie of that name brings; null when none does. A client may send
// several cookies of one name.
Ref<CookieSession> EnterByCookie(Request* request, const std::string& name) {
   std::string cookies;
   request->GetHeader("Cookie", cookies);
   for (std::size_t begin = 0; begin < cookies.size();) {
      begin = std::min(cookies.find_first_not_of(' ', begin), cookies.size());
      const std::size_t end = std::min(cookies.find_first_of(";,", begin), cookies.size());
      const std::size_t value = begin + name.size() + 1;
      if (value <= end && cookies.compare(begin, name.size(), name) == 0 && cookies[value - 1] == '=') {
         if (Ref<CookieSession> session = Table().Enter(cookies.substr(value, end - value)))
            return session;
      }
      begin = end + 1;
   }
   return nullptr;
}

int ResolveCookie(Request* request, const std::string& cookieName, Response* response, Ref<Session>& out) {
   const int found = 0, made = 1, noRoom = -1;
   int result = found;
   Ref<CookieSession> session = EnterByCookie(request, cookieName);
   if (!session) {
      session = new CookieSession;
      if (!Table().Add(session))
         return noRoom;
      if (auto* served = dynamic_cast<ServerRequest*>(request)) {
         Ref<System::BindingInfo> peer, own;
         served->GetEnds(peer, own);
         session->AddBindingInfo(peer, own);
      }
      GetSessionManager()->AddSession(session);
      response->SetHeader("Set-Cookie",
                          cookieName + "=" + session->secret + "; Path=/; HttpOnly; SameSite=Lax");
      result = made;
   }
   Ref<Visit> visit(new Visit(session));
   if (auto* served = dynamic_cast<ServerResponse*>(response))
      served->HoldUntilComplete(visit);
   out = session.Get();
   return result;
}

// What decides about sessions in place of the cookie, when the host has set something.
struct HostResolver {
   std::mutex mutex;
   SessionResolver resolve;  // guarded by mutex
};

HostResolver& GetHostResolver() {
   static auto* resolver = new HostResolver;
   return *resolver;
}

}  // namespace

int ResolveSession(Request* request, const std::string& cookieName, Response* response, Ref<Session>& out) {
   SessionResolver resolve;
   {
      HostResolver& host = GetHostResolver();
      std::lock_guard<std::mutex> lock(host.mutex);
      resolve = host.resolve;
   }
   return resolve.IsSet() ? resolve(request, cookieName, response, out)
                          : ResolveCookie(request, cookieName, response, out);
}

void SetSessionResolver(const SessionResolver& resolver) {
   SessionResolver previous(resolver);  // released after the lock
   HostResolver& host = GetHostResolver();
   std::lock_guard<std::mutex> lock(host.mutex);
   std::swap(host.resolve, previous);
}

}  // namespace Http
}  // namespace Lumarin
