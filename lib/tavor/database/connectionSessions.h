#pragma once

// The sessions of a server adapter: one for each connection of the database that sends commands, with the
// user and the bindings that the database gives for it.
//
// The session manager owns them, and may drop one; the connection's next command then gets a new one. Any
// thread may use this.

#include <map>
#include <mutex>
#include <string>

#include <lumarin/dorn_svc.h>
#include <lumarin/session.h>

namespace Tavor {

class ConnectionSessions {
public:
   // Finds the connection's session and stamps it active, or makes it.
   Lumarin::Ref<Lumarin::Session> GetDornSession(Lumarin::Dorn::DornSvc* svc, const std::string& connection);

   // False when there was none, or the manager had dropped it already.
   bool UnregisterDornSession(const std::string& connection);
   void UnregisterAll();

private:
   Lumarin::Ref<Lumarin::Session> CreateDornSessionNoLock(Lumarin::Dorn::DornSvc* svc,
                                                          const std::string& connection);

   std::mutex _lock;
   std::map<std::string, std::string> _ids;  // by connection; guarded by _lock
};

}  // namespace Tavor
