#include <algorithm>
#include <atomic>
#include <string_view>

#include <lumarin/date_time.h>
#include <lumarin/http_server.h>
#include <lumarin/lasting.h>
#include <lumarin/thread.h>
#include <boost/intrusive/list.hpp>

#include "app/session_shelves.h"
#include "base/secret.h"
#include "claim.h"
#include "exchange.h"
#include "threads/brief_mutex.h"
#include "threads/pool_work.h"

namespace Lumarin {
namespace Http {
namespace {

const std::size_t MOST_SESSIONS = 10000;
const std::size_t MOST_USERS = 9000;     // if some are idle: newcomers need places until they have logged in
const long long SEARCH_PAUSE = 1000000;  // after one in vain, or strangers could keep the table locked
const long long IDLE_TIME = 30 * 60 * 1000000LL;
const long long SWEEPS_IN_IDLE_TIME = 30;

// How exactly the row of sessions knows which has been idle longest.
const long long ROW_PRECISION = 1000000;
const long long NOT_IN_ROW = -ROW_PRECISION;

// A session whose client proves itself with a cookie. The cookie's value is a secret,
// unlike the session's id.
class CookieSession : public SessionMixin, public ObjectImpl, public boost::intrusive::list_base_hook<> {
public:
   void CloseSession() override;

   // Whether it goes when there are too many. Some clients log in with every request and drop the cookie.
   bool IsReplaceable() { return !HasAuthData() || !hasCookieReturned; }
   bool HasNobodyToTell() { return !HasAuthData() && !HasObjects(); }
   bool IsIdleSince(long long time) const { return requests == 0 && GetLastActive() < time; }
   long long GetLastRequest() const { return GetLastActive(); }

   // Whether its user seems to have gone without a logout: it has had no request for that time, and for more
   // than twice its longest pause so far. So a client that calls every few minutes keeps its session once it
   // has come back after such a pause.
   bool IsAbandoned(long long now, long long idleTime) const {
      return IsIdleSince(now - std::max(idleTime, 2 * longestPause));
   }

   const std::string secret = MakeSecret();

   std::atomic<bool> hasCookieReturned{false};

   // These belong to the table.
   std::atomic<int> requests{1};                 // under way
   std::atomic<long long> placedAt{NOT_IN_ROW};  // when it went to the end of the row
   std::atomic<bool> wasEntered{false};          // since then
   std::atomic<bool> isOpen{false};
   long long longestPause = 0;  // between requests; guarded by the shelf's lock
};

// The open sessions by their secrets, and in a row by their last requests.
//
// Every request enters and leaves its session, so these two don't meet at one lock. What must stay true:
//
// - A request enters under the lock of the session's shelf. Whoever takes a session out because it has no
//   request looks under that lock too.
// - Sessions come and go, and the row changes, under the table's lock, which is taken before a shelf's.
// - An open session that is replaceable and has no request stands in the row. Others may; they step out when
//   they reach its front.
class SessionTable {
public:
   // Begins a request of the session with that secret; null when there is none.
   Ref<CookieSession> Enter(std::string_view secret);

   // Takes in a new session with its first request. False when there is no room.
   bool Add(CookieSession* session);

   // Makes room for newcomers when users have nearly all places, by closing abandoned sessions. False when
   // there is no room all the same.
   bool CloseAbandoned();

   // Ends a request. Never throws.
   void Leave(CookieSession* session);

   // Gives the table's own reference back.
   Ref<CookieSession> Remove(CookieSession* session);

   void SetIdleTime(long long duration);

private:
   typedef SessionShelves<std::string_view, CookieSession> Shelves;
   typedef Shelves::Shelf Shelf;

   // These expect the table's lock held.
   template<class Test>
   Ref<CookieSession> RemoveIf(CookieSession* session, const Test& test);
   Ref<CookieSession> RemoveLongestIdle();
   RefVector<CookieSession> RemoveAbandoned(long long now);
   void Place(CookieSession* session);
   void StepOut(CookieSession* session);
   void ScheduleSweep();

   void Sweep();

   Shelves _shelves;

