// Sends any bytes through Dorn's socket, and again through a line of that connection, as a stranger's process
// may. The tree stays whole, another's entry stays as it was, and nothing of it comes back.
//
// The numbers of entries can't be guessed, so the input names them by runs of letters of the same length:
// V for the victim's entry, W for its connection, C for the stranger's own, and A and B for two that it may
// use.

#include <cstdlib>

#include "support/dornTrees.h"
#include "support/rawGuest.h"

using namespace Test;

namespace {

const std::string COMMANDS = "/rack/cmd/";
const std::string SECRET = "\x01\x02 the victim's key \x03\x04";

std::string GetNumber(const std::string& entry) {
   const std::size_t start = entry.rfind('#') + 1;
   return entry.substr(start, entry.size() - start - 1);
}

void Replace(std::string& bytes, char letter, const std::string& number) {
   const std::string run(number.size(), letter);
   for (std::size_t at = 0; (at = bytes.find(run, at)) != std::string::npos;)
      bytes.replace(at, run.size(), number);
}

struct Host {
   Host() {
      svc->GetCallbackRegistry(registry);
      registry->RegisterCallback(COMMANDS + "##/op/", 2, [this](DornUpdateInfo* record) {
         for (const DornContext answering(svc->GetDb()); record; record = record->next)
            Dorn_Set(answering, (record->path + "../status").c_str(), "done");
      });
      entry = AddEntry(DornContext(victim->GetDb()), COMMANDS);
      context[entry + "key"] = SECRET;
   }

   const ScopedSetting lifetime{"dorn/entryLifetimeMS", 1};
   const std::string tree = MakeTreeName();
   const Lumarin::Ref<Lumarin::Dorn::DornSvc> svc = ConnectHere(tree);
   const DornContext context{svc->GetDb()};
   const Lumarin::Ref<Lumarin::Object> sharing = Share(tree);
   const Lumarin::Ref<Lumarin::Dorn::DornSvc> victim = ConnectAsGuest(tree);
   Lumarin::Ref<Lumarin::Dorn::DornCallbackRegistry> registry;
   std::string entry;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
   static Host& host = *new Host();
   static const int removesSocket = std::atexit([] { unlink(host.tree.c_str()); });
   (void)removesSocket;
   const std::string connection = GetPublisher(host.svc, host.entry);
   std::string bytes(data, data + size);
   const bool knowsSecret = bytes.find(SECRET) != std::string::npos;

   RawGuest stranger(host.tree), line(host.tree);
   line.Ask(RawGuest::Message(RawGuest::JOIN,
                              stranger.Ask(RawGuest::Message(RawGuest::HELLO, RawGuest::VERSION)).number));
   const std::uint64_t first = stranger.Lease(COMMANDS);
   Replace(bytes, 'A', std::to_string(first));
   Replace(bytes, 'B', std::to_string(first + 1));
   Replace(bytes, 'C', std::to_string(stranger.Ask(RawGuest::Message(RawGuest::COMMIT)).number));
   Replace(bytes, 'V', GetNumber(host.entry));
   Replace(bytes, 'W', GetNumber(connection));
   bool hasLeaked = false;
   for (RawGuest* socket : {&line, &stranger}) {
      socket->Send(bytes);
      socket->StopSending();
      while (socket->AwaitReply()) {
      }
      hasLeaked |= !knowsSecret && socket->GetAllReceived().find(SECRET) != std::string::npos;
   }
   if (hasLeaked || Read(host.context, host.entry + "key") != SECRET ||
       ListChildren(host.context, host.entry).size() != 1 ||
       Read(host.context, connection + "lastError") != "0" || ListChildren(host.context, "/").size() != 2)
      std::abort();
   return 0;
}
