#pragma once

#include <string>
#include <typeinfo>

#include <lumarin/object.h>
#include <lumarin/stats.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace System {
class BindingInfo : public virtual Object {
public:
   virtual const std::type_info& GetKind() const = 0;
};                                                                      // own class
class TCPBindingInfo : public virtual BindingInfo, public ObjectImpl {  // ToString: "address:port"
public:
   TCPBindingInfo(const std::string& address, int port);
};

class NamedPipeBindingInfo : public virtual BindingInfo, public ObjectImpl {  // ToString: the path
public:
   explicit NamedPipeBindingInfo(const std::string& path);
};
}  // namespace System
namespace Sentrin {
class SentrinBindingInfo : public virtual System::BindingInfo, public ObjectImpl {
public:
   explicit SentrinBindingInfo(const std::string& userName);
   std::string GetUserName() const;
};
}  // namespace Sentrin
class SessionObject : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual void SessionClosed() = 0;
};

class SessionAuthData : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual void SessionClosed() = 0;
   virtual std::string GetUser() = 0;
};

class Session : public virtual Object {
public:
   virtual std::string GetId() = 0;
   virtual std::string GetSessionNonce() = 0;
   virtual std::string GetUserBinding() = 0;
   virtual void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                               Ref<System::BindingInfo>& second) = 0;
   virtual void AddBindingInfo(System::BindingInfo* first, System::BindingInfo* second) = 0;
   virtual void GetAuthData(Ref<SessionAuthData>& out) = 0;
   virtual void SetAuthData(SessionAuthData* data) = 0;
   virtual void LookupObject(const std::string& key, Ref<Object>& out) = 0;
   virtual void SetObject(const std::string& key, SessionObject* object) = 0;
   virtual void UpdateLastActive() = 0;
   virtual void CloseSession() = 0;
};

class SessionMixin : public virtual Session,
                     public virtual PerfCounter::LwStatsProvider {  // overrides it all
public:
   SessionMixin();
};

class SessionManager : public virtual Object {
public:
   virtual void AddSession(Session* session) = 0;
   virtual bool RemoveSession(const std::string& id) = 0;
   virtual bool GetSession(const std::string& id, Ref<Session>& out) = 0;
};
SessionManager* GetSessionManager();  // what Service::App::GetSessionManager() returns; one per process

}  // namespace Lumarin