   BriefMutex _mutex;  // guards all that follows
   std::size_t _count = 0;
   boost::intrusive::list<CookieSession> _row;  // the longest idle first
   long long _idleTime = IDLE_TIME;
   long long _nextSearch = 0;          // for abandoned sessions
   Ref<System::ScheduledItem> _sweep;  // null when none is due
};

SessionTable& Table() {
   return GetLasting<SessionTable>();
}

void CookieSession::CloseSession() {
   const Ref<CookieSession> alive = isOpen ? Table().Remove(this) : nullptr;
   SessionMixin::CloseSession();
}

// Closes sessions on the pool, or at once when there is no memory to wait with.
template<class F>
void CloseSoon(const F& close) {
   ContainExceptions([&] { QueuePoolWork(close); }, [&](const char*) { close(); });
}

// Passes over null.
void CloseAll(const RefVector<CookieSession>& sessions) {
   for (CookieSession* session : sessions)
      if (session)
         session->CloseSession();
}

// A session that makes room for another, and ends even if that one then finds no memory.
struct Evicted {
   ~Evicted() {
      if (session && session->HasNobodyToTell())
         session->CloseSession();
      else if (session)
         CloseSoon([session = session] { session->CloseSession(); });
   }

   Ref<CookieSession> session;
};

Ref<CookieSession> SessionTable::Enter(std::string_view secret) {
   Shelf& shelf = _shelves.GetShelf(secret);
   std::lock_guard<std::mutex> lock(shelf.mutex);
   auto entry = shelf.sessions.find(secret);
   if (entry == shelf.sessions.end())
      return nullptr;
   CookieSession* session = entry->second;
   if (session->requests++ == 0)
      session->longestPause =
         std::max(session->longestPause, System::GetMonotonicTime() - session->GetLastRequest());
   session->wasEntered = true;
   return session;
}

bool SessionTable::Add(CookieSession* session) {
   Evicted evicted;  // after the locks
   std::lock_guard<BriefMutex> lock(_mutex);
   ScheduleSweep();
   if (_count >= MOST_SESSIONS) {
      evicted.session = RemoveLongestIdle();
      if (!evicted.session)
         return false;
   }
   Shelf& shelf = _shelves.GetShelf(session->secret);
   std::lock_guard<std::mutex> shelfLock(shelf.mutex);
   shelf.sessions.emplace(session->secret, session);
   session->isOpen = true;
   ++_count;
   Place(session);
   return true;
}

bool SessionTable::CloseAbandoned() {
   RefVector<CookieSession> removed;
   {
      std::lock_guard<BriefMutex> lock(_mutex);
      if (_count < MOST_SESSIONS)  // somebody else has just made room
         return true;
      const long long now = System::GetMonotonicTime();
      if (now < _nextSearch)
         return false;
      removed = RemoveAbandoned(now);
      if (removed.empty()) {
         _nextSearch = now + SEARCH_PAUSE;
         return false;
      }
   }
   // One after the other: if each were work of its own, the pool would start many threads.
   CloseSoon([removed = std::move(removed)] { CloseAll(removed); });
   return true;
}

void SessionTable::Leave(CookieSession* session) {
   session->UpdateLastActive();
   const long long now = session->GetLastRequest();
   if (--session->requests > 0 || now - session->placedAt < ROW_PRECISION)
      return;
   std::lock_guard<BriefMutex> lock(_mutex);
   if (session->isOpen)
      Place(session);
}

// Puts it at the end of the row.
void SessionTable::Place(CookieSession* session) {
   StepOut(session);
   _row.push_back(*session);
   session->placedAt = session->GetLastRequest();
   session->wasEntered = false;
}

Ref<CookieSession> SessionTable::Remove(CookieSession* session) {
   std::lock_guard<BriefMutex> lock(_mutex);
   return RemoveIf(session, [] { return true; });
}

// Null when the session is gone already, or fails the test.
template<class Test>
Ref<CookieSession> SessionTable::RemoveIf(CookieSession* session, const Test& test) {
   Shelf& shelf = _shelves.GetShelf(session->secret);
   std::lock_guard<std::mutex> lock(shelf.mutex);
   if (!session->isOpen || !test())
      return nullptr;
   Ref<CookieSession> own(session);
   shelf.sessions.erase(session->secret);
   session->isOpen = false;
   --_count;
   StepOut(session);
   return own;
}

Ref<CookieSession> SessionTable::RemoveLongestIdle() {
   Ref<CookieSession> removed;
   while (!removed && !_row.empty()) {
      CookieSession* session = &_row.front();
      if (session->wasEntered) {  // but too soon for Leave to move it
         Place(session);
         continue;
      }
      StepOut(session);  // before the test, so that a request which ends meanwhile brings it back
      removed = RemoveIf(session, [session] { return session->requests == 0 && session->IsReplaceable(); });
   }
   return removed;
}

// Takes abandoned sessions out, the longest idle first, until users have no more than MOST_USERS. Null stands
// for one that has just got a request.
RefVector<CookieSession> SessionTable::RemoveAbandoned(long long now) {
   const long long minute = _idleTime / SWEEPS_IN_IDLE_TIME;  // shorter in tests
   std::size_t users = 0;
   std::vector<std::pair<long long, CookieSession*>> abandoned;  // with their last requests
   for (Shelf& shelf : _shelves) {
      std::lock_guard<std::mutex> shelfLock(shelf.mutex);
      for (const auto& entry : shelf.sessions) {
         if (entry.second->IsReplaceable())
            continue;
         ++users;
         if (entry.second->IsAbandoned(now, minute))
            abandoned.emplace_back(entry.second->GetLastRequest(), entry.second);
      }
   }
   std::sort(abandoned.begin(), abandoned.end());
   RefVector<CookieSession> removed;
   removed.reserve(abandoned.size());  // first, since it may find no memory
   for (std::size_t i = 0; i < abandoned.size() && removed.size() + MOST_USERS < users; ++i) {
      CookieSession* session = abandoned[i].second;
      // Every third one stays for now. Otherwise clients that call every few minutes could all lose theirs
      // before they first come back, and again after each new login.
      if (i % 3 != 2)
         removed.push_back(RemoveIf(session, [&] { return session->IsAbandoned(now, minute); }));
   }
   return removed;
}

void SessionTable::StepOut(CookieSession* session) {
   if (session->is_linked())
      _row.erase(_row.iterator_to(*session));
   session->placedAt = NOT_IN_ROW;
}

void SessionTable::SetIdleTime(long long duration) {
   std::lock_guard<BriefMutex> lock(_mutex);
   _idleTime = duration > 0 ? duration : IDLE_TIME;
   if (_sweep && _sweep->Cancel()) {
      _sweep = nullptr;
      ScheduleSweep();
   }
}

void SessionTable::ScheduleSweep() {
   if (!_sweep)
      System::GetThreadPool()->ScheduleTimer([this](System::ScheduledItem*) { Sweep(); },
                                             _idleTime / SWEEPS_IN_IDLE_TIME, _sweep);
}

void SessionTable::Sweep() {
   RefVector<CookieSession> expired;
   {
      std::lock_guard<BriefMutex> lock(_mutex);
      // First, since it may find no memory, and sessions that are removed below must be closed.
      _sweep = nullptr;
      if (_count > 0)
         ScheduleSweep();
      const long long limit = System::GetMonotonicTime() - _idleTime;
      for (Shelf& shelf : _shelves) {
         std::lock_guard<std::mutex> shelfLock(shelf.mutex);
         for (auto& entry : shelf.sessions)
            if (entry.second->IsIdleSince(limit))
               expired.push_back(entry.second);
      }
      // A request may have entered since. The table still holds such a session.
      for (Ref<CookieSession>& session : expired)
         session = RemoveIf(session, [&] { return session->IsIdleSince(limit); });
   }
   CloseAll(expired);
}

class VisitImpl : public virtual Visit, public ObjectImpl {
public:
   // From now on it stands for the request that the session has begun.
   void Begin(CookieSession* session) {
      _session = session;
      _isPaused = false;
   }
   ~VisitImpl() override {
      Leave();
      if (_givesWay)
         CallForeign("Error at the end of a session: %1", [this] { _session->CloseSession(); });
   }

