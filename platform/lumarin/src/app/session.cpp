#include <lumarin/session.h>

#include <lumarin/date_time.h>
#include <lumarin/lasting.h>
#include <lumarin/string_util.h>

#include "base/foreign_call.h"
#include "base/secret.h"
#include "session_shelves.h"
#include "threads/pool_work.h"

namespace Lumarin {
namespace {

class SessionManagerImpl : public virtual SessionManager, public ObjectImpl {
public:
   void AddSession(Session* session) override {
      std::string id = session->GetId();
      auto& [mutex, sessions] = _shelves.GetShelf(id);
      std::lock_guard<std::mutex> lock(mutex);
      sessions.emplace(std::move(id), session);
   }

   bool RemoveSession(const std::string& id) override { return Take(id, true) != nullptr; }

   bool GetSession(const std::string& id, Ref<Session>& out) override {
      Ref<Session> found;
      {
         auto& [mutex, sessions] = _shelves.GetShelf(id);
         std::lock_guard<std::mutex> lock(mutex);
         auto entry = sessions.find(id);
         if (entry == sessions.end())
            return false;
         found = entry->second;
      }
      out = std::move(found);
      return true;
   }

   // Null when the session is not here. One that is to be closed stays if there is no memory for that.
   Ref<Session> Take(const std::string& id, bool closes) {
      auto& [mutex, sessions] = _shelves.GetShelf(id);
      std::lock_guard<std::mutex> lock(mutex);
      auto entry = sessions.find(id);
      if (entry == sessions.end())
         return nullptr;
      if (closes)
         QueuePoolWork([session = entry->second] { session->CloseSession(); });
      Ref<Session> session = std::move(entry->second);
      sessions.erase(entry);
      return session;
   }

private:
   SessionShelves<std::string, Session> _shelves;
};

SessionManagerImpl* Manager() {
   return &GetLasting<Uncounted<SessionManagerImpl>>();
}

// One that fails must not keep the others from hearing of the end.
template<class T>
void TellClosed(T* kept) {
   CallForeign("Error at the end of a session: %1", [kept] { kept->SessionClosed(); });
}

}  // namespace

namespace System {

TCPBindingInfo::TCPBindingInfo(const std::string& address, int port) : _address(address), _port(port) {}

const std::type_info& TCPBindingInfo::GetKind() const {
   return typeid(TCPBindingInfo);
}

std::string TCPBindingInfo::ToString() const {
   return _address + ":" + std::to_string(_port);
}

NamedPipeBindingInfo::NamedPipeBindingInfo(const std::string& path) : _path(path) {}

const std::type_info& NamedPipeBindingInfo::GetKind() const {
   return typeid(NamedPipeBindingInfo);
}

std::string NamedPipeBindingInfo::ToString() const {
   return _path;
}

}  // namespace System

namespace Sentrin {

SentrinBindingInfo::SentrinBindingInfo(const std::string& userName) : _userName(userName) {}

const std::type_info& SentrinBindingInfo::GetKind() const {
   return typeid(SentrinBindingInfo);
}

std::string SentrinBindingInfo::ToString() const {
   return _userName;
}

std::string SentrinBindingInfo::GetUserName() const {
   return _userName;
}

}  // namespace Sentrin

SessionMixin::SessionMixin()
   : _id(StringUtil::GenerateUuid()), _lastActive(System::GetMonotonicTime()), _closed(false) {}

std::string SessionMixin::GetId() {
   return _id;
}

std::string SessionMixin::GetSessionNonce() {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_nonce.empty())
      _nonce = MakeSecret();
   return _nonce;
}

std::string SessionMixin::GetUserBinding() {
   Ref<SessionAuthData> data;
   GetAuthData(data);
   return data ? data->GetUser() : std::string();
}

void SessionMixin::GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                                  Ref<System::BindingInfo>& second) {
   Binding found{&kind, nullptr, nullptr};
   {
      std::lock_guard<std::mutex> lock(_mutex);
      for (const Binding& binding : _bindings)
         if (*binding.kind == kind)
            found = binding;
   }
   first = std::move(found.first);
   second = std::move(found.second);
}

void SessionMixin::AddBindingInfo(System::BindingInfo* first, System::BindingInfo* second) {
   if (!first)
      return;
   Binding added{&first->GetKind(), first, second};
   std::lock_guard<std::mutex> lock(_mutex);
   for (Binding& binding : _bindings) {
      if (*binding.kind == *added.kind) {
         std::swap(binding, added);
         return;
      }
   }
   _bindings.push_back(added);
}

void SessionMixin::GetAuthData(Ref<SessionAuthData>& out) {
   Ref<SessionAuthData> data;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      data = _authData;
   }
   out = std::move(data);
}

void SessionMixin::SetAuthData(SessionAuthData* data) {
   Ref<SessionAuthData> previous(data);
   std::unique_lock<std::mutex> lock(_mutex);
   std::swap(_authData, previous);
   bool tooLate = _closed;
   lock.unlock();
   if (tooLate && data)
      TellClosed(data);
}

void SessionMixin::LookupObject(const std::string& key, Ref<Object>& out) {
   Ref<Object> found;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      auto entry = _objects.find(key);
      if (entry != _objects.end())
         found = entry->second.Get();
   }
   out = std::move(found);
}

void SessionMixin::SetObject(const std::string& key, SessionObject* object) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_closed)
      throw InvalidStateException();
   if (!_objects.emplace(key, object).second)
      throw AlreadyExistsException(key);
}

void SessionMixin::RemoveObject(const std::string& key) {
   Ref<SessionObject> removed;  // after the lock
   std::lock_guard<std::mutex> lock(_mutex);
   const auto found = _objects.find(key);
   if (found == _objects.end())
      return;
   removed = std::move(found->second);
   if (!_closed)
      _objects.erase(found);
}

void SessionMixin::UpdateLastActive() {
   _lastActive.store(System::GetMonotonicTime(), std::memory_order_relaxed);
}

long long SessionMixin::GetLastActive() const {
   return _lastActive.load(std::memory_order_relaxed);
}

bool SessionMixin::HasAuthData() {
   std::lock_guard<std::mutex> lock(_mutex);
   return _authData != nullptr;
}

bool SessionMixin::HasObjects() {
   std::lock_guard<std::mutex> lock(_mutex);
   return !_objects.empty();
}

void SessionMixin::CloseSession() {
   Ref<Session> alive(this);
   Ref<SessionAuthData> authData;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (std::exchange(_closed, true))
         return;
      authData = _authData;
   }
   Manager()->Take(_id, false);
   for (auto& entry : _objects) {  // a copy of them all would take memory
      Ref<SessionObject> object;
      {
         std::lock_guard<std::mutex> lock(_mutex);
         object = entry.second;
      }
      if (object)
         TellClosed(object.Get());
   }
   if (authData)
      TellClosed(authData.Get());
}

void SessionMixin::GetStats(PerfCounter::LwStatsBuilder& builder) {
   RefMap<std::string, SessionObject> objects;
   {
      std::lock_guard<std::mutex> lock(_mutex);
      objects = _objects;
   }
   for (auto& entry : objects)
      if (entry.second)
         entry.second->GetStats(builder);
}

SessionManager* GetSessionManager() {
   return Manager();
}

}  // namespace Lumarin
