/*
 * Joins the configuration, named objects, logger, thread pool and sessions in one object. The App
 * makes the first two itself; the other three are fetched from their own accessors at each call.
 */
#include <lumarin/app.h>

#include <lumarin/lasting.h>
#include <lumarin/session.h>

#include "config_tree.h"
#include "object_registry.h"

namespace Lumarin {
namespace Service {

App::App() : _config(new ConfigImpl), _registry(new ObjectRegistry) {}

Config* App::GetConfig() {
   return _config;
}

Logger* App::GetLogger() {
   return GetDefaultLogger();
}

System::ThreadPool* App::GetThreadPool() {
   return System::GetThreadPool();
}

SessionManager* App::GetSessionManager() {
   return Lumarin::GetSessionManager();
}

void App::RegisterObject(const std::string& name, Object* object) {
   if (!_registry->Add(name, object))
      throw AlreadyExistsException(name);
}

void App::UnregisterObject(const std::string& name) {
   _registry->Remove(name);
}

// A missing name throws before `out` is touched, so the caller keeps the old reference. FindObject
// reports the same case with an empty one.
void App::LookupObject(const std::string& name, Ref<Object>& out) {
   Ref<Object> found = FindObject(name);
   if (!found)
      throw NotFoundException(name);
   out = std::move(found);
}

Ref<Object> App::FindObject(const std::string& name) {
   return _registry->Find(name);
}

App* GetApp() {
   struct TheApp : App {};  // whose constructor is private
   return &GetLasting<TheApp>();
}

}  // namespace Service
}  // namespace Lumarin
