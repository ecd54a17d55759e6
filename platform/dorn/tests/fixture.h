/*
 * Gives tests a shared tree with a host connected in this process, and collects the notices that
 * the host gets. Notices registers a callback that writes each notice into Kept under its lock;
 * Take waits for enough of them and empties the list. ServedTree uses this to watch the calls that
 * come into COMMANDS.
 */
#pragma once

#include <gmock/gmock.h>

#include <mutex>

#include "support/dornTrees.h"
#include "support/event.h"

// Keeps the notices of one pattern, each as "KIND PATH KIND PATH ...".
class Notices {
public:
   Notices(Lumarin::Dorn::DornSvc* svc, const std::string& pattern) : _pattern(pattern) {
      svc->GetCallbackRegistry(registry);
      // The callback shares Kept, so a notice that is still under way finds it even when the
      // Notices object is gone.
      registry->RegisterCallback(pattern, 2, [kept = _kept](DornUpdateInfo* record) {
         std::string text;
         for (; record; record = record->next)
            text += std::to_string(record->kind) + " " + record->path + (record->next ? " " : "");
         const std::lock_guard<std::mutex> lock(kept->lock);
         kept->texts.push_back(text);
      });
   }
   ~Notices() { registry->UnregisterCallback(_pattern); }

   // The notices since the last time, once there are that many.
   std::vector<std::string> Take(std::size_t count = 1) {
      // If the wait gives up, what has come is returned all the same, and the test's comparison
      // shows the gap.
      Eventually([&] {
         const std::lock_guard<std::mutex> lock(_kept->lock);
         return _kept->texts.size() >= count;
      });
      const std::lock_guard<std::mutex> lock(_kept->lock);
      return std::exchange(_kept->texts, {});
   }

   Lumarin::Ref<Lumarin::Dorn::DornCallbackRegistry> registry;

private:
   struct Kept {
      std::mutex lock;
      std::vector<std::string> texts;
   };
   const std::string _pattern;
   const std::shared_ptr<Kept> _kept = std::make_shared<Kept>();
};

// A shared tree whose host serves the array COMMANDS.
struct ServedTree {
   static inline const std::string COMMANDS = "/devices/cmd/";
   static std::string GetEntry(std::uint64_t number) { return COMMANDS + "#" + std::to_string(number) + "/"; }

   // The order matters: members use those above them, and on destruction the sharing ends first
   // and the notices go before the host's service.
   const std::string tree = ::Test::MakeTreeName();
   const Lumarin::Ref<Lumarin::Dorn::DornSvc> hostSvc = ::Test::ConnectHere(tree, "host");
   const DornContext host{hostSvc->GetDb()};
   std::optional<Notices> commands{std::in_place, hostSvc, COMMANDS + "##/op/"};
   Lumarin::Ref<Lumarin::Object> sharing = ::Test::Share(tree);
};

inline std::string GetUser(Lumarin::Dorn::DornSvc* svc, const std::string& connection) {
   Lumarin::Ref<Lumarin::System::BindingInfo> first, second;
   svc->GetBindingInfo(connection, typeid(Lumarin::Sentrin::SentrinBindingInfo), first, second);
   return first ? first->ToString() : "<nobody>";
}

inline int DeclareKeepAlive(Lumarin::Dorn::DornSvc* svc) {
   DorndeclState state = {"/devices/cmd/", 0, {1}, 0};
   return _DorndeclTuple(svc->GetDb(), &state, "keepalive", 7, 2, "0");
}
