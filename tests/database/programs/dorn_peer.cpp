// The other process of the tests. It may also be run by hand, against one of the other width:
//
//    dorn_peer serve SOCKET   serves the switch until it is killed; stands still once "run" is called
//    dorn_peer hold SOCKET    starts 100 calls that get no answer, and waits to be killed
//    dorn_peer call SOCKET    makes some calls, and prints how they went

#include <csignal>
#include <iostream>

#include "switch.h"

using namespace Test;

namespace {

[[noreturn]] void AwaitEnd() {
   for (;;)
      pause();
}

// Clients hear then that some array has lost its server.
void ServeForAMoment(Lumarin::Dorn::DornSvc* svc, const std::string& pattern) {
   Ref<Lumarin::Dorn::DornCallbackRegistry> registry;
   svc->GetCallbackRegistry(registry);
   registry->RegisterCallback(pattern, Lumarin::Dorn::DornCallbackRegistry::NEW_ONLY, [](auto*) {});
   registry->UnregisterCallback(pattern);
}

void Call(const SwitchClient& client) {
   const std::string image(3 << 20, 'f');
   std::cout << client->GetFirmware() << (client->Echo(image) == image ? " whole" : " damaged");
   Ref<Tavor::Any> number;
   client->Mirror(new Tavor::Primitive<long long>(1LL << 40), number);
   std::cout << " " << Lumarin::NarrowToType<Tavor::Primitive<long long>>(number)->GetValue();
   try {
      client->Login("admin", "", "", nullptr);
   } catch (const Rack::Overheated::Exception& e) {
      std::cout << " " << e.GetFault()->GetMsg() << std::endl;
   }
}

}  // namespace

int main(int argc, char** argv) {
   if (argc != 3)
      return 2;
   const std::string role = argv[1];
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(Lumarin::Service::Logger::Error);
   if (role == "serve") {
      const SwitchHost host(argv[2]);
      host.served->onRun = [&](auto*) {
         ServeForAMoment(host.svc, "/ports/cmd/##/op/");
         raise(SIGSTOP);
      };
      AwaitEnd();
   }
   const SwitchClient client(ConnectAsGuest(argv[2]));
   if (role == "call") {
      Call(client);
      return 0;
   }
   Ref<Lumarin::System::ScheduledItem> item;
   for (int i = 0; i < 100; i++)
      client->Hold([](auto...) {}, item);
   AwaitEnd();
}
