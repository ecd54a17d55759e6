#pragma once

// What tests of Dorn and of its adapters share: trees and sockets of their own, and looks into a tree.

#include <unistd.h>

#include <atomic>
#include <string>
#include <vector>

#include <dorn/dorn_context.h>
#include <lumarin/app.h>
#include <lumarin/dorn_svc.h>

namespace Test {

// Names a new tree, and is the path of a socket too.
inline std::string MakeTreeName() {
   static std::atomic<int> count{0};
   const std::string name = "/tmp/dorn-" + std::to_string(getpid()) + "-" + std::to_string(++count);
   unlink(name.c_str());  // an earlier process may have had this number, and been killed
   return name;
}

inline Lumarin::Ref<Lumarin::Dorn::DornSvc> ConnectHere(const std::string& tree,
                                                        const std::string& user = "") {
   Lumarin::Ref<Lumarin::Dorn::DornSvc> svc;
   Lumarin::Dorn::CreateDornSvc(tree, user, svc);
   return svc;
}

inline Lumarin::Ref<Lumarin::Object> Share(const std::string& tree) {
   Lumarin::Ref<Lumarin::Object> sharing;
   Lumarin::Dorn::ShareDornTree(tree, tree, sharing);
   return sharing;
}

inline Lumarin::Ref<Lumarin::Dorn::DornSvc> ConnectAsGuest(const std::string& tree) {
   Lumarin::Ref<Lumarin::Dorn::DornSvc> svc;
   Lumarin::Dorn::ConnectDornSvc(tree, svc);
   return svc;
}

inline std::string AddEntry(const DornContext& context, const std::string& array) {
   char entry[DORN_PATH_SIZE];
   DornError::Check(Dorn_NewArrayIndex(context, (array + "##/").c_str(), entry));
   return entry;
}

inline std::string Read(const DornContext& context, const std::string& path) {
   return context.IsSet(path) ? context[path] : std::string("<unset>");
}

inline std::vector<std::string> ListChildren(const DornContext& context, const std::string& parent) {
   std::vector<std::string> children;
   char child[DORN_PATH_SIZE];
   for (std::string at = parent + "##";
        DornError::Check(Dorn_GetNextSibling(context, at.c_str(), child)) == 0;)
      children.push_back(at = child);
   return children;
}

inline std::string GetPublisher(Lumarin::Dorn::DornSvc* svc, const std::string& path) {
   char connection[DORN_PATH_SIZE];
   return DornError::Check(Dorn_GetPubConnection(svc->GetDb(), path.c_str(), connection)) == 0 ? connection
                                                                                               : "";
}

// A setting, while this lives.
class ScopedSetting {
public:
   ScopedSetting(const char* key, int value) : _key(key) {
      Lumarin::Service::GetApp()->GetConfig()->GetView(_settings);
      _settings->SetInt(key, value);
   }
   ~ScopedSetting() { _settings->Remove(_key); }

private:
   const char* const _key;
   Lumarin::Ref<Lumarin::Service::Config::View> _settings;
};

}  // namespace Test
