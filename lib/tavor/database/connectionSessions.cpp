#include "connectionSessions.h"

#include <lumarin/insist.h>
#include <lumarin/lock.h>

#include "commands.h"

namespace Tavor {
namespace {

using Lumarin::GetSessionManager;
using Lumarin::Ref;
using Lumarin::Dorn::DornSvc;
using Lumarin::System::BindingInfo;

class SessionAuthDataImpl : public virtual Lumarin::SessionAuthData, public Lumarin::ObjectImpl {
public:
   explicit SessionAuthDataImpl(const std::string& userName) : _userName(userName) {}

   void SessionClosed() override {}
   std::string GetUser() override { return _userName; }
   void GetStats(Lumarin::PerfCounter::LwStatsBuilder&) override {}

private:
   const std::string _userName;
};

class SessionImpl : public Lumarin::SessionMixin, public Lumarin::System::LockableObjectImpl {
public:
   SessionImpl(DornSvc* svc, const std::string& connection) : _svc(svc), _connection(connection) {
      AddBindings(typeid(Lumarin::System::TCPBindingInfo));
      AddBindings(typeid(Lumarin::System::NamedPipeBindingInfo));
      Ref<BindingInfo> user, unused;
      _svc->GetBindingInfo(_connection, typeid(Lumarin::Sentrin::SentrinBindingInfo), user, unused);
      if (auto* named = Lumarin::NarrowToType<Lumarin::Sentrin::SentrinBindingInfo>(user))
         SetAuthData(new SessionAuthDataImpl(named->GetUserName()));
   }

   void CloseSession() override {
      Lumarin::Insist([this] {
         const Lumarin::System::ScopedLock lock(this);
         const DornContext context(_svc->GetDb());
         _svc->CloseConnection(_connection);
      });
      SessionMixin::CloseSession();
   }

private:
   void AddBindings(const std::type_info& kind) {
      Ref<BindingInfo> first, second;
      _svc->GetBindingInfo(_connection, kind, first, second);
      if (first != nullptr && second != nullptr)
         AddBindingInfo(first, second);
   }

   const Ref<DornSvc> _svc;
   const std::string _connection;
};

// Nobody else knows the id any more.
bool RemoveSession(const std::string& id) {
   return Lumarin::Insist([&id] { return GetSessionManager()->RemoveSession(id); });
}

}  // namespace

Ref<Lumarin::Session> ConnectionSessions::GetDornSession(DornSvc* svc, const std::string& connection) {
   Ref<Lumarin::Session> session;
   {
      const std::lock_guard<std::mutex> lock(_lock);
      const auto found = _ids.find(connection);
      if (found != _ids.end() && GetSessionManager()->GetSession(found->second, session)) {
         Lumarin::NarrowToType<SessionImpl>(session)->UpdateLastActive();
         return session;
      }
      session = CreateDornSessionNoLock(svc, connection);
   }
   // Notices may overtake each other. That of the connection's loss may have come already, and have found no
   // session to end.
   if (!CheckConnection(svc, connection))
      UnregisterDornSession(connection);
   return session;
}

Ref<Lumarin::Session> ConnectionSessions::CreateDornSessionNoLock(DornSvc* svc,
                                                                  const std::string& connection) {
   const Ref<Lumarin::Session> session(new SessionImpl(svc, connection));  // whole before anybody can find it
   GetSessionManager()->AddSession(session);
   _ids[connection] = session->GetId();
   return session;
}

bool ConnectionSessions::UnregisterDornSession(const std::string& connection) {
   const std::lock_guard<std::mutex> lock(_lock);
   const auto removed = _ids.extract(connection);
   return !removed.empty() && RemoveSession(removed.mapped());
}

void ConnectionSessions::UnregisterAll() {
   std::unique_lock<std::mutex> lock(_lock);
   const auto removed = std::exchange(_ids, {});
   lock.unlock();
   for (const auto& [connection, id] : removed)
      RemoveSession(id);
}

}  // namespace Tavor
