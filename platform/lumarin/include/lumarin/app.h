#pragma once

#include <string>

#include <lumarin/config.h>
#include <lumarin/log.h>
#include <lumarin/thread.h>
#include <lumarin/visibility.h>

// The process as its parts see it: its settings, its services, and the objects that parts offer to each other
// by name.

namespace LUMARIN_PUBLIC Lumarin {

class ObjectRegistry;
class SessionManager;  // lumarin/session.h

namespace Service {

// Any thread may use it at any time. What it returns is never null and lives for ever.
class App {
public:
   // Empty at first and kept in memory only. Most keys are read once, so the host fills it before it uses the
   // parts that read them.
   Config* GetConfig();

   Logger* GetLogger();                  // the default logger
   System::ThreadPool* GetThreadPool();  // that of System::GetThreadPool
   SessionManager* GetSessionManager();  // that of lumarin/session.h

   // Holds a reference to the object until it is unregistered.
   // Throws AlreadyExistsException when the name is taken.
   void RegisterObject(const std::string& name, Object* object);
   void UnregisterObject(const std::string& name);  // nothing happens when the name is unknown

   // Throws NotFoundException when the name is unknown. Fast, also on many threads at once.
   void LookupObject(const std::string& name, Ref<Object>& out);
   Ref<Object> FindObject(const std::string& name);  // the same, but null for an unknown one

private:
   friend App* GetApp();
   App();

   Ref<Config> _config;
   ObjectRegistry* const _registry;
};
App* GetApp();

// The same for an object of a known type; throws TypeMismatchException when it has another one.
template<class T>
void LookupObject(const std::string& name, Ref<T>& out) {
   Ref<Object> found;
   GetApp()->LookupObject(name, found);
   out = NarrowToType<T>(found);
}

}  // namespace Service
}  // namespace Lumarin
