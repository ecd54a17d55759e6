#pragma once

#include <lumarin/config.h>
#include <lumarin/log.h>
#include <lumarin/thread.h>
#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

class SessionManager;  // lumarin/session.h
namespace Service {
class App {
public:
   Config* GetConfig();
   Logger* GetLogger();                  // the default logger
   System::ThreadPool* GetThreadPool();  // that of System::GetThreadPool
   SessionManager* GetSessionManager();  // that of lumarin/session.h
   void RegisterObject(const std::string& name, Object* object);
   void UnregisterObject(const std::string& name);
   void LookupObject(const std::string& name, Ref<Object>& out);
};
App* GetApp();  // never null
template<class T>
void LookupObject(const std::string& name, Ref<T>& out);
}  // namespace Service

}  // namespace Lumarin
