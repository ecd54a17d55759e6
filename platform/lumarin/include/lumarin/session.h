#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <typeinfo>
#include <vector>

#include <lumarin/object.h>
#include <lumarin/stats.h>
#include <lumarin/visibility.h>

// Sessions: one for each client that talks to this process, whatever it talks over.
//
// A session knows who its client is and where it sits, and keeps objects that live and end with it. Its id is
// no secret: it is part of object ids, log lines and statistics. What a client proves itself with (a cookie,
// a connection) is kept by whoever made the session.
//
// Everything here may be called from any thread.
namespace LUMARIN_PUBLIC Lumarin {

namespace System {
// One end of a connection, described for people.
class BindingInfo : public virtual Object {
public:
   // The class that describes this kind of connection, which is also what GetBindingInfo is asked for.
   virtual const std::type_info& GetKind() const = 0;
};

// Prints as "address:port".
class TCPBindingInfo : public virtual BindingInfo, public ObjectImpl {
public:
   TCPBindingInfo(const std::string& address, int port);
   const std::type_info& GetKind() const override;
   std::string ToString() const override;

private:
   const std::string _address;
   const int _port;
};

// Prints as the pipe's path.
class NamedPipeBindingInfo : public virtual BindingInfo, public ObjectImpl {
public:
   explicit NamedPipeBindingInfo(const std::string& path);
   const std::type_info& GetKind() const override;
   std::string ToString() const override;

private:
   const std::string _path;
};
}  // namespace System

namespace Sentrin {
// A user whom the authentication daemon vouches for. Prints as the user's name.
class SentrinBindingInfo : public virtual System::BindingInfo, public ObjectImpl {
public:
   explicit SentrinBindingInfo(const std::string& userName);
   const std::type_info& GetKind() const override;
   std::string ToString() const override;
   std::string GetUserName() const;

private:
   const std::string _userName;
};
}  // namespace Sentrin

// An object that a session keeps.
class SessionObject : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual void SessionClosed() = 0;
};

// What a login leaves in a session.
class SessionAuthData : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual void SessionClosed() = 0;
   virtual std::string GetUser() = 0;
};

class Session : public virtual Object {
public:
   // A UUID: unique, never empty, without "]".
   virtual std::string GetId() = 0;

   // A random text, fixed for the session, by which forms prove that this session's own page sent them.
   virtual std::string GetSessionNonce() = 0;

   // The user's name, "" while nobody has logged in.
   virtual std::string GetUserBinding() = 0;

   // Both ends of the client's connection of that kind, the peer first; both null when there is none. Adding
   // a pair replaces the one of the same kind.
   virtual void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                               Ref<System::BindingInfo>& second) = 0;
   virtual void AddBindingInfo(System::BindingInfo* first, System::BindingInfo* second) = 0;

   // Null while nobody has logged in.
   virtual void GetAuthData(Ref<SessionAuthData>& out) = 0;
   virtual void SetAuthData(SessionAuthData* data) = 0;

   // Null when nothing is kept under the key. Still answers after the session was closed.
   virtual void LookupObject(const std::string& key, Ref<Object>& out) = 0;

   // Throws AlreadyExistsException when the key is taken,
   // and InvalidStateException once the session is closing.
   virtual void SetObject(const std::string& key, SessionObject* object) = 0;
   // Lets go of what is kept under the key, if anything is. Its end is not told.
   virtual void RemoveObject(const std::string& key) = 0;

   virtual void UpdateLastActive() = 0;

   // Ends the session: it leaves the manager, and each kept object, then the login's data, is told on this
   // thread. The objects stay referenced until the session itself goes. A second call does nothing.
   virtual void CloseSession() = 0;
};

// The whole of a session, for classes that add an ObjectImpl and perhaps something of their own. It has a
// mutex of its own, which it never holds while it calls others.
class SessionMixin : public virtual Session, public virtual PerfCounter::LwStatsProvider {
public:
   SessionMixin();
   std::string GetId() override;
   std::string GetSessionNonce() override;
   std::string GetUserBinding() override;
   void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& first,
                       Ref<System::BindingInfo>& second) override;
   void AddBindingInfo(System::BindingInfo* first, System::BindingInfo* second) override;
   void GetAuthData(Ref<SessionAuthData>& out) override;
   void SetAuthData(SessionAuthData* data) override;
   void LookupObject(const std::string& key, Ref<Object>& out) override;
   void SetObject(const std::string& key, SessionObject* object) override;
   void RemoveObject(const std::string& key) override;
   void UpdateLastActive() override;
   void CloseSession() override;

   // Passes the builder on to each kept object.
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

protected:
   // The monotonic time of the last UpdateLastActive.
   long long GetLastActive() const;

   bool HasAuthData();
   bool HasObjects();

private:
   struct Binding {
      const std::type_info* kind;
      Ref<System::BindingInfo> first, second;
   };

   const std::string _id;
   std::atomic<long long> _lastActive;
   std::mutex _mutex;
   std::string _nonce;              // guarded by _mutex; made when it is first asked for
   std::vector<Binding> _bindings;  // guarded by _mutex
   Ref<SessionAuthData> _authData;  // guarded by _mutex
   // Guarded by _mutex. Once _closed, no entry comes or goes: one that is removed becomes null.
   RefMap<std::string, SessionObject> _objects;
   bool _closed;  // guarded by _mutex
};

// Finds the process's sessions by their ids, and holds them until they are closed. Sessions that are added
// here never time out.
class SessionManager : public virtual Object {
public:
   virtual void AddSession(Session* session) = 0;

   // Lets go of the session and closes it, later and on another thread. False when it was not here any more.
   virtual bool RemoveSession(const std::string& id) = 0;

   // False, and `out` untouched, when there is no such session.
   virtual bool GetSession(const std::string& id, Ref<Session>& out) = 0;
};

// The one of this process, also to be had from the application object. Never null.
SessionManager* GetSessionManager();

}  // namespace Lumarin