   void Pause() override {
      if (_session->IsReplaceable())  // a user's stays busy: a large request may take minutes
         Leave();
   }
   void Resume() override {
      if (_isPaused && Table().Enter(_session->secret))
         _isPaused = false;
   }
   void GiveWay() override {
      if (_givesWay || !_session->IsReplaceable())
         return;
      _givesWay = true;
      Table().Remove(_session);  // somebody may wait for its place
   }
   bool CanGiveWay() override { return !_isPaused && _session->IsReplaceable(); }

private:
   void Leave() {
      if (!std::exchange(_isPaused, true))
         Table().Leave(_session);
   }

   Ref<CookieSession> _session;
   bool _isPaused = true;
   bool _givesWay = false;
};

// Begins a request of the session that a cookie of that name brings; null when none does. A client may send
// several cookies of one name.
Ref<CookieSession> EnterByCookie(Request* request, const std::string& name) {
   std::string cookies;
   request->GetHeader("Cookie", cookies);
   std::replace(cookies.begin(), cookies.end(), ',', ';');  // between those of several headers
   for (std::size_t begin = 0; begin < cookies.size();) {
      begin = std::min(cookies.find_first_not_of(' ', begin), cookies.size());
      const std::size_t end = std::min(cookies.find(';', begin), cookies.size());
      const std::size_t value = begin + name.size() + 1;
      if (value <= end && cookies.compare(begin, name.size(), name) == 0 && cookies[value - 1] == '=') {
         if (Ref<CookieSession> session = Table().Enter({&cookies[value], end - value})) {
            session->hasCookieReturned = true;
            return session;
         }
      }
      begin = end + 1;
   }
   return nullptr;
}

// Makes a new session known to the process and to its client.
void Introduce(CookieSession* session, Request* request, const std::string& cookieName, Response* response) {
   if (ServerRequest* served = AsServed(request)) {
      Ref<System::BindingInfo> peer, own;
      served->GetEnds(peer, own);
      session->AddBindingInfo(peer, own);
   }
   GetSessionManager()->AddSession(session);
   response->SetHeader("Set-Cookie", cookieName + "=" + session->secret + "; Path=/; HttpOnly; SameSite=Lax");
}

int ResolveCookie(Request* request, const std::string& cookieName, Response* response, Ref<Session>& out) {
   int result = SessionOutcome::Found;
   // It comes first: a session that found no memory for it would be busy for ever.
   const Ref<VisitImpl> visit(new VisitImpl);
   Ref<CookieSession> session = EnterByCookie(request, cookieName);
   if (!session) {
      session = new CookieSession;
      while (!Table().Add(session))  // clients that gave way may all have had the same one
         if (!Claim::MakeRoom(Shortage::Sessions) && !Table().CloseAbandoned())
            return SessionOutcome::NoRoom;
      result = SessionOutcome::Made;
   }
   visit->Begin(session);
   if (ServerResponse* served = AsServed(response))
      served->HoldWhileUnderWay(visit);
   if (result == SessionOutcome::Made)
      Introduce(session, request, cookieName, response);
   out = session.Get();
   return result;
}

// What decides about sessions in place of the cookie, when the host has set something.
struct HostResolver {
   std::mutex mutex;
   SessionResolver resolve;  // guarded by mutex
   std::atomic<bool> isSet{false};
};

}  // namespace

int ResolveSession(Request* request, const std::string& cookieName, Response* response, Ref<Session>& out) {
   SessionResolver resolve;
   if (HostResolver& host = GetLasting<HostResolver>(); host.isSet) {
      std::lock_guard<std::mutex> lock(host.mutex);
      resolve = host.resolve;
   }
   return resolve.IsSet() ? resolve(request, cookieName, response, out)
                          : ResolveCookie(request, cookieName, response, out);
}

void SetSessionResolver(const SessionResolver& resolver) {
   SessionResolver previous(resolver);  // released after the lock
   HostResolver& host = GetLasting<HostResolver>();
   std::lock_guard<std::mutex> lock(host.mutex);
   std::swap(host.resolve, previous);
   host.isSet = host.resolve.IsSet();
}

void SetSessionIdleTimeForTests(long long duration) {
   Table().SetIdleTime(duration);
}

}  // namespace Http
}  // namespace Lumarin
